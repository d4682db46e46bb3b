/** What ads on Meta and TikTok cost and brought lately, as blocks of the agent's context. */

import type { AdNetwork, MetaAdAccount, MetaAdsConnection } from '#common/ad-connections.ts';
import { addDays } from '#common/days.ts';
import { grouped, sumOf, sumOfKnown } from '#common/figures.ts';
import { asArray, fieldsOf, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import { per } from '#common/per.ts';
import { providerLabel } from '#common/providers.ts';
import { rounded } from '#common/rounded.ts';
import { clipText } from '#common/short-text.ts';
import { lastDaysIn } from '#common/time-zones.ts';
import { loadOwnerAppListingsStrict } from '#server/app-lookup.ts';
import { cache } from '#server/cache.ts';
import { listingGroupKey } from '#server/product-groups.ts';
import { unitsPerDollar } from './exchange-rates.ts';
import {
  fetchMetaAdsScopeInputs,
  type MetaAdsScopeRequest,
  scopeMetaInsightsForApp,
} from './meta-ads/app-scope.ts';
import {
  campaignIdFromInsightRow,
  campaignNameFromInsightRow,
} from './meta-ads/campaign-attribution.ts';
import { getChosenMetaAdAccounts, getMetaAdsConnectionFull } from './meta-ads/connection-store.ts';
import { metaUnitsPerDollar } from './meta-ads/daily-spend.ts';
import { getMetaInsights } from './meta-ads/graph-operations.ts';
import { readAllPages } from './meta-ads/transport.ts';
import {
  getTikTokAdsConnectionFull,
  resolveTikTokAdvertiser,
} from './tiktok-ads/connection-store.ts';
import { getTikTokAdsPerformance, readTikTokDailySpend } from './tiktok-ads/performance.ts';

type CampaignTotal = {
  name: string;
  spend: number;
  /** Null where none are counted. */
  installs: number | null;
};

export type AdNetworkSummary = {
  network: AdNetwork;
  /** Whose figures they are: the app's own, or those of a whole ad account. */
  scope: 'app' | 'account';
  accountName: string | null;
  /** Of all amounts: US dollars, or the account's own where nobody knows a rate. */
  currency: string | null;
  spend7d: number;
  installs7d: number | null;
  spend30d: number;
  installs30d: number | null;
  /** The one that cost most in 30 days. */
  topCampaign: CampaignTotal;
  /** Why sums of what a customer costs must do without it. */
  exclusion: string | null;
};

const WEEK = 7;
const MONTH = 30;

/** The apps of one owner are briefed one after the other. */
const CACHE_MS = 30 * 60_000;

/** The last day that is complete where the account is, and not after the last one that counts. */
function lastDayOf(timeZone: string | null, to?: string): string {
  const yesterday = lastDaysIn(timeZone, 1).to;
  return to && to < yesterday ? to : yesterday;
}

/** Of one period; an account's currency had another worth in each. */
type Spent = { campaigns: readonly CampaignTotal[]; unitsPerDollar: number | null };

/** One for each ad account that promotes the app. No day after the last one counts. */
export async function collectMetaAdsSummaries(
  request: MetaAdsScopeRequest,
  lastDay?: string,
): Promise<AdNetworkSummary[]> {
  const token = await getMetaAdsConnectionFull(request.ownerEmail);
  if (!token) return [];
  const accounts = await getChosenMetaAdAccounts(request.ownerEmail);
  const summaries = await Promise.all(
    accounts.map(async (account) => {
      const { id: adAccountId, name, currency } = account;
      const [month, week, scopeInputs] = await Promise.all([
        readMetaPeriod(token, account, MONTH, lastDay),
        readMetaPeriod(token, account, WEEK, lastDay),
        cache.get(`meta-ads-scope:${token.ownerEmail}:${adAccountId}`, CACHE_MS, () =>
          fetchMetaAdsScopeInputs(token, adAccountId),
        ),
      ]);
      const insightsPayload = { data: month.rows };
      const asked = { request, token, adAccountId, insightsPayload, scopeInputs };
      const { thisAppRows } = await scopeMetaInsightsForApp(asked);
      const ids = new Set(thisAppRows.map(campaignIdFromInsightRow));
      const spentOnApp = ({ rows, unitsPerDollar }: typeof month): Spent => ({
        campaigns: rows
          .filter((row) => ids.has(campaignIdFromInsightRow(row)))
          .map(metaCampaignTotal),
        unitsPerDollar,
      });
      return summaryOf(
        { network: 'meta_ads', scope: 'app', accountName: name, currency, exclusion: null },
        spentOnApp(month),
        spentOnApp(week),
      );
    }),
  );
  return summaries.flatMap((summary) => summary ?? []);
}

/** Of 30 days, for whatever it was: campaigns of no app among it. Null where nobody knows it in dollars. */
export async function metaSpendOfCompany(
  ownerEmail: string,
  lastDay: string,
): Promise<number | null> {
  const token = await getMetaAdsConnectionFull(ownerEmail);
  if (!token) return null;
  const spends = await Promise.all(
    (await getChosenMetaAdAccounts(ownerEmail)).map(async (account) => {
      const { rows, unitsPerDollar } = await readMetaPeriod(token, account, MONTH, lastDay);
      const spend = sumOf(rows.map((row) => metaCampaignTotal(row).spend));
      return unitsPerDollar && rounded(spend / unitsPerDollar, 2);
    }),
  );
  return sumOfKnown(spends);
}

/** The campaigns of so many complete days, and what the account's currency was worth in them. */
async function readMetaPeriod(
  token: MetaAdsConnection,
  account: Pick<MetaAdAccount, 'id' | 'currency' | 'timezone_name'>,
  days: number,
  lastDay?: string,
) {
  const until = lastDayOf(account.timezone_name, lastDay);
  const since = addDays(until, 1 - days);
  const [rows, unitsPerDollar] = await Promise.all([
    readMetaCampaigns(token, account.id, since, until),
    metaUnitsPerDollar(token, account, { since, until }),
  ]);
  return { rows, unitsPerDollar };
}

/** What each campaign of an ad account cost and brought between two days. */
export function readMetaCampaigns(
  token: MetaAdsConnection,
  adAccountId: string,
  since: string,
  until: string,
): Promise<LooseRecord[]> {
  const key = `meta-ads-campaigns:${token.ownerEmail}:${adAccountId}:${since}:${until}`;
  return cache.get(key, CACHE_MS, () =>
    readAllPages((page) =>
      getMetaInsights(token, 'ad_account', adAccountId, {
        ...{ level: 'campaign', since, until },
        ...page,
      }),
    ),
  );
}

/** Each holds the ones after it. */
const INSTALL_TYPES = ['omni_app_install', 'mobile_app_install', 'app_install'];

export function metaCampaignTotal(row: LooseRecord): CampaignTotal {
  const actions = asArray(row.actions).map(fieldsOf);
  const [installs = null] = INSTALL_TYPES.flatMap(
    (type) => parseNumber(actions.find((action) => action.action_type === type)?.value) ?? [],
  );
  const name = campaignNameFromInsightRow(row) ?? campaignIdFromInsightRow(row);
  return { name, spend: parseNumber(row.spend) ?? 0, installs };
}

/** Nobody can tell which app a campaign there promotes. */
export async function collectTikTokAdsSummaries(
  ownerEmail: string,
  lastDay?: string,
): Promise<AdNetworkSummary[]> {
  const token = await getTikTokAdsConnectionFull(ownerEmail);
  if (!token) return [];
  const advertiser = await resolveTikTokAdvertiser(token);
  const { advertiser_id: advertiserId, name, currency } = advertiser;
  const to = lastDayOf(advertiser.timezone, lastDay);
  const campaigns = (days: number) => {
    const from = addDays(to, 1 - days);
    const key = `tiktok-ads-campaigns:${ownerEmail}:${advertiserId}:${from}:${to}`;
    return cache.get(key, CACHE_MS, async (): Promise<Spent> => {
      const { rows } = await getTikTokAdsPerformance({ token, advertiserId, from, to });
      const spent =
        currency && currency !== 'USD'
          ? await readTikTokDailySpend(token, advertiserId, { from, to })
          : undefined;
      return {
        campaigns: rows.map(({ name, spend, installs }) => ({ name, spend, installs })),
        unitsPerDollar: await unitsPerDollar(currency, spent),
      };
    });
  };
  const [month, week, listings] = await Promise.all([
    campaigns(MONTH),
    campaigns(WEEK),
    loadOwnerAppListingsStrict(ownerEmail),
  ]);
  const hasOneProduct = new Set(listings.map(listingGroupKey)).size === 1;
  const exclusion = hasOneProduct ? null : 'the account pays for several products';
  const account = { network: 'tiktok_ads', scope: 'account', accountName: name } as const;
  const summary = summaryOf({ ...account, currency, exclusion }, month, week);
  return summary ? [summary] : [];
}

/** Null when nothing ran for 30 days. */
function summaryOf(
  account: Pick<AdNetworkSummary, 'network' | 'scope' | 'accountName' | 'currency' | 'exclusion'>,
  month: Spent,
  week: Spent,
): AdNetworkSummary | null {
  const [top] = month.campaigns.toSorted((one, other) => other.spend - one.spend);
  if (!top || month.campaigns.every(({ spend, installs }) => !spend && !installs)) return null;
  const currency = month.unitsPerDollar === null ? account.currency : 'USD';
  const amountOf = (amount: number, { unitsPerDollar: units }: Spent) =>
    rounded(amount / (units ?? 1), 2);
  const spendOf = (spent: Spent) =>
    amountOf(sumOf(spent.campaigns.map(({ spend }) => spend)), spent);
  return {
    ...account,
    currency,
    spend7d: spendOf(week),
    installs7d: installsOf(week.campaigns),
    spend30d: spendOf(month),
    installs30d: installsOf(month.campaigns),
    topCampaign: { ...top, spend: amountOf(top.spend, month) },
    exclusion: currency === 'USD' ? account.exclusion : 'nobody knows the amounts in dollars',
  };
}

const installsOf = (campaigns: readonly CampaignTotal[]): number | null =>
  sumOfKnown(campaigns.map(({ installs }) => installs));

const MAX_NAME = 60;

export function formatAdNetworkSummaries(summaries: readonly AdNetworkSummary[]): string | null {
  const [first] = summaries;
  if (!first) return null;
  return [
    `## ${providerLabel(first.network)} (paid acquisition, complete days)`,
    ...summaries.map(summaryLine),
    'Installs are as the network counts them: another one may claim the same.',
  ].join('\n');
}

function summaryLine(summary: AdNetworkSummary): string {
  const { scope, accountName, currency, spend30d, installs30d, topCampaign, exclusion } = summary;
  const money = (amount: number) => {
    const text = amount.toLocaleString('en-US', { maximumFractionDigits: amount < 100 ? 2 : 0 });
    return currency === 'USD' ? `$${text}` : `${text} ${currency ?? '(currency unknown)'}`;
  };
  const brought = (spend: number, installs: number | null) =>
    `${money(spend)} → ${installs === null ? 'installs not tracked' : `${grouped(installs)} installs`}`;
  const cost = installs30d ? per(spend30d, installs30d) : null;
  const account = accountName ? `ad account "${clipText(accountName, MAX_NAME)}"` : 'ad account';
  return [
    `- ${scope === 'app' ? `this app's campaigns in the ${account}` : `the whole ${account}, which may promote other products too`}: 7d ${brought(summary.spend7d, summary.installs7d)}`,
    `30d ${brought(spend30d, installs30d)}${cost === null ? '' : ` (CPI ${money(cost)})`}`,
    `top: "${clipText(topCampaign.name, MAX_NAME)}" ${brought(topCampaign.spend, topCampaign.installs)}`,
    ...(exclusion ? [`leave it out of unit economics: ${exclusion}`] : []),
  ].join(' | ');
}
