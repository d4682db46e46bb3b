import { expect, test } from 'vitest';
import { createCompany, playDay, reviewsOf, usdRate } from '../../../demo/company.ts';
import {
  androidApps,
  lastInstallsDay,
  playTotals,
  reportFiles,
} from '../../../demo/google-play-reports.ts';
import { decodeReportBuffer } from './report-files.ts';
import {
  type CurrencyConversionStats,
  parseGooglePlayFinancialCsv,
  parseGooglePlayStatsCsv,
  parseReviewsCsv,
  parseStorePerformanceCsv,
  parseVitalsRows,
  vitalsDateParts,
} from './report-parsers.ts';

const company = createCompany({ days: 45 });
const [app] = androidApps(company);
const [country] = company.countries;
if (!app || !country) throw new Error('the company has no Android app');
const owner = ` ${company.ownerEmail.toUpperCase()}`;
const day = company.lastDay;
const totals = playTotals(company, app, day);
const key = { owner_email: company.ownerEmail, package_name: app.packageName, metric_date: day };

/** The latest file under the folder, as `[text, owner, object name]`. */
function latest(folder: string, split = ''): [string, string, string] {
  const file = reportFiles(company).findLast(
    ({ name }) => name.startsWith(folder) && name.includes(split),
  );
  if (!file) throw new Error(`no file under ${folder}`);
  return [decodeReportBuffer(file.bytes()), owner, file.name];
}

const ofLastDay = <Row extends { metric_date: string }>(rows: Row[], last = day) =>
  rows.filter((row) => row.metric_date === last);

test('a day in the report files is that day in the company', () => {
  const overview = parseGooglePlayStatsCsv(...latest('stats/installs/', '_overview'));
  const lastInstalls = lastInstallsDay(company);
  const { installs, uninstalls } = playTotals(company, app, lastInstalls);
  expect(ofLastDay(overview.daily, lastInstalls)).toMatchObject([
    { installs, daily_device_uninstalls: uninstalls },
  ]);
  const crashes = parseGooglePlayStatsCsv(...latest('stats/crashes/'));
  expect(ofLastDay(crashes.daily)).toMatchObject([{ crashes: totals.crashes, anrs: totals.anrs }]);

  // A file by country has no day totals: each of its rows is only a part of the day.
  const byCountry = parseGooglePlayStatsCsv(...latest('stats/installs/', '_country'));
  expect(byCountry.daily).toEqual([]);
  const countries = ofLastDay(byCountry.countries, lastInstalls);
  expect(countries).toHaveLength(company.countries.length);
  expect(countries[0]).toMatchObject({
    ...{ ...key, metric_date: lastInstalls },
    country: country.code,
    installs: playDay(app, country, lastInstalls).installs,
  });

  for (const split of ['_country', '_traffic_source']) {
    const listing = parseStorePerformanceCsv(...latest('stats/store_performance/', split));
    expect(ofLastDay(listing.daily)).toEqual([
      {
        ...key,
        store_listing_acquisitions: totals.listingAcquisitions,
        store_listing_visitors: totals.listingVisitors,
        store_listing_conversion_rate: totals.listingAcquisitions / totals.listingVisitors,
      },
    ]);
    expect(new Set(listing.breakdowns.map((row) => row.breakdown))).toEqual(
      new Set([split.slice(1)]),
    );
  }
});

test('reviews keep their paragraphs, and each is one review', () => {
  const [text, ...rest] = latest('reviews/');
  const month = day.slice(0, 7);
  const written = reviewsOf(company, app, 'google').filter((one) => one.day.startsWith(month));
  const parsed = parseReviewsCsv(text, ...rest);
  expect(parsed.map((one) => one.review_text?.replaceAll('\n', ' '))).toEqual(
    written.map((one) => one.text),
  );
  expect(parsed.map((one) => one.star_rating)).toEqual(written.map((one) => one.rating));
});

test('sales convert to the dollars that earnings pay out before the store takes its share', () => {
  const stats: CurrencyConversionStats = {
    converted: 0,
    unconverted: 0,
    unconvertedCurrencies: new Set(),
  };
  const currencies = company.countries.map((one) => one.currency);
  const ratesByDate = new Map(
    company.days.map((date) => [
      date,
      Object.fromEntries(currencies.map((currency) => [currency, usdRate(currency, date) ?? 0])),
    ]),
  );
  const sales = parseGooglePlayFinancialCsv(...latest('sales/'), { ratesByDate, stats });
  const earnings = parseGooglePlayFinancialCsv(...latest('earnings/'));
  expect(sales.map((row) => row.metric_date)).toEqual(earnings.map((row) => row.metric_date));
  const sum = (rows: typeof sales) =>
    rows.reduce((all, row) => all + (row.estimated_revenue ?? 0), 0);
  expect(sum(earnings) / sum(sales)).toBeCloseTo(0.85, 2);
  expect(stats.converted).toBeGreaterThan(0);
  expect(stats.unconverted).toBe(0);
  expect(earnings.every((row) => row.sales_orders === 0)).toBe(true);
});

