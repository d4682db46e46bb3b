/**
 * One model to the caller, served by the first provider that works. When one fails in the middle of a
 * turn, the next goes on from there: no tool is called a second time.
 */

import { wrapLanguageModel } from 'ai';
import { createLogger } from '#node/logger.ts';
import {
  classifyProviderError,
  type LlmModel,
  LlmProviderError,
  type ProviderAttempt,
  type ProviderFailure,
  providerOptionsForModel,
  type ResolvedLlm,
} from '../../models/llm-providers.ts';

/** No model thinks for so long before a line of chat; a provider that hangs is down. */
const ANSWER_TIMEOUT_MS = 180_000;

const log = createLogger('cofounder-ask');

type Params = Parameters<LlmModel['doGenerate']>[0];
type Result = Awaited<ReturnType<LlmModel['doGenerate']>>;

export type FailoverModel = {
  model: LlmModel;
  /** What the owner should hear of an error that a call of the model ended with. */
  explain: (error: unknown) => unknown;
};

export function createFailoverModel(
  chain: readonly [ResolvedLlm, ...ResolvedLlm[]],
): FailoverModel {
  const attempts: ProviderAttempt[] = [];
  let active = 0;
  /** The last provider has failed too. */
  let isExhausted = false;

  async function generate(params: Params): Promise<Result> {
    isExhausted = false;
    const llm = chain[active] ?? chain[0];
    const { provider, research, researchModelId } = llm;
    const timeout = AbortSignal.timeout(ANSWER_TIMEOUT_MS);
    const abortSignal = AbortSignal.any([
      timeout,
      ...(params.abortSignal ? [params.abortSignal] : []),
    ]);
    try {
      const result = await research.doGenerate({
        ...params,
        abortSignal,
        prompt: provider === 'anthropic' ? withPlainCallIds(params.prompt) : params.prompt,
        providerOptions: providerOptionsForModel(provider, researchModelId),
      });
      return { ...result, response: { ...result.response, modelId: researchModelId } };
    } catch (error) {
      const failure = timeout.aborted ? HANGING : classifyProviderError(error);
      if (!failure) throw error;
      attempts[active] = { provider, byok: llm.usingByok, ...failure };
      const next = chain[active + 1];
      isExhausted = !next;
      if (!next) throw error;
      const { kind, status } = failure;
      log.warn('LLM provider failover', { from: provider, to: next.provider, kind, status });
      active += 1;
      return generate(params);
    }
  }

  const model = wrapLanguageModel({
    model: chain[0].research,
    middleware: {
      specificationVersion: 'v4',
      wrapGenerate: ({ params }) => generate(params),
    },
  });
  const explain = (error: unknown) => {
    const [first, ...others] = attempts;
    return isExhausted && first ? new LlmProviderError([first, ...others], error) : error;
  };
  return { model, explain };
}

/** Anthropic refuses calls of other providers whose ids have points or colons in them. */
function withPlainCallIds(prompt: Params['prompt']): Params['prompt'] {
  const plain = <Part extends object>(part: Part): Part =>
    'toolCallId' in part
      ? { ...part, toolCallId: String(part.toolCallId).replace(/[^\w-]/g, '_') }
      : part;
  return prompt.map((message) => {
    if (message.role === 'assistant') return { ...message, content: message.content.map(plain) };
    return message.role === 'tool' ? { ...message, content: message.content.map(plain) } : message;
  });
}

const HANGING: ProviderFailure = {
  kind: 'unavailable',
  status: null,
  message: `no answer within ${ANSWER_TIMEOUT_MS / 60_000} minutes`,
};
