/** An owner's settings of the co-founder, read from one row with the same defaults for everybody. */

import { DEFAULT_LLM_PROVIDER, isLlmProviderId } from '#common/llm-providers.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import {
  type LlmCatalogSnapshot,
  loadLlmCatalog,
  replaceRetiredModelId,
} from '../models/llm-catalog.ts';
import { type BriefTopic, parseBriefTopics } from './brief-topics.ts';
import { normalizePolicyRules, type PolicyRule } from './policy-rules.ts';
import { normalizeSpecialistAgents, type SpecialistAgentInstall } from './specialist-agents.ts';

export { normalizePolicyRules, type PolicyRule } from './policy-rules.ts';

const VALID_LANGUAGES = ['auto', 'en', 'tr', 'es', 'de', 'fr', 'pt', 'ja'] as const;
const VALID_PERSONALITIES = [
  'balanced',
  'blunt_advisor',
  'friendly_mentor',
  'indie_hacker',
  'tavik_analytical',
  'yc_partner',
] as const;

/** What the API takes, too. */
export const BRIEFING_LENGTHS = ['short', 'standard', 'detailed'] as const;
export const PROACTIVE_MODES = ['mixed', 'event_only', 'off'] as const;
export const SIGNAL_SEVERITIES = ['low', 'medium', 'high', 'critical'] as const;
export const ALERT_SEVERITIES = ['high', 'critical'] as const;

export type BriefingLanguage = (typeof VALID_LANGUAGES)[number];
export type PersonalityProfile = (typeof VALID_PERSONALITIES)[number];

export type CofounderPreferences = {
  id: string;
  ownerEmail: string;
  enabled: boolean;
  /** IANA name; schedules and quiet hours are read in it. */
  timezone: string;
  /** When the daily brief runs. */
  scheduleCrons: string[];
  /** With "read" every outside action waits for approval. */
  agentMode: 'read' | 'write';
  personaPreset: string;
  /** The owner's own instructions for the agent. */
  personaPrompt: string | null;
  enabledIntegrations: string[];
  /** Action types that run without review. */
  autoApproveTypes: string[];
  /** 0 to 4. */
  autopilotLevel: number;
  specialistAgents: SpecialistAgentInstall[];
  analysisDepth: 'quick' | 'standard' | 'deep';
  briefingLanguage: BriefingLanguage;
  personalityProfile: PersonalityProfile;
  briefingLength: (typeof BRIEFING_LENGTHS)[number];
  briefingExcludeTopics: BriefTopic[];
  publicDiaryEnabled: boolean;
  publicDiarySlug: string | null;
  /**
   * "mixed": scheduled briefs take up open signals, urgent ones start a run and alerts at once;
   * "event_only": signals start runs, nothing is scheduled, no alerts; "off": scheduled briefs alone.
   */
  proactiveMode: (typeof PROACTIVE_MODES)[number];
  /** The least severe signal that counts. */
  minSignalSeverity: (typeof SIGNAL_SEVERITIES)[number];
  alertsEnabled: boolean;
  alertsMinSeverity: (typeof ALERT_SEVERITIES)[number];
  alertsMaxPerDay: number;
  /** The first quiet hour; null means none. */
  alertsQuietStart: number | null;
  /** The first hour after the quiet ones. */
  alertsQuietEnd: number | null;
  llmProvider: string;
  /** The owner's own key, sealed; never leaves the server side. */
  llmApiKeyEncrypted: string | null;
  llmProfile: string;
  researchModel: string;
  synthesisModel: string;
  portfolioScheduleCrons: string[];
  portfolioEnabled: boolean;
  runwayFloorMonths: number | null;
  paybackCeilingMonths: number | null;
  policyRules: PolicyRule[];
};

export type ApiPreferences = Omit<CofounderPreferences, 'llmApiKeyEncrypted'> & {
  hasLlmApiKey: boolean;
};

const DEFAULT_MODEL = 'deepseek-v4-pro';

