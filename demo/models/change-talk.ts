/**
 * What a good model makes of wishes for a change: it offers one when it is asked for ideas, queues what
 * is wanted for the owner's approval, and knows what waits there.
 */

import { capitalized } from '#common/capitalized.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type { Answer, Conversation } from './conversation.ts';

const ABOUT_QUEUE = /\bpending\b|\baction queue\b|\bwait(?:s|ing)? for (?:me|my)\b/i;
const ISSUE_WANTED =
  /\b(?:add|create|file|make|open|report|write)\b.*?\b(?:bug|issue|ticket)\b(?: (?:in|on) (?:linear|github))?(?: (?:about|for|that|to))?\b(.*)/i;
const SUBTITLE_WANTED =
  /\b(?:change|improve|propose|queue|suggest|update|write)\b.*\bsubtitle\b|^(?:yes, )?do it\b/i;
const WHATS_NEW_WANTED = /\bwhat's new\b.*?"([^"]+)"/i;
const IDEA_WANTED =
  /\bwhat (?:can|could|should|would) (?:(?:i|we) do|(?:i|we|you) (?:change|improve))\b|\bhow (?:can|could|do|should) (?:i|we) (?:get|grow|improve)\b|\bany (?:ideas|suggestions)\b/i;

/** By the app's name: its own words, and one more that people search for. The store takes 30 characters. */
const SUBTITLES: Readonly<Record<string, string>> = {
  Tidewatch: 'Tides, swell, wind and surf',
  'Pocket Orchard': 'Plant & garden care made calm',
  'Lantern Notes': 'Write notes down, find it',
};

export const subtitleFor = (appName: string): string =>
  SUBTITLES[appName] ?? 'Simple, fast and private';

/** What a new text says beyond the present one; nothing where that would lose a word. */
export function addedWords(current: string, proposed: string): string[] {
  const wordsOf = (text: string) => new Set(text.toLowerCase().match(/\w+/g));
  const [before, after] = [wordsOf(current), wordsOf(proposed)];
  return before.isSubsetOf(after) ? [...after.difference(before)] : [];
}

/** Makes the very calls that the owner has seen, which the application tells it behind their words. */
export function agreedTo({ question, results }: Conversation): Answer | undefined {
  const [, calls] = /^\[The owner has seen these calls.*?: (\[.*\])\]$/m.exec(question) ?? [];
  if (!calls) return undefined;
  if (results.length > 0) return { text: 'Done, exactly so.' };
  return {
    calls: JSON.parse(calls).map(({ tool: name, input }: LooseRecord) => ({ name, input })),
  };
}

