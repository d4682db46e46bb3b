/**
 * How profitable the owner's Apple Ads are, straight from Apple's reports and RevenueCat's charts. Every
 * app's campaigns are set off against the revenue of its own project.
 */

import { createHash } from 'node:crypto';
import { addDays, type DayWindow } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { pMap } from '#common/p-map.ts';
import {
  commonDays,
  daysOf,
  figureOf,
  MAX_DAYS_BEHIND,
  overlapOf,
  type Reading,
} from '#common/periods.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { cache } from '#server/cache.ts';
import { readAdsRevenue, readProjectTotals } from '../revenuecat/ads-revenue.ts';
import { readingOf } from '../revenuecat/charts.ts';
import { listProjectApps, resolveProjectId } from '../revenuecat/client.ts';
import type { RevenueCatCredentials } from '../revenuecat/credentials.ts';
import { AppleSearchAdsError } from './access/error.ts';
import type { AppleAdsCredentials } from './access/token.ts';
import { findAppBundles } from './app-bundles.ts';
import { type ListedCampaign, readCampaigns } from './campaigns.ts';
import { type AttributionLevel, joinRevenue, type SegmentRevenue } from './level-revenue.ts';
import {
  APPLE_REPORTS,
  type AppleAdsProfitabilityResult,
  buildProfitabilityInsights,
  DEFAULT_MIN_SPEND,
  type ProfitabilityQuery,
  reportCurrencyFor,
  totalsFor,
} from './profitability-result.ts';
import { readReport } from './report-pages.ts';
import {
  type AppleAdsMetricRow,
  aggregateRows,
  allocateCampaignMetricsToCountries,
  campaignSupportsKeywordReports,
  countryCodes,
  isSearchTabReportWithoutRowsError,
  type MetricLevel,
  reportRowToMetric,
} from './report-rows.ts';
import { DEFAULT_WINDOW_DAYS, resolveWindow } from './report-windows.ts';
import {
  reportAppleSearchAdsAdGroups,
  reportAppleSearchAdsCampaigns,
  reportAppleSearchAdsCampaignsByCountry,
  reportAppleSearchAdsKeywords,
  reportAppleSearchAdsSearchTerms,
} from './search-ads-reads.ts';

type ProfitabilityRequest = ProfitabilityQuery & {
  credentials: AppleAdsCredentials;
  /** One a project; without any, nothing is known of revenue. */
  revenueCat: readonly RevenueCatCredentials[];
  /** Only the campaigns of this app, by its number in the store. */
  appId?: string | undefined;
  /** Only what is spent there. */
  country?: string | null | undefined;
};

const CACHE_TTL_MS = 10 * 60_000;
/** What a project has told serves all apps of a morning, also while another project doesn't answer. */
const PROJECT_TTL_MS = HOUR_MS;
const CAMPAIGN_REPORT_CONCURRENCY = 6;

const NO_REVENUECAT =
  'RevenueCat not connected — revenue, profit and ROAS are omitted. Connect RevenueCat in Settings for subscription attribution.';
const REVENUE_FAILED =
  'Could not load RevenueCat revenue. Apple Ads spend is shown without subscription attribution.';

const SEGMENTS_GUESSED =
  'Could not read RevenueCat chart options; using known Apple Search Ads segment IDs.';

const log = createLogger('asa-profitability');

/** An answer that lacks revenue for want of RevenueCat is asked for anew the next time. */
export async function getAppleAdsProfitability(
  request: ProfitabilityRequest,
): Promise<AppleAdsProfitabilityResult> {
  const asked = resolveWindow(request);
  // Keys are part of it, so that nobody reads what another's account spent.
  const key = keyOf('asa-profitability', request, asked);
  const { result, isComplete } = await cache.get(key, CACHE_TTL_MS, () =>
    computeProfitability(request, asked),
  );
  if (!isComplete) cache.invalidate(key);
  return result;
}

const keyOf = (name: string, ...question: unknown[]): string =>
  `${name}:${createHash('sha256').update(JSON.stringify(question)).digest('hex')}`;

