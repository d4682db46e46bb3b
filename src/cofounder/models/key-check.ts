import { LLM_PROVIDER_LABELS, type LlmProviderId } from '#common/llm-providers.ts';
import { buildProviderClient } from './provider-clients.ts';
import { classifyProviderError } from './provider-failures.ts';

/** Asks the provider for a word, before the key is saved. Null when it takes the key, else why not. */
export async function refusalOfKey(
  provider: LlmProviderId,
  apiKey: string,
  modelId: string,
): Promise<string | null> {
  const name = LLM_PROVIDER_LABELS[provider];
  const { generateText } = await import('ai');
  try {
    const model = buildProviderClient(provider, apiKey)(modelId);
    await generateText({ model, prompt: 'Answer OK.', maxOutputTokens: 16, maxRetries: 0 });
    return null;
  } catch (error) {
    const failure = classifyProviderError(error);
    if (failure?.kind === 'auth') return `${name} refuses this key.`;
    if (failure?.kind !== 'unavailable') return null;
    return `${name} doesn't answer, so the key could not be checked and was not saved. Try again in a moment.`;
  }
}