/** Another app's stands under a heading of its own, with a rule above it. */
const URGENT =
  /^(?:### First of all|## Urgent in other apps\n.*)\n- (?!No new figures|The .+ figures end)(.+)$/m;

export function changeTalk(conversation: Conversation): Answer | undefined {
  const { question, system, tools } = conversation;
  const has = (name: string) => tools.some((tool) => tool.name === name);
  if (ABOUT_QUEUE.test(question) && has('list_recent_actions')) return queuedChanges(conversation);
  const [, urgent] = URGENT.exec(system) ?? [];
  if (urgent && /\bdo first\b/i.test(question)) return { text: `Look at this first. ${urgent}` };
  if (!has('propose_action')) return undefined;

  const issue = ISSUE_WANTED.exec(question);
  if (issue) return newIssue(conversation, issue[1] ?? '');
  if (!takes(conversation, 'asc_metadata_update')) {
    if (/^(?:yes, )?do it\b/i.test(question))
      return newIssue(conversation, 'make the widget larger');
    if (SUBTITLE_WANTED.test(question)) {
      const subtitle = subtitleFor(appMeant(conversation)?.name ?? '');
      return { text: `How about "${subtitle}"? From here I can't change it in the store.` };
    }
    return IDEA_WANTED.test(question) ? { text: WIDGET_IDEA } : undefined;
  }
  const [, whatsNew] = WHATS_NEW_WANTED.exec(question) ?? [];
  if (whatsNew) return newText(conversation, 'whats_new', whatsNew);
  // Behind a go-ahead stands a note to the model, with quotes of its own.
  const wanted = /^[^[]*?(?:"([^"]+)"|“([^”]+)”)/.exec(question);
  const subtitle = wanted?.[1] ?? wanted?.[2] ?? subtitleFor(appMeant(conversation)?.name ?? '');
  if (SUBTITLE_WANTED.test(question)) return newText(conversation, 'subtitle', subtitle);
  return IDEA_WANTED.test(question) ? subtitleIdea(conversation, subtitle) : undefined;
}

function subtitleIdea({ results, tools }: Conversation, subtitle: string): Answer {
  const read = results.find(({ name }) => name === 'get_localization');
  if (!read && tools.some(({ name }) => name === 'get_localization')) {
    return { calls: [{ name: 'get_localization', input: { locale: 'en-US' } }] };
  }
  const { subtitle: current } = fieldsOf(fieldsOf(read?.output).localization);
  const offer = `Want me to change the subtitle to "${subtitle}"?`;
  if (typeof current !== 'string') return { text: `Name more of what people search for. ${offer}` };
  const [added] = addedWords(current, subtitle);
  return added
    ? { text: `People search for "${added}", and your subtitle has room for it. ${offer}` }
    : { text: 'Your store texts name what people search for. I would leave them as they are.' };
}

const WIDGET_IDEA =
  'Several reviews of the last weeks find the widget too small. Want me to open an issue for it?';

type Listed = { name: string; appId: string; isActive: boolean };

/** The app that the owner names, or else the one that the chat is about. */
function appMeant({ question, system }: Conversation): Listed | undefined {
  const lines = system.matchAll(/^ +\d+\. (.+) \(app_id: ([^,]+), (?:not )?live\)(.*)$/gm);
  const listed = Array.from(lines, ([, name = '', appId = '', mark = '']) => ({
    name,
    appId,
    isActive: mark.includes('ACTIVE CONTEXT'),
  }));
  const [asked = ''] = question.split(/["“]/);
  return listed.find(({ name }) => asked.includes(name)) ?? listed.find((app) => app.isActive);
}

/** Not every version can carry out every change. */
const takes = ({ tools }: Conversation, type: string) =>
  JSON.stringify(tools.find(({ name }) => name === 'propose_action')?.parameters).includes(type);

function queuedChanges({ results }: Conversation): Answer {
  const listed = results.find(({ name }) => name === 'list_recent_actions');
  if (!listed) return { calls: [{ name: 'list_recent_actions', input: { status: 'proposed' } }] };
  const { actions, otherApps } = fieldsOf(listed.output);
  const others = otherApps ? `\n\n${String(otherApps).split('. ')[0]}.` : '';
  const changes = asArray(actions).map((action) => {
    const { action_type: type, payload } = fieldsOf(action);
    const { title, headline, event, name, field, proposedValue } = fieldsOf(payload);
    const text = proposedValue && `"${proposedValue}" as the new ${field}`;
    return `- ${title ?? headline ?? event ?? name ?? text ?? type}`;
  });
  return {
    text:
      changes.length === 0
        ? `Nothing of this app waits for your approval.${others}`
        : `This waits for your approval:\n\n${changes.join('\n')}${others}`,
  };
}

function newIssue(conversation: Conversation, wish: string): Answer {
  const subject = wish.trim().replace(/[.!?]+$/, '') || 'look into the latest reviews';
  const title = capitalized(subject);
  const text = `${title}. Several reviews of the last weeks mention it.`;
  return /\bgithub\b/i.test(conversation.question)
    ? queue(
        conversation,
        { type: 'github_issue', title, body: text },
        `the GitHub issue "${title}"`,
      )
    : queue(
        conversation,
        { type: 'linear_issue', title, description: text, priority: 'medium' },
        `the Linear issue "${title}"`,
      );
}

const TEXTS = {
  subtitle: { name: 'your new subtitle', rationale: 'It names more of what people search for.' },
  whats_new: { name: "the next version's What's New", rationale: 'It says what has changed.' },
} as const;

function newText(conversation: Conversation, field: keyof typeof TEXTS, text: string): Answer {
  const { name, rationale } = TEXTS[field];
  const action = {
    type: 'asc_metadata_update',
    field,
    locale: 'en-US',
    proposedValue: text,
    rationale,
  };
  return queue(conversation, action, `"${text}" as ${name}`);
}

export function queue(conversation: Conversation, action: LooseRecord, change: string): Answer {
  const { results } = conversation;
  const answered = results.find(({ name }) => name === 'propose_action');
  if (!answered) {
    const app = appMeant(conversation);
    const of = app && !app.isActive ? { appId: app.appId } : {};
    return { calls: [{ name: 'propose_action', input: { ...of, action } }] };
  }
  const { ok, error, alreadyQueued, warning } = fieldsOf(answered.output);
  if (!ok) return { text: `I couldn't queue ${change}: ${error ?? answered.output}` };
  const told = [
    alreadyQueued ? `I had queued ${change} before.` : `I queued ${change}.`,
    'It waits for your approval.',
    ...(warning ? [String(warning).replaceAll(/ ?Tell the owner before they approve\./g, '')] : []),
  ];
  return { text: told.join(' ') };
}
