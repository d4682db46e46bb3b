/** One Google Play package's figures, out of answers that hold those of all packages. */

import { meanOf, sumOf } from '#common/figures.ts';
import { asArray, asRecord, type LooseRecord, parseNumber } from '#common/loose-values.ts';

const recordsOf = (value: unknown): LooseRecord[] =>
  asArray(value)
    .map(asRecord)
    .filter((record) => record !== null);

/** The first column that holds a number. */
function numberIn(row: LooseRecord | null | undefined, ...columns: string[]): number | null {
  for (const column of columns) {
    const value = row?.[column];
    const number = value === '' ? null : parseNumber(value);
    if (number !== null) return number;
  }
  return null;
}

function dayOf(row: LooseRecord) {
  const count = (...columns: string[]) => numberIn(row, ...columns) ?? 0;
  return {
    metric_date: String(row.metric_date ?? ''),
    installs: count('installs', 'daily_device_installs', 'device_acquisitions'),
    listing_visitors: count('store_listing_visitors'),
    listing_acquisitions: count('store_listing_acquisitions'),
    uninstalls: count('daily_device_uninstalls'),
    mau: numberIn(row, 'mau'),
    crash_rate: numberIn(row, 'crash_rate', 'user_perceived_crash_rate'),
    anr_rate: numberIn(row, 'anr_rate', 'user_perceived_anr_rate'),
    user_perceived_crash_rate: numberIn(row, 'user_perceived_crash_rate'),
    user_perceived_anr_rate: numberIn(row, 'user_perceived_anr_rate'),
    distinct_users: numberIn(row, 'distinct_users'),
  };
}

type Day = ReturnType<typeof dayOf>;

function totalsOf(app: LooseRecord | undefined, series: readonly Day[]) {
  const column = (name: keyof Day) =>
    series.flatMap((day) => (typeof day[name] === 'number' ? day[name] : []));
  const visitors = numberIn(app, 'store_listing_visitors') || sumOf(column('listing_visitors'));
  const acquisitions =
    numberIn(app, 'store_listing_acquisitions') || sumOf(column('listing_acquisitions'));
  return {
    installs: numberIn(app, 'installs') || sumOf(column('installs')),
    listing_visitors: visitors,
    listing_acquisitions: acquisitions,
    conversion_rate: visitors > 0 ? acquisitions / visitors : 0,
    uninstalls: sumOf(column('uninstalls')),
    mau: numberIn(app, 'mau') ?? column('mau').at(-1) ?? null,
    avg_daily_users: meanOf(column('distinct_users')) ?? 0,
    avg_crash_rate: meanOf(column('crash_rate')),
    avg_anr_rate: meanOf(column('anr_rate')),
    avg_user_perceived_crash_rate: meanOf(column('user_perceived_crash_rate')),
    avg_user_perceived_anr_rate: meanOf(column('user_perceived_anr_rate')),
  };
}

export function mapGooglePlayAnalyticsForPackage(
  overviewAnswer: unknown,
  sourcesAnswer: unknown,
  searchTermsAnswer: unknown,
  packageName: string,
) {
  const overview = asRecord(overviewAnswer) ?? {};
  const app = recordsOf(overview.apps).find(
    (entry) => (entry.packageName ?? entry.package_name) === packageName,
  );
  const series = recordsOf(overview.rows)
    .filter((row) => String(row.package_name) === packageName)
    .map(dayOf)
    .sort((a, b) => a.metric_date.localeCompare(b.metric_date));
  return {
    from: overview.from,
    to: overview.to,
    packageName,
    totals: totalsOf(app, series),
    series,
    countries: recordsOf(overview.countries).map((row) => ({
      country: String(row.country ?? 'Unknown'),
      installs: numberIn(row, 'installs') || (numberIn(row, 'device_acquisitions') ?? 0),
      visitors: numberIn(row, 'store_listing_visitors') ?? 0,
      acquisitions: numberIn(row, 'store_listing_acquisitions') ?? 0,
    })),
    trafficSources: recordsOf(asRecord(sourcesAnswer)?.rows),
    searchTerms: recordsOf(asRecord(searchTermsAnswer)?.rows),
    hasData: series.some(
      (day) =>
        day.installs > 0 ||
        day.listing_visitors > 0 ||
        day.listing_acquisitions > 0 ||
        (day.distinct_users ?? 0) > 0,
    ),
  };
}
