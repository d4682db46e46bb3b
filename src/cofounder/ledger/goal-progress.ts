/** Keeps the goals' present values, and tells of a goal that falls behind. */

import { allRows } from '#common/all-rows.ts';
import { type Goal, METRIC_LABELS } from '#common/api/ledger.ts';
import { weekOfRevenue } from '#common/briefed-week.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { keepsUp } from '#common/periods.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { collectRevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import { recordSignal } from '../automation/signals.ts';
import { PLAY_INSTALL_COLUMNS, reportedInstalls } from '../figures/google-play-days.ts';
import { amountOf, baselineOf, computeGoalPace } from './goal-pace.ts';
import { listGoals } from './goals.ts';

type Health = Pick<DailyReport, 'health'>;

type Drift = Pick<Goal, 'metric'> & { summary: string };

/** With every briefing about the app. Answers, in words, those that now fall behind; which are reached the owner decides. */
export async function recordGoalProgress({
  ownerEmail,
  appId,
  report,
}: {
  ownerEmail: string;
  appId: string;
  report: Health;
}): Promise<Drift[]> {
  const goals = await listGoals(ownerEmail, { appId, status: 'active' });
  if (goals.length === 0) return [];
  const apps = await loadOwnerApps(ownerEmail);
  const drifting: Drift[] = [];
  for (const goal of goals) {
    if (haveFiguresStopped(goal, report)) continue;
    const value = await presentValueOf(goal, apps, report);
    if (value === null) continue;
    // The first value that was measured is what a level began with.
    const baselineValue = baselineOf({ ...goal, currentValue: goal.currentValue ?? value });
    const lastProgressAt = new Date().toISOString();
    const measured = { ...goal, baselineValue, currentValue: value, lastProgressAt };
    const drift = await keepProgress(measured, appId);
    if (drift) drifting.push({ metric: goal.metric, summary: drift });
  }
  return drifting;
}

/** Then nobody knows whether it falls behind. */
function haveFiguresStopped({ metric }: Goal, { health }: Health): boolean {
  const newest = Object.entries(health.newestDays ?? {})
    .filter(([source]) => metric !== 'downloads' || source !== 'RevenueCat')
    .map(([, day]) => day)
    .sort()
    .at(-1);
  return newest !== undefined && !keepsUp(newest, isoDaysAgo(1));
}

/** Null where nothing tells it. */
async function presentValueOf(
  goal: Goal,
  apps: readonly OwnerApp[],
  { health }: Health,
): Promise<number | null> {
  const { ownerEmail, metric, scope, appId } = goal;
  const app = appId ? findOwnerApp(apps, appId) : null;
  const counted = scope === 'portfolio' ? apps : app ? [app] : [];
  switch (metric) {
    case 'downloads':
      return downloadsSince(goal, scope === 'app' && app ? buildsOf(apps, app.app_id) : apps);
    case 'mrr': {
      const mrr = await optional("RevenueCat's MRR", null, mrrOfAllStores(ownerEmail, appId));
      return mrr === NOT_IN_REVENUECAT
        ? total(await Promise.all(counted.map(proceedsOfMonth)))
        : mrr;
    }
    case 'revenue': {
      const week = weekOfRevenue(health);
      // A week that lacks days would look like a fall.
      return scope === 'app' && !week.coverage ? week.value : null;
    }
    case 'ltv_cac':
      return scope === 'app' ? (health.economics?.ltvCacRatio ?? null) : null;
  }
}

function total(values: readonly (number | null)[]): number | null {
  const known = values.filter((value) => value !== null);
  return known.length > 0 ? sumOf(known) : null;
}

const isPlayApp = ({ platform }: OwnerApp) => parseStorePlatform(platform) === 'google';
const storeIdsOf = ({ app_id: id, store_app_id: storeId }: OwnerApp) =>
  storeId ? [id, storeId] : [id];

