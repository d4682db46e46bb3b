/** What paid campaigns return, by the spend that the networks report and the revenue that the SDK saw. */

import type {
  AnalyticsDashboard,
  AnalyticsRange,
  ChannelRoasSection,
  LtvReport,
  RoasLevel,
  RoasReport,
  SmartLinkStats,
} from '#common/analytics.ts';
import type { DayWindow } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asText } from '#common/loose-values.ts';
import { metaCampaignTotal, readMetaCampaigns } from '#integrations/ad-network-summaries.ts';
import { getAppleAdsCredentialsFull } from '#integrations/apple-ads/access/credential-store.ts';
import type { AppleAdsCredentials } from '#integrations/apple-ads/access/token.ts';
import { getAppleAdsProfitability } from '#integrations/apple-ads/profitability.ts';
import { readReport } from '#integrations/apple-ads/report-pages.ts';
import { reportRowToDailyMetrics } from '#integrations/apple-ads/report-rows.ts';
import { reportAppleSearchAdsCampaigns } from '#integrations/apple-ads/search-ads-reads.ts';
import { campaignIdFromInsightRow } from '#integrations/meta-ads/campaign-attribution.ts';
import {
  getChosenMetaAdAccounts,
  getMetaAdsConnectionFull,
  isMetaTokenExpired,
} from '#integrations/meta-ads/connection-store.ts';
import {
  getTikTokAdsConnectionFull,
  resolveTikTokAdvertiser,
} from '#integrations/tiktok-ads/connection-store.ts';
import { getTikTokAdsPerformance } from '#integrations/tiktok-ads/performance.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import { type AnalyticsLink, cloudRequest, queryString } from './analytics-cloud-client.ts';
import {
  buildRoasSeries,
  type DailySpend,
  joinChannelRoas,
  joinRoas,
  type SpendRow,
  spendDays,
} from './roas-join.ts';

const SPEND_CACHE_TTL_MS = 10 * 60_000;
/** Of an account whose currency nobody told. */
const UNKNOWN_CURRENCY = 'XXX';
const CHANNEL = 'apple_search_ads';
const FROM_APPLE_ADS = `source:${CHANNEL}`;

type OrNothing = <Value>(what: string, empty: Value, reading: Promise<Value>) => Promise<Value>;

export async function getRoas(
  link: AnalyticsLink,
  range: AnalyticsRange,
  level: RoasLevel,
): Promise<RoasReport> {
  const view = <Answer>(name: string, params: Parameters<typeof queryString>[0]) =>
    cloudRequest<Answer>(
      link.ownerEmail,
      `/apps/${encodeURIComponent(link.analyticsAppId)}/${name}${queryString(params)}`,
    );
  const unread: string[] = [];
  const orNothing: OrNothing = (what, empty, reading) =>
    optional(`${what} of the ROAS report`, empty, reading, () => unread.push(what));
  const ltvBy = (dim: RoasLevel) => view<LtvReport>('ltv', { range, dim, filter: FROM_APPLE_ADS });
  const [{ sdkJoin, ...ltv }, links, dashboard] = await Promise.all([
    ltvBy(level).then(
      (reply) => ({ ...reply, sdkJoin: true }),
      async (error) => {
        // An older service can't tell ad groups apart, but knows the window.
        if (level !== 'adgroup') throw error;
        return { ...(await ltvBy('campaign')), rows: [], sdkJoin: false };
      },
    ),
    orNothing(
      'the smart links',
      [],
      view<{ links?: SmartLinkStats[] }>('links', { range }).then((reply) => reply.links ?? []),
    ),
    orNothing(
      'the daily installs and revenue',
      null,
      view<AnalyticsDashboard>('dashboard', { range, filter: FROM_APPLE_ADS }),
    ),
  ]);
  const window = spendDays(range, 'UTC');
  const credentials = link.platform === 'apple' ? await appleAdsOf(link.ownerEmail) : null;
  const [apple, tiktok, meta, spend] = await Promise.all([
    appleAdsRoas(link, credentials, { level, ltv, window }),
    tiktokRoas(link.ownerEmail, range, links),
    metaRoas(link.ownerEmail, range, links),
    credentials
      ? orNothing("Apple's daily spend", {}, dailySpendOf(link, credentials, window))
      : {},
  ]);
  return {
    level,
    range,
    since: ltv.since,
    until: ltv.until,
    spendDays: window,
    channel: CHANNEL,
    sdkJoin,
    ...apple,
    rows: apple.rows.map((row) => ({
      ...row,
      ...(!sdkJoin && { cpi: null, roas: null }),
      channel: CHANNEL,
    })),
    totals: apple.totals && { ...apple.totals, ...(!sdkJoin && { roas: null }) },
    channels: [tiktok, meta],
    series: dashboard ? buildRoasSeries(window, spend, dashboard) : [],
    ...(unread.length > 0 && { unread }),
  };
}

