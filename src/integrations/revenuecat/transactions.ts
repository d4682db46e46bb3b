/** What a customer has bought, as RevenueCat tells it: subscriptions with all their periods, and purchases. */

import {
  asArray,
  fieldsOf,
  type LooseRecord,
  parseNumber,
  trimmedText,
} from '#common/loose-values.ts';
import { projectPath, type RevenueCatCall, readPages } from './client.ts';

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
  /** In US dollars, after the store's share where RevenueCat knows it. */
  revenue: number;
  /** What the running period has brought of it. */
  periodRevenue: number;
  currency: string;
  environment: string | null;
};

type Customer = { projectId: string; customerId: string };

export const customerPath = ({ projectId, customerId }: Customer) =>
  `${projectPath(projectId)}/customers/${encodeURIComponent(customerId)}`;

/** Without those of testers, unless they are wanted. */
export async function readCustomerTransactions(
  credential: string,
  customer: Customer,
  { includeSandbox = false, ...call }: RevenueCatCall & { includeSandbox?: boolean } = {},
): Promise<RevenueCatTransaction[]> {
  const path = customerPath(customer);
  const [subscriptions, purchases] = await Promise.all([
    readPages(credential, `${path}/subscriptions`, call),
    readPages(credential, `${path}/purchases`, call),
  ]);
  const isWanted = (record: LooseRecord) => includeSandbox || !isSandbox(record);
  return [
    ...subscriptions.items.filter(isWanted).map(subscriptionToTransaction),
    ...purchases.items.filter(isWanted).map(purchaseToTransaction),
  ].map((one) => ({ ...one, customerId: one.customerId || customer.customerId }));
}

export const isSandbox = ({ environment }: LooseRecord) =>
  String(environment ?? '')
    .trim()
    .toLowerCase() === 'sandbox';

const timeOrNull = (value: unknown) => (typeof value === 'number' ? value : null);

export function subscriptionToTransaction(subscription: LooseRecord): RevenueCatTransaction {
  const began = subscription.started_at ?? subscription.starts_at;
  const periodStart = subscriptionPeriodStart(subscription);
  const paidType = periodStart !== null && periodStart === began ? 'new' : 'renewal';
  const facts = purchaseFacts(subscription, subscription.total_revenue_in_usd);
  return {
    ...facts,
    periodRevenue: facts.revenue / periodsOf(subscription),
    kind: 'subscription',
    type: subscription.status === 'trialing' ? 'trial' : paidType,
    productName: subscriptionProductName(subscription),
    purchasedAt: periodStart,
    expiresAt: timeOrNull(subscription.current_period_ends_at),
  };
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

/** What both kinds have in common. */
function purchaseFacts(record: LooseRecord, paid: unknown) {
  return {
    transactionId: String(record.id ?? ''),
    customerId: trimmedText(record.customer_id) ?? '',
    store: trimmedText(record.store),
    productId: trimmedText(record.product_id),
    country: trimmedText(record.country),
    status: trimmedText(record.status),
    environment: trimmedText(record.environment),
    revenue: earned(paid),
    currency: trimmedText(fieldsOf(paid).currency) ?? 'USD',
  };
}

/** After the store's share, where RevenueCat knows it. */
export function earned(money: unknown): number {
  const { proceeds, gross } = fieldsOf(money);
  return parseNumber(proceeds ?? gross) ?? 0;
}

export const subscriptionPeriodStart = (subscription: LooseRecord): number | null =>
  timeOrNull(
    subscription.current_period_started_at ??
      subscription.current_period_starts_at ??
      subscription.started_at ??
      subscription.starts_at,
  );

/** How often it was paid for. RevenueCat tells only when it began and what it has brought in all. */
function periodsOf(subscription: LooseRecord): number {
  const began = timeOrNull(subscription.started_at ?? subscription.starts_at);
  const start = subscriptionPeriodStart(subscription);
  const end = timeOrNull(subscription.current_period_ends_at);
  if (!began || !start || !end || end <= start) return 1;
  // A trial is shorter than a period, and adds none.
  return Math.max(Math.round((start - began) / (end - start)), 0) + 1;
}

/** RevenueCat names the product only within what it unlocks. */
export function subscriptionProductName(subscription: LooseRecord): string | null {
  const firstItem = (list: unknown) => fieldsOf(asArray(fieldsOf(list).items)[0]);
  const product = firstItem(firstItem(subscription.entitlements).products);
  return trimmedText(product.display_name) ?? trimmedText(subscription.product_id);
}
