/** A request to a model and its answer, the same for every provider's protocol. */

import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';

export type ModelProvider = 'openai' | 'anthropic' | 'google' | 'moonshot' | 'deepseek';

export type JsonSchema = LooseRecord;

export type ModelTool = { name: string; description: string; parameters: JsonSchema };

export type ToolResult = { name: string; output: unknown };

export type Conversation = {
  provider: ModelProvider;
  model: string;
  system: string;
  /** What the user said last. */
  question: string;
  /** What they said before, the last one last. */
  earlier?: string[];
  /** Addresses of those that stand beside the question, in the protocols of models that see. */
  pictures?: string[];
  tools: ModelTool[];
  /** Whether a tool must be called, and which. */
  toolChoice: 'auto' | 'none' | 'required' | { name: string };
  /** What tools have answered since the question. */
  results: ToolResult[];
  /** The form that the answer must have. */
  schema: JsonSchema | null;
  /** About a quarter of the characters. */
  inputTokens: number;
};

export type ToolCall = {
  name: string;
  /** A text is sent as it stands, so a call can be broken JSON. */
  input: unknown;
};

export type Answer = {
  text?: string;
  calls?: ToolCall[];
  /** The model won't answer, and says so. */
  refusal?: string;
  /** The answer ends in the middle because the model ran out of tokens. */
  isCutOff?: boolean;
};

/** A request that the provider refuses or can't serve. */
export class ModelFailure extends Error {
  readonly status: number;
  readonly retryAfter: number | null;

  constructor(status: number, message: string, retryAfter: number | null = null) {
    super(message);
    this.status = status;
    this.retryAfter = retryAfter;
  }
}

/** Such models think unasked, and send their thoughts before the answer. */
export const thinksFirst = (model: string): boolean =>
  /^(gpt-5|o\d|kimi-k2|deepseek-(v4|reasoner))/.test(model);

export const THOUGHTS =
  'The user wants figures. I should look them up, or say that there are none.';

/** One event of a streamed answer. */
export type StreamEvent = { event?: string; data: unknown };

/** How a provider reads requests and writes answers. */
export type Protocol = {
  read: (body: LooseRecord) => Omit<Conversation, 'provider' | 'model' | 'inputTokens'>;
  message: (answer: Answer, conversation: Conversation) => unknown;
  events: (answer: Answer, conversation: Conversation) => StreamEvent[];
};

/** Every protocol has its own place for the parameters. */
export function toolOf(declared: LooseRecord, parameters: unknown): ModelTool {
  return {
    name: String(declared.name ?? ''),
    description: String(declared.description ?? ''),
    parameters: fieldsOf(parameters),
  };
}

/** The texts of a message's content, which may be a text or a list of parts. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((part) => asRecord(part)?.text)
    .filter((text) => typeof text === 'string')
    .join('\n');
}

export function callArguments(call: ToolCall): string {
  return typeof call.input === 'string' ? call.input : JSON.stringify(call.input);
}

export function parsed(text: unknown): unknown {
  if (typeof text !== 'string') return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export function outputTokens(answer: Answer): number {
  return Math.ceil(JSON.stringify(answer).length / 4);
}

/** A text in the pieces in which it is streamed. */
export function pieces(text: string): string[] {
  return text.match(/\s*\S+(?:\s+\S+){0,2}\s*$|\s*\S+(?:\s+\S+){0,2}/g) ?? [];
}
