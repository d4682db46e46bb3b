/**
 * How each setting is read, whether from its column or from a change: undefined is a value that it can't
 * have, which leaves the default or what was stored.
 */

import {
  type CofounderPreferences,
  PREFERENCE_CHOICES,
  preferenceColumn,
  preferenceDefaults,
} from '#common/cofounder-preferences.ts';
import type { RowChanges } from '#common/database.ts';
import { isLlmProviderId } from '#common/llm-providers.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { replaceRetiredModelId } from '../models/model-ids.ts';
import { parseBriefTopics } from './brief-topics.ts';
import { normalizePolicyRules } from './policy-rules.ts';
import { normalizeSpecialistAgents } from './specialist-agents.ts';

type Readers = {
  [Field in keyof CofounderPreferences]: (
    value: unknown,
  ) => CofounderPreferences[Field] | undefined;
};

const text = (value: unknown) =>
  value === null || value === undefined || value === '' ? undefined : String(value);
const textOrNull = (value: unknown) => text(value) ?? null;
const flag = (value: unknown) => (value === null ? undefined : Boolean(value));
const texts = (value: unknown) => (Array.isArray(value) ? value.map(String) : undefined);
const list =
  <Item>(read: (value: unknown) => Item[]) =>
  (value: unknown) =>
    Array.isArray(value) ? read(value) : undefined;
const model = (value: unknown) => {
  const id = text(value);
  return id && replaceRetiredModelId(id);
};

const oneOf =
  <Value extends string>(choices: readonly Value[]) =>
  (value: unknown) =>
    choices.find((choice) => choice === value);

const numberOf = (value: unknown) => (text(value)?.trim() ? Number(value) : Number.NaN);
const numberOrNull = (value: unknown) => {
  const number = numberOf(value);
  return Number.isFinite(number) ? number : null;
};
const wholeNumber = (min: number, max: number) => (value: unknown) => {
  const number = numberOf(value);
  return Number.isInteger(number) && number >= min && number <= max ? number : undefined;
};
const hourOrNull = (value: unknown) => wholeNumber(0, 23)(value) ?? null;

const READERS: Readers = {
  id: text,
  ownerEmail: text,
  enabled: flag,
  timezone: text,
  scheduleCrons: texts,
  agentMode: oneOf(PREFERENCE_CHOICES.agentMode),
  personaPreset: text,
  personaPrompt: textOrNull,
  enabledIntegrations: texts,
  autoApproveTypes: texts,
  autopilotLevel: wholeNumber(0, 4),
  specialistAgents: list(normalizeSpecialistAgents),
  analysisDepth: oneOf(PREFERENCE_CHOICES.analysisDepth),
  briefingLanguage: oneOf(PREFERENCE_CHOICES.briefingLanguage),
  personalityProfile: oneOf(PREFERENCE_CHOICES.personalityProfile),
  briefingLength: oneOf(PREFERENCE_CHOICES.briefingLength),
  briefingExcludeTopics: list(parseBriefTopics),
  publicDiaryEnabled: flag,
  publicDiarySlug: textOrNull,
  proactiveMode: oneOf(PREFERENCE_CHOICES.proactiveMode),
  minSignalSeverity: oneOf(PREFERENCE_CHOICES.minSignalSeverity),
  alertsEnabled: flag,
  alertsMinSeverity: oneOf(PREFERENCE_CHOICES.alertsMinSeverity),
  alertsMaxPerDay: wholeNumber(0, 10),
  alertsQuietStart: hourOrNull,
  alertsQuietEnd: hourOrNull,
  llmProvider: (value) => (isLlmProviderId(value) ? value : undefined),
  llmApiKeyEncrypted: textOrNull,
  llmProfile: text,
  researchModel: model,
  synthesisModel: model,
  portfolioScheduleCrons: texts,
  portfolioEnabled: flag,
  runwayFloorMonths: numberOrNull,
  paybackCeilingMonths: numberOrNull,
  policyRules: list(normalizePolicyRules),
};

const FIELDS = Object.keys(READERS) as (keyof CofounderPreferences)[];

/** Rows may hold more than what is accepted today: these count as the nearest that is. */
const LIMITS: { readonly [Field in keyof CofounderPreferences]?: readonly [number, number] } = {
  alertsMaxPerDay: [0, 10],
  alertsQuietStart: [0, 23],
  alertsQuietEnd: [0, 23],
};

function withinLimits(field: keyof CofounderPreferences, value: unknown): unknown {
  const limits = LIMITS[field];
  const number = numberOf(value);
  if (!limits || !Number.isInteger(number)) return value;
  return Math.min(Math.max(number, limits[0]), limits[1]);
}

/** Each field is read by itself, so a malformed one costs no other. */
export function mapPreferences(row: LooseRecord): CofounderPreferences {
  const stored = FIELDS.map((field) => {
    const value = row[preferenceColumn(field)];
    return [field, value === undefined ? undefined : READERS[field](withinLimits(field, value))];
  }).filter(([, value]) => value !== undefined);
  return { ...preferenceDefaults(), ...Object.fromEntries(stored) };
}

/** What the owner sets by changing the settings; the rest has ways of its own. */
const CHANGEABLE = FIELDS.filter(
  (field) =>
    ![
      ...['id', 'ownerEmail', 'publicDiarySlug', 'llmApiKeyEncrypted', 'llmProfile'],
      // Only both together.
      ...['alertsQuietStart', 'alertsQuietEnd'],
    ].includes(field),
);

/** The columns that a change writes. */
export function changedColumns(change: LooseRecord): RowChanges<'cofounder_preferences'> {
  const columns = CHANGEABLE.map((field) => [
    preferenceColumn(field),
    change[field] === undefined ? undefined : READERS[field](change[field]),
  ]).filter(([, value]) => value !== undefined);
  return { ...Object.fromEntries(columns), ...quietHours(change) };
}

/** Both ends or neither; a null end means that there are no quiet hours. */
function quietHours({
  alertsQuietStart,
  alertsQuietEnd,
}: LooseRecord): RowChanges<'cofounder_preferences'> {
  if (alertsQuietStart === undefined || alertsQuietEnd === undefined) return {};
  if (alertsQuietStart === null || alertsQuietEnd === null) {
    return { alerts_quiet_start: null, alerts_quiet_end: null };
  }
  const [start, end] = [hourOrNull(alertsQuietStart), hourOrNull(alertsQuietEnd)];
  return start === null || end === null ? {} : { alerts_quiet_start: start, alerts_quiet_end: end };
}
