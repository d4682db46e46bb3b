/** How the RevenueCat dashboard adds up and writes what its cards show. */

import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import { rounded } from '#common/rounded.ts';
import { DAY_MS } from '#common/times.ts';
import { formatPercent, formatRelativeTime } from '#renderer/ui/formatters.ts';

/** By RevenueCat's names, in the order in which the trend offers them. */
export const KPI_CHARTS = ['revenue', 'mrr', 'actives', 'trials', 'customers_new'] as const;

export type SeriesPoint = { date: string; value: number };

/** In the order of their dates. */
export type DashboardSeries = Readonly<Record<(typeof KPI_CHARTS)[number], readonly SeriesPoint[]>>;

export const sumSeries = (points: readonly { value: number }[]): number =>
  points.reduce((sum, point) => sum + point.value, 0);

export const lastPositive = (points: readonly SeriesPoint[]): number | undefined =>
  points.findLast((point) => point.value > 0)?.value;

/** "in 2mo", "13d ago". Times come in milliseconds or in seconds. */
export function epochRelative(time: number | null | undefined, now = Date.now()): string {
  if (!time) return '—';
  const distance = (time > 1e12 ? time : time * 1000) - now;
  const isAhead = distance > 0;
  if (Math.abs(distance) < DAY_MS) return isAhead ? 'soon' : 'today';
  return formatRelativeTime(now + distance, now);
}

type TypedTransaction = Pick<RevenueCatTransaction, 'type' | 'status' | 'store'>;

/** What the transaction is to the customer: RevenueCat's type doesn't tell gifts and ended trials. */
export function transactionTypeKey({ type, status, store }: TypedTransaction): string {
  const state = status?.toLowerCase();
  if (store?.toLowerCase() === 'promotional') return 'granted';
  if (type === 'trial' && state && state !== 'trialing') return 'trial_ended';
  if (type === 'new' && state === 'trialing') return 'trial';
  return type;
}

const STORE_LABELS: Readonly<Record<string, string>> = {
  app_store: 'App Store',
  mac_app_store: 'Mac App Store',
  play_store: 'Google Play',
  amazon: 'Amazon Appstore',
  stripe: 'Stripe',
  rc_billing: 'Web Billing',
  paddle: 'Paddle',
  roku: 'Roku',
  galaxy: 'Galaxy Store',
  promotional: 'Granted',
  test_store: 'Test Store',
};

export function storeLabel(store: string | null): string {
  if (!store) return 'Other';
  return STORE_LABELS[store.toLowerCase()] ?? store;
}

const SHOWN_CHARACTERS = 4;

/** Enough to tell customers apart, and too little to know who they are. */
export function maskCustomerId(id: string): string {
  const own = id.replace(/^\$RCAnonymousID:/, '');
  if (own.length <= 2 * SHOWN_CHARACTERS) return `${own.slice(0, own.length / 2)}…`;
  return `${own.slice(0, SHOWN_CHARACTERS)}…${own.slice(-SHOWN_CHARACTERS)}`;
}

/** `display` is the row's share of them all. */
export type AmountRow = { key: string; label: string; value: number; display: string };

type Transactions = readonly RevenueCatTransaction[];

/** One row a key, largest first. The transactions are only a part of all, so shares are what they tell. */
function paidRows(
  transactions: Transactions,
  keyOf: (transaction: RevenueCatTransaction) => Pick<AmountRow, 'key' | 'label'>,
): AmountRow[] {
  const items = transactions
    .filter((one) => one.periodRevenue > 0)
    .map((one) => ({ ...keyOf(one), value: one.periodRevenue }));
  const total = sumSeries(items);
  return [...Map.groupBy(items, (item) => item.key)]
    .map(([key, same]) => {
      const value = rounded(sumSeries(same), 2);
      return { key, label: same[0]?.label ?? key, value, display: formatPercent(value / total, 0) };
    })
    .sort((one, other) => other.value - one.value);
}

export const storeRows = (transactions: Transactions): AmountRow[] =>
  paidRows(transactions, ({ store }) => ({ key: store || 'other', label: storeLabel(store) }));

export const productRows = (transactions: Transactions): AmountRow[] =>
  paidRows(transactions, ({ productId, productName }) => ({
    key: productId || productName || 'unknown',
    label: productName || productId || 'Unknown',
  }));