async function computeProfitability(
  request: ProfitabilityRequest,
  asked: DayWindow,
): Promise<{ result: AppleAdsProfitabilityResult; isComplete: boolean }> {
  const { credentials, revenueCat, level = 'keyword', includeInsights = true } = request;
  const { minSpend = DEFAULT_MIN_SPEND } = request;
  const country = request.country?.trim().toUpperCase();
  const listed = (await readCampaigns(credentials)).filter(
    ({ appAdamId }) => !request.appId || appAdamId === request.appId,
  );
  if (listed.length === 0) {
    const message = `No Apple Search Ads campaigns were found for this ${request.appId ? 'app' : 'account'}.`;
    throw new AppleSearchAdsError(404, 'ASA_NO_CAMPAIGNS', message);
  }
  const warnings: string[] = [];
  const targets = (campaign: ListedCampaign) => !country || countriesOf(campaign).includes(country);
  const campaigns = level === 'country' ? listed : listed.filter(targets);
  if (campaigns.length === 0) warnings.push(`No campaigns target country ${country}.`);

  const revenueLevel = level === 'country' ? 'campaign' : level;
  const projects =
    revenueLevel === 'search_term'
      ? []
      : await Promise.all(revenueCat.map((project) => readTotals(project, asked).catch(failed)));
  const window = commonWindow(request, asked, projects);
  const account = { credentials, campaigns, window, warnings };
  const parts = level === 'country' ? await readCountries(account) : [];
  const metrics =
    level === 'country' ? aggregateRows(parts, level) : await readLevel(account, level);
  const revenue =
    revenueLevel === 'search_term'
      ? NO_REVENUE
      : await readRevenue(account, revenueCat, revenueLevel, reportCurrencyFor(metrics, 'USD'));

  const joined = joinRevenue(level, metrics, {
    campaigns: new Map(
      campaigns.map((campaign) => [
        campaign.id,
        {
          projectId: revenue.projectOf.get(campaign.appAdamId ?? '') ?? null,
          countries: countriesOf(campaign),
        },
      ]),
    ),
    segments: () => revenue.segments,
    kept: new Map(
      projects.flatMap((project) => {
        const share = project && keptShare(project, window);
        return share === null ? [] : [[project?.projectId ?? '', share] as const];
      }),
    ),
    byCountry: () => parts,
  });
  const isWanted = ({ id }: { id: string }) => level !== 'country' || !country || id === country;
  const rows = joined.rows.filter(isWanted).sort((one, other) => other.spend - one.spend);
  if (country && level === 'country' && rows.length === 0) {
    warnings.push(`No country rows matched filter ${country}.`);
  } else if (country && level !== 'country') {
    warnings.push(`Country filter ${country} applied using campaign targeting metadata.`);
  }
  const result: AppleAdsProfitabilityResult = {
    level,
    dateRange: window,
    currency: reportCurrencyFor(rows, 'USD'),
    campaigns: campaigns.map(({ id, name }) => ({ id, name })),
    rows,
    totals: totalsFor(rows),
    ...(includeInsights && { insights: buildProfitabilityInsights(rows, minSpend) }),
    meta: {
      source: 'live',
      appleReport: APPLE_REPORTS[level],
      revenueSource: revenueCat.length > 0 ? 'revenuecat_charts' : null,
      revenueSegmentId: revenue.segmentId,
      revenueAttributionAvailable: revenue.segments.length > 0,
      warnings: [...new Set([...warnings, ...joined.warnings])],
    },
  };
  return { result, isComplete: revenue.isComplete };
}

const countriesOf = ({ countriesOrRegions }: ListedCampaign): string[] =>
  countryCodes(countriesOrRegions?.split(','));

// Apple's reports

type Account = {
  credentials: AppleAdsCredentials;
  campaigns: readonly ListedCampaign[];
  window: DayWindow;
  /** Takes what the answer lacks. */
  warnings: string[];
};

/** All rows of a report, the whole window in each. */
async function readLevel(
  account: Account,
  level: Exclude<MetricLevel, 'country'>,
): Promise<AppleAdsMetricRow[]> {
  const rows =
    level === 'campaign' ? await readCampaignRows(account) : await readEach(account, level);
  return aggregateRows(rows, level);
}

async function readCampaignRows(account: Account): Promise<AppleAdsMetricRow[]> {
  const { credentials, campaigns } = account;
  const byId = new Map(campaigns.map((campaign) => [campaign.id, campaign]));
  const found = await readReport(account.window, (options) =>
    reportAppleSearchAdsCampaigns(credentials, options),
  );
  return found.flatMap((row) => {
    const metric = reportRowToMetric(row, 'campaign', '');
    const campaign = byId.get(metric?.campaignId ?? '');
    return metric && campaign ? [described(metric, campaign)] : [];
  });
}

