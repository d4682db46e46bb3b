/** Anthropic's protocol, with what its newer models refuse. */

import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import {
  type Answer,
  type Conversation,
  callArguments,
  ModelFailure,
  outputTokens,
  type Protocol,
  parsed,
  pieces,
  type StreamEvent,
  textOf,
  toolOf,
} from './conversation.ts';

const REFUSES_SAMPLING = /^claude-(opus|sonnet|haiku|fable)-5/;
const REFUSES_FORCED_TOOL = /^claude-(opus-5-5|sonnet-5-5|fable-5-1)/;

export const anthropicMessages: Protocol = {
  read(body) {
    refuseWhatTheModelRefuses(body);
    const messages = asArray(body.messages).map(fieldsOf);
    const blocks = messages.flatMap(({ role, content }) =>
      typeof content === 'string'
        ? [{ role, type: 'text', text: content } as LooseRecord]
        : asArray(content).map((block) => ({ role, ...asRecord(block) }) as LooseRecord),
    );
    if (blocks.some(({ type, id }) => type === 'tool_use' && /[^\w-]/.test(String(id)))) {
      throw new ModelFailure(400, "tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'");
    }
    const asked = blocks.findLastIndex(({ role, type }) => role === 'user' && type === 'text');
    const names = new Map(blocks.map((block) => [block.id, block.name ?? '']));
    const system = textOf(body.system);
    return {
      system,
      question: String(blocks[asked]?.text ?? ''),
      earlier: blocks
        .slice(0, Math.max(asked, 0))
        .filter(({ role, type }) => role === 'user' && type === 'text')
        .map(({ text }) => String(text)),
      pictures: blocks
        .filter(({ type }) => type === 'image')
        .map(({ source }) => String(fieldsOf(source).url)),
      tools: asArray(body.tools)
        .map(fieldsOf)
        .map((tool) => toolOf(tool, tool.input_schema)),
      toolChoice: readToolChoice(body, system),
      results: blocks
        .slice(asked + 1)
        .filter((block) => block.type === 'tool_result')
        .map((block) => ({
          name: String(names.get(block.tool_use_id) ?? ''),
          output: parsed(textOf(block.content)),
        })),
      schema: asRecord(asRecord(asRecord(body.output_config)?.format)?.schema),
    };
  },

  message: (answer, conversation) => ({
    ...envelope(conversation),
    content: contentBlocks(answer, conversation),
    stop_reason: stopReason(answer),
    stop_sequence: null,
    usage: { input_tokens: conversation.inputTokens, output_tokens: outputTokens(answer) },
  }),

  events(answer, conversation) {
    const event = (type: string, data: object = {}): StreamEvent => ({
      event: type,
      data: { type, ...data },
    });
    const blocks = contentBlocks(answer, conversation).flatMap((block, index) => {
      const isCall = block.type === 'tool_use';
      const text = isCall ? JSON.stringify(block.input) : String(block.text);
      return [
        event('content_block_start', {
          index,
          content_block: isCall ? { ...block, input: {} } : { ...block, text: '' },
        }),
        ...pieces(text).map((piece) =>
          event('content_block_delta', {
            index,
            delta: isCall
              ? { type: 'input_json_delta', partial_json: piece }
              : { type: 'text_delta', text: piece },
          }),
        ),
        event('content_block_stop', { index }),
      ];
    });
    const usage = { input_tokens: conversation.inputTokens, output_tokens: 0 };
    return [
      event('message_start', {
        message: { ...envelope(conversation), content: [], stop_reason: null, usage },
      }),
      ...blocks,
      event('message_delta', {
        delta: { stop_reason: stopReason(answer), stop_sequence: null },
        usage: { output_tokens: outputTokens(answer) },
      }),
      event('message_stop'),
    ];
  },
};

function refuseWhatTheModelRefuses(body: LooseRecord): void {
  const model = String(body.model ?? '');
  const sampling = ['temperature', 'top_p', 'top_k'].find((name) => body[name] !== undefined);
  if (sampling && REFUSES_SAMPLING.test(model)) {
    throw new ModelFailure(400, `\`${sampling}\` is not supported by this model.`);
  }
  const choice = asRecord(body.tool_choice)?.type;
  if ((choice === 'tool' || choice === 'any') && REFUSES_FORCED_TOOL.test(model)) {
    throw new ModelFailure(400, `tool_choice.type "${choice}" is not supported by this model.`);
  }
  if (typeof body.max_tokens !== 'number') {
    throw new ModelFailure(400, 'max_tokens: Field required');
  }
}

/** A model that can't be forced calls the tool that it is told to call. */
function readToolChoice(body: LooseRecord, system: string): Conversation['toolChoice'] {
  const { type, name } = fieldsOf(body.tool_choice);
  const [tool, ...others] = asArray(body.tools).map(fieldsOf);
  if (type === 'none') return 'none';
  if (type === 'tool') return { name: String(name) };
  if (type === 'any') return tool && others.length === 0 ? { name: String(tool.name) } : 'required';
  const told = /only by calling the `([\w-]+)` tool/.exec(system)?.[1];
  return told ? { name: told } : 'auto';
}

type Block =
  { type: 'text'; text: string } | { type: 'tool_use'; id: string; name: string; input: unknown };

/** This protocol has no place for broken JSON: such a call arrives with the text as its input. */
function contentBlocks(answer: Answer, { results }: Conversation): Block[] {
  const text = answer.text ?? answer.refusal;
  const calls = (answer.calls ?? []).map(
    (call, index): Block => ({
      type: 'tool_use',
      id: `toolu_${results.length + index}`,
      name: call.name,
      input: parsed(callArguments(call)),
    }),
  );
  return text === undefined ? calls : [{ type: 'text', text }, ...calls];
}

function stopReason(answer: Answer): string {
  if (answer.isCutOff) return 'max_tokens';
  if (answer.refusal) return 'refusal';
  return answer.calls?.length ? 'tool_use' : 'end_turn';
}

function envelope({ model }: Conversation) {
  return { id: 'msg_demo', type: 'message', role: 'assistant', model };
}
