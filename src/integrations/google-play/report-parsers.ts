/**
 * Turns the rows of Play's report files, and its vitals answers, into the records of the store tables.
 * A record leaves out what its row didn't say, so that writing it keeps what is already stored.
 */

import type { DayWindow } from '#common/days.ts';
import { normalizeEmail } from '#common/email.ts';
import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { convertToUsd, type UsdRates } from '../exchange-rates.ts';
import {
  type CsvRow,
  compactRow,
  csvRows,
  firstNumber,
  firstRate,
  firstValue,
  type GooglePlayReportType,
  inferPackageName,
  inferReportType,
  isDimensionReport,
  normalizeDateValue,
  parseIsoTimestamp,
  parseNumber,
  parseRate,
  reportDays,
} from './report-files.ts';

type PackageDay = { owner_email: string; package_name: string; metric_date: string };

/** Columns that are read as they stand in the first named column that has a value. */
const DAILY_NUMBERS = {
  device_acquisitions: [
    'device_acquisitions',
    'daily_device_installs',
    'device_installs',
    'installs',
  ],
  user_acquisitions: [
    'user_acquisitions',
    'daily_user_installs',
    'user_installs',
    'first_time_installers',
  ],
  installs: ['installs', 'daily_device_installs', 'daily_user_installs', 'device_installs'],
  install_base: [
    'install_base',
    'current_device_installs',
    'current_user_installs',
    'active_device_installs',
  ],
  current_device_installs: ['current_device_installs', 'active_device_installs'],
  current_user_installs: ['current_user_installs', 'active_user_installs'],
  daily_device_installs: ['daily_device_installs', 'device_installs'],
  daily_user_installs: ['daily_user_installs', 'user_installs'],
  daily_device_uninstalls: ['daily_device_uninstalls', 'device_uninstalls'],
  daily_user_uninstalls: ['daily_user_uninstalls', 'user_uninstalls'],
  first_opens: ['first_opens', 'first_open', 'daily_first_opens'],
  mau: ['mau', 'monthly_active_users', 'active_users'],
  crashes: ['crashes', 'crash_count', 'daily_crashes'],
  anrs: ['anrs', 'anr_count', 'daily_anrs'],
  ratings_count: [
    'ratings_count',
    'rating_count',
    'daily_ratings',
    'total_user_ratings',
    'user_ratings',
  ],
  // The app's rating as it stood on that day, before that of the day's own ratings.
  average_rating: [
    'total_average_rating',
    'average_rating',
    'avg_rating',
    'rating',
    'daily_average_rating',
  ],
} as const;

type DailyNumber = keyof typeof DAILY_NUMBERS;

export type GooglePlayDailyMetricsRow = PackageDay &
  Partial<Record<DailyNumber, number>> & {
    app_name?: string;
    /** Fractions: 0.05 is five per cent. */
    crash_rate?: number;
    anr_rate?: number;
    /** In US dollars. */
    estimated_revenue?: number;
    subscription_revenue?: number;
    sales_orders?: number;
    source_object?: string;
    raw_json?: CsvRow;
  };

export type GooglePlayCountryMetricsRow = PackageDay & {
  country: string;
  device_acquisitions?: number;
  installs?: number;
  ratings_count?: number;
  average_rating?: number;
  source_object?: string;
  raw_json?: CsvRow;
};

type ListingFigures = {
  store_listing_acquisitions: number;
  store_listing_visitors: number;
  /** A fraction. */
  store_listing_conversion_rate: number;
};

export type GooglePlayStorePerformanceDailyRow = PackageDay & ListingFigures;

/** What of a breakdown doesn't apply is the empty text: all of it is part of the key. */
export type GooglePlayStorePerformanceBreakdownRow = PackageDay & {
  breakdown: 'country' | 'traffic_source' | 'unknown';
  country: string;
  traffic_source: string;
  search_term: string;
  utm_source: string;
  utm_campaign: string;
} & ListingFigures;

export type GooglePlayReviewRow = {
  owner_email: string;
  package_name: string;
  review_id: string;
  author_name: string;
  reviewer_language?: string;
  star_rating?: number;
  review_title?: string;
  review_text?: string;
  review_last_modified_at?: string;
  app_version_name?: string;
  app_version_code?: number;
  device?: string;
  developer_reply_text?: string;
  developer_reply_last_modified_at?: string;
  source_object?: string;
  raw_json?: CsvRow;
};

