/** Starting the runs that write briefings, following them, and reading what they wrote. */

import { allRows } from '#common/all-rows.ts';
import type { NextStep } from '#common/api/onboarding.ts';
import type { runRoutes } from '#common/api/runs.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { unlessRefused } from '#common/database.ts';
import { trimmedText } from '#common/loose-values.ts';
import type { StoreProvider } from '#common/store-accounts.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import type { Handler } from '#server/api/area.ts';
import { sendJobError } from '#server/api/errors.ts';
import { appsOfSeat, isAppOfSeat, ownerOf, pageOf, refuseMissing } from '#server/api/requests.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { getProductGroupSiblingAppIds, resolveCanonicalAppId } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { cofounderJobs, JobRunnerError } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import { storeConnections } from '#server/store-accounts.ts';
import { askForBriefing } from '../automation/asked-briefings.ts';
import { isGood } from '../automation/runs-of-today.ts';
import { answeringModel } from '../models/llm-providers.ts';
import { withoutExcludedFigures } from '../preferences/brief-topics.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';

const COOLDOWN_MS = DAY_MS;

const log = createLogger('cofounder:runs');

const EVENT_COLUMNS =
  'id, seq, event_type, status, name, duration_ms, metadata, error, parent_id, created_at';

/**
 * The apps whose rows a list shows: every build of one product, or those of the seat, or the owner's, without
 * those that were removed; null for all.
 */
async function listedApps(c: ServerContext, appId: unknown): Promise<readonly string[] | null> {
  const seat = appsOfSeat(c);
  if (!appId) {
    if (seat) return seat;
    const own = await loadOwnerApps(ownerOf(c));
    return own.length > 0 ? own.map((app) => app.app_id) : null;
  }
  const builds = await getProductGroupSiblingAppIds(ownerOf(c), String(appId));
  return seat ? builds.filter((build) => seat.includes(build)) : builds;
}

export const listRuns: Handler<typeof runRoutes.listRuns> = async (c, given) => {
  const { limit, offset } = pageOf(given);
  const runs = supabase
    .from('cofounder_runs')
    .select(
      'id, app_id, status, trigger_source, cadence, country, started_at, completed_at, error',
      { count: 'exact' },
    )
    .eq('owner_email', ownerOf(c))
    .eq('internal', false);
  const apps = await listedApps(c, given.appId);
  const { data, count } = await (apps ? runs.in('app_id', apps) : runs)
    .order('started_at', { ascending: false })
    .range(offset, offset + limit - 1)
    .overrideTypes<{ status: 'queued' | 'running' | 'completed' | 'failed' }>();
  const steps = await stepsOf(data.filter(({ status }) => status === 'running'));
  const shown = data.map((run) => ({ ...run, step: steps.get(run.id) ?? null }));
  return ok(c, { runs: shown, total: count ?? 0 });
};

/** By run: the newest event whose name says what is under way, as an ellipsis at its end tells. */
async function stepsOf(runs: readonly { id: string }[]): Promise<Map<string, string | null>> {
  const newest = await Promise.all(
    runs.map(async ({ id }) => {
      const { data } = await supabase
        .from('cofounder_run_events')
        .select('name')
        .eq('run_id', id)
        .like('name', '%…')
        .order('seq', { ascending: false })
        .limit(1)
        .maybeSingle();
      return [id, data?.name ?? null] as const;
    }),
  );
  return new Map(newest);
}

export const listRunEvents: Handler<typeof runRoutes.listRunEvents> = async (
  c,
  { runId, full },
) => {
  const query = supabase
    .from('cofounder_runs')
    .select('id, app_id')
    .eq('id', String(runId))
    .eq('owner_email', ownerOf(c))
    .eq('internal', false)
    .maybeSingle();
  const run = (await unlessRefused('no such value', query))?.data;
  if (!run || !isAppOfSeat(c, run.app_id)) return error(c, 'NOT_FOUND', 'Run not found', 404);
  const events = supabase.from('cofounder_run_events');
  const chosen = full
    ? events.select(`${EVENT_COLUMNS}, input, output`)
    : events.select(EVENT_COLUMNS);
  const { data } = await chosen.eq('run_id', run.id).order('seq');
  return ok(c, { events: data });
};

export const listNextRuns: Handler<typeof runRoutes.listNextRuns> = async (c) => {
  const seat = appsOfSeat(c);
  const last = [...(await findLastBriefings(ownerOf(c)))];
  const from = last
    .filter(([appId]) => !seat || seat.includes(appId))
    .map(([appId, at]) => [appId, new Date(Date.parse(at) + COOLDOWN_MS).toISOString()]);
  return ok(c, { from: Object.fromEntries(from) });
};

