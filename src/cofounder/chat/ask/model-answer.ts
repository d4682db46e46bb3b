/** Has the model answer with its tools, and says plainly why when it doesn't. */

import { type GenerateTextResult, generateText, stepCountIs, type ToolSet } from 'ai';
import { storableText } from '#common/short-text.ts';
import { createFailover } from '../../models/failover-model.ts';
import { costOfSteps } from '../../models/llm-prices.ts';
import type { ResolvedLlm } from '../../models/llm-providers.ts';
import { repairToolCall } from '../../models/tool-call-repair.ts';
import { queuedActionIds } from '../ask-tools-proposals.ts';
import { cleanChatReply } from '../chat-reply.ts';
import type { AskMessage } from './types.ts';

type Steps = GenerateTextResult<ToolSet, Record<string, unknown>, never>['steps'];

type ModelAnswer = {
  answer: string;
  steps: Steps;
  tokens: number;
  costUsd: number;
};

type Question = {
  /** The providers to try, in order. */
  chain: readonly [ResolvedLlm, ...ResolvedLlm[]];
  instructions: string;
  messages: AskMessage[];
  tools: ToolSet;
  /** Calls of the model; the last one must be the answer. */
  maxSteps: number;
};

/** No model thinks for so long before a line of chat. */
const ANSWER_TIMEOUT_MS = 180_000;

const TOO_LONG = /too long|context[ _](?:length|window)|token (?:count|limit)|request_too_large/i;

export async function writeAnswer({
  chain,
  instructions,
  messages,
  tools,
  maxSteps,
}: Question): Promise<ModelAnswer> {
  const { model, explain } = createFailover(chain);
  const startedAt = new Date();
  const result = await generateText({
    model: model({ use: 'research', timeoutMs: ANSWER_TIMEOUT_MS }),
    instructions,
    messages,
    tools,
    stopWhen: stepCountIs(maxSteps),
    prepareStep: ({ stepNumber }) => (stepNumber === maxSteps - 1 ? { toolChoice: 'none' } : {}),
    repairToolCall,
    maxRetries: 1,
  }).catch((error) => {
    throw sentenceFor(explain(error));
  });

  const { steps, usage, finishReason } = result;
  const text = cleanChatReply(storableText(result.text || textBesideProposal(steps)));
  if (!text) {
    throw new Error(
      finishReason === 'content-filter'
        ? 'The model declined to answer this question.'
        : 'The model ended without an answer. Please ask again.',
    );
  }
  return {
    answer: finishReason === 'length' ? `${text}…\n\n_The model stopped here._` : text,
    steps,
    tokens: usage.totalTokens ?? 0,
    costUsd: costOfSteps(steps, startedAt),
  };
}

/** Some models say all they have to say while they queue a change, and end in silence. */
function textBesideProposal(steps: Steps): string {
  const last = steps.findLast(({ text }) => text.trim());
  return last && queuedActionIds([last]).length > 0 ? last.text : '';
}

/** Providers word this in ways that help nobody. */
function sentenceFor(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  if (error.name === 'AI_ToolChoiceViolationError') {
    return new Error('The model ended without an answer. Please ask again.', { cause: error });
  }
  const isRefusal = 'statusCode' in error && (error.statusCode === 400 || error.statusCode === 413);
  if (!isRefusal || !TOO_LONG.test(error.message)) return error;
  return new Error(
    'The question and the data that it needs are longer than the model can read. Shorten it, or ask about less at a time.',
    { cause: error },
  );
}