/** From the goal's first day on, and what the owner had counted by then: nobody knows all the years before. */
async function downloadsSince(
  { ownerEmail, createdAt, baselineValue }: Goal,
  apps: readonly OwnerApp[],
): Promise<number | null> {
  const from = createdAt.slice(0, 10);
  const each = apps.map((app) => downloadsOf(ownerEmail, app, from));
  const since = total(await Promise.all(each));
  return since === null ? null : (baselineValue ?? 0) + since;
}

async function downloadsOf(
  ownerEmail: string,
  app: OwnerApp,
  since: string,
): Promise<number | null> {
  const ids = storeIdsOf(app);
  if (isPlayApp(app)) {
    const days = await allRows((from, to) =>
      supabase
        .from('google_play_daily_metrics')
        .select(PLAY_INSTALL_COLUMNS)
        .eq('owner_email', ownerEmail)
        .in('package_name', ids)
        .gte('metric_date', since)
        .order('metric_date')
        .range(from, to),
    );
    return total(days.map(reportedInstalls));
  }
  const days = await allRows((from, to) =>
    supabase
      .from('asc_daily_metrics')
      .select('downloads')
      .eq('user_id', app.user_id ?? '')
      .in('app_apple_id', ids)
      .gte('metric_date', since)
      .order('metric_date')
      .range(from, to),
  );
  return total(days.map(({ downloads }) => downloads));
}

const NOT_IN_REVENUECAT = 'not in RevenueCat';

/**
 * What customers pay: the MRR that briefings and chats tell of. Null while RevenueCat doesn't tell all of it: a
 * part, or what the App Store alone leaves, would look like a fall.
 */
async function mrrOfAllStores(
  ownerEmail: string,
  appId: string | null,
): Promise<number | null | typeof NOT_IN_REVENUECAT> {
  const summary = await collectRevenueCatSummary(ownerEmail, appId);
  if (!summary) return NOT_IN_REVENUECAT;
  if (summary.leftOut?.length) return null;
  return summary.metrics.find(({ id }) => id === 'mrr')?.value ?? null;
}

/** The App Store alone, without RevenueCat. */
async function proceedsOfMonth(app: OwnerApp): Promise<number | null> {
  if (isPlayApp(app)) return null;
  const { data } = await supabase
    .from('asc_subscription_metrics_daily')
    .select('mrr_usd')
    .eq('user_id', app.user_id ?? '')
    .in('app_apple_id', storeIdsOf(app))
    .not('mrr_usd', 'is', null)
    .order('metric_date', { ascending: false })
    .limit(1)
    .maybeSingle();
  return data?.mrr_usd ?? null;
}

/** Answers in words that it has begun to fall behind. */
async function keepProgress(goal: Goal, briefedAppId: string): Promise<string | null> {
  const pace = computeGoalPace(goal);
  const isOffTrack = pace ? !pace.onTrack : goal.offTrack;
  const drift = isOffTrack && !goal.offTrack ? driftOf(goal) : null;
  if (drift) {
    await recordSignal({
      ownerEmail: goal.ownerEmail,
      appId: goal.appId ?? briefedAppId,
      kind: 'goal_offtrack',
      severity: 'medium',
      fingerprint: `goal_offtrack:${goal.id}:${isoDaysAgo(0)}`,
      summary: drift,
    });
  }
  await supabase
    .from('cofounder_goals')
    .update({
      baseline_value: goal.baselineValue,
      current_value: goal.currentValue,
      off_track: isOffTrack,
      last_progress_at: goal.lastProgressAt,
      updated_at: goal.lastProgressAt ?? undefined,
    })
    .eq('id', goal.id);
  return drift;
}

function driftOf({ label, metric, currentValue, targetValue, deadline }: Goal): string {
  const present = currentValue === null ? 'unknown' : amountOf(metric, currentValue);
  return `The goal "${label || METRIC_LABELS[metric]}" is falling behind: ${present} of ${amountOf(metric, targetValue)}, due ${deadline}.`;
}
