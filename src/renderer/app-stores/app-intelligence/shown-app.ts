/** What a store and the hosted service know of an app, put together; what neither tells is null. */

import type { AppIntelligence, AppMarket, AppMetadata, ListedApp } from '#common/api/store-apps.ts';
import {
  asArray,
  fieldsOf,
  type LooseRecord,
  parseNumber,
  trimmedText,
  type Unchecked,
} from '#common/loose-values.ts';
import { type SimilarApp, similarAppsOf } from '../competitors/similar-apps.ts';

export type ShownApp = {
  title: string | null;
  developer: string | null;
  icon: string | null;
  rating: number | null;
  ratings: number | null;
  description: string | null;
  screenshots: string[];
  purchases: { name: string; price: string | null }[];
  category: string | null;
  price: string | null;
  contentRating: string | null;
  sizeBytes: number | null;
  languages: string[];
  minimumOs: string | null;
  releasedAt: string | null;
  updatedAt: string | null;
  url: string | null;
  /** Estimates for a month. */
  downloads: number | null;
  revenueUsd: number | null;
  /** In per cent. */
  positiveSentiment: number | null;
  /** Where most of its downloads are thought to come from. */
  topCountries: string[];
  similar: SimilarApp[];
};

const texts = (value: unknown): string[] => asArray(value).flatMap((one) => trimmedText(one) ?? []);

export function shownApp(
  intelligence: Unchecked<AppIntelligence>,
  metadata: AppMetadata | null,
): ShownApp {
  const app: Unchecked<ListedApp> = fieldsOf(intelligence.app);
  const market: Unchecked<AppMarket> = fieldsOf(intelligence.market);
  const store = fieldsOf(metadata?.metadata);
  const price = parseNumber(store.price);
  const isFree = app.isFree ?? (price === null ? null : price === 0);
  const sentiment = fieldsOf(market.sentiment);
  return {
    title: trimmedText(app.title ?? metadata?.title),
    developer: trimmedText(app.developer ?? metadata?.developer),
    icon: trimmedText(app.icon ?? metadata?.iconUrl),
    rating: parseNumber(app.rating ?? metadata?.averageUserRating),
    ratings: parseNumber(app.reviewsCount ?? metadata?.userRatingCount),
    description: trimmedText(app.description ?? store.description),
    screenshots: texts(app.screenshots ?? store.screenshotUrls),
    purchases: asArray(app.inAppPurchases ?? store.inAppPurchases).flatMap((one) => {
      const name = trimmedText(fieldsOf(one).name);
      return name ? [{ name, price: trimmedText(fieldsOf(one).priceFormatted) }] : [];
    }),
    category: trimmedText(app.mainCategory ?? store.primaryGenreName),
    price: trimmedText(app.formattedPrice) ?? (isFree ? 'Free' : null),
    contentRating: trimmedText(app.contentAdvisoryRating ?? store.contentAdvisoryRating),
    sizeBytes: parseNumber(app.fileSizeBytes ?? store.fileSizeBytes),
    languages: texts(app.languageCodes ?? store.languageCodesISO2A ?? store.languageCodesISO2),
    minimumOs: trimmedText(app.minimumOsVersion ?? store.minimumOsVersion),
    releasedAt: trimmedText(store.releaseDate),
    updatedAt: trimmedText(app.lastUpdateDate ?? store.currentVersionReleaseDate),
    url: trimmedText(app.url ?? store.trackViewUrl),
    downloads: parseNumber(market.estimatedDownloads),
    revenueUsd: parseNumber(market.estimatedRevenue),
    positiveSentiment:
      (parseNumber(sentiment.basedOnRatings) ?? 0) > 0 ? parseNumber(sentiment.positive) : null,
    topCountries: asArray(market.topCountries).flatMap((one) => {
      const { country, countryCode } = fieldsOf(one);
      return trimmedText(country ?? countryCode ?? one) ?? [];
    }),
    similar: similarAppsOf(intelligence.similarApps),
  };
}

type RankedCountry = {
  countryCode: string;
  country: string;
  rank: number;
  /** Places won since the day before. */
  rankChange1D?: number | null;
};

export function summaryOfRanks(rankings: readonly RankedCountry[]) {
  const sorted = rankings.toSorted((one, other) => one.rank - other.rank);
  const changes = rankings.flatMap(({ rankChange1D }) => rankChange1D ?? []);
  const sum = rankings.reduce((total, { rank }) => total + rank, 0);
  return {
    best: sorted[0] ?? null,
    average: rankings.length > 0 ? Math.round(sum / rankings.length) : null,
    /** Null where nobody knows the ranks of the day before. */
    moves:
      changes.length > 0
        ? {
            improving: changes.filter((change) => change > 0).length,
            declining: changes.filter((change) => change < 0).length,
          }
        : null,
    leading: sorted.slice(0, 3),
  };
}

type NamedReport = {
  report_type: string;
  input_params: LooseRecord | null;
  app: LooseRecord | null;
};

/** Whether the report is about the app, in whatever storefront it was saved. */
export function isReportOf({ report_type, input_params, app }: NamedReport, appId: string) {
  if (report_type !== 'app_intelligence') return false;
  const { appId: named } = fieldsOf(input_params);
  const isNamed = typeof named === 'string' || typeof named === 'number';
  return String(isNamed ? named : fieldsOf(app).id) === appId;
}
