/**
 * What one US dollar buys, day by day: the reference rates of the European Central Bank, and for the
 * currencies that it doesn't quote, those of other central banks on the same day.
 */

import { CircuitBreaker } from '#common/circuit-breaker.ts';
import { addDays, type DayWindow, daysBetween, isoDaysAgo } from '#common/days.ts';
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

/** By day. */
type MonthOfRates = ReadonlyMap<string, UsdRates>;

const MAX_CACHED_MONTHS = 14;

/** So long a rate also holds for the days after it on which nobody quotes the currency. */
const CARRIED_DAYS = 14;

/** As sentences name it. */
const SERVICE = 'The exchange-rate service';

const logger = createLogger('FxRates');

/** By their days, the first asked for first: whoever needs one day soon needs others of its month. */
const months = new Map<string, Promise<MonthOfRates>>();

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
export async function getUsdRates(date: string): Promise<UsdRates> {
  const yesterday = isoDaysAgo(1);
  const day = date > yesterday ? yesterday : date;
  const rates = (await getMonth(monthOf(day, yesterday))).get(day);
  if (!rates) throw withoutRates();
  return rates;
}

function monthOf(day: string, yesterday: string): DayWindow {
  const from = `${day.slice(0, 7)}-01`;
  const end = addDays(`${addDays(from, 31).slice(0, 7)}-01`, -1);
  return { from, to: end < yesterday ? end : yesterday };
}

function getMonth(month: DayWindow): Promise<MonthOfRates> {
  const key = `${month.from}..${month.to}`;
  const known = months.get(key);
  if (known) return known;
  const lookup: Promise<MonthOfRates> = fetchMonth(month).catch((error) => {
    if (months.get(key) === lookup) months.delete(key);
    throw error;
  });
  months.set(key, lookup);
  for (const oldest of months.keys()) {
    if (months.size <= MAX_CACHED_MONTHS) break;
    months.delete(oldest);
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
    const rates = await fetchLatestRates();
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

async function fetchMonth({ from, to }: DayWindow): Promise<MonthOfRates> {
  const asked = { from: addDays(from, -CARRIED_DAYS), to };
  const [reference, all] = await Promise.all([fetchReferenceRates(asked), fetchAllRates(asked)]);
  return new Map(
    daysBetween(from, to).map((day) => {
      const carried = daysBetween(addDays(day, -CARRIED_DAYS), day);
      const quoted = carried.findLast((one) => reference.has(one)) ?? '';
      const others = carried.flatMap((one) => all.get(one) ?? []);
      return [day, { ...usable(others), ...usable(reference.get(quoted) ?? []) }];
    }),
  );
}

type Quote = readonly [currency: string, rate: unknown];

/** Of the European Central Bank, by the days on which it quoted them. */
async function fetchReferenceRates({ from, to }: DayWindow): Promise<Map<string, Quote[]>> {
  const { rates } = await askFrankfurter<LooseRecord>(`/v1/${from}..${to}`, to);
  const days = Object.entries(asRecord(rates) ?? {});
  return new Map(days.map(([day, quoted]) => [day, Object.entries(fieldsOf(quoted))]));
}

async function fetchLatestRates(): Promise<UsdRates> {
  const { rates } = await askFrankfurter<LooseRecord>('/v1/latest', 'latest');
  return usable(Object.entries(asRecord(rates) ?? {}));
}

/** Of all central banks, by day; of several that quote a currency, a mean. */
async function fetchAllRates(asked: DayWindow): Promise<Map<string, Quote[]>> {
  const rows = asArray(await askFrankfurter<unknown>('/v2/rates', asked.to, asked)).map(fieldsOf);
  const days = Map.groupBy(rows, ({ date }) => String(date));
  return new Map(
    [...days].map(([day, quoted]) => [
      day,
      quoted.map(({ quote, rate }) => [String(quote), rate] as const),
    ]),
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
        // That one month has no rates says nothing about the others.
        if (isPassingFailure(error)) throw error;
        return { refusal: error };
      }
    },
  );
  if (!answer) throw refusal;
  return answer;
}

/** Of several rates of a currency the last. */
function usable(quoted: readonly Quote[]): UsdRates {
  const rates = quoted.filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number' && entry[1] > 0,
  );
  if (rates.length === 0) throw withoutRates();
  return { USD: 1, ...Object.fromEntries(rates) };
}

function withoutRates(): ServiceError {
  const message = 'The exchange-rate service answered without its rates.';
  return new ServiceError(SERVICE, 502, 'FX_UNREADABLE', message, { kind: 'unreadable' });
}
