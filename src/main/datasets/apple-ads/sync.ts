/**
 * Copies the user's Apple Ads history into the connector store, with the revenue that RevenueCat
 * attributes to it. Everything is read first and written at once: a sync that fails changes nothing.
 */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { spanInWords } from '#common/day-span.ts';
import type { DayWindow } from '#common/days.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { AppleSearchAdsError } from '#integrations/apple-ads/access/error.ts';
import type { AppleAdsCredentials } from '#integrations/apple-ads/access/token.ts';
import { findAppBundles } from '#integrations/apple-ads/app-bundles.ts';
import { readCampaigns } from '#integrations/apple-ads/campaigns.ts';
import { ensureListedCampaignRows, readHistory } from '#integrations/apple-ads/history.ts';
import { reportCurrencyFor } from '#integrations/apple-ads/profitability-result.ts';
import {
  APPLE_ADS_MAX_HISTORY_DAYS,
  chunkAdsSyncWindows,
  resolveWindow,
} from '#integrations/apple-ads/report-windows.ts';
import { getCredentials, setMeta } from '#main/databases/connector-store.ts';
import { failureOf } from '#main/datasets/failures.ts';
import { tellProgress } from '#main/datasets/progress.ts';
import {
  knownAppBundles,
  rememberAdsCurrency,
  rememberAppBundles,
  rememberProjectBundles,
} from '#main/datasets/revenuecat/attribution.ts';
import type { RunSync } from '#main/datasets/syncs.ts';
import { readAttributedRevenue } from './attributed-revenue.ts';
import { replaceProfitabilityCache } from './rows.ts';

type ProfitabilitySyncOptions = {
  days?: number | undefined;
  from?: string | undefined;
  to?: string | undefined;
  /** The first so many campaigns; the others keep what is stored of them. */
  campaignLimit?: number | undefined;
  /** Rows of one page of a report; all pages are read. */
  limit?: number | undefined;
  /** For accounts whose reports name none. */
  currency?: string | undefined;
};

type ProfitabilitySyncSummary = DayWindow & {
  campaigns: number;
  campaignRows: number;
  keywordRows: number;
  searchTermRows: number;
  revenueSegments: number;
  /** The revenue may be that of an earlier sync. */
  failures: SyncFailure[];
};

export const syncAppleAds: RunSync = async () => {
  const { campaigns, campaignRows, keywordRows, searchTermRows, revenueSegments, failures } =
    await syncProfitability({ days: APPLE_ADS_MAX_HISTORY_DAYS });
  const counts = [
    counted(campaigns, 'campaign'),
    counted(campaignRows, 'campaign row'),
    counted(keywordRows, 'keyword row'),
    counted(searchTermRows, 'search term row'),
    counted(revenueSegments, 'revenue segment'),
  ];
  return {
    rows: campaignRows + keywordRows + searchTermRows,
    failures,
    message: `Synced Apple Search Ads (${counts.join(', ')}).`,
  };
};

export async function syncProfitability(
  options: ProfitabilitySyncOptions = {},
): Promise<ProfitabilitySyncSummary> {
  const credentials = (await getCredentials())?.appleSearchAds;
  if (!credentials) {
    throw new Error('Save your Apple Search Ads API key in Settings before you sync.');
  }
  const asked = syncWindow(options);
  const { campaigns, history } = await readAppleAds(credentials, asked, options);
  const window = { from: history.from, to: asked.to };
  const currency = reportCurrencyFor(history.campaignRows, options.currency || 'USD');
  ensureListedCampaignRows(campaigns, history.campaignRows, window.to, currency);
  const revenue = await readAttributedRevenue(window, currency);
  // Without them a campaign's revenue is unknown, which its rows say.
  await findAppBundles(campaigns, knownAppBundles()).then(rememberAppBundles, (error) =>
    revenue.failures.push(failureOf(error)),
  );

  replaceProfitabilityCache(
    { ...window, ...(options.campaignLimit && { campaignIds: campaigns.map(({ id }) => id) }) },
    { ...history, revenue: revenue.projects },
  );
  rememberAdsCurrency(currency);
  rememberProjectBundles(
    new Map([...revenue.projects].map(([id, { bundleIds }]) => [id, bundleIds])),
  );
  const summary = {
    ...window,
    campaigns: campaigns.length,
    campaignRows: history.campaignRows.length,
    keywordRows: history.keywordRows.length,
    searchTermRows: history.searchTermRows.length,
    revenueSegments: new Set(
      [...revenue.projects.values()].flatMap(({ rows }) => rows.map((row) => row.segment_id)),
    ).size,
    failures: revenue.failures,
  };
  setMeta('last_sync_summary', JSON.stringify({ window, ...summary }));
  return summary;
}

async function readAppleAds(
  credentials: AppleAdsCredentials,
  window: DayWindow,
  { campaignLimit, limit }: ProfitabilitySyncOptions,
) {
  try {
    const campaigns = await readCampaigns(credentials, campaignLimit);
    const history = await readHistory(credentials, campaigns, chunkAdsSyncWindows(window), {
      onlyListed: Boolean(campaignLimit),
      pageRows: limit,
      onWindow: (days) => tellProgress(`Campaigns and keywords: ${spanInWords(days)}`),
    });
    return { campaigns, history };
  } catch (error) {
    throw explained(error);
  }
}

function syncWindow({ from, to, days }: ProfitabilitySyncOptions): DayWindow {
  const whole = resolveWindow({ days: APPLE_ADS_MAX_HISTORY_DAYS });
  if (!from || !to) return days === undefined ? whole : resolveWindow({ days });
  const window = {
    from: from > whole.from ? from : whole.from,
    to: to < whole.to ? to : whole.to,
  };
  const areDays = [from, to].every((day) => /^\d{4}-\d{2}-\d{2}$/.test(day));
  if (areDays && window.from <= window.to) return window;
  throw new Error(`Apple Ads can be synced from ${whole.from} to ${whole.to}.`);
}

/** In words that say what to do, where the user can do something. */
function explained(error: unknown): unknown {
  if (!(error instanceof AppleSearchAdsError)) return error;
  const { kind, code, message } = error;
  const isKeyRefused = code === 'ASA_TOKEN_EXCHANGE_FAILED' && kind === 'rejected';
  if (isKeyRefused || kind === 'auth') {
    return new Error(
      'Apple did not accept your Apple Ads API key. Check it in Settings, or create a new one in Apple Ads under Account Settings → API.',
      { cause: error },
    );
  }
  if (kind === 'forbidden') {
    return new Error(
      'Your Apple Ads API key may not read this ad account. Check its role and the Org ID in Apple Ads under Account Settings → API.',
      { cause: error },
    );
  }
  return new Error(`Apple Ads could not be read: ${sanitizeUserFacingError(message)}`, {
    cause: error,
  });
}