export type GooglePlayVitalsDailyRow = PackageDay & {
  crash_rate?: number;
  user_perceived_crash_rate?: number;
  anr_rate?: number;
  user_perceived_anr_rate?: number;
  distinct_users?: number;
  raw_json: LooseRecord;
};

const keyOf = (...parts: string[]) => parts.join('\n');

// Store listing: visitors and what became of them

export function parseStorePerformanceCsv(
  text: string,
  owner: string,
  objectName = '',
): {
  daily: GooglePlayStorePerformanceDailyRow[];
  breakdowns: GooglePlayStorePerformanceBreakdownRow[];
} {
  const ownerEmail = normalizeEmail(owner);
  const daily = new Map<string, GooglePlayStorePerformanceDailyRow>();
  const breakdowns = new Map<string, GooglePlayStorePerformanceBreakdownRow>();
  for (const row of csvRows(text)) {
    const { date, package_name: packageName } = row;
    if (!date || !packageName) continue;
    const day = { owner_email: ownerEmail, package_name: packageName, metric_date: date };
    const acquisitions = parseNumber(row.store_listing_acquisitions);
    const visitors = parseNumber(row.store_listing_visitors);

    const key = keyOf(packageName, date);
    const total = daily.get(key) ?? {
      ...day,
      store_listing_acquisitions: 0,
      store_listing_visitors: 0,
      store_listing_conversion_rate: 0,
    };
    total.store_listing_acquisitions += acquisitions;
    total.store_listing_visitors += visitors;
    daily.set(key, total);

    const part = {
      breakdown: inferBreakdown(row, objectName),
      country: row.country || row.country_region || '',
      traffic_source: row.traffic_source || row.acquisition_channel || row.channel || '',
      search_term: row.search_term || row.keyword || '',
      utm_source: row.utm_source || '',
      utm_campaign: row.utm_campaign || '',
    };
    breakdowns.set(keyOf(key, ...Object.values(part)), {
      ...day,
      ...part,
      store_listing_acquisitions: acquisitions,
      store_listing_visitors: visitors,
      store_listing_conversion_rate: parseRate(row.store_listing_conversion_rate),
    });
  }
  for (const total of daily.values()) {
    const { store_listing_acquisitions: acquisitions, store_listing_visitors: visitors } = total;
    total.store_listing_conversion_rate = visitors > 0 ? acquisitions / visitors : 0;
  }
  return { daily: [...daily.values()], breakdowns: [...breakdowns.values()] };
}

function inferBreakdown(
  row: CsvRow,
  objectName: string,
): GooglePlayStorePerformanceBreakdownRow['breakdown'] {
  if (objectName.includes('_traffic_source')) return 'traffic_source';
  if (objectName.includes('_country')) return 'country';
  const isBySource =
    row.traffic_source ||
    row.acquisition_channel ||
    row.search_term ||
    row.utm_source ||
    row.utm_campaign;
  if (isBySource) return 'traffic_source';
  return row.country || row.country_region ? 'country' : 'unknown';
}

// Statistics: installs, ratings, crashes

