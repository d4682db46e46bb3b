/** What is kept of AI visibility: an app's settings, its intents, and the scans. */

import {
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityModel,
  type AiVisibilityRun,
  type AiVisibilitySettings,
  assistantsIn,
  type TrackedStatus,
} from '#common/ai-visibility.ts';
import { camelCased } from '#common/camel-cased.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { supabase } from '#server/database/client.ts';

/** The owner's app in one storefront; its id is the one of the owner's list. */
export type AppInCountry = { ownerEmail: string; appId: string; country: string };

/** An intent as it is stored; `AiVisibilityIntent` has its scores too. */
type TrackedIntent = {
  id: string;
  language: string | null;
  label: string;
  description: string | null;
  status: TrackedStatus;
  source: string | null;
  createdAt: string;
};

export const scopeOf = ({ ownerEmail, appId, country }: AppInCountry) => ({
  owner_email: ownerEmail,
  app_id: appId,
  country,
});

const SETTINGS_COLUMNS_BASE =
  'app_id, country, language, enabled, models, scan_cadence_days, next_scan_at, last_scan_at, last_bootstrap_at';

const SETTINGS_COLUMNS = `${SETTINGS_COLUMNS_BASE}, weekly_digest_enabled` as const;

type SettingsRow = Omit<
  TableRow<'ai_visibility_app_settings'>,
  'owner_email' | 'weekly_digest_enabled'
> & { weekly_digest_enabled?: boolean | null };

const rowToSettings = (row: SettingsRow): AiVisibilitySettings => ({
  ...camelCased(row),
  models: assistantsIn(row.models ?? []),
  weeklyDigestEnabled: row.weekly_digest_enabled ?? true,
});

/** Null for an app that AI visibility was never switched on for. */
export async function getAppSettings(app: AppInCountry): Promise<AiVisibilitySettings | null> {
  const settings = supabase.from('ai_visibility_app_settings');
  const answer =
    (await unlessRefused(
      'no such column',
      settings.select(SETTINGS_COLUMNS).match(scopeOf(app)).maybeSingle(),
    )) ?? (await settings.select(SETTINGS_COLUMNS_BASE).match(scopeOf(app)).maybeSingle());
  return answer.data && rowToSettings(answer.data);
}

/** Those that its scans ask. */
export async function assistantsOf(app: AppInCountry): Promise<readonly AiVisibilityModel[]> {
  const settings = await getAppSettings(app);
  return settings?.models.length ? settings.models : AI_VISIBILITY_MODEL_SLUGS;
}

/** All but the archived ones, newest first. */
export async function listIntents(app: AppInCountry): Promise<TrackedIntent[]> {
  const { data } = await supabase
    .from('ai_visibility_intents')
    .select('id, language, label, description, status, source, created_at')
    .match(scopeOf(app))
    .neq('status', 'archived')
    .order('created_at', { ascending: false })
    .order('id')
    .overrideTypes<{ status: TrackedStatus }>();
  return data.map(({ created_at: createdAt, ...intent }) => ({ ...intent, createdAt }));
}

export const RUN_SELECT =
  'id, trigger_source, models, status, prompts_total, answers_ok, answers_failed, started_at, completed_at, degraded_reason';

type RunRow = Omit<TableRow<'ai_visibility_runs'>, 'owner_email' | 'app_id' | 'country'>;

export const mapRunRow = (row: RunRow): AiVisibilityRun => ({
  ...camelCased(row),
  models: assistantsIn(row.models ?? []),
  status: row.status as AiVisibilityRun['status'],
  promptsTotal: row.prompts_total ?? 0,
  answersOk: row.answers_ok ?? 0,
  answersFailed: row.answers_failed ?? 0,
});

/** Answers in which nobody could read anything; a refusal is an answer too. */
export const FAILED_ANSWER_STATUSES = ['error', 'parse_failed'] as const;
export const GIVEN_ANSWER_STATUSES = ['ok', 'refusal'] as const;

/** Tables keep the assistant's name as a plain text. */
export type OfAssistant = { model_slug: AiVisibilityModel };