test('later rows of a day add to what earlier ones said', () => {
  const { daily } = parseGooglePlayStatsCsv(
    'Date,Package Name,Installs,Daily Device Installs,Crashes\n' +
      '3/7/24,a.b,,12,4\n2024-03-07,a.b,,15,\n,a.b,1,1,1\n2024-03-07,ab,1,1,1',
    owner,
  );
  expect(daily).toMatchObject([{ metric_date: '2024-03-07', installs: 15, crashes: 4 }]);
  expect(daily).toHaveLength(1);
});

test.each([
  ['EUR', 'Subscription', 'x', undefined, { estimated_revenue: 0, subscription_revenue: 0 }],
  ['eur', 'Subscription', 'x', { EUR: 0.9 }, { estimated_revenue: 10, subscription_revenue: 10 }],
  ['USD', 'inapp', 'pro_yearly', {}, { estimated_revenue: 9, subscription_revenue: 0 }],
  ['', '', 'pro_yearly', undefined, { estimated_revenue: 9, subscription_revenue: 9 }],
])('9 %s for a product of type "%s" and SKU %s', (currency, type, sku, rates, revenue) => {
  const text = `Order Charged Date,Product ID,Charged Amount,Currency of Sale,Product Type,SKU ID,Financial Status
2024-03-07,a.b,9,${currency},${type},${sku},Charged
2024-03-07,a.b,,${currency},${type},${sku},Charged`;
  const ratesByDate = rates && new Map([['2024-03-07', rates]]);
  const options = ratesByDate ? { ratesByDate } : {};
  expect(parseGooglePlayFinancialCsv(text, owner, '', options)).toMatchObject([
    { ...revenue, sales_orders: 1 },
  ]);
});

test('a sales file tells only of days of its own month', () => {
  const text = `Order Charged Date,Product ID,Charged Amount,Currency of Sale,Financial Status
2024-02-28,a.b,100,USD,Refund
2024-03-07,a.b,30,USD,Charged
2024-04-01,a.b,5,USD,Charged`;
  const sales = parseGooglePlayFinancialCsv(text, owner, 'sales/salesreport_202403.zip');
  expect(sales.map((row) => [row.metric_date, row.estimated_revenue])).toEqual([
    ['2024-03-01', -100],
    ['2024-03-07', 30],
    ['2024-03-31', 5],
  ]);
});

test.each([
  ['https://x.example/?id=abc123&hl=en', '17', '18', 'abc123'],
  ['https://x.example/?reviewer_id=abc', '17', '18', 'a.b:17'],
  ['', '', '18', 'a.b:u:18'],
  ['', '', '', `a.b:unknown:${'x'.repeat(48)}`],
])('the id of a review with link "%s" and times "%s" and "%s"', (link, sent, changed, id) => {
  const text = `Package Name,Review Link,Review Submit Millis Since Epoch,Review Last Update Millis Since Epoch,Review Text
a.b,${link},${sent},${changed},${'x'.repeat(60)}`;
  expect(parseReviewsCsv(text, owner)).toMatchObject([
    { review_id: id, author_name: 'Google Play user' },
  ]);
});

test('vitals are read in every form in which Google writes them', () => {
  const startTime = vitalsDateParts('2024-03-07');
  expect(startTime).toEqual({
    year: 2024,
    month: 3,
    day: 7,
    timeZone: { id: 'America/Los_Angeles' },
  });
  const rows = parseVitalsRows(owner, 'a.b', {
    rows: [
      { startTime, metrics: [{ metric: 'crashRate', decimalValue: { value: '0.0123' } }] },
      { date: '2024-03-07', metrics: { distinctUsers: 12.7, userPerceivedAnrRate: 'none' } },
      { metrics: { crashRate: 1 } },
      null,
    ],
  });
  const { raw_json: _, ...record } = rows[0] ?? { raw_json: null };
  expect(record).toEqual({
    owner_email: company.ownerEmail,
    package_name: 'a.b',
    metric_date: '2024-03-07',
    crash_rate: 0.0123,
    distinct_users: 12,
  });
  expect(rows).toHaveLength(1);
  expect(parseVitalsRows(owner, 'a.b', { rows: 'none' })).toEqual([]);
});
