/** The Apple Ads playbook for the agent: scale what pays, stop what doesn't, mind where the app is disliked. */

import {
  type PlaybookRecommendation,
  type PlaybookStatus,
  playbookStatusOf,
  type ReviewCountryGate,
  recommendationsOf,
} from '#common/ads-playbook.ts';
import { counted } from '#common/counted.ts';
import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import {
  type AttributionSummary,
  checkAppleSearchAdsChartSegments,
  getAttributionSummary,
} from '../revenuecat/attribution.ts';
import { resolveProjectId } from '../revenuecat/client.ts';
import type { RevenueCatCredentials } from '../revenuecat/credentials.ts';
import type { AppleAdsCredentials } from './access/token.ts';
import { readCampaigns } from './campaigns.ts';
import { getAppleAdsProfitability } from './profitability.ts';
import type { AppleAdsProfitabilityResult } from './profitability-result.ts';
import { countryCodes } from './report-rows.ts';
import { reviewCountryGate } from './review-gate.ts';

const log = createLogger('roaspilot');

// The checklist

type Accounts = {
  isAppleAdsConnected: boolean;
  /** Whether a sync has brought what the ads cost. */
  isSynced: boolean;
  /** One a project. */
  revenueCat: readonly RevenueCatCredentials[];
};

/** What RevenueCat doesn't answer becomes a warning. */
export async function getRoaspilotPlaybookStatus({
  isAppleAdsConnected,
  isSynced,
  revenueCat,
}: Accounts): Promise<PlaybookStatus> {
  return playbookStatusOf({
    appleSearchAdsConnected: isAppleAdsConnected,
    revenueCatConnected: revenueCat.length > 0,
    hasAttribution: await isAttributed(revenueCat),
    isSynced,
  });
}

const CHECKED_CUSTOMERS = 30;

/** Null where none of the projects says yes, and not all could be asked. */
async function isAttributed(projects: readonly RevenueCatCredentials[]): Promise<boolean | null> {
  const checks = await Promise.allSettled(projects.map(hasAttribution));
  if (checks.some((check) => check.status === 'fulfilled' && check.value)) return true;
  const failure = checks.find((check) => check.status === 'rejected');
  if (!failure) return false;
  log.warn('the attribution of RevenueCat could not be checked', failure.reason);
  return null;
}

/** Customers are asked only where the charts don't say it. */
async function hasAttribution({ secretKey, projectId: known }: RevenueCatCredentials) {
  const projectId = await resolveProjectId(secretKey, known);
  const offered = await checkAppleSearchAdsChartSegments(secretKey, projectId);
  if (offered.keyword || offered.campaign || offered.adGroup) return true;
  const sample = { maxCustomers: CHECKED_CUSTOMERS };
  return (await getAttributionSummary(secretKey, projectId, sample)).appleSearchAdsAttributed > 0;
}

// The gate

/** `appId` is the App Store's. */
export async function getReviewCountryGate({
  credentials,
  revenueCat,
  appId,
  days,
  minRating,
}: {
  credentials: AppleAdsCredentials;
  revenueCat: readonly RevenueCatCredentials[];
  appId: string;
  /** Over which ads pay or don't. */
  days?: number | undefined;
  minRating?: number | undefined;
}): Promise<ReviewCountryGate> {
  const campaigns = (await readCampaigns(credentials))
    .filter(({ appAdamId }) => appAdamId === appId)
    .map((campaign) => ({
      ...campaign,
      countries: countryCodes(campaign.countriesOrRegions?.split(',')),
    }));
  const advice =
    'Pause or remove this country from campaigns to avoid burning budget on low-trust listings.';
  const asked = { credentials, revenueCat, appId, days, level: 'country' as const };
  const isKnown = revenueCat.length > 0 && campaigns.length > 0;
  const { rows } = isKnown ? await getAppleAdsProfitability(asked) : { rows: [] };
  const profits = new Map(rows.map(({ id, profit }) => [id, profit]));
  return reviewCountryGate({ appId, campaigns, profits, advice, minRating });
}

// Recommendations

