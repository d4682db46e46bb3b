/** Model ids: whose they are, and what became of those that are served no longer. */

import type { LlmProviderId } from '#common/llm-providers.ts';

export type ModelPair = { research: string; synthesis: string };

export const DEFAULT_MODELS_BY_PROVIDER: Readonly<Record<LlmProviderId, ModelPair>> = {
  openai: { research: 'gpt-5-mini', synthesis: 'gpt-5-mini' },
  anthropic: { research: 'claude-haiku-5-5', synthesis: 'claude-haiku-5-5' },
  google: { research: 'gemini-2.5-flash', synthesis: 'gemini-2.5-flash' },
  moonshot: { research: 'kimi-k2.6', synthesis: 'kimi-k2.6' },
  deepseek: { research: 'deepseek-v4-flash', synthesis: 'deepseek-v4-pro' },
};

/** Who writes when the default can't. */
const SECOND_MODELS: Readonly<Record<LlmProviderId, string>> = {
  openai: 'gpt-5',
  anthropic: 'claude-sonnet-5-5',
  google: 'gemini-2.5-pro',
  moonshot: 'kimi-k2.5',
  deepseek: 'deepseek-v4-flash',
};

/** A model of the provider that isn't one of those; the default when there is none. */
export function otherModel(provider: LlmProviderId, than: readonly string[]): string {
  const { synthesis } = DEFAULT_MODELS_BY_PROVIDER[provider];
  return [synthesis, SECOND_MODELS[provider]].find((id) => !than.includes(id)) ?? synthesis;
}

const ID_PATTERNS: Readonly<Record<LlmProviderId, RegExp>> = {
  openai: /^(gpt-|o\d)/,
  anthropic: /^claude-/,
  google: /^gemini-/,
  moonshot: /^(kimi-|moonshot-)/,
  deepseek: /^deepseek-/,
};

export function modelBelongsToProvider(provider: LlmProviderId, modelId: string): boolean {
  return ID_PATTERNS[provider].test(modelId.toLowerCase());
}

const RETIRED_MODELS: Readonly<Record<string, string>> = {
  'deepseek-chat': 'deepseek-v4-pro',
  'claude-3-haiku-20240307': 'claude-haiku-5-5',
  'claude-3-5-haiku-latest': 'claude-haiku-5-5',
  'claude-3-5-sonnet-latest': 'claude-sonnet-5-5',
  'claude-3-7-sonnet-latest': 'claude-sonnet-5-5',
  'gemini-1.5-flash': 'gemini-2.5-flash',
  'gemini-1.5-pro': 'gemini-2.5-pro',
  'gemini-2.0-flash': 'gemini-2.5-flash',
  'kimi-k2-0711-preview': 'kimi-k2.6',
  'kimi-k2-0905-preview': 'kimi-k2.6',
};

export function isRetiredModelId(modelId: string): boolean {
  return Object.hasOwn(RETIRED_MODELS, modelId);
}

export function replaceRetiredModelId(modelId: string): string {
  return (isRetiredModelId(modelId) && RETIRED_MODELS[modelId]) || modelId;
}

/** The id that is sent; one older name is still offered but served by another model. */
export function normalizeModelId(modelId: string): string {
  return modelId === 'deepseek-reasoner' ? 'deepseek-v4-pro' : replaceRetiredModelId(modelId);
}