export function parseGooglePlayStatsCsv(
  text: string,
  owner: string,
  objectName = '',
): {
  reportType: GooglePlayReportType;
  daily: GooglePlayDailyMetricsRow[];
  countries: GooglePlayCountryMetricsRow[];
} {
  const ownerEmail = normalizeEmail(owner);
  const hasDayTotals = !isDimensionReport(objectName);
  const daily = new Map<string, GooglePlayDailyMetricsRow>();
  const countries = new Map<string, GooglePlayCountryMetricsRow>();
  for (const row of csvRows(text)) {
    const date = normalizeDateValue(firstValue(row, ['date', 'metric_date', 'day']));
    const packageName = inferPackageName(row, objectName);
    if (!date || !packageName) continue;
    const day = { owner_email: ownerEmail, package_name: packageName, metric_date: date };
    const source = { source_object: objectName, raw_json: row };
    const numbers = dailyNumbersOf(row);

    const key = keyOf(packageName, date);
    if (hasDayTotals) {
      const patch = compactRow({
        ...day,
        app_name: firstValue(row, ['app_name', 'title', 'application_name']),
        ...numbers,
        crash_rate: firstRate(row, ['crash_rate', 'user_perceived_crash_rate']),
        anr_rate: firstRate(row, ['anr_rate', 'user_perceived_anr_rate']),
        ...source,
      });
      daily.set(key, Object.assign(daily.get(key) ?? {}, patch));
    }

    const country = firstValue(row, ['country', 'country_region', 'country_code', 'region']);
    if (!country) continue;
    const patch = compactRow({
      ...day,
      country,
      device_acquisitions:
        numbers.device_acquisitions ?? numbers.daily_device_installs ?? numbers.installs,
      installs: numbers.installs ?? numbers.daily_device_installs,
      ratings_count: numbers.ratings_count,
      average_rating: numbers.average_rating,
      ...source,
    });
    const countryKey = keyOf(key, country);
    countries.set(countryKey, Object.assign(countries.get(countryKey) ?? {}, patch));
  }
  return {
    reportType: inferReportType(objectName),
    daily: [...daily.values()],
    countries: [...countries.values()],
  };
}

function dailyNumbersOf(row: CsvRow): Partial<Record<DailyNumber, number>> {
  const numbers: Partial<Record<DailyNumber, number>> = {};
  for (const field of Object.keys(DAILY_NUMBERS) as DailyNumber[]) {
    const number = firstNumber(row, DAILY_NUMBERS[field]);
    if (number !== undefined) numbers[field] = number;
  }
  return numbers;
}

// Money: sales and earnings

export type CurrencyConversionStats = {
  converted: number;
  /** Rows that count for nothing because their currency has no rate. */
  unconverted: number;
  unconvertedCurrencies: Set<string>;
};

export type FinancialParseOptions = {
  ratesByDate?: ReadonlyMap<string, UsdRates>;
  stats?: CurrencyConversionStats;
};

const AMOUNT_COLUMNS = {
  earnings: [
    'amount_merchant_currency',
    'amount_merchant_curr',
    'merchant_amount',
    'amount_buyer_currency',
    'charged_amount',
  ],
  sales: ['charged_amount', 'item_price', 'amount_merchant_currency', 'amount_buyer_currency'],
};

const CURRENCY_COLUMNS = {
  earnings: ['merchant_currency', 'currency_of_sale', 'buyer_currency'],
  sales: ['currency_of_sale', 'buyer_currency', 'merchant_currency'],
};

const CHARGE_DATE_COLUMNS = [
  'order_charged_date',
  'transaction_date',
  'date',
  'order_charged_timestamp',
];

export function parseGooglePlayFinancialCsv(
  text: string,
  owner: string,
  objectName = '',
  options: FinancialParseOptions = {},
): GooglePlayDailyMetricsRow[] {
  const ownerEmail = normalizeEmail(owner);
  const family = inferReportType(objectName) === 'earnings' ? 'earnings' : 'sales';
  const month = reportDays(objectName);
  const daily = new Map<string, GooglePlayDailyMetricsRow>();
  for (const row of csvRows(text)) {
    const charged = normalizeDateValue(firstValue(row, CHARGE_DATE_COLUMNS));
    const date = charged && dayInFile(charged, month);
    const packageName = inferPackageName(row, objectName);
    const told = firstNumber(row, AMOUNT_COLUMNS[family]);
    if (!date || !packageName || told === undefined) continue;
    const amount = family === 'sales' && isRefund(row) ? -Math.abs(told) : told;
    const currency = (firstValue(row, CURRENCY_COLUMNS[family]) ?? 'USD').trim().toUpperCase();
    const revenue = amountInUsd(amount, currency, date, options);
    const subscriptionRevenue = isSubscriptionSaleRow(row) ? revenue : 0;
    const orders = family === 'sales' && isChargedOrder(row) ? 1 : 0;

    const key = keyOf(packageName, date);
    const earlier = daily.get(key);
    if (earlier) {
      earlier.estimated_revenue = (earlier.estimated_revenue ?? 0) + revenue;
      earlier.subscription_revenue = (earlier.subscription_revenue ?? 0) + subscriptionRevenue;
      earlier.sales_orders = (earlier.sales_orders ?? 0) + orders;
      continue;
    }
    const first: GooglePlayDailyMetricsRow = {
      owner_email: ownerEmail,
      package_name: packageName,
      metric_date: date,
      estimated_revenue: revenue,
      subscription_revenue: subscriptionRevenue,
      sales_orders: orders,
      source_object: objectName,
      raw_json: row,
    };
    daily.set(key, compactRow(first));
  }
  return [...daily.values()];
}

