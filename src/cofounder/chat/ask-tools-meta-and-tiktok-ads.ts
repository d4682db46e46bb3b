/** The chat's tools for what the owner's ads on Meta and TikTok cost and bring, and for changing them. */

import { tool } from 'ai';
import { z } from 'zod';
import type { MetaAdAccount, MetaAdsConnection } from '#common/ad-connections.ts';
import {
  type AdsPerformanceRow,
  type AdsTotals,
  inDollars,
  isNamed,
  mapMetaInsightsToAdsPayload,
  totalsForAdsRows,
} from '#common/ads-payloads.ts';
import type { DayWindow } from '#common/days.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { metaBudgetText } from '#common/meta-budgets.ts';
import { per } from '#common/per.ts';
import { daysOf, type PeriodQuery, periodOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { lastDaysIn } from '#common/time-zones.ts';
import {
  classifyMetaObjectForApp,
  formatMetaAdsScopeNote,
  scopeMetaInsightsForApp,
} from '#integrations/meta-ads/app-scope.ts';
import { readOwnMetaBudget } from '#integrations/meta-ads/budgets.ts';
import {
  getChosenMetaAdAccounts,
  requireMetaAds,
} from '#integrations/meta-ads/connection-store.ts';
import { metaUnitsPerDollar } from '#integrations/meta-ads/daily-spend.ts';
import {
  getMetaInsights,
  listMetaCampaigns,
  readMetaAdAccountOf,
  updateMetaBudget,
  updateMetaObjectStatus,
} from '#integrations/meta-ads/graph-operations.ts';
import { readAllPages } from '#integrations/meta-ads/transport.ts';
import {
  requireTikTokAds,
  resolveTikTokAdvertiser,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  listTikTokCampaigns,
  readAllTikTokPages,
  updateTikTokCampaign,
  updateTikTokCampaignStatus,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { getTikTokAdsPerformance } from '#integrations/tiktok-ads/performance.ts';
import { periodInputs } from './tool-figures.ts';
import { rights } from './tool-rights.ts';

type Context = { ownerEmail: string; appId: string };
type Account = Pick<MetaAdAccount, 'id' | 'currency' | 'timezone_name'>;

const ALL_APPS = 'all';

const appInput = z
  .string()
  .optional()
  .describe('The app that they promote, or "all"; the current app when left out.');

/** Both platforms are asked themselves, which know every day that is complete where the account is. */
const windowOf = (period: PeriodQuery, timeZone: string | null): DayWindow =>
  daysOf({ from: '', to: lastDaysIn(timeZone, 1).to }, periodOf(period));

const limitInput = (most: number) => z.number().int().min(1).max(most).default(50);

// Meta

/** One ad account often pays for several apps, and an owner may have several accounts. */
export function buildMetaAdsReadTools({ ownerEmail, appId: currentAppId }: Context) {
  const ofEachAccount = async <Answer>(
    appId: string | undefined,
    read: (token: MetaAdsConnection, account: Account) => Promise<LooseRecord[]>,
    answer: (
      rows: LooseRecord[],
      account: Account,
      token: MetaAdsConnection,
    ) => Answer | Promise<Answer>,
  ) => {
    const token = await requireMetaAds(ownerEmail);
    const accounts = await getChosenMetaAdAccounts(ownerEmail);
    return Promise.all(
      accounts.map(async (account) => {
        const { id: adAccountId, name: adAccountName } = account;
        const found = await rowsOfApp(appId, token, adAccountId, await read(token, account));
        const figures = await answer(found.rows, account, token);
        return { adAccountId, adAccountName, scope: found.scope, ...figures };
      }),
    );
  };

  async function rowsOfApp(
    appId = currentAppId,
    token: MetaAdsConnection,
    adAccountId: string,
    rows: LooseRecord[],
  ) {
    if (appId === ALL_APPS) return { rows, scope: 'The campaigns of all apps.' };
    const found = await scopeMetaInsightsForApp({
      request: { ownerEmail, appId },
      token,
      adAccountId,
      insightsPayload: { data: rows },
    });
    return { rows: found.thisAppRows, scope: formatMetaAdsScopeNote(found) };
  }

  return {
    meta_ads_campaigns: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The campaigns on Meta (Facebook and Instagram) that promote an app, with state and budget. Use it before you propose to change one.',
      inputSchema: z.object({ appId: appInput, limit: limitInput(200) }),
      execute: async ({ appId, limit }) => ({
        adAccounts: await ofEachAccount(
          appId,
          (token, { id }) => readAllPages((page) => listMetaCampaigns(token, id, page)),
          (campaigns, { currency }) => ({
            count: campaigns.length,
            campaigns: campaigns.slice(0, limit).map((campaign) => ({
              campaignId: campaign.id,
              name: campaign.name,
              status: campaign.effective_status ?? campaign.status,
              objective: campaign.objective,
              dailyBudget: budgetText(campaign.daily_budget, currency),
              lifetimeBudget: budgetText(campaign.lifetime_budget, currency),
            })),
          }),
        ),
      }),
    }),

    meta_ads_performance: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What the ads on Meta (Facebook and Instagram) that promote an app cost and brought: spend, results, clicks and impressions of each campaign, ad set or ad.',
      inputSchema: z.object({
        appId: appInput,
        level: z.enum(['campaign', 'adset', 'ad']).default('campaign'),
        campaignId: z.string().optional().describe('Only what belongs to this campaign.'),
        ...periodInputs(),
        limit: limitInput(200),
      }),
      execute: async ({ appId, level, campaignId, limit, ...period }) => {
        const adAccounts = await ofEachAccount(
          appId,
          (token, { id, timezone_name: timeZone }) => {
            const { from: since, to: until } = windowOf(period, timeZone);
            return readAllPages((page) =>
              getMetaInsights(token, 'ad_account', id, { level, since, until, ...page }),
            );
          },
          async (insights, account, token) => {
            const window = windowOf(period, account.timezone_name);
            const data = insights.filter((row) => !campaignId || row.campaign_id === campaignId);
            const payload = mapMetaInsightsToAdsPayload({ data }, level, window);
            const days = { since: window.from, until: window.to };
            const dollars = inDollars(payload, await metaUnitsPerDollar(token, account, days));
            return { window, ...performance(dollars, limit) };
          },
        );
        return { level, adAccounts };
      },
    }),
  };
}

