/** Projects for search engines and how they do, as screens and briefs know them. */

import { meanOfKnown, sumOf } from './figures.ts';
import { rounded } from './rounded.ts';

export type SeoProject = {
  id: string;
  ownerEmail: string;
  /** The row of the linked app, and its id in the store. */
  userAppId: string | null;
  appId: string | null;
  platform: string;
  name: string;
  websiteUrl: string | null;
  appStoreUrl: string | null;
  websiteDomain: string | null;
  /** Two letters, in lower case. */
  country: string;
  languageCode: string;
  device: string;
  productDescription: string | null;
  targetAudience: string | null;
  outreachPersona: string | null;
  scanIntervalHours: number;
  /** Whether it is scanned. */
  enabled: boolean;
  dataPoolEnabled: boolean;
  outreachEnabled: boolean;
  outreachAutopilot: boolean;
  /** Nothing is limited at 0. */
  dailyProviderBudgetCents: number;
  lastScannedAt: string | null;
  lastManualScanAt: string | null;
  lastLinkDiscoveryAt: string | null;
  lastBacklinkVerifyAt: string | null;
  /** Some active keyword has been checked. */
  hasCheckedKeywords: boolean;
  createdAt: string;
  updatedAt: string;
};

/** Places beyond it aren't looked for; when places are compared, not being found is the one behind it. */
export const TRACKED_DEPTH = 100;

export type SeoKeywordMover = {
  keywordId: string;
  keyword: string;
  country: string;
  device: string;
  target: 'website' | 'app_store';
  /** Null when the website wasn't found. */
  currentPosition: number | null;
  previousPosition: number | null;
  /** Above 0 the keyword moved up. */
  delta: number;
  searchVolume: number | null;
};

export type SeoProjectStats = {
  windowDays: number;
  keywords: {
    tracked: number;
    active: number;
    rankingTop3: number;
    rankingTop10: number;
    rankingTop100: number;
    notRanking: number;
    improved: number;
    declined: number;
    unchanged: number;
  };
  visibility: {
    scorePct: number;
    previousScorePct: number | null;
    avgPosition: number | null;
    previousAvgPosition: number | null;
  };
  aiOverview: { keywordsWithOverview: number; keywordsCitingUs: number };
  /** The hosted service's alone, like the links below. */
  outreach: {
    opportunities: number;
    contacted: number;
    replied: number;
    won: number;
    replyRatePct: number;
  };
  backlinks: { live: number; changed: number; lost: number; pending: number };
  usage: {
    spentCentsToday: number;
    spentCentsTotal: number;
    dailyBudgetCents: number;
    poolHitsToday: number;
    pausedDueToBudget: boolean;
  };
};

/** With its places at the latest check and at the one before; null where the website wasn't found. */
export type FollowedKeyword = {
  latest: number | null;
  previous: number | null;
  isActive: boolean;
  /** Google's own summary stands above the results, and names the project's website. */
  hasOverview: boolean;
  citesUs: boolean;
  /** Searches a month. */
  searchVolume: number | null;
};

export function keywordStats(
  keywords: readonly FollowedKeyword[],
): Pick<SeoProjectStats, 'keywords' | 'visibility' | 'aiOverview'> {
  const count = (matches: (keyword: FollowedKeyword) => boolean) => keywords.filter(matches).length;
  const rankingTo = (last: number) => count(({ latest }) => latest !== null && latest <= last);
  const moved = Map.groupBy(keywords, movement);
  const isNew = keywords.every(({ previous }) => previous === null);
  return {
    keywords: {
      tracked: keywords.length,
      active: count(({ isActive }) => isActive),
      rankingTop3: rankingTo(3),
      rankingTop10: rankingTo(10),
      rankingTop100: rankingTo(100),
      notRanking: count(({ latest }) => latest === null),
      improved: moved.get('improved')?.length ?? 0,
      declined: moved.get('declined')?.length ?? 0,
      unchanged: moved.get('unchanged')?.length ?? 0,
    },
    visibility: {
      scorePct: visibility(keywords, 'latest'),
      previousScorePct: isNew ? null : visibility(keywords, 'previous'),
      avgPosition: average(keywords.map(({ latest }) => latest)),
      previousAvgPosition: average(keywords.map(({ previous }) => previous)),
    },
    aiOverview: {
      keywordsWithOverview: count(({ hasOverview }) => hasOverview),
      keywordsCitingUs: count(({ citesUs }) => citesUs),
    },
  };
}

/** Null for a keyword that was found neither time. */
export function movement({
  latest,
  previous,
}: Pick<FollowedKeyword, 'latest' | 'previous'>): 'improved' | 'declined' | 'unchanged' | null {
  if (latest === previous) return latest === null ? null : 'unchanged';
  return latest !== null && (previous === null || latest < previous) ? 'improved' : 'declined';
}

function average(positions: readonly (number | null)[]): number | null {
  const mean = meanOfKnown(positions);
  return mean === null ? null : rounded(mean, 1);
}

/** In per cent of what first places everywhere would bring, the more searched a keyword the more it counts. */
function visibility(keywords: readonly FollowedKeyword[], when: 'latest' | 'previous'): number {
  const weight = ({ searchVolume }: FollowedKeyword) => searchVolume || 1;
  const whole = sumOf(keywords.map(weight));
  const reached = sumOf(keywords.map((keyword) => weight(keyword) * positionWeight(keyword[when])));
  return whole === 0 ? 0 : rounded((reached / whole) * 100, 1);
}

/** The clicks that a place gets, of those that the first one does. */
const POSITION_WEIGHTS = [
  [1, 1],
  [2, 0.62],
  [3, 0.43],
  [5, 0.28],
  [10, 0.12],
  [20, 0.03],
  [50, 0.01],
] as const;

function positionWeight(position: number | null): number {
  if (position === null) return 0;
  return POSITION_WEIGHTS.find(([last]) => position <= last)?.[1] ?? 0.002;
}
