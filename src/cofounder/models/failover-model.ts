/**
 * One model to the caller, served by the first provider that works. When one fails in the middle of a
 * turn, the next goes on from there: no tool is called a second time. A provider that failed isn't
 * asked again, by no model of the same failover.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { wrapLanguageModel } from 'ai';
import type { LooseRecord } from '#common/loose-values.ts';
import { MINUTE_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import {
  providerOptionsForModel,
  type ResolvedLlm,
  requiresDefaultTemperature,
} from './llm-providers.ts';
import type { LlmModel } from './provider-clients.ts';
import {
  askedPauseMs,
  classifyProviderError,
  LlmProviderError,
  type ProviderAttempt,
  type ProviderFailure,
} from './provider-failures.ts';

const log = createLogger('cofounder:failover');

/** Accounts may use so many tokens a minute. */
const LONGEST_PAUSE_MS = 90_000;
/** Of one request. */
const MAX_PAUSES = 5;
/** Of all requests together: a run that takes half an hour passes for lost. */
const MOST_WAITING_MS = 12 * MINUTE_MS;

type Params = Parameters<LlmModel['doGenerate']>[0];
type Result = Awaited<ReturnType<LlmModel['doGenerate']>>;

export type ModelRole = {
  /** Which of a provider's two models. */
  use: 'research' | 'synthesis';
  /** For one answer; a provider that hangs is down. */
  timeoutMs: number;
  /** Anthropic's models would take as many as they can. */
  anthropicOutputTokens?: number;
};

type ProviderSwitch = { from: ProviderAttempt; to: ResolvedLlm; use: ModelRole['use'] };

type FailoverOptions = {
  /** Nobody waits at a screen: who is the last to ask and only had too many requests is asked again later. */
  isPatient?: boolean;
  onFailure?: (attempt: ProviderAttempt) => Promise<void>;
  onSwitch?: (change: ProviderSwitch) => Promise<void>;
};

export type Failover = {
  model: (role: ModelRole) => LlmModel;
  /** Who serves the next call. */
  active: () => ResolvedLlm;
  attempts: readonly ProviderAttempt[];
  /** What the owner should hear of an error that a call of a model ended with. */
  explain: (error: unknown) => unknown;
};

export function createFailover(
  chain: readonly [ResolvedLlm, ...ResolvedLlm[]],
  { isPatient = false, onFailure, onSwitch }: FailoverOptions = {},
): Failover {
  const attempts: ProviderAttempt[] = [];
  let position = 0;
  /** The last provider has failed too. */
  let isExhausted = false;
  let waitedMs = 0;
  const active = () => chain[position] ?? chain[0];

  async function generate(role: ModelRole, params: Params, pauses = 0): Promise<Result> {
    isExhausted = false;
    const llm = active();
    const { provider, usingByok } = llm;
    const timeout = AbortSignal.timeout(role.timeoutMs);
    const { abortSignal } = params;
    const signals = abortSignal ? [timeout, abortSignal] : [timeout];
    try {
      return await ask(llm, role, { ...params, abortSignal: AbortSignal.any(signals) });
    } catch (error) {
      if (abortSignal?.aborted) throw error;
      const failure = timeout.aborted ? hanging(role) : classifyProviderError(error);
      if (!failure) throw error;
      const isLast = position === chain.length - 1;
      const pauseMs = isPatient && isLast && failure.kind === 'rate_limit' && askedPauseMs(error);
      const mayWait = pauses < MAX_PAUSES && waitedMs < MOST_WAITING_MS;
      if (typeof pauseMs === 'number' && pauseMs <= LONGEST_PAUSE_MS && mayWait) {
        waitedMs += pauseMs;
        log.info('waiting for the provider', { provider, pauseMs });
        await wait(pauseMs, undefined, abortSignal && { signal: abortSignal });
        return generate(role, params, pauses + 1);
      }
      const attempt = { provider, byok: usingByok, ...failure };
      attempts[position] = attempt;
      await onFailure?.(attempt);
      const next = chain[position + 1];
      isExhausted = !next;
      if (!next) throw error;
      position += 1;
      const { kind, status } = failure;
      log.warn('LLM provider failover', { from: provider, to: next.provider, kind, status });
      await onSwitch?.({ from: attempt, to: next, use: role.use });
      return generate(role, params);
    }
  }

  const model = (role: ModelRole) =>
    wrapLanguageModel({
      model: chain[0][role.use],
      middleware: {
        specificationVersion: 'v4',
        wrapGenerate: ({ params }) => generate(role, params),
      },
    });
  const explain = (error: unknown) => {
    const [first, ...others] = attempts;
    return isExhausted && first ? new LlmProviderError([first, ...others], error) : error;
  };
  return { model, active, attempts, explain };
}

async function ask(llm: ResolvedLlm, role: ModelRole, params: Params): Promise<Result> {
  const { provider } = llm;
  const isAnthropic = provider === 'anthropic';
  const modelId = role.use === 'research' ? llm.researchModelId : llm.synthesisModelId;
  const result = await llm[role.use].doGenerate({
    ...params,
    ...(params.tools && { tools: params.tools.map(leanTool) }),
    ...(isAnthropic && { prompt: withPlainCallIds(params.prompt) }),
    ...(isAnthropic &&
      role.anthropicOutputTokens && { maxOutputTokens: role.anthropicOutputTokens }),
    ...(requiresDefaultTemperature(modelId) && { temperature: 1 }),
    providerOptions: providerOptionsForModel(provider, modelId),
  });
  return { ...result, response: { ...result.response, modelId } };
}

/** What goes without saying, said by a hundred tools, costs thousands of tokens a call. */
function leanTool<Tool extends NonNullable<Params['tools']>[number]>(tool: Tool): Tool {
  return tool.type === 'function' ? { ...tool, inputSchema: leanSchema(tool.inputSchema) } : tool;
}

export function leanSchema<Part>(part: Part): Part {
  if (Array.isArray(part)) return part.map(leanSchema) as Part;
  if (typeof part !== 'object' || part === null) return part;
  const lean: LooseRecord = {};
  for (const [name, value] of Object.entries(part)) {
    if (!goesWithoutSaying(name, value, part)) lean[name] = leanSchema(value);
  }
  return lean as Part;
}

/** A tool checks what it is called with, whatever its schema has told. */
function goesWithoutSaying(name: string, value: unknown, part: object): boolean {
  switch (name) {
    case '$schema':
      return true;
    case 'additionalProperties':
      return value === false;
    case 'minLength':
      return value === 1;
    case 'minimum':
    case 'maximum':
      return Math.abs(Number(value)) === Number.MAX_SAFE_INTEGER;
    case 'pattern':
      return 'format' in part;
    default:
      return false;
  }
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

function hanging({ timeoutMs }: ModelRole): ProviderFailure {
  const message = `no answer within ${timeoutMs / 1000} seconds`;
  return { kind: 'unavailable', status: null, message };
}
