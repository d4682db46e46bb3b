/**
 * What one US dollar buys, day by day: the reference rates of the European Central Bank, and for the
 * currencies that it doesn't quote, the latest rates of a service with broad coverage.
 */

import { CircuitBreaker } from '#common/circuit-breaker.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { rounded } from '#common/rounded.ts';
import { isPassingFailure, ServiceError } from '#common/service-error.ts';
import { HOUR_MS } from '#common/times.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { createLogger } from '#node/logger.ts';
import { type RequestOptions, requestJson } from '#node/request.ts';
import type { ServiceName } from '#node/service-addresses.ts';

/** Units of each currency, by its upper-case code, that one US dollar buys. Holds `USD` always. */
export type UsdRates = Readonly<Record<string, number>>;

const MAX_CACHED_DATES = 400;
const BROAD_TTL_MS = 12 * HOUR_MS;

/** As sentences name both of them. */
const SERVICE = 'The exchange-rate service';

const logger = createLogger('FxRates');

/** The oldest date first. */
const datedLookups = new Map<string, Promise<UsdRates>>();
let broadRates: { rates: UsdRates; fetchedAt: number } | null = null;
let broadLookup: Promise<UsdRates> | null = null;

/** Null for a missing currency and for one without a rate: an unknown amount is not zero. */
export function convertToUsd(
  amount: number,
  currency: string | null | undefined,
  rates: UsdRates,
): number | null {
  const code = currency?.toUpperCase();
  if (!code) return null;
  if (code === 'USD') return amount;
  const rate = rates[code];
  return rate ? amount / rate : null;
}

/** The rates of a day; fails when they can't be had. */
export function getUsdRates(date: string): Promise<UsdRates> {
  const known = datedLookups.get(date);
  if (known) return known;
  const forget = () => {
    if (datedLookups.get(date) === lookup) datedLookups.delete(date);
  };
  const lookup: Promise<UsdRates> = fetchDatedRates(date, forget).catch((error) => {
    forget();
    throw error;
  });
  datedLookups.set(date, lookup);
  for (const oldest of datedLookups.keys()) {
    if (datedLookups.size <= MAX_CACHED_DATES) break;
    datedLookups.delete(oldest);
  }
  return lookup;
}

/** The best rates that can be had for a day; at worst the dollar alone. Never fails. */
export async function getUsdRatesForSync(date: string): Promise<UsdRates> {
  try {
    return await getUsdRates(date);
  } catch (error) {
    logger.warn(`dated rates failed for ${date}`, error);
  }
  try {
    const rates = await fetchFrankfurter('latest');
    logger.info(`using /latest ECB rates as fallback for ${date}`);
    return rates;
  } catch (error) {
    logger.warn(`/latest fallback failed for ${date}`, error);
  }
  logger.warn(`USD-only fallback for ${date}`);
  return { USD: 1 };
}

/** What an account spent on each day, in its own currency. */
export type DailySpend = ReadonlyMap<string, number>;

const DAYS_AT_ONCE = 8;

/**
 * How many units of a currency a dollar bought: on the days on which they were spent, so that the past stays as
 * it was, or else yesterday. Null where nobody knows.
 */
export async function unitsPerDollar(
  currency: string | null | undefined,
  spent: DailySpend = new Map(),
): Promise<number | null> {
  const code = currency?.toUpperCase();
  if (!code || code === 'USD') return code ? 1 : null;
  const days = [...spent].filter(([, amount]) => amount > 0);
  const told = await pMap(days, DAYS_AT_ONCE, async ([day, amount]) => {
    // A day without rates was worth what the others were.
    const rates = await getUsdRates(day).catch(() => ({}));
    return { amount, dollars: convertToUsd(amount, code, rates) };
  });
  const known = told.filter(({ dollars }) => dollars !== null);
  const dollars = sumOf(known.map((day) => day.dollars ?? 0));
  if (dollars > 0) return sumOf(known.map(({ amount }) => amount)) / dollars;
  return (await getUsdRatesForSync(isoDaysAgo(1)))[code] ?? null;
}

/** Where nobody knows a rate, amounts stay in their own currency. */
export async function inDollars(currency: string, spent?: DailySpend) {
  const units = await unitsPerDollar(currency, spent);
  return {
    currency: units === null ? currency : 'USD',
    amountOf: (amount: number) => rounded(amount / (units ?? 1), 2),
  };
}

/** Today's rates of the service with broad coverage, at most twelve hours old. */
export async function getBroadLatestRates(): Promise<UsdRates> {
  if (broadRates && Date.now() - broadRates.fetchedAt < BROAD_TTL_MS) return broadRates.rates;
  broadLookup ??= fetchBroadRates().finally(() => {
    broadLookup = null;
  });
  return broadLookup;
}

/** `forget` is called when the answer lacks the currencies of the second service. */
async function fetchDatedRates(date: string, forget: () => void): Promise<UsdRates> {
  const yesterday = isoDaysAgo(1);
  const day = date > yesterday ? yesterday : date;
  const dated = await fetchFrankfurter(day);
  try {
    return { ...(await getBroadLatestRates()), ...dated };
  } catch (error) {
    logger.warn('broad-coverage fallback unavailable', error);
    forget();
    return dated;
  }
}

/** A sync asks for each of its days: while a service is away, most of them needn't wait for it. */
const breakers = new Map<ServiceName, CircuitBreaker>();

async function askForRates(
  service: ServiceName,
  path: string,
  options: RequestOptions = {},
): Promise<LooseRecord> {
  const breaker = breakers.getOrInsertComputed(service, () => new CircuitBreaker(SERVICE));
  const { answer, refusal } = await breaker.execute<{ answer?: LooseRecord; refusal?: unknown }>(
    async () => {
      try {
        return { answer: await requestJson(service, path, options) };
      } catch (error) {
        // That one day has no rates says nothing about the others.
        if (isPassingFailure(error)) throw error;
        return { refusal: error };
      }
    },
  );
  if (!answer) throw refusal;
  return answer;
}

async function fetchFrankfurter(day: string): Promise<UsdRates> {
  const answer = await askForRates('exchange-rates-history', `/v1/${day}`, {
    query: { base: 'USD' },
    toError: (failure) => {
      const { service, status, text, message } = failure;
      const refusal = `Frankfurter ${status} for ${day}: ${sanitizeUserFacingError(text, 120)}`;
      const isAnswer = status !== null && status >= 400;
      return new ServiceError(service, status, 'FX_FAILED', isAnswer ? refusal : message, failure);
    },
  });
  return parseRates(answer);
}

async function fetchBroadRates(): Promise<UsdRates> {
  const answer = await askForRates('exchange-rates', '/v6/latest/USD');
  if (answer.result !== 'success') throw unreadable(`result=${answer.result}`);
  const rates = parseRates(answer);
  broadRates = { rates, fetchedAt: Date.now() };
  return rates;
}

function parseRates({ rates }: LooseRecord): UsdRates {
  const quoted = asRecord(rates);
  if (!quoted) throw unreadable('no rates');
  const usable = Object.entries(quoted).filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number' && entry[1] > 0,
  );
  return { USD: 1, ...Object.fromEntries(usable) };
}

function unreadable(found: string): ServiceError {
  const message = `The exchange-rate service answered without its rates (${found}).`;
  return new ServiceError(SERVICE, 502, 'FX_UNREADABLE', message, {
    kind: 'unreadable',
  });
}
