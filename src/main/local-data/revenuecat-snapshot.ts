/** Everything that the local store keeps of one RevenueCat project, read in one go. */

import { isoDay } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, asRecord, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import {
  extractRevenueDailyBySegment,
  type RevenueDay,
  resolveRevenueSegmentId,
} from '#integrations/apple-ads/revenue-join.ts';
import { pMap } from '#main/connector/p-map.ts';
import { rcFetch, readPages } from './revenuecat-api.ts';
import type { RevenueCatProject } from './revenuecat-keys.ts';

/** What the revenue screen draws, in the order in which it is read. */
const CHARTS = ['revenue', 'mrr', 'actives', 'trials', 'customers_new'] as const;

const MAX_CUSTOMER_PAGES = 5;
const CUSTOMERS_AT_A_TIME = 6;

export type SyncLog = (message: string, fields?: Record<string, unknown>) => void;
export type SyncDays = { startDate: string; endDate: string };

export type ChartPoint = {
  chartName: string;
  metricDate: string;
  value: number;
  displayName: string;
  description: string | null;
  rawJson: string;
};

export type RevenueCatTransaction = {
  transactionId: string;
  customerId: string;
  kind: 'subscription' | 'purchase';
  type: 'trial' | 'new' | 'renewal' | 'purchase';
  store: string | null;
  productId: string | null;
  productName: string | null;
  country: string | null;
  status: string | null;
  purchasedAt: number | null;
  expiresAt: number | null;
  revenue: number;
  /** What the running period has brought of it. */
  periodRevenue: number;
  currency: string;
  environment: string | null;
};

export type ProjectSnapshot = {
  project: RevenueCatProject;
  metrics: LooseRecord[];
  chartPoints: ChartPoint[];
  /** The project's revenue of each day, then that of the keywords that led to it. */
  revenueRows: RevenueDay[];
  /** False when the revenue by keyword could not be read: what is stored of it still counts. */
  hasAttribution: boolean;
  customers: LooseRecord[];
  transactions: RevenueCatTransaction[];
  /** Their transactions could not be read. */
  failedCustomers: string[];
};

/** The segment that holds a project's revenue as a whole. */
export const revenueTotalSegment = (projectId: string) => `${projectId}:revenue`;

/** Logs how a step began, how it ended and how long it took. */
export async function timed<Result>(
  log: SyncLog,
  phase: string,
  fields: Record<string, unknown>,
  run: () => Promise<Result> | Result,
  describe: (result: Result) => Record<string, unknown> = () => ({}),
): Promise<Result> {
  const start = performance.now();
  const ms = () => Math.round(performance.now() - start);
  log(`${phase} start`, fields);
  try {
    const result = await run();
    log(`${phase} done`, { ...fields, ms: ms(), ...describe(result) });
    return result;
  } catch (error) {
    log(`${phase} failed`, { ...fields, ms: ms(), error: errorMessage(error) });
    throw error;
  }
}

