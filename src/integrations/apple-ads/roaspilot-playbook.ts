/** The Apple Ads playbook for the agent: scale what pays, stop what doesn't, mind where the app is disliked. */

import {
  byPriority,
  insightRecommendations,
  type PlaybookRecommendation,
  type PlaybookStatus,
  type PlaybookStep,
  type ReviewCountryGate,
  reviewGateRecommendations,
  setupRecommendations,
  wholeAmount,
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
  /** One a project. */
  revenueCat: readonly RevenueCatCredentials[];
};

/** What RevenueCat doesn't answer becomes a warning. */
export async function getRoaspilotPlaybookStatus({
  isAppleAdsConnected,
  revenueCat,
}: Accounts): Promise<PlaybookStatus> {
  const revenueCatConnected = revenueCat.length > 0;
  const attribution = await attributionStep(revenueCat);
  const appleAdsAttributionEnabled = attribution.status === 'complete';
  const areConnected = isAppleAdsConnected && revenueCatConnected;
  const profitabilityAvailable = areConnected && appleAdsAttributionEnabled;
  const steps: PlaybookStep[] = [
    {
      id: 'revenuecat',
      title: 'Connect RevenueCat',
      ...(revenueCatConnected
        ? { status: 'complete', detail: 'RevenueCat secret key is saved in Orvanta.' }
        : {
            status: 'incomplete',
            detail: 'Add your RevenueCat secret API key in Settings → Connections.',
          }),
    },
    { id: 'apple_adservices', title: 'Enable Apple AdServices in RevenueCat', ...attribution },
    {
      id: 'apple_search_ads',
      title: 'Connect Apple Search Ads',
      ...(isAppleAdsConnected
        ? { status: 'complete', detail: 'Apple Search Ads API credentials are connected.' }
        : {
            status: 'incomplete',
            detail: 'Add Apple Search Ads API credentials in Settings → Connections.',
          }),
    },
    {
      id: 'profitability',
      title: 'ROAS analysis ready',
      ...(profitabilityAvailable
        ? {
            status: 'complete',
            detail: 'Orvanta can join Apple Ads spend with RevenueCat revenue.',
          }
        : {
            status: areConnected ? 'warning' : 'incomplete',
            detail:
              'Connect both integrations and enable Apple AdServices attribution to unlock ROAS.',
          }),
    },
  ];
  return {
    ready: steps.every(({ status }) => status === 'complete'),
    appleSearchAdsConnected: isAppleAdsConnected,
    revenueCatConnected,
    appleAdsAttributionEnabled,
    profitabilityAvailable,
    steps,
  };
}

const CHECKED_CUSTOMERS = 30;

async function attributionStep(
  projects: readonly RevenueCatCredentials[],
): Promise<Pick<PlaybookStep, 'status' | 'detail'>> {
  if (projects.length === 0) {
    const detail = 'In RevenueCat → Integrations, enable Apple AdServices (3 clicks).';
    return { status: 'incomplete', detail };
  }
  const checks = await Promise.allSettled(projects.map(hasAttribution));
  if (checks.some((check) => check.status === 'fulfilled' && check.value)) {
    return {
      status: 'complete',
      detail: 'RevenueCat exposes Apple Search Ads attribution segments or customer attributes.',
    };
  }
  const failure = checks.find((check) => check.status === 'rejected');
  if (!failure) {
    return {
      status: 'warning',
      detail:
        'No Apple Search Ads attribution detected yet. Enable Apple AdServices in RevenueCat Integrations and wait for installs.',
    };
  }
  log.warn('the attribution of RevenueCat could not be checked', failure.reason);
  return {
    status: 'warning',
    detail: 'Could not verify RevenueCat Apple Search Ads attribution. Check your RC API key.',
  };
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

type RecommendationsRequest = {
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
    getRoaspilotPlaybookStatus({ isAppleAdsConnected: true, revenueCat }),
    hasRevenue ? unlessFailed('Profitability', getAppleAdsProfitability(asked)) : null,
    hasRevenue ? unlessFailed('Attribution', attributionOf(revenueCat)) : null,
    appId
      ? unlessFailed(
          'The gate',
          getReviewCountryGate({ credentials, revenueCat, appId, days, minRating }),
        )
      : null,
  ]);
  const currency = profitability?.currency ?? 'USD';
  return {
    playbook,
    profitability,
    attribution,
    reviewGate,
    recommendations: byPriority([
      ...setupRecommendations(playbook.steps),
      ...insightRecommendations(profitability?.insights ?? [], level, {
        scale: ({ name, roas, spend, installs }) => ({
          title: `Scale: ${name}`,
          detail: `ROAS ${roas?.toFixed(2) ?? '—'}x with ${wholeAmount(spend, currency)} spend and ${installs} installs.`,
        }),
        wasting_spend: ({ name, roas, spend }) => ({
          title: `Kill or bid down: ${name}`,
          detail: `Spent ${wholeAmount(spend, currency)} with weak ROAS (${roas?.toFixed(2) ?? '0'}x) or zero installs.`,
        }),
      }),
      ...sourceRecommendations(attribution),
      ...reviewGateRecommendations(reviewGate),
    ]),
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