/** A row for each campaign and country. */
async function readCountries(account: Account): Promise<AppleAdsMetricRow[]> {
  const { credentials, campaigns, warnings } = account;
  const listed = new Set(campaigns.map(({ id }) => id));
  const isActive = ({ spend, installs, taps, impressions }: AppleAdsMetricRow) =>
    spend + installs + taps + impressions > 0;
  const found = await readReport(account.window, (options) =>
    reportAppleSearchAdsCampaignsByCountry(credentials, options),
  );
  const rows = found.flatMap((row) => reportRowToMetric(row, 'country', '') ?? []).filter(isActive);
  if (rows.length > 0) return rows.filter(({ campaignId }) => listed.has(campaignId));
  const allocated = (await readCampaignRows(account)).flatMap((campaign) =>
    allocateCampaignMetricsToCountries([campaign]),
  );
  const active = allocated.filter(isActive);
  warnings.push(
    active.length > 0
      ? "Country-grouped Apple Search Ads report returned no rows; spend and installs are allocated across each campaign's targeting countries."
      : 'Apple Search Ads returned no country-level campaign metrics for this date range.',
  );
  return active;
}

const LEVEL_REPORTS = {
  adgroup: reportAppleSearchAdsAdGroups,
  keyword: reportAppleSearchAdsKeywords,
  search_term: reportAppleSearchAdsSearchTerms,
};

/** Campaign by campaign: one that can't be read leaves the others. */
async function readEach(
  account: Account,
  level: 'adgroup' | 'keyword' | 'search_term',
): Promise<AppleAdsMetricRow[]> {
  const { credentials, campaigns, warnings } = account;
  const isOfTerms = level === 'search_term';
  const kind = isOfTerms ? 'search term' : level === 'adgroup' ? 'ad group' : 'keyword';
  const report = LEVEL_REPORTS[level];
  const readable = campaigns.filter(
    ({ supplySources }) =>
      level === 'adgroup' ||
      campaignSupportsKeywordReports({ supplySources: supplySources?.split(',') }),
  );
  const failures: string[] = [];
  const rows = await pMap(readable, CAMPAIGN_REPORT_CONCURRENCY, async (campaign) => {
    try {
      const found = await readReport(account.window, (options) =>
        report(credentials, campaign.id, options),
      );
      return found.flatMap((row) => {
        const metric = reportRowToMetric(row, level, campaign.id);
        return metric ? [described(metric, campaign)] : [];
      });
    } catch (error) {
      if (kind === 'ad group' || !isSearchTabReportWithoutRowsError(error, kind)) {
        const name = campaign.name || campaign.id;
        failures.push(`Could not read ${kind} report for campaign ${name}: ${errorMessage(error)}`);
      }
      return [];
    }
  });
  const found = rows.flat();
  if (found.length === 0 && failures.length > 0) {
    throw new AppleSearchAdsError(502, 'ASA_REPORT_FAILED', failures.at(-1) ?? '');
  }
  warnings.push(...failures);
  const skipped = campaigns.length - readable.length;
  if (skipped > 0) {
    warnings.push(
      `Skipped ${skipped} Search Tab campaign(s); keyword and search-term reports are not available for that placement.`,
    );
  }
  return found;
}

/** The listing knows what a report leaves out. */
const described = (row: AppleAdsMetricRow, campaign: ListedCampaign): AppleAdsMetricRow => ({
  ...row,
  campaignName: row.campaignName ?? campaign.name,
  status: row.status ?? campaign.status,
  displayStatus: row.displayStatus ?? campaign.displayStatus,
  servingStatus: row.servingStatus ?? campaign.servingStatus,
  appName: row.appName ?? campaign.appName,
  appAdamId: row.appAdamId ?? campaign.appAdamId,
  campaignStartDate: row.campaignStartDate ?? campaign.campaignStartDate,
  campaignEndDate: row.campaignEndDate ?? campaign.campaignEndDate,
  biddingStrategy: row.biddingStrategy ?? campaign.biddingStrategy,
  targetCpa: row.targetCpa ?? campaign.targetCpa,
  defaultBid: row.defaultBid ?? (row.level === 'campaign' ? campaign.dailyBudget : null),
  countriesOrRegions: row.countriesOrRegions?.length
    ? row.countriesOrRegions
    : countriesOf(campaign),
});

// RevenueCat's charts

type ProjectTotals = { projectId: string; revenue: Reading; proceeds: Reading };

/** Also of some days before: the newest may not be complete yet. */
async function readTotals(
  project: RevenueCatCredentials,
  { from, to }: DayWindow,
): Promise<ProjectTotals> {
  const window = { from: addDays(from, -MAX_DAYS_BEHIND), to };
  const key = keyOf('asa-totals', project, window);
  const { projectId, revenue, proceeds } = await cache.get(key, PROJECT_TTL_MS, async () => {
    const { secretKey, projectId: knownId } = project;
    const id = await resolveProjectId(secretKey, knownId);
    const totals = await readProjectTotals(secretKey, id, { window, currency: 'USD' });
    return { projectId: id, ...totals };
  });
  // Not kept as readings: as JSON, which servers share, their days would be lost.
  return { projectId, revenue: readingOf(revenue), proceeds: readingOf(proceeds) };
}

