/**
 * Which models serve an owner's call, who pays for them, and which providers take over when the
 * preferred one fails.
 */

import type { ProviderMetadata } from 'ai';
import {
  DEFAULT_LLM_PROVIDER,
  isLlmProviderId,
  LLM_PROVIDER_LABELS,
  type LlmProviderId,
} from '#common/llm-providers.ts';
import { config } from '#server/config/config.ts';
import { decryptApiKey } from '#server/secret-vault.ts';
import {
  DEFAULT_MODELS_BY_PROVIDER,
  type ModelPair,
  modelBelongsToProvider,
  normalizeModelId,
  otherModel,
} from './model-ids.ts';
import { buildProviderClient, type LlmModel } from './provider-clients.ts';
import { LlmProviderError } from './provider-failures.ts';

/** What of an owner's preferences decides about models. */
export type LlmPreferences = {
  llmProvider?: string | null;
  /** The owner's own key, as `encryptApiKey` sealed it. */
  llmApiKeyEncrypted?: string | null;
  researchModel?: string | null;
  synthesisModel?: string | null;
};

export type ResolvedLlm = {
  /** For calls with tools. */
  research: LlmModel;
  /** For structured answers. */
  synthesis: LlmModel;
  researchModelId: string;
  synthesisModelId: string;
  provider: LlmProviderId;
  /** The owner's own key pays. */
  usingByok: boolean;
  /** Any other model of the provider, on the same key. */
  modelFor: (modelId: string) => LlmModel;
};

const PROVIDER_FALLBACK_ORDER: readonly LlmProviderId[] = [
  'anthropic',
  'openai',
  'google',
  'deepseek',
  'moonshot',
];

/** Nobody's key can pay for the provider: a matter for the owner, not for another try. */
class NoModelKey extends Error {
  override readonly name = 'NoModelKey';

  constructor(provider: LlmProviderId) {
    super(
      `The co-founder needs a key for ${LLM_PROVIDER_LABELS[provider]} to think with. Add yours in its settings, under Models.`,
    );
  }
}

/** The models of the preferred provider; raises when nobody's key can pay for them. */
export function resolveLlm(prefs: LlmPreferences): ResolvedLlm {
  const provider = preferredProvider(prefs);
  const { apiKey, byok } = resolveApiKey(provider, prefs);
  const ids = resolveProviderModels(provider, prefs.researchModel, prefs.synthesisModel);
  const client = buildProviderClient(provider, apiKey);
  return {
    research: client(ids.research),
    synthesis: client(ids.synthesis),
    researchModelId: ids.research,
    synthesisModelId: ids.synthesis,
    provider,
    usingByok: byok,
    modelFor: (modelId) => client(modelId),
  };
}

/**
 * The models to try in turn. An owner's own key ties the call to its provider; platform keys cover
 * for each other, those reported down last.
 */
export function resolveLlmChain(
  prefs: LlmPreferences,
  { downProviders }: { downProviders?: ReadonlySet<string> } = {},
): [ResolvedLlm, ...ResolvedLlm[]] {
  const preferred = preferredProvider(prefs);
  const [first, ...others] = decryptApiKey(prefs.llmApiKeyEncrypted)
    ? []
    : buildProviderChain(preferred, config.llmPlatformKeys, downProviders);
  if (!first) return [resolveLlm(prefs)];
  const { researchModel, synthesisModel } = prefs;
  const resolve = (llmProvider: LlmProviderId) =>
    resolveLlm(
      llmProvider === preferred ? { llmProvider, researchModel, synthesisModel } : { llmProvider },
    );
  return [resolve(first), ...others.map(resolve)];
}

/** Has another model of the same provider write, when the chosen one is among those that couldn't. */
export function withoutModels<Prefs extends LlmPreferences>(
  prefs: Prefs,
  failed: readonly string[],
): Prefs {
  const provider = preferredProvider(prefs);
  const { synthesis } = resolveProviderModels(provider, null, prefs.synthesisModel);
  return failed.includes(synthesis)
    ? { ...prefs, synthesisModel: otherModel(provider, failed) }
    : prefs;
}

