/** Where an app's downloads of the last 30 days came from, and which countries lack a page in their language. */

import { allRows } from '#common/all-rows.ts';
import { normalizeEmail } from '#common/email.ts';
import { sumOf } from '#common/figures.ts';
import { newestDays } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import {
  COUNTRY_TO_LOCALE,
  type LocaleCoverage,
  type LocaleSource,
  loadGooglePlayLocalizedLocales,
  loadLocalizedLocales,
  localeCovered,
} from './localized-markets.ts';

export type CountrySales = {
  country: string;
  downloads: number;
  /** In US dollars; Google Play doesn't tell it by country. */
  revenue: number;
  /** Of all downloads, 0 to 1. */
  downloadsShare: number;
};

export type CountryOpportunity = {
  country: string;
  downloadsShare: number;
  downloads30d: number;
  revenue30d: number;
  hasLocalization: boolean;
  /** Up to 100. */
  roiScore: number;
  reason: string;
};

export type LocalizationSignal = {
  platform?: 'google';
  totalCountries: number;
  /** Countries without a page in their language, best first. */
  topOpportunities: CountryOpportunity[];
  /** Countries that have one and bring little money. */
  laggingMarkets: CountryOpportunity[];
  salesByCountry: CountrySales[];
  /** While it isn't known which languages there are, nothing is called an opportunity. */
  localeStatus: 'known' | 'unknown';
  localeSource?: LocaleSource;
  localizedLocales?: string[];
};

type Totals = ReadonlyMap<string, { downloads: number; revenue: number }>;

const WINDOW_DAYS = 30;
const MIN_SHARE_TO_SURFACE = 0.03;
const HIGH_VALUE_THRESHOLD = 0.05;
const LAGGING_REVENUE_PER_DOWNLOAD = 0.1;
const LISTED_COUNTRIES = 10;
const LISTED_MARKETS = 5;

/** Null without downloads. `appId` is the store's own, a package name on Google Play. */
export async function buildLocalizationSignal(
  ownerEmail: string,
  appId: string,
  { platform, packageName = appId }: { platform?: 'apple' | 'google'; packageName?: string } = {},
): Promise<LocalizationSignal | null> {
  if (platform === 'google') {
    const totals = await playTotals(normalizeEmail(ownerEmail), packageName);
    const signal = await signalOf(totals, { includeLagging: false }, () =>
      loadGooglePlayLocalizedLocales(ownerEmail, appId, packageName),
    );
    return signal && { platform, ...signal };
  }
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return null;
  const known = await knownDaysIn('asc_country_metrics', { user_id: userId });
  if (!known) return null;
  const { from, to } = newestDays(known, WINDOW_DAYS);
  const { data } = await supabase.rpc('asc_country_summary', {
    p_user_id: userId,
    p_app_apple_id: appId,
    p_from: from,
    p_to: to,
  });
  const totals = new Map(
    data.flatMap(({ country, downloads, revenue }) =>
      country ? [[country, { downloads: downloads ?? 0, revenue: revenue ?? 0 }]] : [],
    ),
  );
  return signalOf(totals, {}, () => loadLocalizedLocales(ownerEmail, userId, appId));
}

async function signalOf(
  totals: Totals,
  options: { includeLagging?: boolean },
  loadCoverage: () => Promise<LocaleCoverage | null>,
): Promise<LocalizationSignal | null> {
  const all = sumOf([...totals.values()].map(({ downloads }) => downloads));
  if (all === 0) return null;
  const coverage = await loadCoverage();
  const { top, lagging } = coverage
    ? computeLocalizationOpportunities(totals, all, coverage.locales, options)
    : { top: [], lagging: [] };
  return {
    totalCountries: totals.size,
    topOpportunities: top,
    laggingMarkets: lagging,
    salesByCountry: rankCountrySales(totals, all),
    ...(coverage
      ? {
          localeStatus: 'known',
          localeSource: coverage.source,
          localizedLocales: [...coverage.locales].sort(),
        }
      : { localeStatus: 'unknown' }),
  };
}

const rankCountrySales = (totals: Totals, all: number): CountrySales[] =>
  [...totals]
    .map(([country, { downloads, revenue }]) => ({
      country: country.toUpperCase(),
      downloads,
      revenue: rounded(revenue, 2),
      downloadsShare: rounded(downloads / all, 3),
    }))
    .sort((one, other) => other.downloads - one.downloads || other.revenue - one.revenue)
    .slice(0, LISTED_COUNTRIES);

