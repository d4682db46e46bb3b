/** What a model call costs: an estimate from the model, its token counts and the time it started. */

import { sumOf } from '#common/figures.ts';
import { asRecord } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';

/** US dollars per million tokens: by kind, or one rate for tokens of any kind. */
type Price =
  | { input: number; cachedInput: number; output: number; deepseekPeak?: true }
  | { blendedPerMillion: number };

const split = (input: number, cachedInput: number, output: number): Price => ({
  input,
  cachedInput,
  output,
});
const deepseek = (input: number, cachedInput: number, output: number): Price => ({
  input,
  cachedInput,
  output,
  deepseekPeak: true,
});
const blended = (blendedPerMillion: number): Price => ({ blendedPerMillion });

/** By the beginning of the model id. DeepSeek's rows are its off-peak prices. */
const PRICE_LIST: readonly (readonly [prefix: string, price: Price])[] = [
  ['deepseek-v4-flash', deepseek(0.15, 0.003, 0.6)],
  ['deepseek-flash', deepseek(0.15, 0.003, 0.6)],
  ['deepseek-v4-pro', deepseek(0.66, 0.022, 1.98)],
  // The two older ids are served by the model above.
  ['deepseek-reasoner', deepseek(0.66, 0.022, 1.98)],
  ['deepseek-chat', deepseek(0.66, 0.022, 1.98)],
  ['gpt-5-mini', split(0.25, 0.025, 2)],
  ['gpt-5-nano', blended(0.15)],
  ['gpt-5', split(1.25, 0.125, 10)],
  ['gpt-4.1-mini', blended(0.7)],
  ['gpt-4.1', blended(3.5)],
  ['o4-mini', blended(2)],
  ['o3', blended(3.5)],
  ['claude-fable-5', split(10, 1, 50)],
  ['claude-opus-5-5', split(4, 0.2, 20)],
  ['claude-opus-5', split(5, 0.5, 25)],
  ['claude-sonnet-5-5', split(2, 0.2, 10)],
  ['claude-sonnet-5', split(2, 0.2, 10)],
  ['claude-haiku-5-5', split(0.1, 0.01, 0.5)],
  ['claude-opus-4', split(15, 1.5, 75)],
  ['claude-opus', blended(10)],
  ['claude-sonnet-4', split(3, 0.3, 15)],
  ['claude-sonnet', blended(6)],
  ['claude-haiku', blended(2)],
  ['gemini-2.5-flash-lite', split(0.1, 0.01, 0.4)],
  ['gemini-2.5-flash', split(0.3, 0.03, 2.5)],
  ['gemini-2.5-pro', split(1.25, 0.125, 10)],
  ['kimi-k2', blended(1)],
];

/** The longest prefix decides. */
const PRICES = PRICE_LIST.toSorted(([one], [other]) => other.length - one.length);

const UNKNOWN_MODEL: Price = blended(2);
const MILLION = 1_000_000;

type LlmUsage = {
  model: string;
  inputTokens?: number | undefined;
  outputTokens?: number | undefined;
  cachedInputTokens?: number | undefined;
  totalTokens?: number | undefined;
  /** When the call started; now when left out. */
  at?: Date | undefined;
};

/** US dollars, with at most 6 decimals. */
export function estimateLlmCost(usage: LlmUsage): number {
  const input = Math.max(0, usage.inputTokens ?? 0);
  const output = Math.max(0, usage.outputTokens ?? 0);
  const price = priceFor(usage.model);
  if ('blendedPerMillion' in price || input + output === 0) {
    const total = Math.max(0, usage.totalTokens ?? input + output);
    return roundCost((total * blendedRate(price)) / MILLION);
  }
  const cached = Math.min(input, Math.max(0, usage.cachedInputTokens ?? 0));
  const cost = (input - cached) * price.input + cached * price.cachedInput + output * price.output;
  const isPeak = price.deepseekPeak && isDeepseekPeak(usage.at ?? new Date());
  return roundCost((cost * (isPeak ? 2 : 1)) / MILLION);
}

function priceFor(model: string): Price {
  const id = model.trim().toLowerCase();
  return PRICES.find(([prefix]) => id.startsWith(prefix))?.[1] ?? UNKNOWN_MODEL;
}

/** Without a split of the tokens, three of four count as input. */
function blendedRate(price: Price): number {
  return 'blendedPerMillion' in price
    ? price.blendedPerMillion
    : (3 * price.input + price.output) / 4;
}

/** DeepSeek's working hours in UTC, when its prices double. */
function isDeepseekPeak(at: Date): boolean {
  const hour = at.getUTCHours();
  const isWeekend = at.getUTCDay() % 6 === 0;
  return !isWeekend && ((hour >= 1 && hour < 4) || (hour >= 6 && hour < 10));
}

function roundCost(cost: number): number {
  return rounded(cost, 6);
}

const CACHED_TOKEN_NAMES = [
  'cachedPromptTokens',
  'cacheReadInputTokens',
  'cachedContentTokenCount',
];

/** The part of a model call's result that may tell of cached tokens; every provider names them anew. */
type LlmResultMetadata = {
  providerMetadata?: unknown;
  response?: { body?: unknown } | undefined;
  /** The client's own count, where it knows the provider's. */
  usage?: { inputTokenDetails?: { cacheReadTokens?: number | undefined } } | undefined;
};

export function cachedInputTokensOf(result: LlmResultMetadata | null | undefined): number {
  const providers = Object.values(asRecord(result?.providerMetadata) ?? {});
  const counts = providers.flatMap((provider) =>
    CACHED_TOKEN_NAMES.map((name) => asRecord(provider)?.[name]),
  );
  const body = asRecord(asRecord(result?.response?.body)?.usage);
  const counted = result?.usage?.inputTokenDetails?.cacheReadTokens;
  return [...counts, body?.prompt_cache_hit_tokens, counted].find(isPositive) ?? 0;
}

/** The sum over the steps of a multi-step call, else what its one result says. */
export function cachedInputTokensOfSteps(
  steps: readonly LlmResultMetadata[] | null | undefined,
  fallback: LlmResultMetadata | null | undefined,
): number {
  if (!steps?.length) return cachedInputTokensOf(fallback);
  return steps.reduce((sum, step) => sum + cachedInputTokensOf(step), 0);
}

function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

type PricedStep = LlmResultMetadata & {
  usage: Omit<LlmUsage, 'model' | 'at'>;
  response: { modelId: string };
};

/** A call of several steps, each of which another model may have taken. */
export function costOfSteps(steps: readonly PricedStep[], startedAt: Date): number {
  const costs = steps.map((step) =>
    estimateLlmCost({
      model: step.response.modelId,
      ...step.usage,
      cachedInputTokens: cachedInputTokensOf(step),
      at: startedAt,
    }),
  );
  return roundCost(sumOf(costs));
}
