/**
 * The owner's settings as the pages edit them: a whole record, filled with defaults. A stored record
 * may come with the API's names, with those of its table, or with some of each.
 */

import type { LlmCatalogReply } from '#common/api/preferences.ts';
import {
  type ApiPreferences,
  type CofounderPreferences,
  FIRST_SCHEDULE_CRONS,
  preferenceColumn,
  preferenceDefaults,
} from '#common/cofounder-preferences.ts';
import { LLM_PROVIDER_LABELS } from '#common/llm-providers.ts';
import { ownTimeZone } from '#common/time-zones.ts';

/** The integrations page keeps the list of integrations, which may grow while the settings are open. */
const DRAFT_FIELDS = [
  'enabled',
  'timezone',
  'scheduleCrons',
  'agentMode',
  'personaPreset',
  'personaPrompt',
  'autoApproveTypes',
  'autopilotLevel',
  'specialistAgents',
  'analysisDepth',
  'briefingLanguage',
  'personalityProfile',
  'briefingLength',
  'briefingExcludeTopics',
  'publicDiaryEnabled',
  'proactiveMode',
  'minSignalSeverity',
  'portfolioEnabled',
  'portfolioScheduleCrons',
  'policyRules',
] as const;

export type PreferencesPatch = Pick<ApiPreferences, (typeof DRAFT_FIELDS)[number]>;

/** Nothing is stored yet. */
export const defaultPreferencesPatch = (): PreferencesPatch => ({
  ...preferencesApiToPatch({}),
  timezone: ownTimeZone(),
  scheduleCrons: [...FIRST_SCHEDULE_CRONS],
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

function readFields<Name extends keyof CofounderPreferences>(
  record: StoredPreferences,
  names: readonly Name[],
): Pick<CofounderPreferences, Name> {
  const defaults = preferenceDefaults();
  const fields = names.map((name) => [
    name,
    field(record, name, preferenceColumn(name), defaults[name]),
  ]);
  return Object.fromEntries(fields);
}

export const preferencesApiToPatch = (record: StoredPreferences): PreferencesPatch =>
  readFields(record, DRAFT_FIELDS);

export function readPublicDiarySlug(record: StoredPreferences): string | null {
  return field(record, 'publicDiarySlug', 'public_diary_slug', '') || null;
}

const LLM_FIELDS = ['llmProvider', 'llmProfile', 'researchModel', 'synthesisModel'] as const;

export type LlmSettings = Pick<ApiPreferences, (typeof LLM_FIELDS)[number] | 'hasLlmApiKey'>;

export const readLlmSettingsFromPrefs = (record: StoredPreferences): LlmSettings => ({
  ...readFields(record, LLM_FIELDS),
  hasLlmApiKey: Boolean(field(record, 'hasLlmApiKey', 'has_llm_api_key', false)),
});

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