export async function fetchProjectSnapshot(
  apiKey: string,
  project: RevenueCatProject,
  days: SyncDays,
  signal: AbortSignal | undefined,
  log: SyncLog,
): Promise<ProjectSnapshot> {
  const base = `/projects/${encodeURIComponent(project.id)}`;
  const about = { projectId: project.id };
  const window = { start_date: days.startDate, end_date: days.endDate, resolution: 'day' };

  const metrics = await timed(
    log,
    'overview',
    about,
    async () => records((await rcFetch(apiKey, `${base}/metrics/overview`, {}, signal)).metrics),
    (found) => ({ metrics: found.length }),
  );

  const chartPoints = await timed(
    log,
    'charts',
    about,
    async () => {
      const points: ChartPoint[] = [];
      for (const name of CHARTS) {
        const chart = await rcFetch(apiKey, `${base}/charts/${name}`, window, signal);
        points.push(...pointsOf(name, chart));
      }
      return points;
    },
    (points) => ({ points: points.length }),
  );
  const totals = chartPoints
    .filter((point) => point.chartName === 'revenue')
    .map((point) => ({
      metric_date: point.metricDate,
      segment_id: revenueTotalSegment(project.id),
      segment_name: project.name,
      revenue: point.value,
      currency: 'USD',
    }));

  const attribution = await timed(
    log,
    'attribution',
    about,
    () => attributedRevenue(apiKey, `${base}/charts/revenue`, window, signal),
    (rows) => ({ rows: rows.length }),
  ).catch(() => {
    // Many accounts have no Apple Ads: their other figures don't depend on it.
    signal?.throwIfAborted();
    return null;
  });

  const { items: customers } = await timed(
    log,
    'customers',
    about,
    () =>
      readPages(apiKey, `${base}/customers`, {
        params: { limit: 100 },
        maxPages: MAX_CUSTOMER_PAGES,
        signal,
      }),
    ({ items, pages }) => ({ pages, customers: items.length }),
  );

  const bought = await timed(
    log,
    'transactions',
    about,
    () => transactionsOf(apiKey, `${base}/customers`, customers, signal),
    ({ transactions, failedCustomers }) => ({
      transactions: transactions.length,
      failedCustomers: failedCustomers.length,
    }),
  );
  signal?.throwIfAborted();
  return {
    project,
    metrics,
    chartPoints,
    revenueRows: [...totals, ...(attribution ?? [])],
    hasAttribution: attribution !== null,
    customers,
    ...bought,
  };
}

const records = (value: unknown): LooseRecord[] =>
  asArray(value)
    .map(asRecord)
    .filter((item) => item !== null);

async function attributedRevenue(
  apiKey: string,
  path: string,
  window: Record<string, string>,
  signal: AbortSignal | undefined,
): Promise<RevenueDay[]> {
  const options = await rcFetch(apiKey, `${path}/options`, {}, signal);
  const segment = resolveRevenueSegmentId(options, 'keyword');
  if (!segment) return [];
  const chart = await rcFetch(
    apiKey,
    path,
    { ...window, segment, limit_num_segments: 200, currency: 'USD', aggregate: 'total' },
    signal,
  );
  return extractRevenueDailyBySegment(chart, 'USD');
}

// Charts

function pointsOf(chartName: string, chart: LooseRecord): ChartPoint[] {
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  return asArray(chart.values).flatMap((element) => {
    const read = dayAndValue(element);
    const metricDate = read && dayOf(read.time);
    if (!metricDate) return [];
    return {
      chartName,
      metricDate,
      value: parseNumber(read.value) ?? 0,
      displayName: text(chart.display_name) ?? chartName,
      description: text(chart.description),
      rawJson: JSON.stringify(element),
    };
  });
}

/** Measures behind the first count something else, such as transactions beside revenue. */
function dayAndValue(element: unknown): { time: unknown; value: unknown } | null {
  if (Array.isArray(element)) return { time: element[0], value: element[1] };
  const record = asRecord(element);
  if (!record || (record.measure !== undefined && record.measure !== 0)) return null;
  return { time: record.cohort, value: record.value };
}

/** Periods come as days, as times, or as seconds or milliseconds since 1970. */
function dayOf(time: unknown): string | null {
  if (typeof time === 'string' && /^\d{4}-\d{2}-\d{2}/.test(time)) return time.slice(0, 10);
  const instant =
    typeof time === 'number' ? time * (time > 1e12 ? 1 : 1000) : Date.parse(String(time ?? ''));
  return Number.isNaN(instant) ? null : isoDay(instant);
}

// Customers and what they bought

