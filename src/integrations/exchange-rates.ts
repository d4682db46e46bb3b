/**
 * What one US dollar buys, day by day: the reference rates of the European Central Bank, and for the
 * currencies that it doesn't quote, the latest rates of a service with broad coverage.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { createLogger } from '#node/logger.ts';
import { requestFailure } from '#node/request-failure.ts';
import { serviceAddress } from '#node/service-addresses.ts';

/** Units of each currency, by its upper-case code, that one US dollar buys. Holds `USD` always. */
export type UsdRates = Readonly<Record<string, number>>;

const MAX_CACHED_DATES = 400;
const BROAD_TTL_MS = 12 * 60 * 60_000;
const REQUEST_TIMEOUT_MS = 20_000;
const ATTEMPTS = 3;
const RETRY_STEP_MS = 400;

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
    const response = await fetchFrankfurter('latest');
    if (response.ok) {
      const rates = parseRates(await response.json());
      logger.info(`using /latest ECB rates as fallback for ${date}`);
      return rates;
    }
  } catch (error) {
    logger.warn(`/latest fallback failed for ${date}`, error);
  }
  logger.warn(`USD-only fallback for ${date}`);
  return { USD: 1 };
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
  const dated = await readDatedRates(day);
  try {
    return { ...(await getBroadLatestRates()), ...dated };
  } catch (error) {
    logger.warn('broad-coverage fallback unavailable', error);
    forget();
    return dated;
  }
}

async function readDatedRates(day: string): Promise<UsdRates> {
  let response: Response;
  let body: string;
  try {
    response = await fetchFrankfurter(day);
    body = await response.text();
    if (response.ok) return parseRates(JSON.parse(body));
  } catch (error) {
    // Errors of the network name no service: their readers must know that it wasn't the store.
    const message = `Exchange rates for ${day} could not be read: ${errorMessage(error)}`;
    throw new Error(message, { cause: error });
  }
  throw new Error(
    `Frankfurter ${response.status} for ${day}: ${sanitizeUserFacingError(body, 120)}`,
  );
}

async function fetchFrankfurter(day: string): Promise<Response> {
  const url = `${serviceAddress('exchange-rates-history')}/v1/${day}?base=USD`;
  for (let attempt = 1; ; attempt += 1) {
    const response = await fetch(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
    if (response.status < 500) return response;
    await wait(RETRY_STEP_MS * attempt);
    if (attempt === ATTEMPTS) return response;
    await response.body?.cancel();
  }
}

async function fetchBroadRates(): Promise<UsdRates> {
  const url = `${serviceAddress('exchange-rates')}/v6/latest/USD`;
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
    if (!response.ok) throw new Error(`status ${response.status}`);
    const answer = await response.json();
    if (answer?.result !== 'success') throw new Error(`result=${answer?.result}`);
    const rates = parseRates(answer);
    broadRates = { rates, fetchedAt: Date.now() };
    return rates;
  } catch (error) {
    const reason = requestFailure(error);
    throw new Error(`Broad-coverage exchange-rate service: ${reason}`, { cause: error });
  }
}

function parseRates(answer: unknown): UsdRates {
  const quoted = (answer as { rates?: Record<string, unknown> } | null)?.rates;
  if (!quoted) throw new Error('the answer holds no exchange rates');
  const usable = Object.entries(quoted).filter(
    (entry): entry is [string, number] => typeof entry[1] === 'number' && entry[1] > 0,
  );
  return { USD: 1, ...Object.fromEntries(usable) };
}