const budgetText = (counted: unknown, currency: string | null) =>
  Number(counted) > 0 ? metaBudgetText(Number(counted), currency) : null;

export function buildMetaAdsWriteTools({ ownerEmail, appId }: Context) {
  const objectInput = z.string().describe('The id of a campaign, an ad set or an ad.');

  const connectionFor = async (objectId: string): Promise<MetaAdsConnection> => {
    const token = await requireMetaAds(ownerEmail);
    const adAccountId = await readMetaAdAccountOf(token, objectId);
    const request = { ownerEmail, appId };
    const found = await classifyMetaObjectForApp({ request, token, adAccountId, objectId });
    if (found?.scope !== 'other_app') return token;
    const promoted = found.attributedAppName ?? 'a different app';
    throw new Error(
      `Refusing to change Meta object ${objectId}: it promotes ${promoted}, not the current Orvanta product.`,
    );
  };

  return {
    meta_ads_set_status: tool({
      metadata: rights({ writes: 'account', title: 'Pause or activate on Meta', order: 'change' }),
      description: 'Pauses or activates a campaign, an ad set or an ad on Meta.',
      inputSchema: z.object({ objectId: objectInput, status: z.enum(['ACTIVE', 'PAUSED']) }),
      execute: async ({ objectId, status }) => {
        await updateMetaObjectStatus(await connectionFor(objectId), objectId, status);
        return { ok: true, objectId, status };
      },
    }),

    meta_ads_set_budget: tool({
      metadata: rights({ writes: 'account', title: 'Change a budget on Meta', order: 'change' }),
      description: 'Changes the daily or the lifetime budget of a campaign or an ad set on Meta.',
      inputSchema: z.object({
        objectId: objectInput,
        dailyBudget: z
          .number()
          .positive()
          .optional()
          .describe("In the ad account's currency, such as 50 for $50."),
        lifetimeBudget: z.number().positive().optional().describe('In the same currency.'),
      }),
      execute: async ({ objectId, dailyBudget, lifetimeBudget }) => {
        if (!dailyBudget && !lifetimeBudget) {
          return { error: 'Provide dailyBudget and/or lifetimeBudget.' };
        }
        const connection = await connectionFor(objectId);
        const { currency, counted } = await readOwnMetaBudget(
          connection,
          objectId,
          dailyBudget ? 'daily' : 'lifetime',
        );
        const budget = {
          dailyBudgetMinor: dailyBudget && counted(dailyBudget),
          lifetimeBudgetMinor: lifetimeBudget && counted(lifetimeBudget),
        };
        await updateMetaBudget(connection, objectId, budget);
        return {
          ok: true,
          objectId,
          dailyBudget: budgetText(budget.dailyBudgetMinor, currency) ?? 'unchanged',
          lifetimeBudget: budgetText(budget.lifetimeBudgetMinor, currency) ?? 'unchanged',
        };
      },
    }),
  };
}

// TikTok

const advertiserInput = z.string().optional().describe('The usual one when left out.');
const nameInput = z
  .string()
  .default('')
  .describe('Only those whose name or campaign has this in it, such as the name of an app.');

