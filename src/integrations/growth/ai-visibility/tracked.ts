/** What the owner sets: how an app is scanned, its intents and prompts, and what became of the fixes. */

import type {
  AiVisibilityCatalogEntry,
  AiVisibilityFix,
  AiVisibilityModel,
  AiVisibilitySettings,
  AiVisibilitySettingsChange,
  AiVisibilityStatus,
  FixMeasure,
  ModelHealth,
  PromptStyle,
  TrackedStatus,
} from '#common/ai-visibility.ts';
import { type RowChanges, type TableRow, unlessRefused } from '#common/database.ts';
import { meanOfKnown } from '#common/figures.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { type AppInCountry, assistantsOf, getAppSettings, scopeOf } from './data-model.ts';
import { listAiVisibilityRuns, listIntentsWithMetrics } from './reports.ts';

/** Above this share of failed answers an assistant counts as degraded. */
const DEGRADED_SHARE = 0.2;

/** What an assistant did at the last scan tells nothing after a day. */
const HEALTH_MS = DAY_MS;

export const nextScanAfter = (scanAt: string, cadenceDays: number | null): string | null =>
  cadenceDays ? new Date(Date.parse(scanAt) + cadenceDays * DAY_MS).toISOString() : null;

/** Null for an app without settings: what switches AI visibility on is the set-up. */
export async function updateSettings(
  app: AppInCountry,
  change: AiVisibilitySettingsChange,
): Promise<AiVisibilitySettings | null> {
  const before = await getAppSettings(app);
  if (!before) return null;
  const cadence =
    change.scanCadenceDays === undefined ? before.scanCadenceDays : change.scanCadenceDays;
  await supabase
    .from('ai_visibility_app_settings')
    .update({
      ...(change.enabled !== undefined && { enabled: change.enabled }),
      ...(change.models !== undefined && { models: change.models }),
      ...(change.weeklyDigestEnabled !== undefined && {
        weekly_digest_enabled: change.weeklyDigestEnabled,
      }),
      scan_cadence_days: cadence,
      ...(before.lastScanAt && { next_scan_at: nextScanAfter(before.lastScanAt, cadence) }),
    })
    .match(scopeOf(app));
  return getAppSettings(app);
}

export async function getStatus(app: AppInCountry): Promise<AiVisibilityStatus> {
  const [settings, [latestRun = null]] = await Promise.all([
    getAppSettings(app),
    listAiVisibilityRuns(app, 1),
  ]);
  return {
    latestRun,
    setup: {
      enabled: settings?.enabled ?? false,
      scanCadenceDays: settings?.scanCadenceDays ?? null,
      lastScanAt: settings?.lastScanAt ?? null,
      nextScanAt: settings?.nextScanAt ?? null,
    },
    modelHealth: latestRun ? healthIn(latestRun) : {},
  };
}

/** A scan in which nothing worked tells of the connection, and not of the assistants. */
export function healthIn(
  run: NonNullable<AiVisibilityStatus['latestRun']>,
  now = Date.now(),
): AiVisibilityStatus['modelHealth'] {
  const { models, answersOk, answersFailed, failuresByModel = {}, completedAt } = run;
  if (!completedAt || answersOk === 0 || now - Date.parse(completedAt) > HEALTH_MS) return {};
  const askedOfEach = (answersOk + answersFailed) / Math.max(models.length, 1);
  const healthOf = (model: AiVisibilityModel): ModelHealth => {
    const share = (failuresByModel[model] ?? 0) / askedOfEach;
    return { status: share >= 1 ? 'down' : share > DEGRADED_SHARE ? 'degraded' : 'ok' };
  };
  return Object.fromEntries(models.map((model) => [model, healthOf(model)]));
}

/** Of all the owner's apps. */
export async function listCatalog(ownerEmail: string): Promise<AiVisibilityCatalogEntry[]> {
  const { data } = await supabase
    .from('ai_visibility_app_settings')
    .select('app_id, country, last_scan_at, last_bootstrap_at')
    .eq('owner_email', ownerEmail)
    .order('app_id')
    .order('country');
  return data.map((row) => ({
    appId: row.app_id,
    country: row.country,
    isReady: row.last_bootstrap_at !== null,
    lastScanAt: row.last_scan_at,
  }));
}

type IntentTexts = { label: string; description: string | null };

export async function addIntent(
  app: AppInCountry & { language: string },
  texts: IntentTexts,
): Promise<{ intentId: string }> {
  const { data } = await supabase
    .from('ai_visibility_intents')
    .insert({ ...scopeOf(app), ...texts, language: app.language, source: 'user' })
    .select('id')
    .single();
  return { intentId: data.id };
}

type Owned = Pick<AppInCountry, 'ownerEmail' | 'appId'>;
const ownedBy = ({ ownerEmail, appId }: Owned) => ({ owner_email: ownerEmail, app_id: appId });

