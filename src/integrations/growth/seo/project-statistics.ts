/**
 * The websites that an owner wants to be found, and how they do. On the owner's machine the main process
 * has them; the hosted service keeps them in its own tables.
 */

import { allRows } from '#common/all-rows.ts';
import { requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import { seoProjectRoutes } from '#common/api/seo.ts';
import { camelCased } from '#common/camel-cased.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import {
  biggestMoves,
  CHECK_COUNTS_DAYS,
  type FollowedKeyword,
  keywordStats,
  MOVER_DAYS,
  type SeoKeywordMover,
  type SeoKeywordMovers,
  type SeoProject,
  type SeoProjectStats,
} from '#common/seo.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { ownerSeo } from '#server/owner-seo.ts';

const MICROS_PER_CENT = 10_000;

type ProjectFilter = { enabled?: boolean; userAppId?: string };

/** Null where the projects lie in the service's own tables. */
async function askHere<Input extends object, Reply>(
  ownerEmail: string,
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
): Promise<Reply | null> {
  const ask = ownerSeo();
  return ask && ((await ask({ ownerEmail, path: requestOf(route, input).path })) as Reply);
}

/** The newest first. */
export async function listProjects(
  ownerEmail: string,
  { enabled, userAppId }: ProjectFilter = {},
): Promise<SeoProject[]> {
  const here = await askHere(ownerEmail, seoProjectRoutes.listProjects, {});
  const projects = here?.projects ?? (await storedProjects(ownerEmail));
  return projects.filter(
    (project) =>
      (enabled === undefined || project.enabled === enabled) &&
      (!userAppId || project.userAppId === userAppId),
  );
}

/** The keywords whose place changed most in these days. */
export async function getKeywordMovers(
  ownerEmail: string,
  projectId: string,
  days = MOVER_DAYS,
  limit = 10,
): Promise<SeoKeywordMovers> {
  const asked = { id: projectId, days, limit };
  const here = await askHere(ownerEmail, seoProjectRoutes.getMovers, asked);
  return here ?? storedMovers(ownerEmail, projectId, days, limit);
}

export async function getProjectStats(
  project: SeoProject,
  windowDays = 30,
): Promise<SeoProjectStats> {
  const asked = { id: project.id, days: windowDays };
  const here = await askHere(project.ownerEmail, seoProjectRoutes.getStats, asked);
  return here?.stats ?? storedStats(project, windowDays);
}

// The hosted service's own tables

async function storedProjects(ownerEmail: string): Promise<SeoProject[]> {
  const { data: rows } = await supabase
    .from('seo_projects')
    .select()
    .eq('owner_email', ownerEmail)
    .order('created_at', { ascending: false });
  if (rows.length === 0) return [];
  const checked = await allRows((from, to) =>
    supabase
      .from('seo_keywords')
      .select('project_id')
      .in(
        'project_id',
        rows.map(({ id }) => id),
      )
      .eq('is_active', true)
      .not('last_checked_at', 'is', null)
      .order('id')
      .range(from, to),
  );
  const withChecks = new Set(checked.map(({ project_id: id }) => id));
  return rows.map((row) => ({
    ...camelCased(row),
    scanFailure: null,
    hasCheckedKeywords: withChecks.has(row.id),
  }));
}

const loadKeywords = (projectId: string) =>
  allRows((from, to) =>
    supabase.from('seo_keywords').select().eq('project_id', projectId).order('id').range(from, to),
  );

type KeywordRow = { keyword: string; country: string };

const marketKey = ({ keyword, country }: KeywordRow) => `${country}|${keyword}`.toLowerCase();

/** Searches a month, by keyword and country. */
async function loadVolumes(
  keywords: readonly KeywordRow[],
  languageCode: string,
): Promise<(keyword: KeywordRow) => number | null> {
  const wanted = [...new Set(keywords.map(({ keyword }) => keyword.toLowerCase()))];
  const rows = await allRows((from, to) =>
    supabase
      .from('seo_keyword_metrics')
      .select('keyword, country, search_volume')
      .eq('language_code', languageCode)
      .in('keyword', wanted)
      .order('keyword')
      .order('country')
      .range(from, to),
  );
  const volumes = new Map(rows.map((row) => [marketKey(row), row.search_volume]));
  return (keyword) => volumes.get(marketKey(keyword)) ?? null;
}

type PlacedRow = {
  id: string;
  latest_website_position: number | null;
  previous_website_position: number | null;
};

/** Whether a keyword without an earlier place is new, or wasn't found then, is known from its checks. */
async function loadEarlierChecks(
  keywords: readonly PlacedRow[],
): Promise<(keyword: PlacedRow) => boolean> {
  const isUnclear = (keyword: PlacedRow) =>
    keyword.previous_website_position === null && keyword.latest_website_position !== null;
  const ids = keywords.filter(isUnclear).map(({ id }) => id);
  const checks = await allRows((from, to) =>
    supabase
      .from('seo_rank_checks')
      .select('id, keyword_id, snapshot_id')
      .in('keyword_id', ids)
      .order('id')
      .range(from, to),
  );
  const pages = Map.groupBy(checks, (check) => check.keyword_id);
  return (keyword) =>
    !isUnclear(keyword) ||
    new Set(pages.get(keyword.id)?.map((check) => check.snapshot_id ?? check.id)).size > 1;
}

