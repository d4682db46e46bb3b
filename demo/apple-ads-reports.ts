/** Reports of Apple Ads, added up from the company's days. */

import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import {
  type AdDay,
  type AdGroup,
  type AdKeyword,
  adDay,
  type Campaign,
  type Company,
  type Country,
  searchTermDays,
} from './company.ts';

export type AdsReportQuery = {
  timeRange: { start: string; end: string; timeZone: string; granularity?: string };
  pagination: { offset: number; pageSize: number };
  filters?: { field: string; operator: string; value: unknown }[];
  groupBy?: string[];
  options?: { includeRows?: string[] };
};

export class BadQuery extends Error {
  readonly field: string;

  constructor(message: string, field: string) {
    super(message);
    this.field = field;
  }
}

type Source = {
  company: Company;
  campaigns: Campaign[];
  currency: string;
  searchTabCampaigns: ReadonlySet<string>;
  /** The campaigns as their list gives them. */
  describe: () => Record<string, unknown>[];
};

/** Days, back from today. */
export const MAX_DAILY_RANGE = 90;

type Place = { campaign: Campaign; group: AdGroup; keyword: AdKeyword; country: Country };
type ReportRow = Place & { term?: string | null; days: Map<string, AdDay> };

const NOTHING: AdDay = { impressions: 0, taps: 0, installs: 0, spend: 0 };

const add = (one: AdDay, other: AdDay): AdDay => ({
  impressions: one.impressions + other.impressions,
  taps: one.taps + other.taps,
  installs: one.installs + other.installs,
  spend: Number((one.spend + other.spend).toFixed(2)),
});

/** What a row stands for, by the kind of report. */
const ROW_KEYS: Record<string, (place: Place, term?: string | null) => string> = {
  campaigns: ({ campaign }) => campaign.id,
  adgroups: ({ group }) => group.id,
  keywords: ({ keyword }) => keyword.id,
  searchterms: ({ keyword }, term) => `${keyword.id}|${term}`,
};

export function adsReport(entity: string, query: AdsReportQuery, source: Source) {
  checkRange(entity, query);
  checkOptions(entity, query);
  const { offset, pageSize } = query.pagination;
  if (pageSize < 1 || pageSize > 5000) {
    throw new BadQuery('The page size must lie between 1 and 5000.', 'pagination.pageSize');
  }
  const rows = reportRows(entity, query, source);
  const byCountry = query.groupBy?.includes('countryOrRegion') ?? false;
  const isDaily = query.timeRange.granularity === 'DAILY';
  const grandTotal = rows.map(({ total }) => total).reduce(add, NOTHING);
  return {
    result: {
      rows: rows.slice(offset, offset + pageSize).map(({ total, ...row }) => ({
        metadata: {
          ...metadataOf(entity, row, source),
          ...(byCountry && { countryOrRegion: row.country.code }),
        },
        totalMetrics: metrics(total, source.currency),
        ...(isDaily && {
          granularMetrics: [...row.days]
            .filter(([, day]) => day.impressions > 0)
            .map(([date, day]) => ({ date, ...metrics(day, source.currency) })),
        }),
      })),
      ...(query.options?.includeRows?.includes('GRAND_TOTAL') && {
        summary: { grandTotal: metrics(grandTotal, source.currency) },
      }),
    },
    pagination: { offset, pageSize, totalCount: rows.length },
  };
}

type TotalledRow = ReportRow & { total: AdDay };

/** The pages of a report are asked for one after another. */
const recent = new WeakMap<Campaign[], Map<string, TotalledRow[]>>();

function reportRows(entity: string, query: AdsReportQuery, source: Source): TotalledRow[] {
  const known = recent.getOrInsertComputed(source.campaigns, () => new Map());
  const { pagination: _, ...report } = query;
  const key = JSON.stringify([entity, report, [...source.searchTabCampaigns]]);
  if (known.size > 20 && !known.has(key)) known.clear();
  return known.getOrInsertComputed(key, () => addUp(entity, query, source));
}

function addUp(entity: string, query: AdsReportQuery, source: Source): TotalledRow[] {
  const rowKey = ROW_KEYS[entity];
  if (!rowKey) throw new BadQuery(`There is no report about ${entity}.`, 'entity');
  const wanted = (field: string) =>
    query.filters?.filter((filter) => filter.field === field).map((filter) => String(filter.value));
  const ids = wanted('campaignId') ?? [];
  const campaigns = source.campaigns.filter((one) => ids.length === 0 || ids.includes(one.id));
  if (entity === 'keywords' || entity === 'searchterms') {
    if (campaigns.length !== 1) throw new BadQuery('Name one campaign.', 'campaignId');
    if (campaigns.some((one) => source.searchTabCampaigns.has(one.id))) {
      throw new BadQuery('This report is not available for Search Tab campaigns.', 'campaignId');
    }
  }

  const { company } = source;
  const byCountry = query.groupBy?.includes('countryOrRegion') ?? false;
  const days = daysBetween(query.timeRange.start, query.timeRange.end).filter(
    (day) => company.firstDay <= day && day <= isoDaysAgo(1),
  );
  const rows = new Map<string, ReportRow>();
  for (const place of placesOf(campaigns, wanted('adGroupId'))) {
    for (const day of days) {
      const parts =
        entity === 'searchterms'
          ? searchTermDays(place.campaign, place.keyword, place.country, day)
          : [{ term: undefined, ...adDay(place.campaign, place.keyword, place.country, day) }];
      for (const { term, ...part } of parts) {
        const key = rowKey(place, term) + (byCountry ? `|${place.country.code}` : '');
        const row = rows.getOrInsertComputed(key, () => ({
          ...place,
          ...(term !== undefined && { term }),
          days: new Map(),
        }));
        row.days.set(day, add(row.days.get(day) ?? NOTHING, part));
      }
    }
  }
  const withEmpty = query.options?.includeRows?.includes('EMPTY_METRICS') ?? false;
  return [...rows.values()]
    .map((row) => ({ ...row, total: [...row.days.values()].reduce(add, NOTHING) }))
    .filter(({ total }) => total.impressions > 0 || withEmpty)
    .sort((one, other) => other.total.impressions - one.total.impressions);
}

