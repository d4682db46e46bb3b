/** An owner's settings of the co-founder: their values, and what counts where nothing is stored. */

import type { CamelCased } from './camel-cased.ts';
import type { TableRow } from './database.ts';
import { DEFAULT_LLM_PROVIDER } from './llm-providers.ts';
import type { LooseRecord } from './loose-values.ts';

/** What the settings with a fixed choice can be. */
export const PREFERENCE_CHOICES = {
  agentMode: ['read', 'write'],
  analysisDepth: ['quick', 'standard', 'deep'],
  briefingLanguage: ['auto', 'en', 'tr', 'es', 'de', 'fr', 'pt', 'ja'],
  personalityProfile: [
    'balanced',
    'blunt_advisor',
    'friendly_mentor',
    'indie_hacker',
    'tavik_analytical',
    'yc_partner',
  ],
  briefingLength: ['short', 'standard', 'detailed'],
  proactiveMode: ['mixed', 'event_only', 'off'],
  minSignalSeverity: ['low', 'medium', 'high', 'critical'],
  alertsMinSeverity: ['high', 'critical'],
} as const;

type Choice<Field extends keyof typeof PREFERENCE_CHOICES> =
  (typeof PREFERENCE_CHOICES)[Field][number];

/** From so many apps on, one message a channel tells of all in place of a briefing each. */
export const APPS_FOR_DIGEST = 6;

/** Topics that an owner can keep out of the briefings. */
export const BRIEF_TOPICS = ['revenue'] as const;
export type BriefTopic = (typeof BRIEF_TOPICS)[number];

export type SpecialistAgentId =
  | 'ads'
  | 'aso'
  | 'product_intelligence'
  | 'release_intelligence'
  | 'engineering_intelligence'
  | 'social_media';

export type SpecialistAgentInstall = {
  id: SpecialistAgentId;
  enabled: boolean;
  installedAt: string | null;
  profileImageUrl: string | null;
  /** The apps it runs for; every app when absent. */
  appIds?: string[];
  /** The owner's autopilot cap for it, 0 to 4. */
  maxAutopilotLevel?: number;
  config?: LooseRecord;
};

export const POLICY_EFFECTS = ['block', 'require_approval', 'log'] as const;

export type PolicyRule = {
  id: string;
  label: string;
  effect: (typeof POLICY_EFFECTS)[number];
  /** Empty means every type. */
  actionTypes: string[];
  /** One of them must occur in the action's text; empty means every action. */
  keywords: string[];
  enabled: boolean;
};

export type CofounderPreferences = {
  id: string;
  ownerEmail: string;
  enabled: boolean;
  /** IANA name; schedules and quiet hours are read in it. */
  timezone: string;
  /** When the daily brief runs. */
  scheduleCrons: string[];
  /** With "read" every outside action waits for approval. */
  agentMode: Choice<'agentMode'>;
  personaPreset: string;
  /** The owner's own instructions for the agent. */
  personaPrompt: string | null;
  enabledIntegrations: string[];
  /** Action types that run without review. */
  autoApproveTypes: string[];
  /** 0 to 4. */
  autopilotLevel: number;
  specialistAgents: SpecialistAgentInstall[];
  analysisDepth: Choice<'analysisDepth'>;
  briefingLanguage: Choice<'briefingLanguage'>;
  personalityProfile: Choice<'personalityProfile'>;
  briefingLength: Choice<'briefingLength'>;
  briefingExcludeTopics: BriefTopic[];
  publicDiaryEnabled: boolean;
  publicDiarySlug: string | null;
  /**
   * "mixed": scheduled briefs take up open signals, urgent ones start a run and alerts at once;
   * "event_only": signals start runs, nothing is scheduled, no alerts; "off": scheduled briefs alone.
   */
  proactiveMode: Choice<'proactiveMode'>;
  /** The least severe signal that counts. */
  minSignalSeverity: Choice<'minSignalSeverity'>;
  alertsEnabled: boolean;
  alertsMinSeverity: Choice<'alertsMinSeverity'>;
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

/** As pages see them: whether there is a key, never the key. */
export type ApiPreferences = Omit<CofounderPreferences, 'llmApiKeyEncrypted'> & {
  hasLlmApiKey: boolean;
  /** Somebody has set the time zone: until then it is UTC. */
  hasTimezone: boolean;
};

const DEFAULT_MODEL = 'deepseek-v4-pro';

/** What a stored record means that lacks a setting; new lists at each call. */
export const preferenceDefaults = (): CofounderPreferences => ({
  id: '',
  ownerEmail: '',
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
  publicDiarySlug: null,
  proactiveMode: 'mixed',
  minSignalSeverity: 'medium',
  alertsEnabled: true,
  alertsMinSeverity: 'high',
  alertsMaxPerDay: 3,
  alertsQuietStart: 22,
  alertsQuietEnd: 8,
  llmProvider: DEFAULT_LLM_PROVIDER,
  llmApiKeyEncrypted: null,
  llmProfile: 'fast',
  researchModel: DEFAULT_MODEL,
  synthesisModel: DEFAULT_MODEL,
  portfolioScheduleCrons: ['0 8 * * 1'],
  portfolioEnabled: true,
  runwayFloorMonths: null,
  paybackCeilingMonths: null,
  policyRules: [],
});

/** When the daily brief runs for an owner who hasn't chosen: every morning. */
export const FIRST_SCHEDULE_CRONS: readonly string[] = ['0 8 * * *'];

/** The column of a setting: `agentMode` lies in `agent_mode`. */
export const preferenceColumn = (
  field: keyof CamelCased<TableRow<'cofounder_preferences'>>,
): string => field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