/**
 * A file replaces what was known of its days. One with a refund for an order of last month would else take
 * that day's sales away, so what it tells of others counts on the nearest of its own.
 */
function dayInFile(day: string, month: DayWindow | null): string {
  if (!month) return day;
  if (day < month.from) return month.from;
  return day > month.to ? month.to : day;
}

/** 0 for a currency without a rate: an amount in another currency must not enter a sum of dollars. */
function amountInUsd(
  amount: number,
  currency: string,
  date: string,
  { ratesByDate, stats }: FinancialParseOptions,
): number {
  if (currency === 'USD') return amount;
  const rates = ratesByDate?.get(date);
  const converted = rates ? convertToUsd(amount, currency, rates) : null;
  if (stats && converted === null) {
    stats.unconverted += 1;
    stats.unconvertedCurrencies.add(currency);
  } else if (stats) {
    stats.converted += 1;
  }
  return converted ?? 0;
}

const isRefund = (row: CsvRow) => /^refund/i.test(row.financial_status ?? '');

function isChargedOrder(row: CsvRow): boolean {
  const status = firstValue(row, ['financial_status', 'transaction_type'])?.trim().toLowerCase();
  return !status || status === 'charged' || status === 'charge';
}

const SUBSCRIPTION_WORDS =
  /sub|monthly|yearly|annual|weekly|quarterly|premium_month|premium_year|abo|monat|jahr/i;

function isSubscriptionSaleRow(row: CsvRow): boolean {
  const type = firstValue(row, ['product_type', 'producttype'])?.trim().toLowerCase() ?? '';
  if (type === '2' || type.startsWith('subscription')) return true;
  if (/^(?:[01]|in_app)$|^(?:in-app|in app|inapp|paid)/.test(type)) return false;
  return SUBSCRIPTION_WORDS.test(
    firstValue(row, ['sku_id', 'skuid', 'sku', 'product_title']) ?? '',
  );
}

// Reviews

export function parseReviewsCsv(
  text: string,
  owner: string,
  objectName = '',
): GooglePlayReviewRow[] {
  const ownerEmail = normalizeEmail(owner);
  const reviews = new Map<string, GooglePlayReviewRow>();
  for (const row of csvRows(text)) {
    const packageName = inferPackageName(row, objectName);
    if (!packageName) continue;
    const modified = firstValue(row, [
      'review_last_update_date_and_time',
      'review_last_update_date',
      'review_submit_date_and_time',
      'review_submit_date',
    ]);
    const replied = firstValue(row, ['developer_reply_date_and_time', 'developer_reply_date']);
    const review = {
      owner_email: ownerEmail,
      package_name: packageName,
      review_id: stableBulkReviewId(row, packageName),
      author_name: firstValue(row, ['author_name', 'reviewer_name']) ?? 'Google Play user',
      reviewer_language: firstValue(row, ['reviewer_language', 'language']),
      star_rating: firstNumber(row, ['star_rating', 'rating', 'stars']),
      review_title: firstValue(row, ['review_title', 'title']),
      review_text: firstValue(row, ['review_text', 'review']),
      review_last_modified_at: parseIsoTimestamp(modified),
      app_version_name: firstValue(row, ['app_version_name', 'version_name']),
      app_version_code: firstNumber(row, ['app_version_code', 'version_code']),
      device: firstValue(row, ['device', 'device_model']),
      developer_reply_text: firstValue(row, ['developer_reply_text', 'developer_reply']),
      developer_reply_last_modified_at: parseIsoTimestamp(replied),
      source_object: objectName,
      raw_json: row,
    };
    reviews.set(review.review_id, compactRow(review) as GooglePlayReviewRow);
  }
  return [...reviews.values()];
}

