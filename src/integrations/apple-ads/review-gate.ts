/** Whether people in the countries that campaigns pay for will like what the ads lead to. */

import {
  DEFAULT_MIN_RATING,
  type ReviewCountryGate,
  type ReviewGateRow,
} from '#common/ads-playbook.ts';
import { pMap } from '#common/p-map.ts';
import { lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import { isRunning } from './report-rows.ts';

const LOOKUPS_AT_ONCE = 6;

type GatedCampaign = {
  name: string;
  status: string | null;
  displayStatus: string | null;
  countries: readonly string[];
};

type Gate = {
  appId: string;
  /** Those of the app. */
  campaigns: readonly GatedCampaign[];
  /** Of the app's ads by country, as far as it is known. */
  profits: ReadonlyMap<string, number | null>;
  /** What to do about a country where the app is rated too low and its ads don't pay. */
  advice: string;
  minRating?: number | undefined;
};

export async function reviewCountryGate({
  appId,
  campaigns,
  profits,
  advice,
  minRating = DEFAULT_MIN_RATING,
}: Gate): Promise<ReviewCountryGate> {
  const campaignsOf = new Map<string, Set<string>>();
  for (const { name, countries } of campaigns.filter(isRunning)) {
    for (const country of countries) {
      const names = campaignsOf.getOrInsertComputed(country, () => new Set());
      if (name) names.add(name);
    }
  }
  const rows = await pMap([...campaignsOf], LOOKUPS_AT_ONCE, async ([country, names]) => {
    const app = await lookupApp(appId, country);
    // The store says 0 where nobody has rated the app.
    const rating = app?.averageUserRating || null;
    return {
      country,
      countryCode: country,
      rating,
      reviewCount: app?.userRatingCount ?? null,
      campaignCount: names.size,
      campaignNames: [...names],
      ...judged(rating, minRating, profits.get(country) ?? null, advice),
    };
  });
  rows.sort((one, other) => (one.rating ?? 0) - (other.rating ?? 0));
  return { appId, minRating, rows, warnings: rows.filter(({ status }) => status !== 'ok') };
}

function judged(
  rating: number | null,
  minRating: number,
  profit: number | null,
  advice: string,
): Pick<ReviewGateRow, 'status' | 'recommendation'> {
  if (rating === null) {
    return {
      status: 'warning',
      recommendation:
        'Could not read App Store rating for this country. Verify manually before scaling spend.',
    };
  }
  if (rating < minRating) {
    const low = `Rating ${rating.toFixed(1)} is below ${minRating}`;
    if (profit === null) {
      return { status: 'warning', recommendation: `${low}. Whether ads pay there isn't known.` };
    }
    return profit < 0
      ? { status: 'critical', recommendation: `${low}, and ads don't pay there. ${advice}` }
      : { status: 'ok', recommendation: `${low}, but ads pay there.` };
  }
  return { status: 'ok', recommendation: 'Rating is healthy for ad spend in this country.' };
}
