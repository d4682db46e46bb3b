/** Reports on any website: what it ranks for, and who links to it. Each is kept, and paid for once a week. */

import { normalizeDomain } from '#common/domains.ts';
import { asText, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type {
  BacklinkProfile,
  DomainOverview,
  DomainReportData,
  DomainReportKind,
  SeoDomainReport,
  SeoProject,
} from '#common/seo.ts';
import { DAY_MS, HOUR_MS, isWithin } from '#common/times.ts';
import { optional } from '#server/optional.ts';
import { seoDb } from './database.ts';
import { badRequest } from './errors.ts';
import { eachAtItsBest, itemsOf, labsItems, numberOf, timeOf } from './keyword-research.ts';
import { assertBudget } from './provider-budget.ts';
import { atProvider, LABS, type SendTask } from './provider-tasks.ts';
import { isNoiseCompetitorDomain } from './store/domains.ts';
import type { Market } from './store/keyword-metrics.ts';
import { newId, type Row, recordOf } from './store/rows.ts';

const CACHE_TTL_MS = 7 * DAY_MS;
/** Lists that failed to load are soon asked for again. */
const PARTIAL_CACHE_TTL_MS = HOUR_MS;

const TOP_KEYWORDS_LIMIT = 100;
const TOP_PAGES_LIMIT = 50;
const COMPETITORS_LIMIT = 20;
const REFERRING_DOMAINS_LIMIT = 100;
const ANCHORS_LIMIT = 50;
const BACKLINK_SAMPLE_LIMIT = 100;
const TLDS_LIMIT = 12;
const RECENT_LIMIT = 20;

/** Links that are there today, with subdomains, and ranks on the provider's larger scale. */
const BACKLINK_BASE = {
  include_subdomains: true,
  backlinks_status_type: 'live',
  rank_scale: 'one_thousand',
};

/** The one that was asked for, else the project's own. */
export function resolveReportDomain(project: SeoProject, asked: string | null): string {
  const domain = asked?.trim() ? normalizeDomain(asked) : project.websiteDomain;
  if (domain?.includes('.')) return domain;
  throw badRequest(
    asked?.trim()
      ? 'Enter a valid domain, like example.com.'
      : 'This project has no website. Enter a domain to look up.',
  );
}

/** Links are the same in every country. */
const scopeFor = (kind: DomainReportKind, { country, languageCode }: SeoProject): Market =>
  kind === 'overview' ? { country, languageCode } : { country: '', languageCode: '' };

const reportOf = <Kind extends DomainReportKind>(row: Row) =>
  recordOf<SeoDomainReport<Kind>>(row, { flags: ['isPartial'], json: { data: {} } });

export function getLatestDomainReport<Kind extends DomainReportKind>(
  project: SeoProject,
  kind: Kind,
  domain: string,
): SeoDomainReport<Kind> | null {
  const row = seoDb()
    .prepare(
      `SELECT domain, data, is_partial, created_at AS fetched_at FROM seo_domain_reports
       WHERE project_id = ? AND kind = ? AND domain = ? AND country = ?
       ORDER BY created_at DESC LIMIT 1`,
    )
    .get(project.id, kind, domain, scopeFor(kind, project).country);
  return row ? reportOf<Kind>(row) : null;
}

/** Of all countries, the newest first. */
export function listReportDomains(
  { id }: SeoProject,
  kind: DomainReportKind,
): { domain: string; fetchedAt: string }[] {
  return seoDb()
    .prepare(
      `SELECT domain, max(created_at) AS fetchedAt FROM seo_domain_reports
       WHERE project_id = ? AND kind = ? GROUP BY domain ORDER BY fetchedAt DESC LIMIT ?`,
    )
    .all(id, kind, RECENT_LIMIT) as { domain: string; fetchedAt: string }[];
}

type ReportRequest = { project: SeoProject; asked: string | null; refresh: boolean };

export const getDomainOverview = (request: ReportRequest) =>
  runReport('overview', request, fetchDomainOverview);

export const getBacklinkProfile = (request: ReportRequest) =>
  runReport('backlinks', request, fetchBacklinkProfile);

type Fetch<Kind extends DomainReportKind> = (
  send: SendTask,
  domain: string,
  onMissingList: () => void,
  market: Market,
) => Promise<DomainReportData[Kind]>;

const isFresh = ({ fetchedAt, isPartial }: SeoDomainReport): boolean =>
  isWithin(isPartial ? PARTIAL_CACHE_TTL_MS : CACHE_TTL_MS, fetchedAt);

async function runReport<Kind extends DomainReportKind>(
  kind: Kind,
  { project, asked, refresh }: ReportRequest,
  fetchReport: Fetch<Kind>,
): Promise<SeoDomainReport<Kind>> {
  const domain = resolveReportDomain(project, asked);
  const stored = refresh ? null : getLatestDomainReport(project, kind, domain);
  if (stored && isFresh(stored)) return stored;
  assertBudget(project);
  const market = scopeFor(kind, project);
  const step = kind === 'overview' ? 'domain_overview' : 'backlink_profile';
  let isPartial = false;
  const onMissingList = () => {
    isPartial = true;
  };
  const { result: data, costMicros } = await atProvider(project, step, (send) =>
    fetchReport(send, domain, onMissingList, market),
  );
  const fetchedAt = new Date().toISOString();
  const { id, ownerEmail } = project;
  seoDb()
    .prepare(
      `INSERT INTO seo_domain_reports (id, project_id, owner_email, kind, domain, country,
         language_code, data, is_partial, cost_micros, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      newId('dr'),
      id,
      ownerEmail,
      kind,
      domain,
      market.country,
      market.languageCode,
      JSON.stringify(data),
      Number(isPartial),
      costMicros,
      fetchedAt,
    );
  return { domain, data, isPartial, fetchedAt };
}

/** Asks for the items of lists that a report can do without. */
const optionalLists =
  (send: SendTask, onMissing: () => void) => async (path: string, task: LooseRecord) =>
    itemsOf(await optional(`${path} in a report`, [], send(path, task), onMissing));

const count = (value: unknown): number => Math.round(numberOf(value) ?? 0);
const text = (value: unknown): string | null => asText(value) || null;

// What a website ranks for

async function fetchDomainOverview(
  send: SendTask,
  domain: string,
  onMissingList: () => void,
  market: Market,
): Promise<DomainOverview> {
  const ask: SendTask = (path, task) =>
    send(`${LABS}/${path}/live`, { target: domain, ...task }, market);
  const [first] = itemsOf(await ask('domain_rank_overview', {}));
  const organic = organicOf(first);
  const overview = { ...emptyOverview(domain, market), ...figuresOf(organic) };
  if (overview.organicKeywords === 0) return emptyOverview(domain, market);
  const listOf = optionalLists(ask, onMissingList);
  const [keywords, pages, competitors] = await Promise.all([
    listOf('ranked_keywords', {
      limit: TOP_KEYWORDS_LIMIT,
      order_by: ['ranked_serp_element.serp_item.etv,desc'],
    }),
    listOf('relevant_pages', {
      limit: TOP_PAGES_LIMIT,
      order_by: ['metrics.organic.etv,desc'],
    }),
    // Platforms are left out afterwards.
    listOf('competitors_domain', { limit: COMPETITORS_LIMIT * 3 }),
  ]);
  return {
    ...overview,
    topKeywords: toRankedKeywords(keywords),
    topPages: pages.flatMap((page) => {
      const { count: ranking, etv } = organicOf(page);
      const url = text(page.page_address);
      return url ? [{ url, keywords: count(ranking), traffic: count(etv) }] : [];
    }),
    competitors: competitors
      .flatMap((item) => {
        const name = text(item.domain);
        if (!name || name === domain || isNoiseCompetitorDomain(name)) return [];
        const { etv } = fieldsOf(fieldsOf(item.full_domain_metrics).organic);
        const commonKeywords = count(item.intersections);
        const avgPosition = numberOf(item.avg_position);
        return [{ domain: name, commonKeywords, avgPosition, traffic: numberOf(etv) }];
      })
      .slice(0, COMPETITORS_LIMIT),
  };
}

const organicOf = (item: LooseRecord | undefined) => fieldsOf(fieldsOf(item?.metrics).organic);

const emptyOverview = (domain: string, market: Market): DomainOverview => ({
  domain,
  ...market,
  organicKeywords: 0,
  organicTraffic: 0,
  trafficValueUsd: null,
  positions: { top3: 0, top10: 0, top20: 0, top50: 0, top100: 0 },
  movement: { new: 0, up: 0, down: 0, lost: 0 },
  topKeywords: [],
  topPages: [],
  competitors: [],
});

const figuresOf = (organic: LooseRecord) => ({
  organicKeywords: count(organic.count),
  organicTraffic: count(organic.etv),
  trafficValueUsd: numberOf(organic.estimated_paid_traffic_cost),
  positions: toPositionBuckets(organic),
  movement: {
    new: count(organic.is_new),
    up: count(organic.is_up),
    down: count(organic.is_down),
    lost: count(organic.is_lost),
  },
});

/** The provider counts each range by itself. */
function toPositionBuckets(organic: LooseRecord): DomainOverview['positions'] {
  const upTo = (last: number) =>
    Object.entries(organic)
      .filter(([name]) => Number(/^pos_(?:\d+_)?(\d+)$/.exec(name)?.[1]) <= last)
      .reduce((sum, [, keywords]) => sum + count(keywords), 0);
  return { top3: upTo(3), top10: upTo(10), top20: upTo(20), top50: upTo(50), top100: upTo(100) };
}

function toRankedKeywords(items: readonly LooseRecord[]): DomainOverview['topKeywords'] {
  return eachAtItsBest(
    labsItems(items).map(({ keyword, position, info, difficulty, intent, result }) => ({
      keyword,
      position,
      url: text(result.url),
      searchVolume: numberOf(info.search_volume),
      difficulty,
      cpc: numberOf(info.cpc),
      traffic: numberOf(result.etv),
      intent,
    })),
  );
}

// Who links to a website

async function fetchBacklinkProfile(
  send: SendTask,
  domain: string,
  onMissingList: () => void,
): Promise<BacklinkProfile> {
  const task = { target: domain, ...BACKLINK_BASE };
  const [summary] = await send('/v3/backlinks/summary/live', { ...task, internal_list_limit: 20 });
  const found = fieldsOf(summary);
  const profile: BacklinkProfile = {
    domain,
    summary: {
      rank: count(found.rank),
      backlinks: count(found.backlinks),
      referringDomains: count(found.referring_domains),
      referringMainDomains: count(found.referring_main_domains),
      referringIps: count(found.referring_ips),
      nofollowDomains: count(found.referring_domains_nofollow),
      brokenBacklinks: count(found.broken_backlinks),
      spamScore: count(found.backlinks_spam_score),
      firstSeen: timeOf(found.first_seen),
    },
    referringDomains: [],
    anchors: [],
    backlinks: [],
    tlds: Object.entries(fieldsOf(found.referring_links_tld))
      .map(([tld, links]) => ({ tld, count: count(links) }))
      .sort((one, other) => other.count - one.count)
      .slice(0, TLDS_LIMIT),
  };
  if (profile.summary.backlinks === 0) return profile;
  const listOf = optionalLists(send, onMissingList);
  const [domains, anchors, links] = await Promise.all([
    listOf('/v3/backlinks/referring_domains/live', {
      ...task,
      limit: REFERRING_DOMAINS_LIMIT,
      order_by: ['rank,desc'],
    }),
    listOf('/v3/backlinks/anchors/live', {
      ...task,
      limit: ANCHORS_LIMIT,
      order_by: ['referring_domains,desc'],
    }),
    // The repeated links of one site would fill the list.
    listOf('/v3/backlinks/backlinks/live', {
      ...task,
      mode: 'one_per_domain',
      limit: BACKLINK_SAMPLE_LIMIT,
      order_by: ['rank,desc'],
    }),
  ]);
  return {
    ...profile,
    referringDomains: domains.flatMap((item) => {
      const name = text(item.domain);
      if (!name) return [];
      const figures = { rank: count(item.rank), backlinks: count(item.backlinks) };
      const spamScore = count(item.backlinks_spam_score);
      return [{ domain: name, ...figures, spamScore, firstSeen: timeOf(item.first_seen) }];
    }),
    anchors: anchors.map((item) => ({
      anchor: asText(item.anchor) ?? '',
      backlinks: count(item.backlinks),
      referringDomains: count(item.referring_domains),
      firstSeen: timeOf(item.first_seen),
    })),
    backlinks: links.flatMap((item) => {
      const [urlFrom, urlTo] = [text(item.url_from), text(item.url_to)];
      if (!urlFrom || !urlTo) return [];
      return [
        {
          urlFrom,
          urlTo,
          domainFrom: asText(item.domain_from) ?? '',
          anchor: text(item.anchor),
          dofollow: item.dofollow === true,
          rank: count(item.page_from_rank ?? item.rank),
          firstSeen: timeOf(item.first_seen),
          isNew: item.is_new === true,
        },
      ];
    }),
  };
}
