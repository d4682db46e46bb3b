/** The vendor's daily reports as rows per app and day, and per country; all money in US dollars. */

import { convertToUsd, type UsdRates } from '#integrations/exchange-rates.ts';

export type AscSalesDailyRow = {
  app_apple_id: string;
  app_name: string;
  metric_date: string;
  downloads: number;
  revenue: number;
  /** Paid subscriptions that are active that day. */
  subscriptions: number;
  trials: number;
  iap_count: number;
};

export type AscCountryDailyRow = {
  app_apple_id: string;
  metric_date: string;
  country: string;
  downloads: number;
  revenue: number;
};

/** The account's apps by SKU: purchases name their app by nothing else. */
export type AscSkuCatalog = Map<string, { id: string; name: string }>;

export type AscFxStats = { converted: number; skipped: number; unsupported: Set<string> };

export type AscAnalyticsSourceRow = {
  app_apple_id: string;
  metric_date: string;
  source: string | null;
  impressions_unique: number | string | null;
  page_views_unique: number | string | null;
};

export type AscAcquisitionDailyRow = {
  app_apple_id: string;
  metric_date: string;
  impressions_unique: number;
  page_views_unique: number;
  /** Of every source, as downloads are. */
  all_page_views: number;
};

export const ASC_ACQUISITION_SOURCES: readonly string[] = ['App Store browse', 'App Store search'];

const UNKNOWN_COUNTRY = 'XX';

/** Not IA3: such a purchase was only brought back to another device. */
const PURCHASE = /^(?:IA(?!3)|FI)/;

export function newFxStats(): AscFxStats {
  return { converted: 0, skipped: 0, unsupported: new Set() };
}

/** What several days' reports add up to. */
export type SalesBooks = {
  daily: Map<string, AscSalesDailyRow>;
  countries: Map<string, AscCountryDailyRow>;
  catalog: AscSkuCatalog;
  amounts: AscFxStats;
};

export const openBooks = (catalog: AscSkuCatalog): SalesBooks => ({
  daily: new Map(),
  countries: new Map(),
  catalog,
  amounts: newFxStats(),
});

/** Adds one Sales report to the books, and to their catalogue the apps that it lacked. */
export function parseSalesTsv(
  { daily, countries, catalog, amounts }: SalesBooks,
  date: string,
  tsv: string,
  rates: UsdRates,
): void {
  const required = ['Product Type Identifier', 'Units', 'Developer Proceeds'];
  for (const line of reportLines(tsv, required)) {
    if (line.fieldCount < 5) continue;
    const type = line.text('Product Type Identifier');
    const isDownload = /^1|^F1(?:-B)?$/.test(type);
    const isPurchase = PURCHASE.test(type);
    const units = line.number('Units');
    const proceeds = line.number('Developer Proceeds');
    if (units === 0 || !(isDownload || isPurchase)) continue;
    // A free download that was given back changes nothing.
    if (isDownload && units < 0 && proceeds === 0) continue;

    const app = isDownload ? downloadedApp(line, catalog, units > 0) : appOfPurchase(line, catalog);
    if (!app.id) continue;
    const day = isoDayOf(line.text('Begin Date')) ?? date;
    const dayRow = ascDailyRow(daily, app.id, app.name, day);
    if (units > 0) dayRow[isDownload ? 'downloads' : 'iap_count'] += units;
    if (isPurchase && proceeds === 0) continue;

    const country = line.text('Country Code') || UNKNOWN_COUNTRY;
    const countryRow = countryDailyRow(countries, app.id, day, country);
    if (isDownload && units > 0) countryRow.downloads += units;
    const usd = ascAmountToUsd(
      Math.abs(proceeds),
      line.text('Currency of Proceeds'),
      rates,
      amounts,
    );
    const revenue = Math.abs(units) * usd * (units < 0 || proceeds < 0 ? -1 : 1);
    dayRow.revenue += revenue;
    countryRow.revenue += revenue;
  }
}

/** Adds the day's active subscriptions; the report has a line for each product and country. */
export function parseSubscriptionTsv(
  { daily, catalog }: Pick<SalesBooks, 'daily' | 'catalog'>,
  date: string,
  tsv: string,
): void {
  const names = new Map([...catalog.values()].map(({ id, name }) => [id, name]));
  for (const line of reportLines(tsv, ['App Apple ID', 'Active Standard Price Subscriptions'])) {
    const appId = line.text('App Apple ID');
    const paid = line.number('Active Standard Price Subscriptions');
    const trials = line.number('Active Free Trial Introductory Offer Subscriptions');
    if (!appId || (paid === 0 && trials === 0)) continue;
    const row = ascDailyRow(daily, appId, names.get(appId) ?? line.text('App Name'), date);
    row.subscriptions += paid;
    row.trials += trials;
  }
}

export function isAscAcquisitionSource(source: string | null | undefined): boolean {
  return ASC_ACQUISITION_SOURCES.includes((source ?? '').trim());
}

