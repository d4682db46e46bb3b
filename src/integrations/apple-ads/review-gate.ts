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

/** `campaigns` are those of the app, `advice` what to do about a country where it is rated too low. */
export async function reviewCountryGate(
  appId: string,
  campaigns: readonly GatedCampaign[],
  advice: string,
  minRating = DEFAULT_MIN_RATING,
): Promise<ReviewCountryGate> {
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
      ...judged(rating, minRating, advice),
    };
  });
  rows.sort((one, other) => (one.rating ?? 0) - (other.rating ?? 0));
  return { appId, minRating, rows, warnings: rows.filter(({ status }) => status !== 'ok') };
}

function judged(
  rating: number | null,
  minRating: number,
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
    return {
      status: 'critical',
      recommendation: `Rating ${rating.toFixed(1)} is below ${minRating}. ${advice}`,
    };
  }
  return { status: 'ok', recommendation: 'Rating is healthy for ad spend in this country.' };
}
