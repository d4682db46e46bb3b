/** A client for each provider: what turns a model id into a model that can be called. */

import type { LanguageModelMiddleware, wrapLanguageModel } from 'ai';
import type { LlmProviderId } from '#common/llm-providers.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { anthropicFetchWithoutSampling } from './anthropic-fetch.ts';

export type LlmModel = ReturnType<typeof wrapLanguageModel>;
type LlmClient = (modelId: string) => LlmModel;

const log = createLogger('cofounder:models');

// The library would print a hint for every parameter that a model doesn't take.
globalThis.AI_SDK_LOG_WARNINGS = ({ model, warnings }) =>
  log.debug('model call', { model, warnings });

/** Providers' libraries are large, and an owner needs one: it loads with the first question. */
export function buildProviderClient(provider: LlmProviderId, apiKey: string): LlmClient {
  return (modelId) => {
    const load = async () => (await loadClient(provider, apiKey))(modelId);
    return {
      specificationVersion: 'v4',
      provider,
      modelId,
      get supportedUrls() {
        return load().then((model) => model.supportedUrls);
      },
      doGenerate: async (question) => (await load()).doGenerate(question),
      doStream: async (question) => (await load()).doStream(question),
    };
  };
}

async function loadClient(provider: LlmProviderId, apiKey: string): Promise<LlmClient> {
  switch (provider) {
    case 'openai': {
      const { createOpenAI } = await import('@ai-sdk/openai');
      return createOpenAI({ apiKey, baseURL: `${serviceAddress('openai')}/v1` });
    }
    case 'anthropic': {
      const { createAnthropic } = await import('@ai-sdk/anthropic');
      return createAnthropic({
        apiKey,
        baseURL: `${serviceAddress('anthropic')}/v1`,
        fetch: anthropicFetchWithoutSampling,
      });
    }
    case 'google': {
      const { createGoogle } = await import('@ai-sdk/google');
      return createGoogle({ apiKey, baseURL: `${serviceAddress('google')}/v1beta` });
    }
    case 'moonshot':
    case 'deepseek':
      return loadCompatibleClient(provider, apiKey);
  }
}

async function loadCompatibleClient(
  provider: 'moonshot' | 'deepseek',
  apiKey: string,
): Promise<LlmClient> {
  const [{ wrapLanguageModel }, { createOpenAICompatible }] = await Promise.all([
    import('ai'),
    import('@ai-sdk/openai-compatible'),
  ]);
  const client = createOpenAICompatible({
    name: provider,
    apiKey,
    baseURL: `${serviceAddress(provider)}/v1`,
    includeUsage: true,
    transformRequestBody: withThoughts,
  });
  return (modelId) => wrapLanguageModel({ model: client(modelId), middleware: schemaInPrompt });
}

/**
 * Their models think before they call a tool, and refuse a call without its thoughts, such as one that
 * another provider's model made before it failed.
 */
function withThoughts(body: LooseRecord): LooseRecord {
  const messages = asArray(body.messages)
    .map(fieldsOf)
    .map((message) =>
      message.tool_calls && !message.reasoning_content
        ? { ...message, reasoning_content: 'This was needed.' }
        : message,
    );
  return { ...body, messages };
}

/** These providers know that an answer must be JSON but take no schema: it goes into the prompt. */
const schemaInPrompt: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  transformParams: async ({ params }) => {
    const { responseFormat, prompt } = params;
    if (responseFormat?.type !== 'json' || !responseFormat.schema) return params;
    const content = `Answer with one JSON object and nothing else. It must follow this JSON schema:\n${JSON.stringify(responseFormat.schema)}`;
    return { ...params, prompt: [{ role: 'system', content }, ...prompt] };
  },
};