/** Reports carry no id of their own, but each month's file must find the same review again. */
function stableBulkReviewId(row: CsvRow, packageName: string): string {
  const link = firstValue(row, ['review_link', 'reviewlink', 'review_url']) ?? '';
  const linked = /(?:^|[?#&])id=([^&#]*)/i.exec(link)?.[1]?.trim();
  if (linked) return linked;
  const submitted = firstValue(row, ['review_submit_millis_since_epoch', 'review_submit_millis']);
  if (submitted) return `${packageName}:${submitted}`;
  const updated = firstValue(row, [
    'review_last_update_millis_since_epoch',
    'review_last_update_millis',
  ]);
  if (updated) return `${packageName}:u:${updated}`;
  const submission =
    firstValue(row, ['review_submit_date_and_time', 'review_submit_date', 'review_date']) ??
    'unknown';
  const text = firstValue(row, ['review_text', 'review']) ?? '';
  return `${packageName}:${submission}:${text.slice(0, 48)}`;
}

// Vitals

const VITALS_RATES = [
  'crash_rate',
  'user_perceived_crash_rate',
  'anr_rate',
  'user_perceived_anr_rate',
] as const;

export function parseVitalsRows(
  owner: string,
  packageName: string,
  answer: unknown,
): GooglePlayVitalsDailyRow[] {
  const daily = new Map<string, GooglePlayVitalsDailyRow>();
  for (const item of asArray(asRecord(answer)?.rows)) {
    const row = asRecord(item);
    const date = row && vitalsDayOf(row);
    if (!row || !date) continue;
    const record = daily.get(date) ?? {
      owner_email: normalizeEmail(owner),
      package_name: packageName,
      metric_date: date,
      raw_json: row,
    };
    daily.set(date, record);
    for (const [name, value] of vitalsMetricsOf(row)) {
      const rate = VITALS_RATES.find((field) => field === name);
      if (rate) record[rate] = value;
      else if (name === 'distinct_users') record.distinct_users = Math.floor(value);
    }
  }
  return [...daily.values()];
}

function vitalsDayOf(row: LooseRecord): string | undefined {
  const starts = [row.startTime, row.start_time, asRecord(row.timelineSpec)?.startTime];
  for (const start of starts) {
    const time = asRecord(start);
    const parts = [time?.year, time?.month, time?.day];
    if (parts.every((part) => typeof part === 'number')) {
      return parts.map((part) => String(part).padStart(2, '0')).join('-');
    }
  }
  return typeof row.date === 'string' ? normalizeDateValue(row.date) : undefined;
}

function vitalsMetricsOf(row: LooseRecord): [string, number][] {
  const named: [unknown, unknown][] = Array.isArray(row.metrics)
    ? row.metrics.map((metric) => {
        const record = asRecord(metric);
        return [record?.metric ?? record?.name, record?.value ?? metric];
      })
    : Object.entries(asRecord(row.metrics) ?? {});
  return named.flatMap(([name, value]) => {
    const number = metricNumber(value);
    return typeof name === 'string' && number !== null ? [[snakeCase(name), number]] : [];
  });
}

const snakeCase = (name: string) =>
  name
    .trim()
    .replace(/[\s/-]+/g, '_')
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .toLowerCase();

const NUMBER_FIELDS = [
  'decimalValue',
  'decimal_value',
  'doubleValue',
  'double_value',
  'int64Value',
  'int64_value',
  'value',
];

/** Google writes a decimal as text within a record within a record. */
function metricNumber(value: unknown): number | null {
  if (typeof value === 'number' || typeof value === 'string') {
    const number = Number(value);
    return Number.isFinite(number) ? number : null;
  }
  const record = asRecord(value);
  if (!record) return null;
  for (const field of NUMBER_FIELDS) {
    const number = metricNumber(record[field]);
    if (number !== null) return number;
  }
  return null;
}

/** Vitals days begin at midnight in California, wherever the users are. */
export function vitalsDateParts(day: string): {
  year: number;
  month: number;
  day: number;
  timeZone: { id: string };
} {
  const [year = 0, month = 0, dayOfMonth = 0] = day.split('-').map(Number);
  return { year, month, day: dayOfMonth, timeZone: { id: 'America/Los_Angeles' } };
}