/** What the store itself brought each app on each day; visits from elsewhere only count among all. */
export function rollupAscAcquisitionAnalytics(
  rows: readonly AscAnalyticsSourceRow[],
): AscAcquisitionDailyRow[] {
  const days = new Map<string, AscAcquisitionDailyRow>();
  for (const { app_apple_id, metric_date, ...row } of rows) {
    const key = `${app_apple_id}|${metric_date}`;
    const day = days.getOrInsertComputed(key, () => ({
      app_apple_id,
      metric_date,
      impressions_unique: 0,
      page_views_unique: 0,
      all_page_views: 0,
    }));
    day.all_page_views += toNumber(row.page_views_unique);
    if (!isAscAcquisitionSource(row.source)) continue;
    day.impressions_unique += toNumber(row.impressions_unique);
    day.page_views_unique += toNumber(row.page_views_unique);
  }
  return [...days.values()];
}

type ReportLine = {
  fieldCount: number;
  text: (column: string) => string;
  number: (column: string) => number;
};

/**
 * The lines of a report, whose columns are found in any letter case. Reports are long: their lines are
 * cut off one by one. Fails on a text without the required columns, which is no such report.
 */
export function* reportLines(tsv: string, required: readonly string[] = []): Generator<ReportLine> {
  const text = tsv.trim();
  const headerEnd = text.indexOf('\n');
  const header = headerEnd < 0 ? text : text.slice(0, headerEnd);
  const names = header.split('\t').map((name) => name.trim().toLowerCase());
  const columns = new Map(names.map((name, index) => [name, index]));
  const missing = required.find((name) => !columns.has(name.toLowerCase()));
  if (header && missing) throw new Error(`Apple's report lacks the column ${missing}.`);
  if (headerEnd < 0) return;
  for (let start = headerEnd + 1; start <= text.length; ) {
    const end = text.indexOf('\n', start);
    const cells = text.slice(start, end < 0 ? undefined : end).split('\t');
    const cell = (column: string) => cells[columns.get(column.toLowerCase()) ?? -1]?.trim() ?? '';
    yield {
      fieldCount: cells.length,
      text: cell,
      number: (column) => toNumber(Number.parseFloat(cell(column).replaceAll(',', ''))),
    };
    if (end < 0) return;
    start = end + 1;
  }
}

type ReportedApp = { id: string; name: string };

function downloadedApp(line: ReportLine, catalog: AscSkuCatalog, isNews: boolean): ReportedApp {
  const id = line.text('Apple Identifier');
  const sku = line.text('SKU');
  const name = line.text('Title');
  const known = catalog.get(sku);
  if (!known && isNews && sku && /^\d+$/.test(id)) {
    catalog.set(detached(sku), { id, name: detached(name) });
  }
  return { id, name: known?.name ?? name };
}

function appOfPurchase(line: ReportLine, catalog: AscSkuCatalog): ReportedApp {
  const parentSku = line.text('Parent Identifier');
  const known = catalog.get(parentSku);
  if (known) return known;
  const productId = line.text('Apple Identifier');
  const id = /^\d+$/.test(productId) ? productId : parentSku;
  return { id, name: parentSku || id };
}

/** The app's row of the day, made when there is none. */
export function ascDailyRow(
  map: Map<string, AscSalesDailyRow>,
  appId: string,
  name: string,
  day: string,
): AscSalesDailyRow {
  return map.getOrInsertComputed(`${appId}|${day}`, () => ({
    app_apple_id: detached(appId),
    app_name: detached(name),
    metric_date: day,
    downloads: 0,
    revenue: 0,
    subscriptions: 0,
    trials: 0,
    iap_count: 0,
  }));
}

function countryDailyRow(
  map: Map<string, AscCountryDailyRow>,
  appId: string,
  day: string,
  country: string,
): AscCountryDailyRow {
  return map.getOrInsertComputed(`${appId}|${day}|${country}`, () => ({
    app_apple_id: detached(appId),
    metric_date: day,
    country: detached(country),
    downloads: 0,
    revenue: 0,
  }));
}

/** What can't be converted counts as nothing, and is counted. */
export function ascAmountToUsd(
  amount: number,
  currency: string,
  rates: UsdRates,
  stats: AscFxStats,
): number {
  if (amount === 0) return 0;
  const usd = convertToUsd(amount, currency, rates);
  if (usd === null) {
    stats.skipped += 1;
    if (currency) stats.unsupported.add(currency.toUpperCase());
    return 0;
  }
  stats.converted += 1;
  return usd;
}

/** Reports write days as MM/DD/YYYY. */
function isoDayOf(text: string): string | null {
  const [, month, day, year] = /^(\d{2})\/(\d{2})\/(\d{4})$/.exec(text) ?? [];
  return year ? `${year}-${month}-${day}` : null;
}

/** Stored figures may come back as text; what is no number counts as 0. */
export function toNumber(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}

/** A copy of its own: a text that was cut out of a report keeps the whole report in memory. */
function detached(text: string): string {
  return Buffer.from(text).toString();
}