/** Nobody can tell which app a campaign there promotes. */
export function buildTikTokAdsReadTools({ ownerEmail }: { ownerEmail: string }) {
  return {
    tiktok_ads_performance: tool({
      metadata: rights({ autonomous: true }),
      description:
        "What the advertiser's ads on TikTok cost and brought: spend, results, clicks and impressions of each campaign, ad group or ad, and of all together. The advertiser may pay for several apps.",
      inputSchema: z.object({
        advertiserId: advertiserInput,
        name: nameInput,
        level: z.enum(['advertiser', 'campaign', 'adgroup', 'ad']).default('campaign'),
        ...periodInputs(),
        limit: limitInput(500),
      }),
      execute: async ({ advertiserId: named, name, level, limit, ...period }) => {
        const token = await requireTikTokAds(ownerEmail);
        const advertiser = await resolveTikTokAdvertiser(token, named);
        const window = windowOf(period, advertiser.timezone);
        const { advertiser_id: advertiserId, name: advertiserName, currency } = advertiser;
        const found = await getTikTokAdsPerformance({
          ...{ token, advertiserId, level, currency },
          ...window,
        });
        const rows = found.rows.filter(isNamed(name));
        const shown = name ? { ...found, rows, totals: totalsForAdsRows(rows) } : found;
        return { advertiserId, advertiserName, window, level, ...performance(shown, limit) };
      },
    }),

    tiktok_ads_campaigns: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The advertiser's campaigns on TikTok with state, objective and budget. Use it before you propose to change one.",
      inputSchema: z.object({
        advertiserId: advertiserInput,
        name: nameInput,
        limit: limitInput(500),
      }),
      execute: async ({ advertiserId: named, name: wanted, limit }) => {
        const token = await requireTikTokAds(ownerEmail);
        const advertiser = await resolveTikTokAdvertiser(token, named);
        const { advertiser_id: advertiserId, name: advertiserName, currency } = advertiser;
        const all = await readAllTikTokPages((page) =>
          listTikTokCampaigns(token, advertiserId, page),
        );
        const campaigns = all.filter(({ campaign_name: name }) =>
          String(name).toLowerCase().includes(wanted.trim().toLowerCase()),
        );
        return {
          ...{ advertiserId, advertiserName, currency, count: campaigns.length },
          campaigns: campaigns.slice(0, limit),
        };
      },
    }),
  };
}

export function buildTikTokAdsWriteTools({ ownerEmail }: { ownerEmail: string }) {
  const campaignInput = z.string().describe('From tiktok_ads_campaigns.');
  const advertiserOf = async (named: string | undefined) => {
    const token = await requireTikTokAds(ownerEmail);
    return { token, advertiser: await resolveTikTokAdvertiser(token, named) };
  };

  return {
    tiktok_ads_set_campaign_status: tool({
      metadata: rights({
        writes: 'account',
        title: 'Pause or enable a campaign on TikTok',
        order: 'change',
      }),
      description: 'Enables or disables (pauses) a campaign on TikTok.',
      inputSchema: z.object({
        campaignId: campaignInput,
        status: z.enum(['ENABLE', 'DISABLE']),
        advertiserId: advertiserInput,
      }),
      execute: async ({ campaignId, status, advertiserId }) => {
        const { token, advertiser } = await advertiserOf(advertiserId);
        await updateTikTokCampaignStatus(token, advertiser.advertiser_id, [campaignId], status);
        return { ok: true, campaignId, status };
      },
    }),

    tiktok_ads_set_campaign_budget: tool({
      metadata: rights({
        writes: 'account',
        title: 'Change the budget of a campaign on TikTok',
        order: 'change',
      }),
      description: 'Changes the budget of a campaign on TikTok.',
      inputSchema: z.object({
        campaignId: campaignInput,
        budget: z.number().positive().describe("In the advertiser's currency."),
        advertiserId: advertiserInput,
      }),
      execute: async ({ campaignId, budget, advertiserId }) => {
        const { token, advertiser } = await advertiserOf(advertiserId);
        await updateTikTokCampaign(token, { budget }, advertiser.advertiser_id, campaignId);
        return { ok: true, campaignId, budget, currency: advertiser.currency };
      },
    }),
  };
}

// Figures

type Performance = { currency: string; totals: AdsTotals; rows: readonly AdsPerformanceRow[] };

/** Of all rows the sums, of the most expensive ones the figures. */
function performance({ currency, totals, rows }: Performance, limit: number) {
  const shown = rows.toSorted((one, other) => other.spend - one.spend).slice(0, limit);
  return {
    currency,
    totals: figuresOf(totals),
    count: rows.length,
    rows: shown.map((row) => ({
      id: row.id,
      name: row.name,
      ...(row.campaignName !== row.name && { campaignName: row.campaignName }),
      ...figuresOf(row),
    })),
  };
}

function figuresOf({ spend, installs: results, taps: clicks, impressions }: AdsTotals) {
  const ratio = (value: number, count: number) => {
    const exact = per(value, count);
    return exact === null ? null : rounded(exact, 2);
  };
  return {
    spend: rounded(spend, 2),
    /** Installs, where the ads are for them. */
    results,
    clicks,
    impressions,
    costPerResult: ratio(spend, results),
    costPerClick: ratio(spend, clicks),
    clickRatePct: ratio(clicks * 100, impressions),
  };
}
