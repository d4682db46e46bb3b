/** Google's protocol: every message and every answer is a list of parts. */

import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import {
  type Answer,
  type Conversation,
  callArguments,
  outputTokens,
  type Protocol,
  parsed,
  pieces,
  textOf,
  toolOf,
} from './conversation.ts';

export const gemini: Protocol = {
  read(body) {
    const parts = asArray(body.contents).flatMap((content) => {
      const message = asRecord(content);
      return asArray(message?.parts).map(
        (part) => ({ role: message?.role, ...asRecord(part) }) as LooseRecord,
      );
    });
    const asked = parts.findLastIndex(({ role, text }) => role === 'user' && text !== undefined);
    const generation = asRecord(body.generationConfig);
    const isJson = generation?.responseMimeType === 'application/json';
    const schema = generation?.responseJsonSchema ?? generation?.responseSchema;
    return {
      system: textOf(asRecord(body.systemInstruction)?.parts),
      question: String(parts[asked]?.text ?? ''),
      earlier: parts
        .slice(0, Math.max(asked, 0))
        .filter(({ role, text }) => role === 'user' && text !== undefined)
        .map(({ text }) => String(text)),
      tools: asArray(body.tools)
        .flatMap((group) => asArray(fieldsOf(group).functionDeclarations))
        .map(fieldsOf)
        .map((tool) => toolOf(tool, tool.parametersJsonSchema ?? tool.parameters)),
      toolChoice: readToolChoice(body),
      results: parts.slice(asked + 1).flatMap((part) => {
        const result = asRecord(part.functionResponse);
        if (!result) return [];
        const response = asRecord(result.response);
        return [{ name: String(result.name), output: parsed(response?.content ?? response) }];
      }),
      schema: isJson ? (asRecord(schema) ?? { type: 'object' }) : null,
    };
  },

  message: (answer, conversation) => reply(contentParts(answer), conversation, answer),

  events(answer, conversation) {
    const parts = contentParts(answer).flatMap((part) =>
      'text' in part ? pieces(String(part.text)).map((text) => ({ text })) : [part],
    );
    return [
      ...parts.map((part) => ({ data: reply([part], conversation) })),
      { data: reply([{ text: '' }], conversation, answer) },
    ];
  },
};

function readToolChoice(body: LooseRecord): Conversation['toolChoice'] {
  const calling = asRecord(asRecord(body.toolConfig)?.functionCallingConfig);
  if (calling?.mode === 'NONE') return 'none';
  if (calling?.mode !== 'ANY') return 'auto';
  const [name] = asArray(calling.allowedFunctionNames);
  return typeof name === 'string' ? { name } : 'required';
}

function contentParts(answer: Answer): LooseRecord[] {
  const calls = (answer.calls ?? []).map((call) => ({
    functionCall: { name: call.name, args: parsed(callArguments(call)) },
  }));
  const text = answer.text ?? answer.refusal;
  return text === undefined ? calls : [{ text }, ...calls];
}

/** The last part of an answer comes with its end and the tokens. */
function reply(parts: LooseRecord[], { model, inputTokens }: Conversation, ended?: Answer) {
  const candidate = { content: { role: 'model', parts }, index: 0 };
  if (!ended) return { candidates: [candidate], modelVersion: model };
  const candidatesTokenCount = outputTokens(ended);
  const end = ended.refusal ? 'SAFETY' : ended.isCutOff ? 'MAX_TOKENS' : 'STOP';
  return {
    candidates: [{ ...candidate, finishReason: end }],
    modelVersion: model,
    usageMetadata: {
      promptTokenCount: inputTokens,
      candidatesTokenCount,
      totalTokenCount: inputTokens + candidatesTokenCount,
    },
  };
}
