/** The sales of Google Play's report files, in dollars. */

import { getUsdRates, type UsdRates } from '../exchange-rates.ts';
import {
  type CurrencyConversionStats,
  type GooglePlayDailyMetricsRow,
  parseGooglePlayFinancialCsv,
} from './report-parsers.ts';

/**
 * Without the days whose rates can't be had, for which `failure` is there: then the file mustn't count as
 * imported, or it isn't read again.
 */
export async function readPlaySales(
  text: string,
  owner: string,
  objectName: string,
): Promise<{
  daily: GooglePlayDailyMetricsRow[];
  currenciesWithoutRate: string[];
  daysWithoutRates: string[];
  failure: unknown;
}> {
  const days = new Set(
    parseGooglePlayFinancialCsv(text, owner, objectName).map((row) => row.metric_date),
  );
  const ratesByDate = new Map<string, UsdRates>();
  let failure: unknown = null;
  for (const day of days) {
    try {
      ratesByDate.set(day, await getUsdRates(day));
    } catch (error) {
      failure = error;
    }
  }
  const stats: CurrencyConversionStats = {
    converted: 0,
    unconverted: 0,
    unconvertedCurrencies: new Set(),
  };
  const daily = parseGooglePlayFinancialCsv(text, owner, objectName, { ratesByDate, stats });
  return {
    daily: daily.filter((row) => ratesByDate.has(row.metric_date)),
    daysWithoutRates: [...days].filter((day) => !ratesByDate.has(day)),
    currenciesWithoutRate: failure ? [] : [...stats.unconvertedCurrencies],
    failure,
  };
}