/** Answers false for an intent that isn't this app's. */
export async function changeIntent(
  app: Owned,
  id: string,
  changes: Partial<IntentTexts & { status: TrackedStatus }>,
): Promise<boolean> {
  const changed = await unlessRefused(
    'no such value',
    supabase
      .from('ai_visibility_intents')
      .update(changes)
      .match({ ...ownedBy(app), id })
      .select('id'),
  );
  return (changed?.data.length ?? 0) > 0;
}

/** Null for an intent that isn't this app's. */
export async function addPrompt(
  app: AppInCountry,
  intentId: string,
  prompt: { text: string; style: PromptStyle },
): Promise<{ promptId: string } | null> {
  const intent = await unlessRefused(
    'no such value',
    supabase
      .from('ai_visibility_intents')
      .select('id')
      .match({ ...ownedBy(app), id: intentId })
      .maybeSingle(),
  );
  if (!intent?.data) return null;
  const { data } = await supabase
    .from('ai_visibility_prompts')
    .insert({ ...scopeOf(app), ...prompt, intent_id: intentId, source: 'user' })
    .select('id')
    .single();
  return { promptId: data.id };
}

/** Another question is a prompt of its own: what was answered before stays with the one that was asked. */
export async function changePrompt(
  app: Owned,
  id: string,
  changes: Partial<{ text: string; style: PromptStyle; status: TrackedStatus }>,
): Promise<boolean> {
  const prompts = () => supabase.from('ai_visibility_prompts');
  const own = { ...ownedBy(app), id };
  const found = await unlessRefused('no such value', prompts().select().match(own).maybeSingle());
  if (!found?.data) return false;
  const { id: _, ...before } = found.data;
  const isOther = changes.text !== undefined && changes.text !== before.text;
  if (isOther) await prompts().insert({ ...before, ...changes });
  await prompts()
    .update(isOther ? { status: 'archived' } : changes)
    .match(own);
  return true;
}

type FixRow = TableRow<'ai_visibility_fixes'>;

export const fixOf = (row: FixRow): AiVisibilityFix => ({
  id: row.id,
  kind: row.kind as AiVisibilityFix['kind'],
  status: row.status as AiVisibilityFix['status'],
  title: row.title,
  rationale: row.rationale ?? '',
  targetPrompt: row.target_prompt,
  targetUrl: row.target_url,
  baseline: row.baseline as FixMeasure | null,
  result: row.result as FixMeasure | null,
});

/** Newest first; of all intents unless one is named. */
export async function listFixes(
  app: AppInCountry,
  intentId: string | null = null,
): Promise<AiVisibilityFix[]> {
  const fixes = supabase
    .from('ai_visibility_fixes')
    .select()
    .match(scopeOf(app))
    .order('created_at', { ascending: false })
    .order('id');
  const found = await unlessRefused(
    'no such value',
    intentId ? fixes.eq('intent_id', intentId) : fixes,
  );
  return (found?.data ?? []).map(fixOf);
}

/** How the assistants see the app for an intent now, all of them together; null before any scan asked about it. */
export async function measureIntent(
  app: AppInCountry,
  intentId: string,
): Promise<FixMeasure | null> {
  const models = await assistantsOf(app);
  const intents = await Promise.all(models.map((model) => listIntentsWithMetrics(app, model)));
  const found = intents.flat().filter((one) => one.intentId === intentId);
  const visibilityPct = meanOfKnown(found.map((one) => one.visibilityPct));
  if (visibilityPct === null) return null;
  return { visibilityPct, avgPosition: meanOfKnown(found.map(({ positionAvg }) => positionAvg)) };
}

/** Waits from now on for its re-measurement. Null for a fix that isn't open any more. */
export async function shipFix(
  app: AppInCountry,
  id: string,
  targetUrl: string | null | undefined,
): Promise<AiVisibilityFix | null> {
  const open = { ...ownedBy(app), id, status: 'open' };
  const found = await unlessRefused(
    'no such value',
    supabase.from('ai_visibility_fixes').select('intent_id').match(open).maybeSingle(),
  );
  if (!found?.data) return null;
  const { intent_id: intentId } = found.data;
  return changeOpenFix(open, {
    status: 'shipped',
    shipped_at: new Date().toISOString(),
    baseline: intentId ? await measureIntent(app, intentId) : null,
    ...(targetUrl !== undefined && { target_url: targetUrl }),
  });
}

export const dismissFix = (app: Owned, id: string): Promise<AiVisibilityFix | null> =>
  changeOpenFix({ ...ownedBy(app), id, status: 'open' }, { status: 'dismissed' });

async function changeOpenFix(
  open: Pick<FixRow, 'owner_email' | 'app_id' | 'id' | 'status'>,
  changes: RowChanges<'ai_visibility_fixes'>,
): Promise<AiVisibilityFix | null> {
  const changed = await unlessRefused(
    'no such value',
    supabase.from('ai_visibility_fixes').update(changes).match(open).select().maybeSingle(),
  );
  return changed?.data ? fixOf(changed.data) : null;
}
