/** OpenAI's own protocol: a list of items goes in, a list of items comes out. */

import { asArray, asRecord, fieldsOf } from '#common/loose-values.ts';
import { readToolChoice } from './chat-completions.ts';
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
  THOUGHTS,
  textOf,
  thinksFirst,
  toolOf,
} from './conversation.ts';

export const openaiResponses: Protocol = {
  read(body) {
    const items =
      typeof body.input === 'string'
        ? [{ role: 'user', content: body.input }]
        : asArray(body.input).map(fieldsOf);
    const lost = items.find((item) => item.type === 'reasoning' && !item.encrypted_content);
    if (lost && body.store === false) {
      const message = `Item with id '${lost.id}' not found. Items are not persisted when \`store\` is set to false.`;
      throw new ModelFailure(404, message);
    }
    const instructions = items.filter(({ role }) => role === 'system' || role === 'developer');
    const asked = items.findLastIndex(({ role }) => role === 'user');
    const calls = items.filter((item) => item.type === 'function_call');
    const names = new Map(calls.map((call) => [call.call_id, call.name]));
    return {
      system: [textOf(body.instructions), ...instructions.map((item) => textOf(item.content))]
        .filter(Boolean)
        .join('\n'),
      question: textOf(items[asked]?.content),
      earlier: items
        .slice(0, Math.max(asked, 0))
        .filter(({ role }) => role === 'user')
        .map(({ content }) => textOf(content)),
      pictures: asArray(items[asked]?.content)
        .map(fieldsOf)
        .filter(({ type }) => type === 'input_image')
        .map(({ image_url }) => String(image_url)),
      tools: asArray(body.tools)
        .map(fieldsOf)
        .map((tool) => toolOf(tool, tool.parameters)),
      toolChoice: readToolChoice(body.tool_choice),
      results: items
        .slice(asked + 1)
        .filter((item) => item.type === 'function_call_output')
        .map((item) => ({
          name: String(names.get(item.call_id) ?? ''),
          output: parsed(textOf(item.output)),
        })),
      schema: asRecord(asRecord(asRecord(body.text)?.format)?.schema),
    };
  },

  message: (answer, conversation) => ({
    ...envelope(conversation),
    status: answer.isCutOff ? 'incomplete' : 'completed',
    incomplete_details: answer.isCutOff ? { reason: 'max_output_tokens' } : null,
    output: outputItems(answer, conversation),
    usage: usage(answer, conversation),
  }),

  events(answer, conversation) {
    const event = (type: string, data: object): StreamEvent => ({
      event: type,
      data: { type, ...data },
    });
    const items = outputItems(answer, conversation).flatMap((item, output_index) => {
      const place = { item_id: item.id, output_index };
      const parts = partsOf(item, answer, place);
      return [
        event('response.output_item.added', { output_index, item: started(item) }),
        ...parts.map(([type, data]) => event(type, data)),
        event('response.output_item.done', { output_index, item }),
      ];
    });
    const end = answer.isCutOff ? 'response.incomplete' : 'response.completed';
    return [
      event('response.created', { response: { ...envelope(conversation), status: 'in_progress' } }),
      ...items,
      event(end, { response: openaiResponses.message(answer, conversation) }),
    ];
  },
};

type Item =
  | { type: 'reasoning'; id: string; summary: object[]; encrypted_content: string }
  | { type: 'message'; id: string; role: 'assistant'; status: string; content: object[] }
  | {
      type: 'function_call';
      id: string;
      call_id: string;
      name: string;
      arguments: string;
      status: string;
    };

type Part = readonly [type: string, data: object];

function partsOf(item: Item, answer: Answer, place: object): Part[] {
  if (item.type === 'reasoning') return [];
  return item.type === 'function_call' ? callParts(item, place) : textParts(answer, place);
}

function outputItems(answer: Answer, { results, model }: Conversation): Item[] {
  const status = 'completed';
  const content = answer.refusal
    ? { type: 'refusal', refusal: answer.refusal }
    : { type: 'output_text', text: answer.text ?? '', annotations: [] };
  const says = answer.text !== undefined || answer.refusal !== undefined;
  const calls = (answer.calls ?? []).map((call, index): Item => {
    const place = results.length + index;
    return {
      type: 'function_call',
      id: `fc_${place}`,
      call_id: `call_${place}`,
      name: call.name,
      arguments: callArguments(call),
      status,
    };
  });
  const id = `rs_${results.length}`;
  return [
    ...(thinksFirst(model)
      ? [{ type: 'reasoning' as const, id, summary: [], encrypted_content: btoa(THOUGHTS) }]
      : []),
    ...(says
      ? [
          {
            type: 'message' as const,
            id: 'msg_0',
            role: 'assistant' as const,
            status,
            content: [content],
          },
        ]
      : []),
    ...calls,
  ];
}

function started(item: Item): Item {
  if (item.type === 'reasoning') return item;
  return item.type === 'message'
    ? { ...item, status: 'in_progress', content: [] }
    : { ...item, status: 'in_progress', arguments: '' };
}

function callParts(item: Item & { type: 'function_call' }, place: object): Part[] {
  return [
    ...pieces(item.arguments).map(
      (delta): Part => ['response.function_call_arguments.delta', { ...place, delta }],
    ),
    ['response.function_call_arguments.done', { ...place, arguments: item.arguments }],
  ];
}

function textParts({ text = '', refusal }: Answer, place: object): Part[] {
  const type = refusal ? 'response.refusal.delta' : 'response.output_text.delta';
  return pieces(refusal ?? text).map((delta) => [type, { ...place, content_index: 0, delta }]);
}

function envelope({ model }: Conversation) {
  return {
    id: 'resp_demo',
    object: 'response',
    created_at: Math.floor(Date.now() / 1000),
    model,
    error: null,
  };
}

function usage(answer: Answer, { inputTokens }: Conversation) {
  const output = outputTokens(answer);
  return {
    input_tokens: inputTokens,
    input_tokens_details: { cached_tokens: 0 },
    output_tokens: output,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: inputTokens + output,
  };
}
