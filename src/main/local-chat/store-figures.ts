/** An app's store figures as the chat knows them: for its own answers and for the model to read. */

import type { DayWindow } from '#common/days.ts';
import type { MissingDays } from '#common/missing-days.ts';
import {
  getGooglePlayAnalyticsPayload,
  getPlayVitalsPayload,
} from '#main/datasets/google-play/analytics.ts';
import {
  type AnalyticsWindow,
  getStoreAnalyticsPayload,
  resolveStoreAnalyticsWindow,
} from '#main/datasets/store-analytics.ts';
import { compactNumber, percent } from './figures.ts';
import { parseAnalyticsTimeRange } from './intents.ts';

/** In both languages of the answers. */
const LABELS = {
  downloads: ['Downloads', 'İndirme'],
  installs: ['Installs', 'Kurulum'],
  revenue: ['Revenue', 'Gelir'],
  impressions: ['Impressions', 'Gösterim'],
  pageViews: ['Page views', 'Sayfa görüntüleme'],
  visitors: ['Listing visitors', 'Liste ziyaretçisi'],
  acquisitions: ['Acquisitions', 'Edinim'],
  conversion: ['Conversion', 'Dönüşüm'],
  dailyUsers: ['Avg daily users', 'Günlük kullanıcı (ort.)'],
} as const;

export type StoreSection = DayWindow & {
  title: string;
  /** Such as "last 30 days". */
  label: string;
  figures: readonly (readonly [keyof typeof LABELS, string])[];
  /** What only the model reads. */
  details: readonly string[];
  missing: readonly MissingDays[];
  /** New customers in the period; null where the section doesn't count them. */
  newcomers: number | null;
  /** Of the app's page in the store, likewise. */
  pageViews: number | null;
};

export const figureLabel = (name: keyof typeof LABELS, isTurkish: boolean): string =>
  LABELS[name][isTurkish ? 1 : 0];

/** The days of an app that the question is about. */
const analyticsWindowForApp = (appId: string, prompt: string): AnalyticsWindow =>
  resolveStoreAnalyticsWindow(appId, parseAnalyticsTimeRange(prompt));

const TOP_COUNTRIES = 5;

/** Null while nothing of the app is stored. */
export function readAppStoreSection(appId: string, prompt: string): StoreSection | null {
  const window = analyticsWindowForApp(appId, prompt);
  const { totals, countries, missing, cacheAvailable } = getStoreAnalyticsPayload({
    appId,
    ...window,
  });
  if (!cacheAvailable) return null;
  const top = countries.slice(0, TOP_COUNTRIES);
  const inWords = top.map((one) => `${one.country} ${compactNumber(one.downloads)} downloads`);
  return {
    title: 'App Store Connect',
    ...window,
    figures: [
      ['downloads', compactNumber(totals.downloads)],
      ['revenue', `$${compactNumber(totals.proceeds)}`],
      ['impressions', compactNumber(totals.impressions)],
      ['pageViews', compactNumber(totals.page_views)],
      ['conversion', percent(totals.conversion_rate)],
    ],
    details: [`Top countries: ${inWords.join(', ') || 'n/a'}`],
    missing,
    newcomers: totals.downloads,
    pageViews: totals.page_views,
  };
}

export function readGooglePlaySections(packageName: string, prompt: string): StoreSection[] {
  const window = analyticsWindowForApp(packageName, prompt);
  const analytics = getGooglePlayAnalyticsPayload({ packageName, ...window });
  const vitals = getPlayVitalsPayload({ packageName, ...window });
  const { installs, listing_visitors, listing_acquisitions, conversion_rate } = analytics.totals;
  const { avg_daily_users, latest_daily_users, avg_crash_rate, avg_anr_rate } = vitals.totals;
  return [
    ...(analytics.cacheAvailable
      ? [
          {
            title: 'Google Play analytics',
            ...window,
            figures: [
              ['installs', compactNumber(installs)],
              ['visitors', compactNumber(listing_visitors)],
              ['acquisitions', compactNumber(listing_acquisitions)],
              ['conversion', percent(conversion_rate)],
            ],
            details: [],
            missing: analytics.missing,
            newcomers: installs,
            pageViews: listing_visitors,
          } satisfies StoreSection,
        ]
      : []),
    ...(vitals.cacheAvailable
      ? [
          {
            title: 'Google Play vitals',
            ...window,
            figures: [['dailyUsers', compactNumber(avg_daily_users)]],
            details: [
              `Latest daily users: ${compactNumber(latest_daily_users)}`,
              `Average crash rate: ${percent(avg_crash_rate)}`,
              `Average ANR rate: ${percent(avg_anr_rate)}`,
            ],
            missing: vitals.missing,
            newcomers: null,
            pageViews: null,
          } satisfies StoreSection,
        ]
      : []),
  ];
}