async function appleAdsOf(ownerEmail: string): Promise<AppleAdsCredentials | null> {
  const account = await getAppleAdsCredentialsFull(ownerEmail);
  if (!account) return null;
  const { ownerEmail: _, ...credentials } = account;
  return credentials;
}

type AppleSection = Pick<RoasReport, 'appleAds' | 'currency' | 'currencyMismatch' | 'totals'> & {
  rows: ReturnType<typeof joinRoas>['rows'];
};

async function appleAdsRoas(
  link: AnalyticsLink,
  credentials: AppleAdsCredentials | null,
  { level, ltv, window }: { level: RoasLevel; ltv: LtvReport; window: DayWindow },
): Promise<AppleSection> {
  /** What the SDK saw without knowing what it cost. */
  const without = (appleAds: RoasReport['appleAds']): AppleSection => {
    const { rows } = joinRoas([], ltv.rows);
    return { appleAds, currency: null, currencyMismatch: false, rows, totals: null };
  };
  if (!credentials) return without({ connected: false });
  try {
    const spend = await getAppleAdsProfitability({
      ...{ credentials, revenueCat: [], level, ...window, minSpend: 0, includeInsights: false },
    });
    const joined = joinRoas(spend.rows, ltv.rows, { appAdamId: link.appId });
    return { appleAds: { connected: true }, ...joined };
  } catch (error) {
    return without({ connected: true, error: errorMessage(error) });
  }
}

async function dailySpendOf(
  { ownerEmail, appId }: AnalyticsLink,
  credentials: AppleAdsCredentials,
  window: DayWindow,
): Promise<DailySpend> {
  const key = `analytics-roas:asa-daily:${ownerEmail}:${credentials.orgId}:${appId}:${window.from}:${window.to}`;
  return cache.get(key, SPEND_CACHE_TTL_MS, async () => {
    const report = await readReport(
      window,
      (options) => reportAppleSearchAdsCampaigns(credentials, options),
      { daily: true },
    );
    const days = report.flatMap((row) => reportRowToDailyMetrics(row, 'campaign', ''));
    return spendByDay(days, appId);
  });
}

type SpendDay = Pick<SpendRow, 'spend' | 'installs' | 'appAdamId'> & { metricDate?: string };

/** Of one app, as far as Apple names the apps. */
function spendByDay(days: readonly SpendDay[], appAdamId: string): DailySpend {
  const sums: DailySpend = {};
  for (const day of days) {
    if (!day.metricDate || (day.appAdamId && day.appAdamId !== appAdamId)) continue;
    const date = day.metricDate.slice(0, 10);
    const { spend, installs } = sums[date] ?? { spend: 0, installs: 0 };
    sums[date] = { spend: spend + day.spend, installs: installs + day.installs };
  }
  return sums;
}

type Links = readonly SmartLinkStats[];

