import { expect, test } from 'vitest';
import {
  type AscSalesDailyRow,
  openBooks,
  parseSalesTsv,
  parseSubscriptionTsv,
  rollupAscAcquisitionAnalytics,
} from './sales-reports.ts';

type Cells = Record<string, string | number>;

/** A report with the columns of its first line, in their order. */
const report = (...lines: Cells[]) =>
  [Object.keys(lines[0] ?? {}), ...lines.map((line) => Object.values(line))]
    .map((cells) => cells.join('\t'))
    .join('\r\n');

const sale = (cells: Cells): Cells => ({
  SKU: 'APP',
  Title: 'Old name',
  'Product Type Identifier': '1F',
  Units: 1,
  'Developer Proceeds': 0,
  'Begin Date': '03/07/2025',
  'Country Code': 'DE',
  'Currency of Proceeds': 'EUR',
  'Apple Identifier': '100',
  'Parent Identifier': ' ',
  ...cells,
});

function parsed(tsv: string, known: [string, { id: string; name: string }][] = []) {
  const books = openBooks(new Map(known));
  parseSalesTsv(books, '2025-03-09', tsv, { USD: 1, EUR: 0.9 });
  const { daily, countries, catalog, amounts: fx } = books;
  return { days: [...daily.values()], countries: [...countries.values()], catalog, fx };
}

const purchase = { 'Product Type Identifier': 'IAY', 'Apple Identifier': '555', SKU: 'YEAR' };

test.each<[string, Cells, Partial<AscSalesDailyRow> | null, [number, number] | null]>([
  ['a free download', { Units: 5 }, { downloads: 5, revenue: 0 }, [5, 0]],
  [
    'a paid download',
    { Units: 2, 'Developer Proceeds': 0.7 },
    { downloads: 2, revenue: 1.4 / 0.9 },
    [2, 1.4 / 0.9],
  ],
  [
    'a returned paid download',
    { Units: -2, 'Developer Proceeds': 0.7 },
    { downloads: 0, revenue: -1.4 / 0.9 },
    [0, -1.4 / 0.9],
  ],
  [
    'a purchase in a known app',
    { ...purchase, 'Parent Identifier': 'KNOWN', Units: 3, 'Developer Proceeds': 9 },
    { app_apple_id: '900', app_name: 'Known', iap_count: 3, revenue: 30, downloads: 0 },
    [0, 30],
  ],
  [
    'a purchase in an unknown app',
    { ...purchase, 'Parent Identifier': 'LOST' },
    { app_apple_id: '555', app_name: 'LOST', iap_count: 1 },
    null,
  ],
  [
    'a purchase without any number',
    { ...purchase, 'Parent Identifier': 'LOST', 'Apple Identifier': '' },
    { app_apple_id: 'LOST' },
    null,
  ],
  ['an update', { 'Product Type Identifier': '7F', Units: 90 }, null, null],
  [
    'a restored purchase',
    { ...purchase, 'Product Type Identifier': 'IA3', 'Parent Identifier': 'KNOWN', Units: 4 },
    null,
    null,
  ],
  ['a line of zeros', { Units: 0 }, null, null],
  ['a returned free download', { Units: -1 }, null, null],
])('%s', (_, cells, day, country) => {
  const { days, countries } = parsed(report(sale(cells)), [
    ['KNOWN', { id: '900', name: 'Known' }],
  ]);
  expect(days).toEqual(day ? [expect.objectContaining(withClose(day))] : []);
  const figures = countries.map((row) => [row.downloads, row.revenue]);
  expect(figures).toEqual(country ? [country.map((value) => expect.closeTo(value, 9))] : []);
});

const withClose = (row: Partial<AscSalesDailyRow>) =>
  row.revenue === undefined ? row : { ...row, revenue: expect.closeTo(row.revenue, 9) };

test('columns are found by name, and lines are filed under their own day, country and app', () => {
  const reordered = (cells: Cells) => Object.fromEntries(Object.entries(sale(cells)).reverse());
  const { days, countries, catalog } = parsed(
    report(
      reordered({ Units: 4, 'Country Code': '' }),
      reordered({ Units: 2, 'Begin Date': 'soon', 'Country Code': 'US' }),
      reordered({ Units: 1, Title: 'New name' }),
    ),
  );
  expect(days.map((day) => [day.metric_date, day.downloads, day.app_name])).toEqual([
    ['2025-03-07', 5, 'Old name'],
    ['2025-03-09', 2, 'Old name'],
  ]);
  expect(countries.map((row) => [row.metric_date, row.country, row.downloads])).toEqual([
    ['2025-03-07', 'XX', 4],
    ['2025-03-09', 'US', 2],
    ['2025-03-07', 'DE', 1],
  ]);
  expect([...catalog]).toEqual([['APP', { id: '100', name: 'Old name' }]]);
});

test('money without a rate is counted, not guessed', () => {
  const { days, fx } = parsed(
    report(
      sale({ 'Developer Proceeds': 5, 'Currency of Proceeds': 'xyz' }),
      sale({ 'Developer Proceeds': 5, 'Currency of Proceeds': 'USD' }),
      sale({}),
    ),
  );
  expect(days[0]).toMatchObject({ downloads: 3, revenue: 5 });
  expect(fx).toEqual({ converted: 1, skipped: 1, unsupported: new Set(['XYZ']) });
});

test('subscriptions add up for an app, and create its day where it sold nothing', () => {
  const line = (app: string, paid: number, trials: number) => ({
    'App Name': `Report name ${app}`,
    'App Apple ID': app,
    'Active Standard Price Subscriptions': paid,
    'Active Free Trial Introductory Offer Subscriptions': trials,
  });
  const books = openBooks(new Map([['APP', { id: '100', name: 'Known' }]]));
  const tsv = report(line('100', 40, 1), line('100', 25, 6), line('200', 0, 0), line('300', 0, 2));
  parseSubscriptionTsv(books, '2025-03-09', tsv);
  expect(
    [...books.daily].map(([key, row]) => [key, row.app_name, row.subscriptions, row.trials]),
  ).toEqual([
    ['100|2025-03-09', 'Known', 65, 7],
    ['300|2025-03-09', 'Report name 300', 0, 2],
  ]);
});

test('a day without sales has an empty report, and a page in its place is none', () => {
  expect(parsed('\n\n').days).toEqual([]);
  expect(() => parsed('<html>\n</html>')).toThrow('lacks the column');
});

test('visits roll up by app and day, from the store’s own sources', () => {
  const visit = (app: string, source: string | null, impressions: string | number) => ({
    app_apple_id: app,
    metric_date: '2025-03-09',
    source,
    impressions_unique: impressions,
    page_views_unique: 2,
  });
  const rows = rollupAscAcquisitionAnalytics([
    visit('2', ' App Store search ', '7'),
    visit('1', 'App Store browse', 5),
    visit('2', 'App Store browse', 'n/a'),
    visit('2', 'Web referrer', 90),
    visit('3', null, 90),
  ]);
  const figures = rows.map((row) => [
    row.app_apple_id,
    row.impressions_unique,
    row.page_views_unique,
    row.all_page_views,
  ]);
  expect(figures).toEqual([
    ['2', 7, 4, 6],
    ['1', 5, 2, 2],
    ['3', 0, 0, 2],
  ]);
});