async function transactionsOf(
  apiKey: string,
  path: string,
  customers: readonly LooseRecord[],
  signal: AbortSignal | undefined,
): Promise<Pick<ProjectSnapshot, 'transactions' | 'failedCustomers'>> {
  const failedCustomers: string[] = [];
  const found = await pMap(customers, CUSTOMERS_AT_A_TIME, async (customer) => {
    const id = String(customer.id ?? '');
    const of = `${path}/${encodeURIComponent(id)}`;
    try {
      const [subscriptions, purchases] = await Promise.all([
        readPages(apiKey, `${of}/subscriptions`, { signal }),
        readPages(apiKey, `${of}/purchases`, { signal }),
      ]);
      return [
        ...subscriptions.items.filter(isReal).map(subscriptionToTransaction),
        ...purchases.items.filter(isReal).map(purchaseToTransaction),
      ].map((one) => ({ ...one, customerId: one.customerId || id }));
    } catch {
      signal?.throwIfAborted();
      failedCustomers.push(id);
      return [];
    }
  });
  return { transactions: found.flat(), failedCustomers };
}

const isReal = ({ environment }: LooseRecord) =>
  String(environment ?? '')
    .trim()
    .toLowerCase() !== 'sandbox';

const textOrNull = (value: unknown) => (typeof value === 'string' && value ? value : null);
const timeOrNull = (value: unknown) => (typeof value === 'number' ? value : null);

/** What both kinds have in common. */
function purchaseFacts(record: LooseRecord, paid: unknown) {
  const money = asRecord(paid);
  return {
    transactionId: String(record.id ?? ''),
    customerId: textOrNull(record.customer_id) ?? '',
    store: textOrNull(record.store),
    productId: textOrNull(record.product_id),
    country: textOrNull(record.country),
    status: textOrNull(record.status),
    environment: textOrNull(record.environment),
    revenue: parseNumber(money?.proceeds ?? money?.gross) ?? 0,
    currency: textOrNull(money?.currency) ?? 'USD',
  };
}

export function subscriptionToTransaction(subscription: LooseRecord): RevenueCatTransaction {
  const periodStart = subscription.current_period_starts_at;
  const isFirstPeriod = Boolean(periodStart) && periodStart === subscription.starts_at;
  const paidType = isFirstPeriod ? 'new' : 'renewal';
  const facts = purchaseFacts(subscription, subscription.total_revenue_in_usd);
  return {
    ...facts,
    periodRevenue: facts.revenue / periodsOf(subscription),
    kind: 'subscription',
    type: subscription.status === 'trialing' ? 'trial' : paidType,
    productName: subscriptionProductName(subscription),
    purchasedAt: timeOrNull(periodStart ?? subscription.starts_at),
    expiresAt: timeOrNull(subscription.current_period_ends_at),
  };
}

/** How often it was paid for. RevenueCat tells only when it began and what it has brought in all. */
function periodsOf(subscription: LooseRecord): number {
  const [began, start, end] = [
    subscription.starts_at,
    subscription.current_period_starts_at,
    subscription.current_period_ends_at,
  ].map(timeOrNull);
  if (!began || !start || !end || end <= start) return 1;
  // A trial is shorter than a period, and adds none.
  return Math.max(Math.round((start - began) / (end - start)), 0) + 1;
}

export function purchaseToTransaction(purchase: LooseRecord): RevenueCatTransaction {
  const facts = purchaseFacts(purchase, purchase.revenue_in_usd);
  return {
    ...facts,
    periodRevenue: facts.revenue,
    kind: 'purchase',
    type: 'purchase',
    productName: facts.productId,
    purchasedAt: timeOrNull(purchase.purchased_at),
    expiresAt: null,
  };
}

/** RevenueCat names the product only within what it unlocks. */
function subscriptionProductName(subscription: LooseRecord): string | null {
  const firstItem = (list: unknown) => asRecord(asArray(asRecord(list)?.items)[0]);
  const product = firstItem(firstItem(subscription.entitlements)?.products);
  return textOrNull(product?.display_name) ?? textOrNull(subscription.product_id);
}