async function storedMovers(
  ownerEmail: string,
  projectId: string,
  days: number,
  limit: number,
): Promise<SeoKeywordMovers> {
  const since = Date.now() - days * DAY_MS;
  const isRecent = (check: { checked_at: string }) => Date.parse(check.checked_at) >= since;
  const [checks, keywords, { data: project }] = await Promise.all([
    allRows((from, to) =>
      supabase
        .from('seo_rank_checks')
        .select('keyword_id, website_position, checked_at')
        .eq('owner_email', ownerEmail)
        .eq('project_id', projectId)
        .gte('checked_at', timeDaysAgo(days + CHECK_COUNTS_DAYS))
        .order('checked_at')
        .order('id')
        .range(from, to),
    ),
    loadKeywords(projectId),
    supabase.from('seo_projects').select('language_code').eq('id', projectId).maybeSingle(),
  ]);
  const known = new Map(keywords.map((keyword) => [keyword.id, keyword]));
  const compared = [...Map.groupBy(checks, (check) => check.keyword_id)].flatMap(([id, found]) => {
    const keyword = known.get(id);
    const latest = found.at(-1);
    if (!keyword || !latest || !isRecent(latest)) return [];
    const was = found.findLast((check) => !isRecent(check)) ?? found[0];
    return [
      {
        keyword,
        previousPosition: was?.website_position ?? null,
        currentPosition: latest.website_position,
      },
    ];
  });
  const { gainers, losers } = biggestMoves(compared, limit);
  const volumeOf = await loadVolumes(
    [...gainers, ...losers].map(({ keyword }) => keyword),
    project?.language_code ?? 'en',
  );
  const moverOf = ({ keyword, ...places }: (typeof gainers)[number]): SeoKeywordMover => ({
    keywordId: keyword.id,
    keyword: keyword.keyword,
    country: keyword.country,
    device: keyword.device,
    target: 'website',
    ...places,
    searchVolume: volumeOf(keyword),
  });
  return { gainers: gainers.map(moverOf), losers: losers.map(moverOf) };
}

async function storedStats(project: SeoProject, windowDays: number): Promise<SeoProjectStats> {
  const { id, languageCode, dailyProviderBudgetCents: dailyBudgetCents } = project;
  const ofProject = (table: 'seo_outreach_threads' | 'seo_backlinks') =>
    allRows((from, to) =>
      supabase.from(table).select('status').eq('project_id', id).order('id').range(from, to),
    );
  const [keywords, threads, links, prospects, charges] = await Promise.all([
    loadKeywords(id),
    ofProject('seo_outreach_threads'),
    ofProject('seo_backlinks'),
    supabase
      .from('seo_link_opportunities')
      .select('id', { count: 'exact', head: true })
      .eq('project_id', id),
    allRows((from, to) =>
      supabase
        .from('seo_usage_ledger')
        .select('created_at, cost_micros, step')
        .eq('project_id', id)
        .order('created_at')
        .order('id')
        .range(from, to),
    ),
  ]);
  const [volumeOf, wasCheckedBefore] = await Promise.all([
    loadVolumes(keywords, languageCode || 'en'),
    loadEarlierChecks(keywords),
  ]);
  const within = (rows: { status: string }[], ...states: string[]) =>
    rows.filter(({ status }) => states.includes(status)).length;
  const contacted = within(threads, 'sent', 'replied', 'won', 'lost');
  const replied = within(threads, 'replied', 'won');
  const today = charges.filter(({ created_at: at }) => at.slice(0, 10) === isoDaysAgo(0));
  const centsOf = (rows: typeof charges) =>
    sumOf(rows.map(({ cost_micros: micros }) => Number(micros))) / MICROS_PER_CENT;
  return {
    windowDays,
    ...keywordStats(
      keywords.map(
        (keyword): FollowedKeyword => ({
          latest: keyword.latest_website_position,
          previous: keyword.previous_website_position,
          isChecked: keyword.last_checked_at !== null,
          isCompared: wasCheckedBefore(keyword),
          isActive: keyword.is_active,
          hasOverview: keyword.ai_overview_present,
          citesUs: keyword.ai_overview_cites_project,
          searchVolume: volumeOf(keyword),
        }),
      ),
    ),
    outreach: {
      opportunities: prospects.count ?? 0,
      contacted,
      replied,
      won: within(threads, 'won'),
      replyRatePct: contacted > 0 ? rounded((replied / contacted) * 100, 1) : 0,
    },
    backlinks: {
      live: within(links, 'live'),
      changed: within(links, 'changed'),
      lost: within(links, 'lost'),
      pending: within(links, 'pending'),
    },
    usage: {
      spentCentsToday: rounded(centsOf(today), 2),
      spentCentsTotal: rounded(centsOf(charges), 2),
      dailyBudgetCents,
      poolHitsToday: today.filter(({ step }) => step === 'pool_hit').length,
      pausedDueToBudget: dailyBudgetCents > 0 && centsOf(today) >= dailyBudgetCents,
    },
  };
}
