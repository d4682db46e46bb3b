/** The sales of Google Play's report files, in dollars. */

import { getBroadLatestRates, getUsdRates, type UsdRates } from '../exchange-rates.ts';
import {
  type CurrencyConversionStats,
  type GooglePlayDailyMetricsRow,
  parseGooglePlayFinancialCsv,
} from './report-parsers.ts';

/** Fails while rates can't be had: the file counts as imported afterwards, and nobody reads it again. */
export async function readPlaySales(
  text: string,
  owner: string,
  objectName: string,
): Promise<{ daily: GooglePlayDailyMetricsRow[]; currenciesWithoutRate: string[] }> {
  const days = new Set(
    parseGooglePlayFinancialCsv(text, owner, objectName).map((row) => row.metric_date),
  );
  const ratesByDate = new Map<string, UsdRates>();
  for (const day of days) ratesByDate.set(day, await getUsdRates(day));
  const stats: CurrencyConversionStats = {
    converted: 0,
    unconverted: 0,
    unconvertedCurrencies: new Set(),
  };
  const daily = parseGooglePlayFinancialCsv(text, owner, objectName, { ratesByDate, stats });
  if (stats.unconverted > 0) await getBroadLatestRates();
  return { daily, currenciesWithoutRate: [...stats.unconvertedCurrencies] };
}
