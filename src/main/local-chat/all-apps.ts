/** What all of the owner's apps brought together, one row for each app and store. */

import { addDays, type DayWindow } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import {
  coverageInWords,
  type DailyFigure,
  isOfNewestDays,
  keepsUp,
  type PeriodQuery,
} from '#common/periods.ts';
import { readStore } from '#main/databases/store-reader.ts';
import { getAppStoreAnalyticsPayload } from '#main/datasets/app-store-connect/analytics.ts';
import { SOLD_APPS, type SoldApp } from '#main/datasets/app-store-connect/rows.ts';
import { getGooglePlayAnalyticsPayload } from '#main/datasets/google-play/analytics.ts';
import { compactNumber, dollars, oldFiguresNote, paragraphs } from './figures.ts';
import { figureText } from './store-figures.ts';

/** An app in one store. */
export type StoreApp = { name: string } & ({ appId: string } | { packageName: string });

type AppFigures = { name: string; downloads: DailyFigure; proceeds: DailyFigure | null };

export function listStoreApps(): StoreApp[] {
  const sold = readStore('app_store_connect', (store) =>
    store.has('asc_daily_metrics') ? store.all<SoldApp>(SOLD_APPS) : [],
  );
  const packages = readStore('google_play', (store) =>
    store.has('google_play_daily_metrics')
      ? store.all<{ packageName: string; name: string | null }>(
          `SELECT package_name AS packageName, MAX(app_name) AS name
           FROM google_play_daily_metrics GROUP BY package_name`,
        )
      : [],
  );
  return [
    ...(sold ?? []).map(({ app_apple_id: appId, app_name: name }) => ({
      name: `${name || appId}, App Store`,
      appId,
    })),
    ...(packages ?? []).map(({ packageName, name }) => ({
      name: `${name || packageName}, Google Play`,
      packageName,
    })),
  ];
}

export function readAppFigures(apps: readonly StoreApp[], period: PeriodQuery): AppFigures[] {
  return apps.flatMap((app) => {
    const { downloads, proceeds } =
      'appId' in app
        ? getAppStoreAnalyticsPayload({ appId: app.appId, ...period })
        : {
            downloads: getGooglePlayAnalyticsPayload({ packageName: app.packageName, ...period })
              .installs,
            proceeds: null,
          };
    return downloads ? [{ name: app.name, downloads, proceeds }] : [];
  });
}

const lastDays = (figures: readonly AppFigures[]) =>
  figures.map(({ downloads }) => downloads.to).sort();

/** The newest days end where all stores know them, except those that have stopped. */
function readCommonDays(period: PeriodQuery): AppFigures[] {
  const apps = listStoreApps();
  const figures = readAppFigures(apps, period);
  const newest = lastDays(figures).at(-1);
  if (!isOfNewestDays(period) || !newest || period.days === Number.POSITIVE_INFINITY)
    return figures;
  const to = lastDays(figures).find((day) => keepsUp(day, newest));
  return to === newest || !to ? figures : readAppFigures(apps, { ...period, to });
}

/** Figures that ended longer ago are those of an app that isn't sold any more. */
const MISSED_DAYS = 30;

/** What the sum lacks: apps whose figures end before these days. */
function missingFrom(figures: readonly AppFigures[], { from }: DayWindow): string[] {
  const others = listStoreApps().filter((app) => !figures.some(({ name }) => name === app.name));
  return readAppFigures(others, {}).flatMap(({ name, downloads: { to } }) =>
    to < from && to >= addDays(from, -MISSED_DAYS) ? `${name}, whose figures end on ${to}` : [],
  );
}

/** Null while nobody has told of these days. */
export function describeAllApps(period: PeriodQuery): string | null {
  const figures = readCommonDays(period);
  const [first] = figures;
  if (!first) return null;
  const days: DayWindow = first.downloads;
  const isShared = figures.every(
    ({ downloads }) => downloads.from === days.from && downloads.to === days.to,
  );
  const rows = figures
    .toSorted((one, other) => (other.downloads.value ?? 0) - (one.downloads.value ?? 0))
    .map(
      ({ name, downloads, proceeds }) =>
        `| ${name} | ${figureText(downloads, days)} | ${proceeds ? figureText(proceeds, days, dollars) : 'n/a'} |`,
    );
  const total = compactNumber(sumOf(figures.map(({ downloads }) => downloads.value ?? 0)));
  const missing = missingFrom(figures, days);
  const isWhole = figures.every(({ downloads }) => coverageInWords(downloads) === null);
  return paragraphs(
    `#### All apps (${days.from} – ${days.to})`,
    [
      '| App | Downloads | Proceeds |',
      '| --- | ---: | ---: |',
      ...rows,
      ...(isShared
        ? [`| **All** | **${total}**${isWhole ? '' : ' (without the missing days)'} | |`]
        : []),
    ].join('\n'),
    missing.length > 0 && `_Without ${missing.join('; ')}._`,
    isOfNewestDays(period) && oldFiguresNote(days.to, false),
  );
}
