/** The language-model providers: their ids, in the order of every list, with names and platform keys. */

export const LLM_PROVIDER_IDS = ['openai', 'anthropic', 'google', 'moonshot', 'deepseek'] as const;

export type LlmProviderId = (typeof LLM_PROVIDER_IDS)[number];

/** Serves whoever hasn't chosen a provider. */
export const DEFAULT_LLM_PROVIDER: LlmProviderId = 'deepseek';

export const LLM_PROVIDER_LABELS: Readonly<Record<LlmProviderId, string>> = {
  openai: 'OpenAI',
  anthropic: 'Anthropic',
  google: 'Google Gemini',
  moonshot: 'Kimi (Moonshot)',
  deepseek: 'DeepSeek',
};

/** Where their websites hand out keys. */
export const LLM_KEY_PAGES: Readonly<Record<LlmProviderId, string>> = {
  openai: 'https://platform.openai.com/api-keys',
  anthropic: 'https://console.anthropic.com/settings/keys',
  google: 'https://aistudio.google.com/apikey',
  moonshot: 'https://platform.moonshot.ai/console/api-keys',
  deepseek: 'https://platform.deepseek.com/api_keys',
};

/** The environment variables of the operator's own keys. */
export const LLM_PLATFORM_KEY_VARIABLES: Readonly<Record<LlmProviderId, string>> = {
  openai: 'OPENAI_API_KEY',
  anthropic: 'ANTHROPIC_API_KEY',
  google: 'GOOGLE_GENERATIVE_AI_API_KEY',
  moonshot: 'MOONSHOT_API_KEY',
  deepseek: 'DEEPSEEK_API_KEY',
};

export function isLlmProviderId(value: unknown): value is LlmProviderId {
  return LLM_PROVIDER_IDS.some((id) => id === value);
}
