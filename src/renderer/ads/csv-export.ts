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

const percentage = ({ taps, impressions }: AdsPerformanceRow) =>
  impressions > 0 ? rounded((taps / impressions) * 100, 2) : null;

type CsvColumn = readonly [
  title: string,
  read: (row: AdsPerformanceRow) => string | number | null | undefined,
];

const NAME: CsvColumn = ['Name', ({ name }) => name];
const CAMPAIGN: CsvColumn = ['Campaign', ({ campaignName }) => campaignName];
const STATUS: CsvColumn = ['Status', (row) => adsDisplayStatus(row).label];
const SPEND: CsvColumn = ['Spend', ({ spend }) => spend];
const INSTALLS: CsvColumn = ['Installs', ({ installs }) => installs];
const CPA: CsvColumn = ['CPA', ({ avgCpa }) => avgCpa];
const ROAS: CsvColumn = ['ROAS', ({ roas }) => roas];
/** Whether revenue and ROAS are. */
const ESTIMATED: CsvColumn = ['Estimated', ({ isEstimated }) => (isEstimated ? 'yes' : 'no')];
const CURRENCY: CsvColumn = ['Currency', ({ currency }) => currency];

const LAYOUTS: Readonly<
  Record<AdsLayout, (level: AdsLevel, provider: AdsProvider) => readonly CsvColumn[]>
> = {
  country: () => [
    ['Country', ({ name }) => name],
    SPEND,
    INSTALLS,
    ['Revenue', ({ revenue }) => revenue],
    ROAS,
    ESTIMATED,
    CURRENCY,
  ],
  network: (_, provider) => [
    NAME,
    CAMPAIGN,
    STATUS,
    ['CPC', ({ avgCpt }) => avgCpt],
    SPEND,
    ['Clicks', ({ taps }) => taps],
    ['Impressions', ({ impressions }) => impressions],
    [resultsTitle(provider), ({ installs }) => installs],
    CPA,
    ['CTR', percentage],
    CURRENCY,
  ],
  apple: (level) => [
    ['Countries', (row) => row.countriesOrRegions.join('|') || row.countryOrRegion],
    NAME,
    CAMPAIGN,
    STATUS,
    [budgetTitle('apple', level), adsBudgetLabel],
    SPEND,
    ['Taps', ({ taps }) => taps],
    INSTALLS,
    CPA,
    ['RC Revenue', ({ revenue }) => revenue],
    ROAS,
    ESTIMATED,
    CURRENCY,
  ],
};

export function exportAdsRowsCsv(
  rows: readonly AdsPerformanceRow[],
  level: AdsLevel,
  provider: AdsProvider,
  { from, to }: DayWindow,
): void {
  const columns = LAYOUTS[adsLayoutOf(provider, level)](level, provider);
  downloadCsv(`${provider}-ads-${LEVEL_SLUGS[level]}-${from}-to-${to}.csv`, [
    columns.map(([title]) => title).join(','),
    ...rows.map((row) => columns.map(([, read]) => escapeCsvField(read(row))).join(',')),
  ]);
}