type RoaspilotRecommendations = {
  playbook: PlaybookStatus;
  profitability: AppleAdsProfitabilityResult | null;
  attribution: AttributionSummary | null;
  reviewGate: ReviewCountryGate | null;
  /** Most pressing first. */
  recommendations: PlaybookRecommendation[];
  /** Why a part is null though it was wanted: nothing follows from its silence. */
  failures: string[];
};

type RecommendationsRequest = Pick<Accounts, 'isSynced'> & {
  credentials: AppleAdsCredentials;
  revenueCat: readonly RevenueCatCredentials[];
  /** The App Store's; without it there is no gate. */
  appId?: string | null | undefined;
  level?: 'campaign' | 'keyword' | 'adgroup';
  country?: string | null | undefined;
  days?: number;
  minSpend?: number;
  minRating?: number;
};

const SAMPLED_CUSTOMERS = 50;
const SHOWN_SOURCES = 5;

export async function getRoaspilotRecommendations({
  credentials,
  isSynced,
  revenueCat,
  appId,
  minRating,
  level = 'keyword',
  country,
  days = 14,
  minSpend = 20,
}: RecommendationsRequest): Promise<RoaspilotRecommendations> {
  const failures: string[] = [];
  const unlessFailed = async <Part>(what: string, part: Promise<Part>): Promise<Part | null> => {
    try {
      return await part;
    } catch (error) {
      failures.push(`${what} could not be read: ${errorMessage(error)}`);
      return null;
    }
  };
  const asked = { credentials, revenueCat, level, country, days, minSpend };
  const hasRevenue = revenueCat.length > 0;
  const [playbook, profitability, attribution, reviewGate] = await Promise.all([
    getRoaspilotPlaybookStatus({ isAppleAdsConnected: true, isSynced, revenueCat }),
    hasRevenue ? unlessFailed('Profitability', getAppleAdsProfitability(asked)) : null,
    hasRevenue ? unlessFailed('Attribution', attributionOf(revenueCat)) : null,
    appId
      ? unlessFailed(
          'The gate',
          getReviewCountryGate({ credentials, revenueCat, appId, days, minRating }),
        )
      : null,
  ]);
  return {
    playbook,
    profitability,
    attribution,
    reviewGate,
    recommendations: recommendationsOf({
      steps: playbook.steps,
      insights: profitability?.insights ?? [],
      level,
      currency: profitability?.currency ?? 'USD',
      reviewGate,
      further: sourceRecommendations(attribution),
    }),
    failures,
  };
}

/** Of all projects together, from as many customers as one alone would be asked for. */
async function attributionOf(
  projects: readonly RevenueCatCredentials[],
): Promise<AttributionSummary> {
  const maxCustomers = Math.ceil(SAMPLED_CUSTOMERS / projects.length);
  const summaries = await Promise.all(
    projects.map(async ({ secretKey, projectId }) =>
      getAttributionSummary(secretKey, await resolveProjectId(secretKey, projectId), {
        maxCustomers,
      }),
    ),
  );
  const sum = (read: (summary: AttributionSummary) => number) =>
    summaries.reduce((total, summary) => total + read(summary), 0);
  return {
    sampleSize: sum((one) => one.sampleSize),
    customersWithAttribution: sum((one) => one.customersWithAttribution),
    appleSearchAdsAttributed: sum((one) => one.appleSearchAdsAttributed),
    attributionEnabled: summaries.some((one) => one.attributionEnabled),
    rows: summaries
      .flatMap(({ rows }) => rows)
      .sort((one, other) => other.totalRevenue - one.totalRevenue),
  };
}

const sourceRecommendations = (attribution: AttributionSummary | null): PlaybookRecommendation[] =>
  (attribution?.rows ?? [])
    .slice(0, SHOWN_SOURCES)
    .filter(({ keyword, campaign }) => keyword || campaign)
    .map(({ keyword, campaign, country, customerCount, totalRevenue }) => ({
      type: 'attribution',
      priority: totalRevenue > 0 ? 'medium' : 'low',
      title: keyword ? `Attributed keyword: ${keyword}` : `Attributed campaign: ${campaign}`,
      detail: `${counted(customerCount, 'customer')}, $${totalRevenue.toFixed(2)} revenue${country ? ` in ${country}` : ''}.`,
      keyword,
      campaign,
      country,
    }));
