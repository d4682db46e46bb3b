/**
 * What the customers of a project bought, from those who were seen last. RevenueCat gives it customer by
 * customer, so a sample has to do.
 */

import { createHash } from 'node:crypto';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { TieredCache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import { patientCall, projectPath, RevenueCatApiError, readPages } from './client.ts';
import {
  customerPath,
  isSandbox,
  type RevenueCatTransaction,
  readCustomerTransactions,
  subscriptionPeriodStart,
  subscriptionProductName,
} from './transactions.ts';

const PAGE_SIZE = 100;
const MAX_SAMPLE = 200;
const MAX_IDENTITIES = 80;
const AT_A_TIME = 8;
const TRANSACTIONS_CACHE_TTL_MS = 60_000;

const cache = new TieredCache();

type CustomerSummary = {
  customerId: string;
  firstSeenAt: number | null;
  lastSeenAt: number | null;
  country: string | null;
  platform: string | null;
  platformVersion: string | null;
  appVersion: string | null;
};

export async function listCustomers(
  credential: string,
  projectId: string,
  maxCustomers = MAX_SAMPLE,
): Promise<CustomerSummary[]> {
  const { items } = await readPages(credential, `${projectPath(projectId)}/customers`, {
    params: { limit: PAGE_SIZE },
    maxPages: Math.ceil(maxCustomers / PAGE_SIZE),
    ...patientCall(),
  });
  return items.slice(0, maxCustomers).map((customer) => ({
    customerId: String(customer.id ?? ''),
    firstSeenAt: timeOf(customer.first_seen_at),
    lastSeenAt: timeOf(customer.last_seen_at),
    country: trimmedText(customer.last_seen_country),
    platform: trimmedText(customer.last_seen_platform),
    platformVersion: trimmedText(customer.last_seen_platform_version),
    appVersion: trimmedText(customer.last_seen_app_version),
  }));
}

/** In milliseconds; RevenueCat has given times in seconds, too. */
const timeOf = (value: unknown) =>
  typeof value === 'number' ? value * (value > 1e12 ? 1 : 1000) : null;

async function lastSeenCustomers(credential: string, projectId: string, maxCustomers: number) {
  const customers = await listCustomers(credential, projectId, maxCustomers);
  return customers.sort((one, other) => (other.lastSeenAt ?? 0) - (one.lastSeenAt ?? 0));
}

/**
 * One that was deleted since the list was read has nothing. Any other failure ends it: what is missing
 * would read as never bought.
 */
export async function ofEachCustomer<Found>(
  customers: readonly CustomerSummary[],
  atATime: number,
  read: (customer: CustomerSummary) => Promise<Found[]>,
): Promise<Found[]> {
  const found = await pMap(customers, atATime, (customer) =>
    read(customer).catch((error) => {
      if (error instanceof RevenueCatApiError && error.kind === 'not_found') return [];
      throw error;
    }),
  );
  return found.flat();
}

type TransactionOptions = { maxCustomers?: number; limit?: number; includeSandbox?: boolean };

/** Newest first. */
export function getTransactions(
  credential: string,
  projectId: string,
  { maxCustomers = MAX_SAMPLE, limit = 100, includeSandbox = false }: TransactionOptions = {},
): Promise<RevenueCatTransaction[]> {
  const owner = createHash('sha256').update(credential).digest('hex').slice(0, 16);
  const key = ['rc-transactions', owner, projectId, maxCustomers, limit, Number(includeSandbox)];
  return cache.get(key.join(':'), TRANSACTIONS_CACHE_TTL_MS, async () => {
    const customers = await lastSeenCustomers(credential, projectId, maxCustomers);
    const transactions = await ofEachCustomer(customers, AT_A_TIME, ({ customerId }) => {
      const options = { includeSandbox, ...patientCall() };
      return readCustomerTransactions(credential, { projectId, customerId }, options);
    });
    const newest = transactions
      .sort((one, other) => (timeOf(other.purchasedAt) ?? 0) - (timeOf(one.purchasedAt) ?? 0))
      .slice(0, limit);
    return withProductNames(credential, projectId, newest);
  });
}

export type ActiveSubscriberRow = {
  subscriptionId: string;
  customerId: string;
  displayName: string | null;
  email: string | null;
  productId: string | null;
  productName: string | null;
  store: string | null;
  country: string | null;
  status: string | null;
  environment: string | null;
  periodStartsAt: number | null;
  periodEndsAt: number | null;
};

export async function getActiveSubscriptions(
  credential: string,
  projectId: string,
  { maxCustomers = MAX_SAMPLE, includeSandbox = false }: Omit<TransactionOptions, 'limit'> = {},
): Promise<{ subscribers: ActiveSubscriberRow[]; sampledCustomers: number; truncated: boolean }> {
  const wanted = Math.min(Math.max(maxCustomers, 1), MAX_SAMPLE);
  const customers = await lastSeenCustomers(credential, projectId, wanted);
  const rows = await ofEachCustomer(customers, AT_A_TIME, async (customer) => {
    const path = customerPath({ projectId, customerId: customer.customerId });
    const { items } = await readPages(credential, `${path}/subscriptions`, patientCall());
    return items
      .filter((one) => (includeSandbox || !isSandbox(one)) && isActive(one))
      .map((one) => subscriberOf(one, customer));
  });
  const named = await withProductNames(credential, projectId, rows.sort(byNewestPeriod));
  return {
    subscribers: await withIdentities(credential, projectId, named),
    sampledCustomers: customers.length,
    truncated: customers.length === wanted,
  };
}

const isActive = ({ gives_access, status, current_period_ends_at }: LooseRecord) =>
  gives_access === true || isActiveStatus(trimmedText(status), timeOf(current_period_ends_at));

const ACTIVE = ['active', 'trialing', 'in_grace_period'];

function isActiveStatus(status: string | null, periodEndsAt: number | null): boolean {
  const state = status?.toLowerCase() ?? '';
  return ACTIVE.includes(state) || (state !== 'paused' && (periodEndsAt ?? 0) > Date.now());
}

function subscriberOf(
  subscription: LooseRecord,
  { customerId, country }: CustomerSummary,
): ActiveSubscriberRow {
  return {
    subscriptionId: String(subscription.id ?? ''),
    customerId,
    displayName: null,
    email: null,
    productId: trimmedText(subscription.product_id),
    productName: subscriptionProductName(subscription),
    store: trimmedText(subscription.store),
    country: trimmedText(subscription.country) ?? country,
    status: trimmedText(subscription.status),
    environment: trimmedText(subscription.environment),
    periodStartsAt: timeOf(subscriptionPeriodStart(subscription)),
    periodEndsAt: timeOf(subscription.current_period_ends_at),
  };
}

/** The same from transactions that are there already: the subscription that ends last, of each product. */
export function transactionsToActiveSubscribers(
  transactions: readonly RevenueCatTransaction[],
): ActiveSubscriberRow[] {
  const rows = new Map<string, ActiveSubscriberRow>();
  for (const one of transactions) {
    const periodEndsAt = timeOf(one.expiresAt);
    if (one.kind !== 'subscription' || !isActiveStatus(one.status, periodEndsAt)) continue;
    const { transactionId: subscriptionId, customerId, productId, productName } = one;
    const key = `${customerId}::${productId ?? subscriptionId}`;
    const known = rows.get(key);
    if (known && (known.periodEndsAt ?? 0) >= (periodEndsAt ?? 0)) continue;
    rows.set(key, {
      subscriptionId,
      customerId,
      displayName: null,
      email: null,
      productId,
      productName,
      store: one.store,
      country: one.country,
      status: one.status,
      environment: null,
      periodStartsAt: timeOf(one.purchasedAt),
      periodEndsAt,
    });
  }
  return [...rows.values()].sort(byNewestPeriod);
}

const byNewestPeriod = (one: ActiveSubscriberRow, other: ActiveSubscriberRow) =>
  (other.periodStartsAt ?? 0) - (one.periodStartsAt ?? 0);

// Names

/** Those of the customers who come first. */
async function withIdentities(
  credential: string,
  projectId: string,
  rows: readonly ActiveSubscriberRow[],
): Promise<ActiveSubscriberRow[]> {
  const ids = [...new Set(rows.map(({ customerId }) => customerId))].slice(0, MAX_IDENTITIES);
  const found = await pMap(ids, AT_A_TIME, async (customerId) => {
    const attributes = await optional(
      'the name of a customer',
      new Map<string, string>(),
      readAttributes(credential, { projectId, customerId }),
    );
    const lowerCase = new Map([...attributes].map(([name, value]) => [name.toLowerCase(), value]));
    const first = (...names: string[]) =>
      names.map((name) => lowerCase.get(name)).find((value) => value) ?? null;
    const displayName = first('$displayname', 'displayname', '$name', 'name');
    return [customerId, { displayName, email: first('$email', 'email') }] as const;
  });
  const identities = new Map(found);
  return rows.map((row) => ({ ...row, ...identities.get(row.customerId) }));
}

/** What the app told of a customer: name to value, both trimmed. */
export async function readAttributes(
  credential: string,
  customer: { projectId: string; customerId: string },
): Promise<Map<string, string>> {
  const path = `${customerPath(customer)}/attributes`;
  const { items } = await readPages(credential, path, { params: { limit: 100 }, ...patientCall() });
  return new Map(items.map(({ name, value }) => [String(name ?? ''), String(value ?? '').trim()]));
}

type Sold = { productId: string | null; productName: string | null };

/** Purchases know their products by id alone. */
export async function withProductNames<Row extends Sold>(
  credential: string,
  projectId: string,
  rows: readonly Row[],
): Promise<Row[]> {
  if (rows.length === 0) return [];
  const names = await optional(
    'the names of products',
    new Map<unknown, string>(),
    readProductNames(credential, projectId),
  );
  return rows.map((row) => {
    const { productId, productName } = row;
    if (productName?.trim() && productName !== productId) return row;
    return { ...row, productName: names.get(productId) ?? names.get(productName) ?? productName };
  });
}

async function readProductNames(credential: string, projectId: string) {
  const { items } = await readPages(credential, `${projectPath(projectId)}/products`, {
    params: { limit: 100 },
  });
  return new Map<unknown, string>(
    items.flatMap((item) => {
      const { id, store_identifier, display_name } = fieldsOf(item);
      const name = String(display_name ?? store_identifier ?? id);
      return [id, store_identifier].filter((key) => key).map((key) => [key, name] as const);
    }),
  );
}