/** Which model a question of the owner goes to; null while nobody's key can pay for any. */
export function answeringModel(prefs: LlmPreferences): { provider: string; model: string } | null {
  try {
    const [{ provider, researchModelId: model }] = resolveLlmChain(prefs);
    return { provider, model };
  } catch (error) {
    if (error instanceof NoModelKey) return null;
    throw error;
  }
}

/** Whether only the owner can mend it, with a key. */
export const isKeyMissing = (failure: unknown): boolean =>
  failure instanceof NoModelKey ||
  (failure instanceof LlmProviderError && failure.byok && failure.classification.kind === 'auth');

/** A background run thinks as deeply as asked: quick on the lighter model, deep on the better one. */
export function resolveLlmForRun(
  prefs: LlmPreferences,
  analysisDepth?: string | null,
): ResolvedLlm {
  const [llm] = resolveLlmChain(prefs);
  const { research, researchModelId, synthesis, synthesisModelId } = llm;
  if (analysisDepth === 'quick') {
    return { ...llm, synthesis: research, synthesisModelId: researchModelId };
  }
  if (analysisDepth === 'deep') {
    return { ...llm, research: synthesis, researchModelId: synthesisModelId };
  }
  return llm;
}

export function buildProviderChain(
  preferred: LlmProviderId,
  platformKeys: Readonly<Record<string, string>>,
  downProviders: ReadonlySet<string> = new Set(),
): LlmProviderId[] {
  const order = [...new Set([preferred, ...PROVIDER_FALLBACK_ORDER])].filter(
    (provider) => platformKeys[provider],
  );
  const isDown = (provider: LlmProviderId) => downProviders.has(provider);
  return [...order.filter((provider) => !isDown(provider)), ...order.filter(isDown)];
}

/** An owner's key is never used for another provider than the one stored beside it. */
export function resolveApiKey(
  provider: LlmProviderId,
  prefs: LlmPreferences,
): { apiKey: string; byok: boolean } {
  const ownKey = preferredProvider(prefs) === provider && decryptApiKey(prefs.llmApiKeyEncrypted);
  if (ownKey) return { apiKey: ownKey, byok: true };
  const platformKey = config.llmPlatformKeys[provider];
  if (platformKey) return { apiKey: platformKey, byok: false };
  throw new NoModelKey(provider);
}

/** A model of another provider gives way to the default. */
export function resolveProviderModels(
  provider: LlmProviderId,
  researchModel: string | null | undefined,
  synthesisModel: string | null | undefined,
): ModelPair {
  const defaults = DEFAULT_MODELS_BY_PROVIDER[provider];
  const resolve = (wanted: string | null | undefined, fallback: string) => {
    const id = wanted?.trim() ?? '';
    return normalizeModelId(modelBelongsToProvider(provider, id) ? id : fallback);
  };
  return {
    research: resolve(researchModel, defaults.research),
    synthesis: resolve(synthesisModel, defaults.synthesis),
  };
}

function preferredProvider({ llmProvider }: LlmPreferences): LlmProviderId {
  return isLlmProviderId(llmProvider) ? llmProvider : DEFAULT_LLM_PROVIDER;
}

/** These models refuse every temperature but 1. */
export function requiresDefaultTemperature(modelId: string): boolean {
  return /^(o\d|gpt-5|kimi-k2)/.test(modelId.trim().toLowerCase());
}

/** Options to pass with every call of the model, or undefined. */
export function providerOptionsForModel(
  provider: LlmProviderId,
  _modelId: string,
): ProviderMetadata | undefined {
  switch (provider) {
    // Its strict mode refuses every schema with an optional member, and it keeps what it is sent.
    case 'openai':
      return { openai: { strictJsonSchema: false, store: false } };
    // A turn calls the model several times, each time with all that it was sent before.
    case 'anthropic':
      return { anthropic: { cacheControl: { type: 'ephemeral' } } };
    default:
      return undefined;
  }
}