export function mapPreferences(row: LooseRecord): CofounderPreferences {
  const text = (column: string) => (row[column] == null ? null : String(row[column]));
  const flag = (column: string, fallback: boolean) => Boolean(row[column] ?? fallback);
  const number = (column: string) => (row[column] == null ? null : Number(row[column]));
  const texts = (column: string, fallback: string[] = []) =>
    Array.isArray(row[column]) ? row[column].map(String) : fallback;
  const hour = (column: string, fallback: number) =>
    row[column] === undefined ? fallback : clampedInteger(row[column], 0, 23);
  const model = (column: string) => replaceRetiredModelId(text(column) ?? DEFAULT_MODEL);
  const autopilotLevel = number('autopilot_level') ?? 1;
  return {
    id: text('id') ?? '',
    ownerEmail: text('owner_email') ?? '',
    enabled: flag('enabled', true),
    timezone: text('timezone') ?? 'UTC',
    scheduleCrons: texts('schedule_crons'),
    agentMode: oneOf(row.agent_mode, ['read', 'write'], 'read'),
    personaPreset: text('persona_preset') ?? 'default',
    personaPrompt: text('persona_prompt'),
    enabledIntegrations: texts('enabled_integrations'),
    autoApproveTypes: texts('auto_approve_types'),
    autopilotLevel: [0, 1, 2, 3, 4].includes(autopilotLevel) ? autopilotLevel : 1,
    specialistAgents: normalizeSpecialistAgents(row.specialist_agents),
    analysisDepth: oneOf(row.analysis_depth, ['quick', 'standard', 'deep'], 'standard'),
    briefingLanguage: oneOf(row.briefing_language, VALID_LANGUAGES, 'auto'),
    personalityProfile: oneOf(row.personality_profile, VALID_PERSONALITIES, 'balanced'),
    briefingLength: oneOf(row.briefing_length, BRIEFING_LENGTHS, 'standard'),
    briefingExcludeTopics: parseBriefTopics(row.briefing_exclude_topics),
    publicDiaryEnabled: flag('public_diary_enabled', false),
    publicDiarySlug: text('public_diary_slug'),
    proactiveMode: oneOf(row.proactive_mode, PROACTIVE_MODES, 'mixed'),
    minSignalSeverity: oneOf(row.min_signal_severity, SIGNAL_SEVERITIES, 'medium'),
    alertsEnabled: row.alerts_enabled !== false,
    alertsMinSeverity: oneOf(row.alerts_min_severity, ALERT_SEVERITIES, 'high'),
    alertsMaxPerDay: clampedInteger(row.alerts_max_per_day, 0, 10) ?? 3,
    alertsQuietStart: hour('alerts_quiet_start', 22),
    alertsQuietEnd: hour('alerts_quiet_end', 8),
    llmProvider: isLlmProviderId(row.llm_provider) ? row.llm_provider : DEFAULT_LLM_PROVIDER,
    llmApiKeyEncrypted: text('llm_api_key_encrypted'),
    llmProfile: text('llm_profile') ?? 'fast',
    researchModel: model('research_model'),
    synthesisModel: model('synthesis_model'),
    portfolioScheduleCrons: texts('portfolio_schedule_crons', ['0 8 * * 1']),
    portfolioEnabled: flag('portfolio_enabled', true),
    runwayFloorMonths: number('runway_floor_months'),
    paybackCeilingMonths: number('payback_ceiling_months'),
    policyRules: normalizePolicyRules(row.policy_rules),
  };
}

function oneOf<Value extends string>(
  stored: unknown,
  values: readonly Value[],
  fallback: Value,
): Value {
  return values.find((value) => value === stored) ?? fallback;
}

function clampedInteger(value: unknown, min: number, max: number): number | null {
  if (value == null || value === '' || !Number.isInteger(Number(value))) return null;
  return Math.min(Math.max(Number(value), min), max);
}

/** What every answer of the API carries: whether there is a key, never the key. */
export function sanitizePreferencesForApi(prefs: CofounderPreferences): ApiPreferences {
  const { llmApiKeyEncrypted, ...shown } = prefs;
  return { ...shown, hasLlmApiKey: Boolean(llmApiKeyEncrypted) };
}

/**
 * The provider and models of the profile that the owner chose, `rawProfileId` being the row's own
 * `llm_profile`: a row without one keeps its models. The owner's own key pins them too.
 */
function applyProfileModels(
  prefs: CofounderPreferences,
  rawProfileId: unknown,
  catalog: LlmCatalogSnapshot,
): CofounderPreferences {
  const profileId = typeof rawProfileId === 'string' ? rawProfileId.trim() : '';
  if (!profileId || prefs.llmApiKeyEncrypted || catalog.source !== 'db') return prefs;
  const profile = catalog.profiles.find(({ id }) => id === profileId);
  if (!profile?.enabled || profile.requiresByok) return prefs;
  return {
    ...prefs,
    llmProfile: profile.id,
    llmProvider: profile.providerId,
    researchModel: profile.researchModelId,
    synthesisModel: profile.synthesisModelId,
  };
}

export async function withProfileModels(
  prefs: CofounderPreferences,
  rawProfileId: unknown,
): Promise<CofounderPreferences> {
  return applyProfileModels(prefs, rawProfileId, await loadLlmCatalog());
}

/** Null when the owner has no row, or it can't be read. */
export async function loadCofounderPreferences(
  ownerEmail: string,
): Promise<CofounderPreferences | null> {
  const { data } = await supabase
    .from('cofounder_preferences')
    .select('*')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data && withProfileModels(mapPreferences(data), data.llm_profile);
}

export async function ensureCofounderPreferences(
  ownerEmail: string,
): Promise<CofounderPreferences> {
  const existing = await loadCofounderPreferences(ownerEmail);
  if (existing) return existing;
  // Never merged: a row that couldn't be read just now may be switched off.
  const { data, error } = await supabase
    .from('cofounder_preferences')
    .upsert(
      { owner_email: ownerEmail, enabled: true },
      { onConflict: 'owner_email', ignoreDuplicates: true },
    )
    .select()
    .maybeSingle();
  if (data) return withProfileModels(mapPreferences(data), data.llm_profile);
  const createdByAnother = await loadCofounderPreferences(ownerEmail);
  if (createdByAnother) return createdByAnother;
  throw new Error(
    `Failed to ensure cofounder preferences for ${ownerEmail}: ${error?.message || 'unknown error'}`,
  );
}
