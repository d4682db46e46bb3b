/** The owner's settings of the co-founder, its models among them. */

import type { ApiPreferences } from '../cofounder-preferences.ts';
import { coreRoute } from './route.ts';

export type LlmCatalogModel = {
  id: string;
  label: string;
  supportsTools: boolean;
  supportsThinking?: boolean;
};

/** What an owner may choose from. */
export type LlmCatalogReply = {
  readonly providers: readonly string[];
  readonly providerLabels: Readonly<Record<string, string>>;
  /** Models by provider. */
  readonly catalog: Readonly<Record<string, readonly LlmCatalogModel[]>>;
  readonly defaults: Readonly<Record<string, { research: string; synthesis: string }>>;
  /** Each provider's page about its models. */
  readonly docs: Readonly<Record<string, string>>;
  /** Whether the operator's own key pays for a provider. */
  readonly platformAvailable: Readonly<Record<string, boolean>>;
  /** Where a question goes now, which isn't always where the owner wants it; null without any key. */
  readonly answering: { provider: string; model: string } | null;
  /** Model choices with a name. */
  readonly profiles: readonly {
    id: string;
    label: string;
    description: string;
    provider: string;
    researchModel: string;
    synthesisModel: string;
    /** Runs only on the owner's own key. */
    requiresByok: boolean;
    isDefault: boolean;
    /** Somebody's key can pay for it. */
    available: boolean;
  }[];
  readonly defaultProfileId: string;
};

type LlmSettingsChange = {
  llmProfile?: string;
  llmProvider?: string;
  researchModel?: string;
  synthesisModel?: string;
  apiKey?: string;
  clearApiKey?: true;
};

export const preferenceRoutes = {
  /** Null for an owner who hasn't saved any. */
  getPreferences: coreRoute<object, ApiPreferences | null>()('GET', '/cofounder/preferences'),
  /** Members that are left out stay as they are stored. */
  upsertPreferences: coreRoute<Partial<ApiPreferences>, ApiPreferences>()(
    'PUT',
    '/cofounder/preferences',
  ),
  getLlmModels: coreRoute<object, LlmCatalogReply>()('GET', '/cofounder/llm/models'),
  putLlmSettings: coreRoute<LlmSettingsChange, ApiPreferences>()('PUT', '/cofounder/llm/settings'),
};
