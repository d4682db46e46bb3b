/**
 * Requests to Anthropic's Messages API as its newer models want them: without sampling parameters,
 * with room for their thinking, and, for those that refuse a forced tool, with an instruction in its
 * place. A plain-text answer to such an instruction becomes the tool call that the caller asked for.
 */

import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';

/** Thinking counts as output, so a limit meant for the answer alone would cut it off. */
const CLAUDE_5_MIN_OUTPUT_TOKENS = 16_000;

const OMITS_SAMPLING = /^claude-(?:[a-z]+-(?:[5-9]|\d\d)|opus-4-[78])(?:-|$)/;
const REJECTS_FORCED_TOOL = /^claude-(?:(?:opus|sonnet)-5-5|fable-5-[12])(?:-|$)/;
const HAIKU_5_5 = /^claude-haiku-5-5(?:-|$)/;

type Target = Parameters<typeof fetch>[0];

export async function anthropicFetchWithoutSampling(
  target: Target,
  options?: RequestInit,
): Promise<Response> {
  const body = typeof options?.body === 'string' ? parseRecord(options.body) : null;
  const model = String(body?.model ?? '').toLowerCase();
  if (!body || !OMITS_SAMPLING.test(model)) return fetch(target, options);

  for (const parameter of ['temperature', 'top_p', 'top_k']) delete body[parameter];
  const output = asRecord(body.output_config);
  if (HAIKU_5_5.test(model) && !output?.effort) body.output_config = { ...output, effort: 'high' };
  if (typeof body.max_tokens !== 'number' || body.max_tokens < CLAUDE_5_MIN_OUTPUT_TOKENS) {
    body.max_tokens = CLAUDE_5_MIN_OUTPUT_TOKENS;
  }
  const forcedTool = REJECTS_FORCED_TOOL.test(model) ? relaxForcedToolChoice(body) : null;

  const reply = await fetch(target, { ...options, body: JSON.stringify(body) });
  if (!forcedTool || body.stream === true || !reply.ok) return reply;
  const message = parseRecord(await reply.clone().text());
  if (!message || !repairForcedToolResponse(message, forcedTool)) return reply;
  const headers = new Headers(reply.headers);
  headers.delete('content-length');
  headers.delete('content-encoding');
  const { status, statusText } = reply;
  return new Response(JSON.stringify(message), { status, statusText, headers });
}

/**
 * By a call of this tool the library has a model give an answer that follows a schema. Where it knows
 * that the model can't be forced, it leaves the choice to the model, who then has to be told.
 */
const ANSWER_TOOL = 'json';

/** Turns a forced tool choice into an instruction; gives the tool's name when there was one. */
function relaxForcedToolChoice(body: LooseRecord): string | null {
  const { type, name: chosen, ...options } = fieldsOf(body.tool_choice);
  const tools = asArray(body.tools).map((tool) => fieldsOf(tool).name);
  const isAnswer = type === 'auto' && tools.includes(ANSWER_TOOL);
  if (type !== 'tool' && type !== 'any' && !isAnswer) return null;
  const wanted = isAnswer && tools.length === 1 ? ANSWER_TOOL : chosen;
  const name = typeof wanted === 'string' ? wanted : null;
  const instruction = name
    ? `Answer only by calling the \`${name}\` tool exactly once with the complete result. Do not answer in plain text.`
    : 'In this turn you must call at least one of the available tools. Do not answer in plain text only.';
  body.tool_choice = { ...options, type: 'auto' };
  if (Array.isArray(body.system)) {
    body.system = [...body.system, { type: 'text', text: instruction }];
  } else {
    body.system = body.system ? `${body.system}\n\n${instruction}` : instruction;
  }
  return name;
}

/** Makes a call of the tool out of the JSON object in a plain-text reply; false when there is none. */
function repairForcedToolResponse(message: LooseRecord, toolName: string): boolean {
  const blocks = asArray(message.content).map((block) => asRecord(block) ?? {});
  if (blocks.some((block) => block.type === 'tool_use')) return false;
  const text = blocks
    .filter((block) => block.type === 'text')
    .map((block) => String(block.text ?? ''))
    .join('\n')
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/\s*```$/, '');
  const input = parseRecord(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  if (!input) return false;
  message.content = [
    ...blocks.filter((block) => block.type !== 'text'),
    {
      type: 'tool_use',
      id: `toolu_repaired_${Date.now().toString(36)}`,
      name: toolName,
      input,
    },
  ];
  message.stop_reason = 'tool_use';
  return true;
}
