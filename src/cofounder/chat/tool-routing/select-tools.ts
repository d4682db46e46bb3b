/** Which tools a model gets for a message: those that it may need, and no more than its provider takes. */

import type { ToolSet } from 'ai';

export type AskToolGroup = {
  id: string;
  /** Offered only to owners who enabled it. */
  integration?: string;
  /** Offered only when the normalized message matches. */
  topic?: RegExp;
  /** Of its tools those that are offered all the same: no list of words has every way to ask for them. */
  always?: readonly string[];
  /** May be left out for want of room, though last when the message matches. */
  trimmable?: RegExp;
  /** Where icons and pictures are is what its tools are asked for. */
  namesPictures?: true;
  tools: ToolSet;
};

export type AskToolSelection = {
  tools: ToolSet;
  /** The groups left out for want of room, and `truncated:` with the number of further tools. */
  trimmed: string[];
  /** The groups that the message doesn't touch. */
  unrouted: string[];
};

type AskToolOptions = {
  enabledIntegrations: readonly string[];
  /** As typed. */
  question?: string;
  /** Normalized; null offers every topic. */
  routingText?: string | null;
  limit?: number;
};

/** The definitions are read with every question, so they are to stay below 50 kB. */
const ASK_TOOL_LIMIT = 90;

/** The least that any of the providers takes in one request. */
const PROVIDER_LIMIT = 128;

/** The order of the groups decides: the last ones give way first. */
export function selectAskTools(
  groups: readonly AskToolGroup[],
  {
    enabledIntegrations,
    question = '',
    routingText = question,
    // Where no words tell what it is about, none may be taken away for want of them.
    limit = routingText === null ? PROVIDER_LIMIT : ASK_TOOL_LIMIT,
  }: AskToolOptions,
): AskToolSelection {
  const allowed = groups.filter(
    ({ integration }) => !integration || enabledIntegrations.includes(integration),
  );
  const isRouted = ({ topic }: AskToolGroup) =>
    !topic || routingText === null || topic.test(routingText);
  const unrouted = allowed.filter((group) => !isRouted(group)).map(({ id }) => id);

  let kept = allowed
    .map((group) => (isRouted(group) ? group : overviewOf(group)))
    .filter((group) => Object.keys(group.tools).length > 0);
  const trimmed: string[] = [];
  const trim = (mayGo: (group: AskToolGroup) => boolean) => {
    for (const group of kept.toReversed()) {
      if (Object.keys(merged(kept)).length <= limit) return;
      if (!mayGo(group)) continue;
      kept = kept.filter((one) => one !== group);
      trimmed.push(group.id);
    }
  };
  const said = `${question} ${routingText ?? ''}`;
  trim(({ trimmable }) => trimmable !== undefined && !trimmable.test(said));
  trim(({ trimmable }) => trimmable !== undefined);

  const tools = Object.entries(merged(kept));
  if (tools.length > limit) trimmed.push(`truncated:${tools.length - limit}`);
  return { tools: Object.fromEntries(tools.slice(0, limit)), trimmed, unrouted };
}

const overviewOf = ({ always = [], ...group }: AskToolGroup): AskToolGroup => ({
  ...group,
  tools: Object.fromEntries(Object.entries(group.tools).filter(([name]) => always.includes(name))),
});

/** Of two tools with one name the later counts, at the place of the first. */
function merged(groups: readonly AskToolGroup[]): ToolSet {
  return Object.assign({}, ...groups.map(({ tools }) => tools));
}
