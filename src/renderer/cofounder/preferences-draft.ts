/**
 * The owner's settings as the pages edit them: a whole record, filled with defaults. A stored record
 * may come with the API's names, with those of its table, or with some of each.
 */

import type { ApiPreferences } from '#cofounder/context/preferences.ts';
import { LLM_PROVIDER_LABELS } from '#common/llm-providers.ts';
import type { LlmCatalogReply } from './data/preferences.ts';

export type PreferencesPatch = Pick<
  ApiPreferences,
  | 'enabled'
  | 'timezone'
  | 'scheduleCrons'
  | 'agentMode'
  | 'personaPreset'
  | 'personaPrompt'
  | 'enabledIntegrations'
  | 'autoApproveTypes'
  | 'autopilotLevel'
  | 'specialistAgents'
  | 'analysisDepth'
  | 'briefingLanguage'
  | 'personalityProfile'
  | 'briefingLength'
  | 'briefingExcludeTopics'
  | 'publicDiaryEnabled'
  | 'proactiveMode'
  | 'minSignalSeverity'
  | 'portfolioEnabled'
  | 'portfolioScheduleCrons'
  | 'policyRules'
>;

/** What a stored record means that lacks a field. */
const fieldDefaults = (): PreferencesPatch => ({
  enabled: true,
  timezone: 'UTC',
  scheduleCrons: [],
  agentMode: 'read',
  personaPreset: 'default',
  personaPrompt: null,
  enabledIntegrations: [],
  autoApproveTypes: [],
  autopilotLevel: 1,
  specialistAgents: [],
  analysisDepth: 'standard',
  briefingLanguage: 'auto',
  personalityProfile: 'balanced',
  briefingLength: 'standard',
  briefingExcludeTopics: [],
  publicDiaryEnabled: false,
  proactiveMode: 'mixed',
  minSignalSeverity: 'medium',
  portfolioEnabled: true,
  portfolioScheduleCrons: ['0 8 * * 1'],
  policyRules: [],
});

/** Nothing is stored yet: a brief every morning. */
export const defaultPreferencesPatch = (): PreferencesPatch => ({
  ...fieldDefaults(),
  scheduleCrons: ['0 8 * * *'],
});

type StoredPreferences = Readonly<Record<string, unknown>>;

/** The value under either name; only a missing one and null give way to the next. */
export function field<Value>(
  record: StoredPreferences,
  name: string,
  column: string,
  fallback: Value,
): Value {
  return (record[name] ?? record[column] ?? fallback) as Value;
}

const columnOf = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

export function preferencesApiToPatch(record: StoredPreferences): PreferencesPatch {
  const fields = Object.entries(fieldDefaults()).map(([name, fallback]) => [
    name,
    field(record, name, columnOf(name), fallback),
  ]);
  return Object.fromEntries(fields);
}

export function readPublicDiarySlug(record: StoredPreferences): string | null {
  return field(record, 'publicDiarySlug', 'public_diary_slug', '') || null;
}

export type LlmSettings = {
  llmProvider: string;
  llmProfile: string;
  researchModel: string;
  synthesisModel: string;
  /** The key itself never leaves the server's side. */
  hasLlmApiKey: boolean;
};

export function readLlmSettingsFromPrefs(record: StoredPreferences): LlmSettings {
  return {
    llmProvider: field(record, 'llmProvider', 'llm_provider', 'deepseek'),
    llmProfile: field(record, 'llmProfile', 'llm_profile', 'fast'),
    researchModel: field(record, 'researchModel', 'research_model', 'deepseek-chat'),
    synthesisModel: field(record, 'synthesisModel', 'synthesis_model', 'deepseek-chat'),
    hasLlmApiKey: Boolean(field(record, 'hasLlmApiKey', 'has_llm_api_key', false)),
  };
}

/** Without stored settings a provider's own defaults count. */
export function currentLlmSettings(
  preferences: StoredPreferences | null,
  { defaults }: Pick<LlmCatalogReply, 'defaults'>,
): LlmSettings {
  const settings = readLlmSettingsFromPrefs(preferences ?? {});
  const models = preferences ? undefined : defaults[settings.llmProvider];
  if (!models) return settings;
  return { ...settings, researchModel: models.research, synthesisModel: models.synthesis };
}

const ownMember = <Value>(record: Readonly<Record<string, Value>> | undefined, name: string) =>
  record && Object.hasOwn(record, name) ? record[name] : undefined;

export function llmProviderLabel(
  catalog: Pick<LlmCatalogReply, 'providerLabels'> | undefined,
  providerId: string,
): string {
  return (
    ownMember(catalog?.providerLabels, providerId) ??
    ownMember(LLM_PROVIDER_LABELS, providerId) ??
    providerId
  );
}

export function llmModelLabel(
  catalog: Pick<LlmCatalogReply, 'catalog'> | undefined,
  providerId: string,
  modelId: string,
): string {
  const models = ownMember(catalog?.catalog, providerId);
  return models?.find(({ id }) => id === modelId)?.label ?? modelId;
}
