/** An app's store figures as the chat knows them: for its own answers and for the model to read. */

import type { DayWindow } from '#common/days.ts';
import type { MissingDays } from '#common/missing-days.ts';
import {
  coverageInWords,
  type DailyFigure,
  type Figure,
  type PeriodQuery,
} from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { getAppStoreAnalyticsPayload } from '#main/datasets/app-store-connect/analytics.ts';
import {
  getGooglePlayAnalyticsPayload,
  getPlayVitalsPayload,
} from '#main/datasets/google-play/analytics.ts';
import { compactNumber, dollars, percent } from './figures.ts';

/** In both languages of the answers. */
const LABELS = {
  downloads: ['Downloads', 'İndirme'],
  installs: ['Installs', 'Kurulum'],
  proceeds: ['Proceeds', 'Net gelir'],
  impressions: ['Impressions', 'Gösterim'],
  pageViews: ['Page views', 'Sayfa görüntüleme'],
  visitors: ['Listing visitors', 'Liste ziyaretçisi'],
  acquisitions: ['Acquisitions', 'Edinim'],
  conversion: ['Conversion', 'Dönüşüm'],
  dailyUsers: ['Avg daily users', 'Günlük kullanıcı (ort.)'],
} as const;

export type StoreSection = DayWindow & {
  title: string;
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

const TOP_COUNTRIES = 5;
const TOLD_DAYS = 31;

/** The newest days one by one, for questions about a single one. */
function byDay(name: string, figure: DailyFigure | null): string[] {
  const days = (figure?.series ?? []).slice(-TOLD_DAYS);
  const told = days.map(
    ({ date, value }) => `${date} ${value === null ? 'n/a' : rounded(value, 2)}`,
  );
  return told.length > 1 ? [`${name} by day: ${told.join(', ')}`] : [];
}

/** With its days where they aren't those of the section. */
export function figureText(
  figure: Figure | null,
  section: DayWindow,
  format: (value: number | null) => string = compactNumber,
): string {
  if (!figure) return format(null);
  const { value, from, to } = figure;
  const isOther = from !== section.from || to !== section.to;
  const notes = [isOther && `${from} – ${to}`, coverageInWords(figure)].filter(Boolean);
  return format(value) + (notes.length > 0 ? ` (${notes.join(', ')})` : '');
}

/** Null while nothing of the app is stored. */
export function readAppStoreSection(appId: string, period: PeriodQuery): StoreSection | null {
  const data = getAppStoreAnalyticsPayload({ appId, ...period });
  const { downloads, impressions, page_views: pageViews, countries, missing } = data;
  const days = downloads ?? impressions;
  if (!days) return null;
  const top = countries.slice(0, TOP_COUNTRIES);
  const inWords = top.map((one) => `${one.country} ${compactNumber(one.downloads)} downloads`);
  return {
    title: 'App Store Connect',
    from: days.from,
    to: days.to,
    figures: [
      ['downloads', figureText(downloads, days)],
      ['proceeds', figureText(data.proceeds, days, dollars)],
      ['impressions', figureText(impressions, days)],
      ['pageViews', figureText(pageViews, days)],
      ['conversion', percent(data.conversion_rate)],
    ],
    details: [
      `Top countries: ${inWords.join(', ') || 'n/a'}`,
      ...byDay('Downloads', downloads),
      ...byDay('Proceeds in dollars', data.proceeds),
    ],
    missing,
    newcomers: downloads?.value ?? null,
    pageViews: pageViews?.value ?? null,
  };
}

export function readGooglePlaySections(packageName: string, period: PeriodQuery): StoreSection[] {
  const { installs, listing_visitors, listing_acquisitions, ...data } =
    getGooglePlayAnalyticsPayload({ packageName, ...period });
  const vitals = getPlayVitalsPayload({ packageName, ...period });
  const { avg_daily_users, latest_daily_users, avg_crash_rate, avg_anr_rate } = vitals.totals;
  const days = installs ?? listing_visitors;
  return [
    ...(days
      ? [
          {
            title: 'Google Play analytics',
            from: days.from,
            to: days.to,
            figures: [
              ['installs', figureText(installs, days)],
              ['visitors', figureText(listing_visitors, days)],
              ['acquisitions', figureText(listing_acquisitions, days)],
              ['conversion', percent(data.conversion_rate)],
            ],
            details: byDay('Installs', installs),
            missing: data.missing,
            newcomers: installs?.value ?? null,
            pageViews: listing_visitors?.value ?? null,
          } satisfies StoreSection,
        ]
      : []),
    ...(vitals.days && vitals.cacheAvailable
      ? [
          {
            title: 'Google Play vitals',
            ...vitals.days,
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
