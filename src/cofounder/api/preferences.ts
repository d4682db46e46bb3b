/** Reading and changing the owner's settings of the co-founder, its models among them. */

import { randomBytes } from 'node:crypto';
import { isLlmProviderId } from '#common/llm-providers.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { parseBriefTopics } from '../context/brief-topics.ts';
import {
  ALERT_SEVERITIES,
  BRIEFING_LENGTHS,
  mapPreferences,
  normalizePolicyRules,
  PROACTIVE_MODES,
  SIGNAL_SEVERITIES,
  sanitizePreferencesForApi,
  withProfileModels,
} from '../context/preferences.ts';
import { normalizeSpecialistAgents } from '../context/specialist-agents.ts';
import { encryptApiKey } from '../models/api-key-cipher.ts';
import {
  buildLlmCatalogApiResponse,
  type LlmPatch,
  type LlmPatchResult,
  LlmSettingsError,
  replaceRetiredModelId,
  validateLlmPatch,
} from '../models/llm-catalog.ts';

const TABLE = 'cofounder_preferences';

/** Hosted databases of earlier versions lack some or all of these: the other settings are saved then. */
const LATER_COLUMNS = [/^specialist_agents$/, /^alerts_/, /^(?:specialist_agents$|alerts_)/];

type DatabaseError = { code?: string; message: string };

export async function getPreferences(c: ServerContext): Promise<Response> {
  const { row, failure } = await readRow(ownerOf(c));
  if (failure) return error(c, 'DB_ERROR', failure.message, 500);
  return row ? replyWith(c, row) : ok(c, null);
}

/** Fields with values that they can't have are left out; the others are saved. */
export async function upsertPreferences(c: ServerContext): Promise<Response> {
  const ownerEmail = ownerOf(c);
  const stored = await readRow(ownerEmail);
  if (stored.failure) return error(c, 'DB_ERROR', stored.failure.message, 500);
  const changes = patchFrom(c.get('body'), stored.row ?? {});
  if (stored.row && Object.keys(changes).length === 0) return replyWith(c, stored.row);

  const patch = { owner_email: ownerEmail, ...changes };
  let written = await writeRow(patch);
  for (const columns of LATER_COLUMNS) {
    if (!isMissingColumnError(written.failure)) break;
    written = await writeRow(without(patch, columns));
  }
  if (!written.row) return error(c, 'DB_ERROR', written.failure.message, 500);
  return replyWith(c, written.row);
}

export async function getLlmModels(c: ServerContext): Promise<Response> {
  const { row } = await readRow(ownerOf(c));
  return ok(c, await buildLlmCatalogApiResponse(Boolean(row?.llm_api_key_encrypted)));
}

export async function putLlmSettings(c: ServerContext): Promise<Response> {
  const ownerEmail = ownerOf(c);
  const { row, failure } = await readRow(ownerEmail);
  if (failure) return error(c, 'DB_ERROR', failure.message, 500);
  const { apiKey, clearApiKey, ...choice } = llmPatchFrom(c.get('body'));
  const prefs = mapPreferences(row ?? {});
  const hasByok = Boolean(prefs.llmApiKeyEncrypted);

  let accepted: LlmPatchResult;
  try {
    accepted = await validateLlmPatch(
      { ...choice, apiKey, clearApiKey },
      // Without a profile of its own the row keeps its models, so the default one doesn't count.
      { ...prefs, llmProfile: textOf(row?.llm_profile), hasByok },
      { hasByok, incomingApiKey: Boolean(apiKey) },
    );
  } catch (refusal) {
    if (refusal instanceof LlmSettingsError) return error(c, refusal.code, refusal.message, 400);
    throw refusal;
  }

  const sealedKey = apiKey ? encryptApiKey(apiKey) : null;
  if (apiKey && !sealedKey) {
    const message = 'Server cannot store API keys securely (COFOUNDER_CREDENTIALS_SECRET missing).';
    return error(c, 'NOT_CONFIGURED', message, 503);
  }
  const written = await writeRow({
    owner_email: ownerEmail,
    llm_provider: accepted.provider,
    research_model: accepted.researchModel,
    synthesis_model: accepted.synthesisModel,
    ...((accepted.clearProfile || accepted.profileId) && { llm_profile: accepted.profileId }),
    ...((sealedKey || clearApiKey || accepted.clearApiKey) && { llm_api_key_encrypted: sealedKey }),
  });
  if (!written.row) return error(c, 'DB_ERROR', written.failure.message, 500);
  return replyWith(c, written.row);
}

const ownerOf = (c: ServerContext) => c.get('orvantaWebUser').email;

async function replyWith(c: ServerContext, row: LooseRecord): Promise<Response> {
  const prefs = await withProfileModels(mapPreferences(row), row.llm_profile);
  return ok(c, sanitizePreferencesForApi(prefs));
}

async function readRow(
  ownerEmail: string,
): Promise<{ row: LooseRecord | null; failure: DatabaseError | null }> {
  const { data, error: failure } = await supabase
    .from(TABLE)
    .select('*')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return { row: data, failure };
}

type Written = { row: LooseRecord; failure: null } | { row: null; failure: DatabaseError };

async function writeRow(patch: LooseRecord): Promise<Written> {
  const { data, error: failure } = await supabase
    .from(TABLE)
    .upsert(patch, { onConflict: 'owner_email' })
    .select()
    .single();
  return failure ? { row: null, failure } : { row: data, failure: null };
}

function isMissingColumnError(failure: DatabaseError | null): boolean {
  return failure?.code === '42703' || failure?.code === 'PGRST204';
}