export const triggerRun: Handler<typeof runRoutes.triggerRun> = async (c, given) => {
  const { analysisDepth } = given;
  const asked = trimmedText(String(given.appId ?? ''));
  if (!asked) return refuseMissing(c, 'appId is required');
  const ownerEmail = ownerOf(c);
  if (!(await loadCofounderPreferences(ownerEmail))) {
    const message =
      'Co-founder is not configured for this account. Call PUT /cofounder/preferences first.';
    return error(c, 'NOT_CONFIGURED', message, 422);
  }
  const appId = await resolveCanonicalAppId(ownerEmail, asked);
  const briefedAt = (await findLastBriefings(ownerEmail)).get(appId);
  if (briefedAt) {
    const message = `This app already had a co-founder run within the last 24 hours (${briefedAt}). Wait for the daily briefing or try again later.`;
    return error(c, 'RUN_COOLDOWN', message, 429);
  }
  const unfinished = await findAppInDevelopment(ownerEmail, asked);
  if (unfinished) {
    const message = `${unfinished.app_name ?? `app ${asked}`} is marked as Development. Mark it Live in your dashboard before triggering a co-founder run — ${NO_DATA}`;
    return error(c, 'APP_NOT_LIVE', message, 409);
  }
  const order = {
    ...orderOf(ownerEmail, appId, given),
    cadence: 'adhoc',
    ...(analysisDepth ? { analysisDepth } : {}),
  };
  try {
    const triggerRunId = await start(order);
    return ok(c, { triggered: true as const, triggerRunId }, 202);
  } catch (failure) {
    return sendJobError(c, failure, 'Failed to trigger run');
  }
};

export const triggerPortfolioRun: Handler<typeof runRoutes.triggerPortfolioRun> = async (
  c,
  given,
) => {
  const ownerEmail = ownerOf(c);
  const preferences = await loadCofounderPreferences(ownerEmail);
  if (!preferences) {
    const message = 'Co-founder is not configured for this account.';
    return error(c, 'NOT_CONFIGURED', message, 422);
  }
  if (!preferences.portfolioEnabled) {
    return error(c, 'DISABLED', 'Portfolio briefings are disabled in preferences.', 409);
  }
  const appIds = await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  if (appIds.length === 0) {
    const message =
      'No live apps found. Mark at least one app as Live in My Apps before running a portfolio sweep.';
    return error(c, 'NO_APPS', message, 404);
  }
  const triggerRunIds: string[] = [];
  for (const appId of appIds) {
    const order = { ...orderOf(ownerEmail, appId, given), cadence: 'weekly_portfolio' };
    try {
      triggerRunIds.push(await start(order));
    } catch (failure) {
      if (failure instanceof JobRunnerError && failure.code === 'NOT_CONFIGURED') {
        return sendJobError(c, failure, 'Failed to trigger portfolio sweep');
      }
      log.warn(`no portfolio run of ${appId}`, failure);
    }
  }
  const triggered = triggerRunIds.length;
  const isDigestWanted = appIds.length > 1 && triggered > 0;
  const digestTriggered = isDigestWanted && (await startDigest(ownerEmail));
  return ok(c, { triggered, appCount: appIds.length, triggerRunIds, digestTriggered }, 202);
};

/** A message about all of them, sent when they should be written. */
const PORTFOLIO_DIGEST = 'cofounder-portfolio-digest';

async function startDigest(ownerEmail: string): Promise<boolean> {
  if (!cofounderJobs().supports(PORTFOLIO_DIGEST)) return false;
  const order = { ownerEmail, triggerSource: 'manual' };
  const digest = cofounderJobs().trigger(PORTFOLIO_DIGEST, order, { delay: '20m' });
  return (await optional('the portfolio digest', null, digest)) !== null;
}

const orderOf = (ownerEmail: string, appId: string, { country }: { country?: unknown }) => {
  const storefront = typeof country === 'string' ? country.trim() : '';
  return {
    ownerEmail,
    appId,
    triggerSource: 'manual' as const,
    ...(storefront && { country: storefront }),
  };
};