function checkRange(entity: string, { timeRange }: AdsReportQuery): void {
  const { start, end, timeZone, granularity } = timeRange;
  if (start > end) throw new BadQuery('The start lies after the end.', 'timeRange.start');
  if (granularity === 'DAILY' && addDays(start, MAX_DAILY_RANGE - 1) < end) {
    throw new BadQuery(`Daily reports span ${MAX_DAILY_RANGE} days at most.`, 'timeRange.start');
  }
  if (granularity && start === end) {
    throw new BadQuery('A single day has no granularity.', 'timeRange.granularity');
  }
  if (timeZone !== (entity === 'searchterms' ? 'ORTZ' : 'UTC')) {
    throw new BadQuery('This time zone is not supported for the report.', 'timeRange.timeZone');
  }
}

function checkOptions(entity: string, { filters = [], groupBy = [], options }: AdsReportQuery) {
  const foreign = filters.find(({ field }) => !['campaignId', 'adGroupId'].includes(field));
  if (foreign) throw new BadQuery('The field is not supported in filters.', foreign.field);
  const rows = options?.includeRows ?? [];
  if (rows.includes('EMPTY_METRICS') && groupBy.length > 0) {
    throw new BadQuery('EMPTY_METRICS can not be combined with groups.', 'options.includeRows');
  }
  if (rows.length > 0 && entity === 'searchterms') {
    throw new BadQuery('Search terms have no such rows.', 'options.includeRows');
  }
}

function* placesOf(campaigns: Campaign[], adGroupIds?: string[]): Generator<Place> {
  for (const campaign of campaigns) {
    for (const group of campaign.adGroups) {
      if (adGroupIds?.length && !adGroupIds.includes(group.id)) continue;
      for (const keyword of group.keywords) {
        for (const country of campaign.countries) yield { campaign, group, keyword, country };
      }
    }
  }
}

function metadataOf(entity: string, row: ReportRow, source: Source) {
  const { campaign, group, keyword, term } = row;
  const adGroup = { id: Number(group.id), name: group.name, deleted: false };
  const described = {
    id: Number(keyword.id),
    adGroupId: Number(group.id),
    campaignId: Number(campaign.id),
    text: keyword.text,
    matchType: keyword.matchType,
    status: 'ENABLED',
    displayStatus: campaign.status === 'PAUSED' ? 'ON_HOLD' : 'RUNNING',
    bid: { amount: String(keyword.bid), currency: source.currency },
    adGroup,
  };
  switch (entity) {
    case 'campaigns':
      return source.describe().find((one) => one.id === Number(campaign.id)) ?? {};
    case 'adgroups':
      return {
        id: Number(group.id),
        name: group.name,
        status: campaign.status,
        campaign: { id: Number(campaign.id), name: campaign.name },
      };
    case 'keywords':
      return described;
    default:
      return {
        searchTermText: term,
        searchTermSource: keyword.matchType === 'EXACT' ? 'TARGETED' : 'AUTO',
        campaignId: Number(campaign.id),
        keyword: described,
      };
  }
}

/** One install in ten comes without a tap, one in five from somebody who had the app before. */
function metrics({ impressions, taps, installs, spend }: AdDay, currency: string) {
  const viewInstalls = Math.floor(installs / 10);
  const tapInstalls = installs - viewInstalls;
  const again = Math.floor(installs / 5);
  const viewAgain = Math.floor(viewInstalls / 5);
  const money = (amount: number) => ({ amount: amount.toFixed(4), currency });
  return {
    impressions,
    taps,
    totalInstalls: installs,
    tapInstalls,
    viewInstalls,
    totalNewDownloads: installs - again,
    totalRedownloads: again,
    tapNewDownloads: tapInstalls - (again - viewAgain),
    tapRedownloads: again - viewAgain,
    viewNewDownloads: viewInstalls - viewAgain,
    viewRedownloads: viewAgain,
    ttr: impressions ? taps / impressions : 0,
    tapInstallRate: taps ? tapInstalls / taps : 0,
    cpt: money(taps ? spend / taps : 0),
    cpm: money(impressions ? (spend / impressions) * 1000 : 0),
    localSpend: money(spend),
  };
}