export function computeLocalizationOpportunities(
  totals: Totals,
  totalDownloads: number,
  localized: ReadonlySet<string>,
  { includeLagging = true } = {},
): { top: CountryOpportunity[]; lagging: CountryOpportunity[] } {
  const markets = [...totals]
    .map(([code, { downloads, revenue }]): CountryOpportunity => {
      const country = code.toUpperCase();
      const expected = COUNTRY_TO_LOCALE[country];
      const hasLocalization = !expected || localeCovered(localized, expected);
      const share = downloads / totalDownloads;
      const origin = `${(share * 100).toFixed(1)}% of downloads from ${country}`;
      return {
        country,
        downloadsShare: rounded(share, 3),
        downloads30d: downloads,
        revenue30d: rounded(revenue, 2),
        hasLocalization,
        roiScore: Math.min(Math.round(share * (hasLocalization ? 30 : 400)), 100),
        reason: hasLocalization
          ? `${origin} (already localized).`
          : `${origin} but no metadata localization detected — high-leverage translation opportunity.`,
      };
    })
    .filter(({ downloadsShare }) => downloadsShare >= MIN_SHARE_TO_SURFACE)
    .sort((one, other) => other.roiScore - one.roiScore);
  const isLagging = (market: CountryOpportunity) =>
    market.hasLocalization &&
    market.downloadsShare >= HIGH_VALUE_THRESHOLD &&
    market.revenue30d / Math.max(market.downloads30d, 1) < LAGGING_REVENUE_PER_DOWNLOAD;
  return {
    top: markets.filter(({ hasLocalization }) => !hasLocalization).slice(0, LISTED_MARKETS),
    lagging: includeLagging ? markets.filter(isLagging).slice(0, LISTED_MARKETS) : [],
  };
}

/** Google's files sum up the rest under names of their own. */
const NO_COUNTRIES = ['', 'UNKNOWN', 'OTHER', 'TOTAL'];

function playTotalsOf(counts: readonly { country: string; count: number }[]): Totals {
  const totals = new Map<string, { downloads: number; revenue: number }>();
  for (const { country: stored, count } of counts) {
    const country = stored.trim().toUpperCase();
    if (NO_COUNTRIES.includes(country) || country.length > 3) continue;
    const downloads = (totals.get(country)?.downloads ?? 0) + count;
    totals.set(country, { downloads, revenue: 0 });
  }
  return totals;
}

/** The installs, or else what the store page's own report counts. */
async function playTotals(ownerEmail: string, packageName: string): Promise<Totals> {
  const ofPackage = { owner_email: ownerEmail, package_name: packageName };
  const known =
    (await knownDaysIn('google_play_daily_metrics', ofPackage)) ??
    (await knownDaysIn('google_play_country_metrics', ofPackage)) ??
    (await knownDaysIn('google_play_store_performance_breakdowns', ofPackage));
  if (!known) return new Map();
  const days = newestDays(known, WINDOW_DAYS);
  const installs = await allRows((from, to) =>
    supabase
      .from('google_play_country_metrics')
      .select('country, installs, device_acquisitions, store_listing_acquisitions')
      .match(ofPackage)
      .gte('metric_date', days.from)
      .lte('metric_date', days.to)
      .order('metric_date')
      .order('country')
      .range(from, to),
  );
  const totals = playTotalsOf(
    installs.map(({ country, ...row }) => ({
      country,
      count: row.installs ?? row.device_acquisitions ?? row.store_listing_acquisitions ?? 0,
    })),
  );
  if (totals.size > 0) return totals;
  const visits = await allRows((from, to) =>
    supabase
      .from('google_play_store_performance_breakdowns')
      .select('country, search_term, store_listing_acquisitions')
      .match(ofPackage)
      .neq('country', '')
      .gte('metric_date', days.from)
      .order('metric_date')
      .order('country')
      .order('search_term')
      .order('traffic_source')
      .order('utm_source')
      .order('utm_campaign')
      .range(from, to),
  );
  // Those with a search term are parts of the others.
  const whole = visits.filter(({ search_term }) => !search_term);
  return playTotalsOf(
    (whole.length > 0 ? whole : visits).map((row) => ({
      country: row.country,
      count: row.store_listing_acquisitions ?? 0,
    })),
  );
}
