/** What can be looked up about a figure that moved: its days, what changed around them, and what is known. */

import { type ToolSet, tool } from 'ai';
import { z } from 'zod';
import { getActionTitle, isDraftReference, proposedTextOf } from '#common/action-types.ts';
import { counted } from '#common/counted.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { type DailyFigure, newestDays, overlapOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { clipText } from '#common/short-text.ts';
import { lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { getRecentReviews } from '../figures/reviews-and-competitors.ts';
import { readStoreHistory } from '../figures/store-history.ts';
import { searchEpisodes } from '../memory/facts-and-episodes/episodes.ts';
import { searchFacts } from '../memory/facts-and-episodes/facts.ts';
import { openHypothesis } from '../memory/hypotheses.ts';

export type WhyToolContext = {
  ownerEmail: string;
  appId: string;
  metricPath: string;
  /** Null for an owner without an account on the web, who has no figures either. */
  userId: string | null;
  openedHypothesisId: string | null;
};

type Change = { at: string; type: string; summary: string };

const MAX_CHANGES = 40;
const MAX_SNAPSHOTS = 500;
const MAX_BAD_REVIEWS = 15;
const MAX_TEXT_CHARS = 200;
const EPISODES = 6;
const FACTS = 5;
const DAYS_TO_VERDICT = 14;

export function buildWhyTools(context: WhyToolContext): ToolSet {
  const { ownerEmail, appId, metricPath } = context;
  const time = z.string().describe('ISO timestamp');
  let isOpening = false;
  return {
    get_metric_history: tool({
      description:
        'The metric day by day over the newest N days that are known (30 by default). Use it first, to see when and how the metric moved.',
      inputSchema: z.object({ days: z.number().min(7).max(120).default(30) }),
      execute: ({ days }) => loadMetricHistory(context, days),
    }),
    list_changes_in_window: tool({
      description:
        'Everything dated that touched the app in a window: its newest release, bad reviews, actions, changes of its store listing, and moves of its competitors. Use it to find causes around the time at which the metric moved.',
      inputSchema: z.object({ from: time, to: time }),
      execute: ({ from, to }) => listChangesInWindow(context, from, to),
    }),
    search_episodes_by_metric: tool({
      description:
        'Past actions whose outcomes touched this metric. Use it to compare this move with what was seen before.',
      inputSchema: z.object({
        query: z.string().describe('Something specific, such as "downloads after a new subtitle".'),
      }),
      execute: async ({ query }) => {
        const searched = searchEpisodes(ownerEmail, appId, query, EPISODES);
        const episodes = await optional('past actions', [], searched);
        return {
          results: episodes.map((episode) => ({
            summary: episode.summary,
            outcome: episode.observedOutcome,
            metricBefore: episode.metricBefore,
            metricAfter: episode.metricAfter,
            outcomeMeasuredAt: episode.outcomeObservedAt,
          })),
        };
      },
    }),
    search_memory_by_metric: tool({
      description:
        'Searches the remembered facts: rules, limits and observations that may explain the move.',
      inputSchema: z.object({ query: z.string() }),
      execute: async ({ query }) => {
        const facts = await optional('facts', [], searchFacts(ownerEmail, appId, query, FACTS));
        return {
          results: facts.map(({ key, value, kind, source }) => ({ key, value, kind, source })),
        };
      },
    }),
    open_hypothesis: tool({
      description:
        'Opens a hypothesis as the result of this analysis, at most one. For a top pick below 0.8 confidence that the owner should follow over later runs.',
      inputSchema: z.object({
        statement: z.string().max(200),
        originSummary: z.string().max(500),
        testStrategy: z.string().max(400),
        confidence: z.number().min(0).max(1).default(0.5),
      }),
      execute: async (claim) => {
        // Models call a tool several times at once.
        if (isOpening || context.openedHypothesisId) {
          return { ok: false, error: 'A hypothesis was already opened in this run.' };
        }
        isOpening = true;
        const opening = openHypothesis({
          ...claim,
          ownerEmail,
          appId,
          metricPath,
          dueInDays: DAYS_TO_VERDICT,
        });
        const opened = await optional('the hypothesis', null, opening);
        isOpening = false;
        if (!opened) return { ok: false, error: 'Insert failed' };
        context.openedHypothesisId = opened.id;
        return { ok: true, id: opened.id, dueAt: opened.dueAt };
      },
    }),
  };
}

/** Of the newest days that are known; one that could not be read is null. */
export async function loadMetricHistory(context: WhyToolContext, days: number) {
  const { metricPath, userId } = context;
  const read = HISTORIES[metricPath];
  if (!read) return { error: `Unsupported metricPath: ${metricPath}` };
  const history = userId ? read(context, userId, days) : Promise.resolve(null);
  const known = await optional('the history', null, history);
  if (!known) return { metricPath, points: [], note: 'No report has told of this metric.' };
  const { from, to, series: points } = known;
  return { metricPath, from, to, points };
}

type History = Pick<DailyFigure, 'from' | 'to' | 'series'> | null;

const storeHistory =
  (name: 'downloads' | 'revenue') =>
  async ({ ownerEmail, appId }: WhyToolContext, userId: string, days: number): Promise<History> => {
    const listing = await resolveAppListing(ownerEmail, appId);
    return (await readStoreHistory({ ownerEmail, userId, ...listing }, days))[name];
  };

const HISTORIES: Readonly<
  Record<string, (context: WhyToolContext, userId: string, days: number) => Promise<History>>
> = {
  'asc.downloads': storeHistory('downloads'),
  'asc.revenue': storeHistory('revenue'),
  'asc.churn': async ({ ownerEmail, appId }, userId, days) => {
    const { storeAppId } = await resolveAppListing(ownerEmail, appId);
    const of = { user_id: userId, app_apple_id: storeAppId };
    const known = await knownDaysIn('asc_subscription_metrics_daily', of);
    if (!known) return null;
    const window = overlapOf(known, newestDays(known, days)) ?? known;
    const { data } = await supabase
      .from('asc_subscription_metrics_daily')
      .select('metric_date, churn_rate')
      .match(of)
      .gte('metric_date', window.from)
      .order('metric_date');
    const percent = (rate: number | null) => rate && rounded(rate * 100, 1);
    return {
      ...window,
      series: data.map((row) => ({ date: row.metric_date, value: percent(row.churn_rate) })),
    };
  },
};

export async function listChangesInWindow(context: WhyToolContext, from: string, to: string) {
  const changes = await Promise.all([
    optional('the newest release', [], releaseIn(context, from, to)),
    optional('bad reviews', [], badReviewsIn(context, from, to)),
    optional('actions', [], actionsIn(context, from, to)),
    optional('listing changes', [], listingChangesIn(context, from, to)),
    optional('competitor moves', [], competitorMovesIn(context, from, to)),
  ]);
  const items = changes.flat().sort((one, other) => Date.parse(one.at) - Date.parse(other.at));
  return { count: items.length, items };
}

const isWithin = (at: string, from: string, to: string): boolean =>
  Date.parse(at) >= Date.parse(from) && Date.parse(at) <= Date.parse(to);

/** Google Play tells nobody when a version came out. */
async function releaseIn(
  { ownerEmail, appId }: WhyToolContext,
  from: string,
  to: string,
): Promise<Change[]> {
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  const live = platform === 'apple' ? await lookupApp(storeAppId) : null;
  const at = live?.currentVersionReleaseDate;
  if (!at || !isWithin(at, from, to)) return [];
  return [{ at, type: 'release', summary: `Version ${live.version ?? ''} came out` }];
}

async function badReviewsIn(
  { ownerEmail, appId }: WhyToolContext,
  from: string,
  to: string,
): Promise<Change[]> {
  const written = await getRecentReviews({ ownerEmail, appId, country: 'us' }, new Date(from));
  const bad = (written ?? []).flatMap(({ date, rating, title, content }) => {
    if (!date || !rating || rating > 2 || !isWithin(date, from, to)) return [];
    const text = clipText([title, content].filter(Boolean).join(': '), MAX_TEXT_CHARS);
    return [{ at: date, type: 'review', summary: `${rating} of 5 stars: ${text}` }];
  });
  const [shown, others] = [bad.slice(0, MAX_BAD_REVIEWS), bad.slice(MAX_BAD_REVIEWS)];
  const oldest = others.at(-1);
  if (!oldest) return shown;
  const summary = `${counted(others.length, 'further review')} with 1 or 2 stars, up to the next one listed`;
  return [...shown, { at: oldest.at, type: 'review', summary }];
}

async function actionsIn(
  { ownerEmail, appId }: WhyToolContext,
  from: string,
  to: string,
): Promise<Change[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('action_type, payload, applied_at, external_id')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('status', 'applied')
    .gte('applied_at', from)
    .lte('applied_at', to)
    .order('applied_at')
    .limit(MAX_CHANGES);
  const made = data.filter(({ external_id }) => !isDraftReference(external_id));
  return made.map(({ action_type: type, payload, applied_at }) => ({
    at: applied_at ?? from,
    type: `action:${type}`,
    summary: actionInWords({ ...fieldsOf(payload), type }),
  }));
}

/** What was changed, from what to what. */
function actionInWords(action: { type: string }): string {
  const { before, after } = proposedTextOf(action) ?? {};
  const change = after && (before === undefined ? after : `${before || 'nothing'} → ${after}`);
  return clipText([getActionTitle(action), change].filter(Boolean).join(': '), MAX_TEXT_CHARS);
}

const LISTING_FIELDS = [
  'title',
  'subtitle',
  'keywords',
  'description',
  'promotional_text',
  'whats_new',
] as const;

/** A snapshot is kept every day; only those that differ from the one before tell of a change. */
async function listingChangesIn(
  { ownerEmail, appId }: WhyToolContext,
  from: string,
  to: string,
): Promise<Change[]> {
  const { data } = await supabase
    .from('cofounder_metadata_snapshots')
    .select(
      'country, snapshot_date, title, subtitle, keywords, description, promotional_text, whats_new',
    )
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .lte('snapshot_date', to.slice(0, 10))
    .order('snapshot_date', { ascending: false })
    .limit(MAX_SNAPSHOTS);
  const byCountry = Map.groupBy(data, ({ country }) => country);
  return [...byCountry.values()]
    .flatMap((snapshots) =>
      snapshots.flatMap((snapshot, index) => {
        const before = snapshots[index + 1];
        if (!before || snapshot.snapshot_date < from.slice(0, 10)) return [];
        const changed = LISTING_FIELDS.filter(
          (field) => (snapshot[field] ?? '') !== (before[field] ?? ''),
        );
        if (changed.length === 0) return [];
        const summary = `${changed.join(', ').replaceAll('_', ' ')} changed (${snapshot.country})`;
        return { at: snapshot.snapshot_date, type: 'metadata_snapshot', summary };
      }),
    )
    .slice(0, MAX_CHANGES);
}

async function competitorMovesIn(
  { ownerEmail, appId }: WhyToolContext,
  from: string,
  to: string,
): Promise<Change[]> {
  const web = tryGetWebSupabase();
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!web || !app) return [];
  const [{ data: events }, { data: watched }] = await Promise.all([
    web
      .from('competitor_timeline_events')
      .select('user_app_competitor_id, title, occurred_at')
      .eq('user_app_id', app.id)
      .gte('occurred_at', from)
      .lte('occurred_at', to)
      .order('occurred_at')
      .limit(MAX_CHANGES),
    web.from('user_app_competitors').select('id, competitor_name').eq('user_app_id', app.id),
  ]);
  const names = new Map(watched.map(({ id, competitor_name }) => [id, competitor_name]));
  return events.map(({ user_app_competitor_id: id, title, occurred_at }) => ({
    at: occurred_at,
    type: 'competitor_change',
    summary: `${names.get(id) ?? 'A competitor'}: ${title}`,
  }));
}
