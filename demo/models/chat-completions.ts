/** The chat protocol that OpenAI began and that Moonshot and DeepSeek speak too. */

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
  THOUGHTS,
  type ToolCall,
  textOf,
  thinksFirst,
  toolOf,
} from './conversation.ts';

export const chatCompletions: Protocol = {
  read(body) {
    const messages = asArray(body.messages).map(fieldsOf);
    const unthought = messages.findIndex((one) => one.tool_calls && !one.reasoning_content);
    if (unthought >= 0 && thinksFirst(String(body.model))) {
      const message = `thinking is enabled but reasoning_content is missing in assistant tool call message at index ${unthought}`;
      throw new ModelFailure(400, message);
    }
    const isSystem = ({ role }: LooseRecord) => role === 'system' || role === 'developer';
    const system = messages
      .filter(isSystem)
      .map((message) => textOf(message.content))
      .join('\n');
    const asked = messages.findLastIndex(({ role }) => role === 'user');
    const names = new Map(
      messages
        .flatMap((message) => asArray(message.tool_calls))
        .map(fieldsOf)
        .map((call) => [call.id, String(asRecord(call.function)?.name ?? '')]),
    );
    const format = asRecord(body.response_format);
    return {
      system,
      question: textOf(messages[asked]?.content),
      earlier: messages
        .slice(0, Math.max(asked, 0))
        .filter(({ role }) => role === 'user')
        .map(({ content }) => textOf(content)),
      tools: asArray(body.tools)
        .map((tool) => fieldsOf(fieldsOf(tool).function))
        .map((tool) => toolOf(tool, tool.parameters)),
      toolChoice: readToolChoice(body.tool_choice),
      results: messages.slice(asked + 1).flatMap((message) =>
        message.role === 'tool'
          ? [
              {
                name: names.get(message.tool_call_id) ?? '',
                output: parsed(textOf(message.content)),
              },
            ]
          : [],
      ),
      schema:
        asRecord(asRecord(format?.json_schema)?.schema) ??
        (format?.type === 'json_object' ? schemaInText(system) : null),
    };
  },

  message: (answer, conversation) => ({
    ...envelope(conversation),
    object: 'chat.completion',
    choices: [
      {
        index: 0,
        message: {
          role: 'assistant',
          content: answer.text ?? answer.refusal ?? null,
          ...(thinksFirst(conversation.model) && { reasoning_content: THOUGHTS }),
          tool_calls: answer.calls?.map((call, index) => ({
            id: callId(call, index, conversation),
            type: 'function',
            function: { name: call.name, arguments: callArguments(call) },
          })),
        },
        finish_reason: finishReason(answer),
      },
    ],
    usage: usage(answer, conversation),
  }),

  events(answer, conversation) {
    const chunk = (delta: unknown, finish_reason: string | null = null): StreamEvent => ({
      data: {
        ...envelope(conversation),
        object: 'chat.completion.chunk',
        choices: [{ index: 0, delta, finish_reason }],
      },
    });
    const calls = (answer.calls ?? []).flatMap((call, index) => {
      const id = callId(call, index, conversation);
      const part = (text: string) => ({ index, function: { arguments: text } });
      return [
        chunk({
          tool_calls: [
            { index, id, type: 'function', function: { name: call.name, arguments: '' } },
          ],
        }),
        ...pieces(callArguments(call)).map((text) => chunk({ tool_calls: [part(text)] })),
      ];
    });
    return [
      chunk({ role: 'assistant', content: '' }),
      ...(thinksFirst(conversation.model) ? pieces(THOUGHTS) : []).map((thought) =>
        chunk({ reasoning_content: thought }),
      ),
      ...pieces(answer.text ?? answer.refusal ?? '').map((content) => chunk({ content })),
      ...calls,
      chunk({}, finishReason(answer)),
      { data: { ...envelope(conversation), choices: [], usage: usage(answer, conversation) } },
      { data: '[DONE]' },
    ];
  },
};

function callId({ name }: ToolCall, index: number, { provider, results }: Conversation): string {
  const place = results.length + index;
  return provider === 'moonshot' ? `functions.${name}:${place}` : `call_${place}`;
}

function envelope({ model }: Conversation) {
  return { id: 'chatcmpl-demo', created: Math.floor(Date.now() / 1000), model };
}

function finishReason(answer: Answer): string {
  if (answer.isCutOff) return 'length';
  if (answer.refusal) return 'content_filter';
  return answer.calls?.length ? 'tool_calls' : 'stop';
}

function usage(answer: Answer, { inputTokens }: Conversation) {
  const completion = outputTokens(answer);
  return {
    prompt_tokens: inputTokens,
    completion_tokens: completion,
    total_tokens: inputTokens + completion,
  };
}

/** OpenAI's two protocols write the choice alike but for where the name stands. */
export function readToolChoice(choice: unknown): Conversation['toolChoice'] {
  if (choice === 'none' || choice === 'required') return choice;
  const record = asRecord(choice);
  const name = record?.name ?? asRecord(record?.function)?.name;
  return typeof name === 'string' ? { name } : 'auto';
}

/** A provider that takes no schema is told of it in the prompt. */
function schemaInText(text: string): LooseRecord {
  const written = /JSON schema:\s*(\{.*\})/i.exec(text)?.[1];
  return asRecord(parsed(written)) ?? { type: 'object' };
}