/** Answers the job's id. A second click while the first run waits for its turn starts none. */
async function start(order: Parameters<typeof askForBriefing>[0]): Promise<string> {
  const { ownerEmail, appId, cadence } = order;
  const { data: newest } = await supabase
    .from('cofounder_runs')
    .select('id, status, task_run_id')
    .eq('owner_email', ownerEmail)
    .eq('internal', false)
    .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
    .order('started_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (newest?.status === 'queued' && newest.task_run_id) return newest.task_run_id;
  const key = ['manual', ownerEmail, appId, cadence, newest?.id ?? 'first'].join(':');
  return askForBriefing(order, key);
}

/** By app, of whatever build it was: when those began that keep another one away. One that failed doesn't. */
async function findLastBriefings(ownerEmail: string): Promise<Map<string, string>> {
  const now = new Date();
  const { data } = await supabase
    .from('cofounder_runs')
    .select('app_id, status, started_at')
    .eq('owner_email', ownerEmail)
    .eq('internal', false)
    .neq('status', 'queued')
    .gt('started_at', new Date(now.getTime() - COOLDOWN_MS).toISOString())
    // Of a clock that ran ahead.
    .lte('started_at', now.toISOString())
    .order('started_at');
  const apps = await loadOwnerApps(ownerEmail);
  const good = data.filter((run) => isGood({ ...run, startedAt: run.started_at }, now));
  return new Map(
    good.flatMap(({ app_id: appId, started_at: startedAt }) =>
      [appId ?? '', ...buildsOf(apps, appId ?? '').map((build) => build.app_id)].map(
        (build) => [build, startedAt] as const,
      ),
    ),
  );
}

const NO_DATA = "there's no production data to analyze otherwise.";

/** Null for one that is live, and where nobody can tell. */
async function findAppInDevelopment(ownerEmail: string, appId: string): Promise<OwnerApp | null> {
  const apps = await optional('whether the app is live', [], loadOwnerApps(ownerEmail));
  const app = findOwnerApp(apps, appId);
  return app?.is_live === false ? app : null;
}

/** A briefing can be written from the figures of any of them. */
const TELL_OF_APPS: readonly StoreProvider[] = [
  'app_store_connect',
  'google_play',
  'revenuecat',
  'superwall',
];

/** Whether an app may have its first briefing. */
export async function computeCofounderRunEligibility(
  ownerEmail: string,
  appId: string,
): Promise<NextStep> {
  const app = await findAppInDevelopment(ownerEmail, appId);
  if (app) {
    const reason = `${app.app_name ?? `App ${appId}`} is marked as Development. Mark it Live to run a briefing — ${NO_DATA}`;
    return { eligible: false, reason, needs: null };
  }
  if (!answeringModel((await loadCofounderPreferences(ownerEmail)) ?? {})) {
    const reason = 'It is written by a language model, on a key of yours.';
    return { eligible: false, reason, needs: 'model-key' };
  }
  const accounts = await optional('the connected accounts', null, storeConnections(ownerEmail));
  if (accounts && !accounts.some(({ provider }) => TELL_OF_APPS.includes(provider))) {
    const reason = 'It is written from the figures of your store, which come with its account.';
    return { eligible: false, reason, needs: 'store' };
  }
  return { eligible: true, reason: 'Ready to run the first briefing.', needs: null };
}

export const listReports: Handler<typeof runRoutes.listReports> = async (c, given) => {
  const apps = await listedApps(c, given.appId);
  if (given.lastOfEachApp) {
    const since = timeDaysAgo(LAST_DAYS);
    const data = await allRows((from, to) =>
      selectReports(ownerOf(c), apps).gte('created_at', since).range(from, to),
    );
    const last = [...Map.groupBy(data, (row) => row.app_id).values()].flatMap(([row]) => row ?? []);
    return ok(c, { reports: last.map(summaryOf), total: last.length });
  }
  const { limit, offset } = pageOf(given);
  const page = selectReports(ownerOf(c), apps).range(offset, offset + limit - 1);
  const { data, count } = await page;
  return ok(c, { reports: data.map(summaryOf), total: count ?? 0 });
};

const LAST_DAYS = 7;

/** Newest first. */
function selectReports(ownerEmail: string, apps: readonly string[] | null) {
  const reports = supabase
    .from('cofounder_reports')
    .select(
      // Of each its alerts alone: the briefings of dozens of apps are megabytes.
      'id, app_id, cadence, headline, report:report->alerts, period_from, period_to, created_at' as 'id, app_id, cadence, headline, report, period_from, period_to, created_at',
      { count: 'exact' },
    )
    .eq('owner_email', ownerEmail)
    .overrideTypes<{ report: DailyReport['alerts'] | null }>();
  return (apps ? reports.in('app_id', apps) : reports)
    .order('created_at', { ascending: false })
    .order('id');
}

const summaryOf = <Row extends { report: DailyReport['alerts'] | null }>({
  report: alerts,
  ...briefing
}: Row) => ({
  ...briefing,
  urgentAlerts: alerts?.filter(({ isUrgent }) => isUrgent) ?? [],
});

export const getReport: Handler<typeof runRoutes.getReport> = async (c, { reportId }) => {
  const query = supabase
    .from('cofounder_reports')
    .select('id, app_id, cadence, report, period_from, period_to, created_at')
    .eq('id', String(reportId))
    .eq('owner_email', ownerOf(c))
    .maybeSingle();
  const briefing = (await unlessRefused('no such value', query))?.data;
  if (!briefing || !isAppOfSeat(c, briefing.app_id)) {
    return error(c, 'NOT_FOUND', 'Report not found', 404);
  }
  const topics = (await loadCofounderPreferences(ownerOf(c)))?.briefingExcludeTopics ?? [];
  const stored = { ...NO_LISTS, ...(briefing.report as DailyReport) };
  return ok(c, { ...briefing, report: withoutExcludedFigures(stored, topics) });
};

/** Reports of earlier versions lack some of them. */
const NO_LISTS = {
  highlights: [],
  competitorMoves: [],
  reviewSignals: [],
  keywordMovers: [],
  localization: [],
  abTestNotes: [],
  prioritizedActions: [],
  proposedExternalActions: [],
  specialistReports: [],
  forecasts: [],
};
