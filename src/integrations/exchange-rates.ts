/**
 * What one US dollar buys, day by day: the reference rates of the European Central Bank, and for the
 * currencies that it doesn't quote, those of other central banks on the same day.
 */

import { CircuitBreaker } from '#common/circuit-breaker.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { rounded } from '#common/rounded.ts';
import { isPassingFailure, ServiceError } from '#common/service-error.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { createLogger } from '#node/logger.ts';
import { type RequestFailure, requestJson } from '#node/request.ts';

/** Units of each currency, by its upper-case code, that one US dollar buys. Holds `USD` always. */
export type UsdRates = Readonly<Record<string, number>>;

const MAX_CACHED_DATES = 400;

/** As sentences name it. */
const SERVICE = 'The exchange-rate service';

const logger = createLogger('FxRates');

/** The oldest date first. */
const datedLookups = new Map<string, Promise<UsdRates>>();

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
  const lookup: Promise<UsdRates> = fetchDatedRates(date).catch((error) => {
    if (datedLookups.get(date) === lookup) datedLookups.delete(date);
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
    const rates = await fetchReferenceRates('latest');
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

async function fetchDatedRates(date: string): Promise<UsdRates> {
  const yesterday = isoDaysAgo(1);
  const day = date > yesterday ? yesterday : date;
  const [reference, all] = await Promise.all([fetchReferenceRates(day), fetchAllRates(day)]);
  return { ...all, ...reference };
}

/** Of the European Central Bank. */
async function fetchReferenceRates(day: string): Promise<UsdRates> {
  const { rates } = await askFrankfurter<LooseRecord>(`/v1/${day}`, day);
  return usable(Object.entries(asRecord(rates) ?? {}));
}

/** Of all central banks; of several that quote a currency, a mean. */
async function fetchAllRates(day: string): Promise<UsdRates> {
  const rows = await askFrankfurter<unknown>('/v2/rates', day, { date: day });
  return usable(
    asArray(rows)
      .map(fieldsOf)
      .map(({ quote, rate }) => [String(quote), rate]),
  );
}

/** A sync asks for each of its days: while the service is away, most of them needn't wait for it. */
const breaker = new CircuitBreaker(SERVICE);

async function askFrankfurter<Answer>(path: string, day: string, query = {}): Promise<Answer> {
  const toError = (failure: RequestFailure) => {
    const { service, status, text, message } = failure;
    const refusal = `Frankfurter ${status} for ${day}: ${sanitizeUserFacingError(text, 120)}`;
    const isAnswer = status !== null && status >= 400;
    return new ServiceError(service, status, 'FX_FAILED', isAnswer ? refusal : message, failure);
  };
  const options = { query: { base: 'USD', ...query }, toError };
  const { answer, refusal } = await breaker.execute<{ answer?: Answer; refusal?: unknown }>(
    async () => {
      try {
        return { answer: await requestJson<Answer>('exchange-rates', path, options) };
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

function usable(quoted: readonly (readonly [string, unknown])[]): UsdRates {
  const rates = quoted.filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number' && entry[1] > 0,
  );
  if (rates.length === 0) {
    const message = 'The exchange-rate service answered without its rates.';
    throw new ServiceError(SERVICE, 502, 'FX_UNREADABLE', message, { kind: 'unreadable' });
  }
  return { USD: 1, ...Object.fromEntries(rates) };
}
