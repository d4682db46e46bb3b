/** Models that turn texts into vectors, of those providers that have one. */

import type { EmbeddingModel, ProviderMetadata } from 'ai';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';
import { decryptApiKey } from '#server/secret-vault.ts';
import type { LlmPreferences } from './llm-providers.ts';

/** The length of the vector columns. */
export const MEMORY_EMBED_DIM = 1536;

export type Embedder = {
  model: Exclude<EmbeddingModel, string>;
  providerOptions: ProviderMetadata;
  /** The similarity from which on two short texts say the same. */
  sameFrom: number;
};

const EMBEDDERS = {
  openai: async (apiKey: string): Promise<Embedder> => {
    const { createOpenAI } = await import('@ai-sdk/openai');
    const openai = createOpenAI({ apiKey, baseURL: `${serviceAddress('openai')}/v1` });
    const model = openai.embeddingModel('text-embedding-3-small');
    return { model, providerOptions: {}, sameFrom: 0.88 };
  },
  /** Its texts lie closer together, also those that have little in common. */
  google: async (apiKey: string): Promise<Embedder> => {
    const { createGoogle } = await import('@ai-sdk/google');
    const google = createGoogle({ apiKey, baseURL: `${serviceAddress('google')}/v1beta` });
    const model = google.embeddingModel('gemini-embedding-001');
    const providerOptions = { google: { outputDimensionality: MEMORY_EMBED_DIM } };
    return { model, providerOptions, sameFrom: 0.95 };
  },
};

/** On the owner's own key where its provider has such a model, else on the installation's; or null. */
export async function resolveEmbedder(prefs: LlmPreferences | null): Promise<Embedder | null> {
  const provider = prefs?.llmProvider;
  const ownKey = decryptApiKey(prefs?.llmApiKeyEncrypted);
  if (ownKey && (provider === 'openai' || provider === 'google')) {
    return EMBEDDERS[provider](ownKey);
  }
  return config.openai.apiKey ? EMBEDDERS.openai(config.openai.apiKey) : null;
}