/** What the links brought, of a network that doesn't tell what it cost. */
function withoutSpend(
  channel: string,
  links: Links,
  told: Partial<Pick<ChannelRoasSection, 'connected' | 'accountName' | 'error'>> = {},
): ChannelRoasSection {
  const { totals: _, ...joined } = joinChannelRoas(channel, [], links);
  return {
    channel,
    level: 'campaign',
    connected: false,
    accountName: null,
    ...joined,
    currency: null,
    currencyMismatch: false,
    rows: joined.rows.map((row) => ({ ...row, channel })),
    totals: null,
    ...told,
  };
}

function withSpend(
  channel: string,
  accountName: string | null,
  spend: readonly SpendRow[],
  links: Links,
): ChannelRoasSection {
  const joined = joinChannelRoas(channel, spend, links);
  return {
    channel,
    level: 'campaign',
    connected: true,
    accountName,
    ...joined,
    // Also where nothing that was paid for has a link.
    currencyMismatch:
      joined.currencyMismatch || spend.some(({ currency }) => currency === UNKNOWN_CURRENCY),
    rows: joined.rows.map((row) => ({ ...row, channel })),
  };
}

async function tiktokRoas(
  ownerEmail: string,
  range: AnalyticsRange,
  links: Links,
): Promise<ChannelRoasSection> {
  const channel = 'tiktok_ads';
  let accountName: string | null = null;
  try {
    const token = await getTikTokAdsConnectionFull(ownerEmail);
    if (!token?.defaultAdvertiserId) return withoutSpend(channel, links);
    const { advertiser_id, name, currency, timezone } = await resolveTikTokAdvertiser(token);
    const { from, to } = spendDays(range, timezone);
    accountName = name;
    const key = `analytics-roas:tiktok:${ownerEmail}:${advertiser_id}:${from}:${to}`;
    const spend = await cache.get(key, SPEND_CACHE_TTL_MS, async () => {
      const asked = { token, advertiserId: advertiser_id, from, to };
      const { rows } = await getTikTokAdsPerformance({
        ...asked,
        currency: currency ?? UNKNOWN_CURRENCY,
      });
      return rows.map(spendOf);
    });
    return withSpend(channel, accountName, spend, links);
  } catch (error) {
    const told = { connected: true, accountName, error: errorMessage(error) };
    return withoutSpend(channel, links, told);
  }
}

const spendOf = ({ id, name, spend, currency, installs }: SpendRow): SpendRow => ({
  ...{ id, name, spend, currency, installs },
});

async function metaRoas(
  ownerEmail: string,
  range: AnalyticsRange,
  links: Links,
): Promise<ChannelRoasSection> {
  const channel = 'meta_ads';
  let accountName: string | null = null;
  try {
    const token = await getMetaAdsConnectionFull(ownerEmail);
    if (!token) return withoutSpend(channel, links);
    if (isMetaTokenExpired(token.expiresAt)) {
      const error = 'Meta Ads token expired. Reconnect Meta Ads.';
      return withoutSpend(channel, links, { error });
    }
    const accounts = await getChosenMetaAdAccounts(ownerEmail);
    accountName = accounts.map(({ name, id }) => name ?? id).join(', ') || null;
    const spend = await Promise.all(
      accounts.map(async ({ id, currency, timezone_name: timeZone }) => {
        const { from, to } = spendDays(range, timeZone);
        const rows = await readMetaCampaigns(token, id, from, to);
        return rows.flatMap((row): SpendRow[] => {
          const campaignId = campaignIdFromInsightRow(row);
          if (!campaignId) return [];
          const { installs, ...total } = metaCampaignTotal(row);
          return [
            {
              ...total,
              id: campaignId,
              installs: installs ?? 0,
              // The list of accounts may not have been read yet.
              currency: currency ?? asText(row.account_currency) ?? UNKNOWN_CURRENCY,
            },
          ];
        });
      }),
    );
    return withSpend(channel, accountName, spend.flat(), links);
  } catch (error) {
    const told = { connected: true, accountName, error: errorMessage(error) };
    return withoutSpend(channel, links, told);
  }
}