const without = (patch: LooseRecord, columns: RegExp): LooseRecord =>
  Object.fromEntries(Object.entries(patch).filter(([column]) => !columns.test(column)));

/** How a field of the request becomes a column; undefined leaves the column as it is. */
type FieldRule = readonly [field: string, column: string, read: (value: unknown) => unknown];

const text = (value: unknown) => textOf(value) ?? undefined;
const flag = (value: unknown) => Boolean(value);
const texts = (value: unknown) => (Array.isArray(value) ? value.map(String) : undefined);
const oneOf = (values: readonly string[]) => (value: unknown) =>
  values.find((each) => each === value);
const wholeNumber = (min: number, max: number) => (value: unknown) => {
  const number = numberOf(value);
  return Number.isInteger(number) && number >= min && number <= max ? number : undefined;
};
const numberOrNull = (value: unknown) => {
  const number = numberOf(value);
  return Number.isFinite(number) ? number : null;
};
const model = (value: unknown) => {
  const id = textOf(value);
  return id ? replaceRetiredModelId(id) : undefined;
};

const FIELDS: readonly FieldRule[] = [
  ['enabled', 'enabled', flag],
  ['timezone', 'timezone', text],
  ['scheduleCrons', 'schedule_crons', texts],
  ['agentMode', 'agent_mode', text],
  ['personaPreset', 'persona_preset', text],
  ['personaPrompt', 'persona_prompt', textOf],
  ['enabledIntegrations', 'enabled_integrations', texts],
  ['autoApproveTypes', 'auto_approve_types', texts],
  ['specialistAgents', 'specialist_agents', normalizeSpecialistAgents],
  ['autopilotLevel', 'autopilot_level', wholeNumber(0, 4)],
  ['analysisDepth', 'analysis_depth', text],
  ['briefingLanguage', 'briefing_language', text],
  ['personalityProfile', 'personality_profile', text],
  ['briefingLength', 'briefing_length', oneOf(BRIEFING_LENGTHS)],
  [
    'briefingExcludeTopics',
    'briefing_exclude_topics',
    (value) => (Array.isArray(value) ? parseBriefTopics(value) : undefined),
  ],
  ['publicDiaryEnabled', 'public_diary_enabled', flag],
  ['proactiveMode', 'proactive_mode', oneOf(PROACTIVE_MODES)],
  ['minSignalSeverity', 'min_signal_severity', oneOf(SIGNAL_SEVERITIES)],
  ['alertsEnabled', 'alerts_enabled', flag],
  ['alertsMinSeverity', 'alerts_min_severity', oneOf(ALERT_SEVERITIES)],
  ['alertsMaxPerDay', 'alerts_max_per_day', wholeNumber(0, 10)],
  ['portfolioScheduleCrons', 'portfolio_schedule_crons', texts],
  ['portfolioEnabled', 'portfolio_enabled', flag],
  ['runwayFloorMonths', 'runway_floor_months', numberOrNull],
  ['paybackCeilingMonths', 'payback_ceiling_months', numberOrNull],
  ['llmProvider', 'llm_provider', (value) => (isLlmProviderId(value) ? value : undefined)],
  ['researchModel', 'research_model', model],
  ['synthesisModel', 'synthesis_model', model],
  ['policyRules', 'policy_rules', normalizePolicyRules],
];

function patchFrom(body: LooseRecord, stored: LooseRecord): LooseRecord {
  const patch: LooseRecord = quietHoursFrom(body);
  for (const [field, column, read] of FIELDS) {
    const value = body[field] === undefined ? undefined : read(body[field]);
    if (value !== undefined) patch[column] = value;
  }
  if (patch.public_diary_enabled && !stored.public_diary_slug) {
    patch.public_diary_slug = generateDiarySlug();
  }
  // The owner's key belongs to the provider that is left, and would be sent to the new one.
  const isNewProvider =
    patch.llm_provider && patch.llm_provider !== mapPreferences(stored).llmProvider;
  if (isNewProvider && stored.llm_api_key_encrypted) patch.llm_api_key_encrypted = null;
  return patch;
}

/** Both ends or neither; a null end means that there are no quiet hours. */
function quietHoursFrom({ alertsQuietStart, alertsQuietEnd }: LooseRecord): LooseRecord {
  if (alertsQuietStart === undefined || alertsQuietEnd === undefined) return {};
  if (alertsQuietStart === null || alertsQuietEnd === null) {
    return { alerts_quiet_start: null, alerts_quiet_end: null };
  }
  const hour = wholeNumber(0, 23);
  const [start, end] = [hour(alertsQuietStart), hour(alertsQuietEnd)];
  const isValid = start !== undefined && end !== undefined;
  return isValid ? { alerts_quiet_start: start, alerts_quiet_end: end } : {};
}

/** Only members that the request has: each counts as a choice, also an empty one. */
function llmPatchFrom(body: LooseRecord): LlmPatch {
  const choice = (['llmProfile', 'llmProvider', 'researchModel', 'synthesisModel'] as const)
    .filter((name) => body[name] !== undefined)
    .map((name) => [name, textOf(body[name])]);
  return {
    ...Object.fromEntries(choice),
    apiKey: textOf(body.apiKey)?.trim() || null,
    clearApiKey: body.clearApiKey === true,
  };
}

function textOf(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

function numberOf(value: unknown): number {
  if (typeof value === 'number') return value;
  return typeof value === 'string' && value.trim() ? Number(value) : Number.NaN;
}

/** Public, so it tells nothing about the owner. */
function generateDiarySlug(): string {
  return randomBytes(9).toString('base64url');
}
