/** The models and profiles that are offered without a catalog in the database. */

import type { LlmCatalogModel, LlmCatalogReply } from '#common/api/preferences.ts';
import { LLM_PROVIDER_LABELS, type LlmProviderId } from '#common/llm-providers.ts';
import { DEFAULT_MODELS_BY_PROVIDER } from './model-ids.ts';

/** A model choice with a name. */
export type LlmProfile = {
  id: string;
  label: string;
  description: string;
  providerId: string;
  researchModelId: string;
  synthesisModelId: string;
  /** Runs only on the owner's own key. */
  requiresByok: boolean;
  isDefault: boolean;
  enabled: boolean;
  sortOrder: number;
};

/** Everything that an owner may choose from; shared by all readers, so never changed. */
export type LlmCatalog = Pick<
  LlmCatalogReply,
  'providers' | 'providerLabels' | 'catalog' | 'defaults' | 'docs' | 'defaultProfileId'
> & {
  readonly profiles: readonly LlmProfile[];
  readonly source: 'db' | 'static';
};

const plain = (id: string, label: string): LlmCatalogModel => ({ id, label, supportsTools: true });
const thinking = (id: string, label: string): LlmCatalogModel => ({
  ...plain(id, label),
  supportsThinking: true,
});

export const MODEL_CATALOG: Readonly<Record<LlmProviderId, readonly LlmCatalogModel[]>> = {
  openai: [
    plain('gpt-5-nano', 'GPT-5 Nano (cheapest)'),
    plain('gpt-5-mini', 'GPT-5 Mini (fast)'),
    plain('gpt-5', 'GPT-5 (balanced)'),
    plain('gpt-4.1', 'GPT-4.1 (stable)'),
    plain('gpt-4.1-mini', 'GPT-4.1 Mini'),
    thinking('o4-mini', 'o4-mini (reasoning)'),
    thinking('o3', 'o3 (deep reasoning)'),
  ],
  anthropic: [
    thinking('claude-haiku-5-5', 'Claude Haiku 5.5 (default)'),
    thinking('claude-sonnet-5-5', 'Claude Sonnet 5.5 (balanced)'),
    thinking('claude-opus-5-5', 'Claude Opus 5.5 (best, expensive)'),
    thinking('claude-fable-5-1', 'Claude Fable 5.1 (experimental)'),
  ],
  google: [
    thinking('gemini-2.5-pro', 'Gemini 2.5 Pro (1M ctx, tools)'),
    plain('gemini-2.5-flash', 'Gemini 2.5 Flash (fast)'),
    plain('gemini-2.5-flash-lite', 'Gemini 2.5 Flash Lite (cheapest)'),
  ],
  moonshot: [
    thinking('kimi-k2.6', 'Kimi K2.6 (256K, tools)'),
    thinking('kimi-k2.5', 'Kimi K2.5'),
    thinking('kimi-k2-thinking', 'Kimi K2 Thinking'),
  ],
  deepseek: [
    plain('deepseek-v4-flash', 'DeepSeek V4 Flash (fast)'),
    plain('deepseek-v4-pro', 'DeepSeek V4 Pro (quality)'),
    {
      id: 'deepseek-reasoner',
      label: 'DeepSeek Reasoner (legacy — mapped to V4 Pro)',
      supportsTools: false,
      supportsThinking: true,
    },
  ],
};

const MODEL_DOCS: Readonly<Record<LlmProviderId, string>> = {
  openai: 'https://platform.openai.com/docs/models',
  anthropic: 'https://docs.claude.com/en/docs/about-claude/models/overview',
  google: 'https://ai.google.dev/gemini-api/docs/models',
  moonshot: 'https://platform.moonshot.ai/docs',
  deepseek: 'https://api-docs.deepseek.com/quick_start/pricing',
};

export const DEFAULT_PROFILE_ID = 'fast';

function profile(
  id: string,
  label: string,
  description: string,
  providerId: LlmProviderId,
  modelId: string,
  sortOrder: number,
): LlmProfile {
  return {
    id,
    label,
    description,
    providerId,
    researchModelId: modelId,
    synthesisModelId: modelId,
    requiresByok: false,
    isDefault: id === DEFAULT_PROFILE_ID,
    enabled: true,
    sortOrder,
  };
}

const PROFILES: readonly LlmProfile[] = [
  profile(
    'fast',
    'Fast',
    'Claude Haiku 5.5 — platform-billed default.',
    'anthropic',
    'claude-haiku-5-5',
    10,
  ),
  profile(
    'balanced',
    'Balanced',
    'GPT-5 Mini — stronger reasoning on the platform OpenAI key',
    'openai',
    'gpt-5-mini',
    20,
  ),
  {
    ...profile(
      'quality',
      'Quality (BYOK)',
      'Claude Sonnet 5.5 — bring your own Anthropic key.',
      'anthropic',
      'claude-sonnet-5-5',
      30,
    ),
    requiresByok: true,
  },
];

export const BUILT_IN_CATALOG: LlmCatalog = {
  providers: Object.keys(MODEL_CATALOG),
  providerLabels: LLM_PROVIDER_LABELS,
  catalog: MODEL_CATALOG,
  defaults: DEFAULT_MODELS_BY_PROVIDER,
  docs: MODEL_DOCS,
  profiles: PROFILES,
  defaultProfileId: DEFAULT_PROFILE_ID,
  source: 'static',
};