/** The days of which Apple's reports and all projects can tell. */
function commonWindow(
  { from, to, days = DEFAULT_WINDOW_DAYS }: ProfitabilityRequest,
  asked: DayWindow,
  projects: readonly (ProjectTotals | null)[],
): DayWindow {
  const revenue = projects.flatMap((project) =>
    project ? [[project.projectId, project.revenue.known] as const] : [],
  );
  const reach = { from: addDays(asked.from, -MAX_DAYS_BEHIND), to: asked.to };
  const { known } = commonDays<string>({ apple: reach, ...Object.fromEntries(revenue) });
  return known ? (overlapOf(known, daysOf(known, from && to ? asked : days)) ?? asked) : asked;
}

function keptShare({ revenue, proceeds }: ProjectTotals, window: DayWindow): number | null {
  const [whole, kept] = [revenue, proceeds].map((one) => figureOf(one, window)?.value ?? null);
  return whole && kept != null ? kept / whole : null;
}

type Revenue = {
  segments: SegmentRevenue[];
  segmentId: string | null;
  /** By the app's number in the store. */
  projectOf: ReadonlyMap<string, string>;
  isComplete: boolean;
};

const NO_REVENUE: Revenue = {
  segments: [],
  segmentId: null,
  projectOf: new Map(),
  isComplete: true,
};

async function readRevenue(
  { campaigns, window, warnings }: Account,
  projects: readonly RevenueCatCredentials[],
  level: AttributionLevel,
  currency: string,
): Promise<Revenue> {
  if (projects.length === 0) {
    warnings.push(NO_REVENUECAT);
    return NO_REVENUE;
  }
  const [bundles, outcomes] = await Promise.all([
    findAppBundles(campaigns).catch(failed),
    Promise.all(
      projects.map((project) =>
        cache
          .get(keyOf('asa-revenue', project, level, window, currency), PROJECT_TTL_MS, () =>
            readProject(project, level, window, currency),
          )
          .catch(failed),
      ),
    ),
  ]);
  const known = outcomes.filter((outcome) => outcome !== null);
  if (!bundles || known.length === 0) {
    warnings.push(REVENUE_FAILED);
    return { ...NO_REVENUE, isComplete: false };
  }
  const missing = projects.filter((_, place) => outcomes[place] === null);
  if (missing.length > 0) {
    const names = missing.map(({ projectName, projectId }) => projectName ?? projectId ?? 'a key');
    warnings.push(
      `RevenueCat did not answer for ${names.join(', ')}: the revenue of these campaigns is unknown.`,
    );
  }
  if (known.some((project) => project.isGuessed)) warnings.push(SEGMENTS_GUESSED);
  const segmentId = known.find((project) => project.segmentId)?.segmentId ?? null;
  if (!segmentId) {
    warnings.push(
      `RevenueCat revenue chart does not expose an Apple Search Ads segment for level "${level}".`,
    );
  }
  const segments = known.flatMap((project) => project.segments);
  if (segmentId && segments.length === 0) {
    warnings.push(
      `RevenueCat returned no readable totals for segment "${segmentId}". Rows include Apple Ads spend metrics, but revenue matching may be empty.`,
    );
  }
  const projectOf = new Map(
    [...bundles].flatMap(([appId, bundleId]) => {
      const project = known.find(({ bundleIds }) => bundleIds.includes(bundleId));
      return project ? [[appId, project.projectId] as const] : [];
    }),
  );
  return {
    segments,
    segmentId,
    projectOf,
    isComplete: missing.length === 0,
  };
}

function failed(error: unknown): null {
  log.warn('rc revenue load failed', error);
  return null;
}

async function readProject(
  { secretKey, projectId: knownId }: RevenueCatCredentials,
  level: AttributionLevel,
  window: DayWindow,
  currency: string,
) {
  const projectId = await resolveProjectId(secretKey, knownId);
  const apps = await listProjectApps(secretKey, projectId);
  const levels = await readAdsRevenue(secretKey, projectId, { levels: [level], window, currency });
  const { segmentId = null, isGuessed = false, rows = [] } = levels.get(level) ?? {};
  return {
    projectId,
    bundleIds: apps.flatMap(({ bundleId }) => bundleId ?? []),
    segmentId,
    isGuessed,
    segments: rows.map((row) => ({
      projectId,
      id: row.segment_id,
      name: row.segment_name,
      revenue: row.revenue,
      currency: row.currency,
    })),
  };
}
