/** The rows of an ads table as a file. Numbers are written as they are, so that one can reckon with them. */

import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import type { DayWindow } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import { downloadCsv, escapeCsvField } from '#renderer/ui/csv.ts';
import {
  type AdsLayout,
  type AdsLevel,
  type AdsProvider,
  adsLayoutOf,
  budgetTitle,
  resultsTitle,
} from './levels.ts';
import { adsBudgetLabel, adsDisplayStatus } from './row-texts.ts';

const LEVEL_SLUGS: Readonly<Record<AdsLevel, string>> = {
  country: 'countries',
  campaign: 'campaigns',
  adset: 'ad-sets',
  ad: 'ads',
  adgroup: 'ad-groups',
  search_term: 'search-terms',
  keyword: 'keywords',
};

type Field = string | number | null;

const percentage = ({ taps, impressions }: AdsPerformanceRow) =>
  impressions > 0 ? rounded((taps / impressions) * 100, 2) : null;

/** Whether revenue and ROAS are. */
const estimated = ({ isEstimated }: AdsPerformanceRow) => (isEstimated ? 'yes' : 'no');

const LAYOUTS: Readonly<
  Record<
    AdsLayout,
    {
      titles: (level: AdsLevel, provider: AdsProvider) => string[];
      fields: (row: AdsPerformanceRow) => Field[];
    }
  >
> = {
  country: {
    titles: () => ['Country', 'Spend', 'Installs', 'Revenue', 'ROAS', 'Estimated', 'Currency'],
    fields: (row) => [
      ...[row.name, row.spend, row.installs, row.revenue, row.roas, estimated(row), row.currency],
    ],
  },
  network: {
    titles: (_, provider) => [
      ...['Name', 'Campaign', 'Status', 'CPC', 'Spend', 'Clicks', 'Impressions'],
      ...[resultsTitle(provider), 'CPA', 'CTR', 'Currency'],
    ],
    fields: (row) => [
      ...[row.name, row.campaignName, adsDisplayStatus(row).label, row.avgCpt, row.spend],
      ...[row.taps, row.impressions, row.installs, row.avgCpa, percentage(row), row.currency],
    ],
  },
  apple: {
    titles: (level) => [
      ...['Countries', 'Name', 'Campaign', 'Status', budgetTitle('apple', level), 'Spend', 'Taps'],
      ...['Installs', 'CPA', 'RC Revenue', 'ROAS', 'Estimated', 'Currency'],
    ],
    fields: (row) => [
      row.countriesOrRegions.join('|') || row.countryOrRegion,
      ...[row.name, row.campaignName, adsDisplayStatus(row).label, adsBudgetLabel(row)],
      ...[row.spend, row.taps, row.installs, row.avgCpa, row.revenue, row.roas],
      ...[estimated(row), row.currency],
    ],
  },
};

export function exportAdsRowsCsv(
  rows: readonly AdsPerformanceRow[],
  level: AdsLevel,
  provider: AdsProvider,
  { from, to }: DayWindow,
): void {
  const { titles, fields } = LAYOUTS[adsLayoutOf(provider, level)];
  downloadCsv(`${provider}-ads-${LEVEL_SLUGS[level]}-${from}-to-${to}.csv`, [
    titles(level, provider).join(','),
    ...rows.map((row) => fields(row).map(escapeCsvField).join(',')),
  ]);
}
