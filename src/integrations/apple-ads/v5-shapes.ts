/**
 * The platform's records in the shapes of the older API (version 5), whose field names the rest of the
 * system reads. Every field of the platform stays beside the added ones.
 */

import { asArray, asRecord, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import { AppleSearchAdsError } from './access/error.ts';
import { unwrapRows } from './access/platform.ts';

export type V5Money = { amount: string; currency: string };

export type ReportEntity = 'campaigns' | 'adgroups' | 'keywords' | 'searchterms' | 'ads';

type V5Pagination = { totalResults: number; startIndex: number; itemsPerPage: number };

export type V5List = { data: LooseRecord[]; pagination: V5Pagination };

type V5ReportRow = {
  metadata: LooseRecord;
  total: LooseRecord;
  granularity?: LooseRecord[];
  insights?: unknown;
};

export type V5ReportResponse = {
  data: {
    reportingDataResponse: {
      row: V5ReportRow[];
      grandTotals?: { total: LooseRecord; other: false };
    };
  };
  pagination: V5Pagination;
};

export function idNumber(value: unknown, label: string): number {
  const id = typeof value === 'string' && value.trim() ? Number(value) : value;
  if (typeof id === 'number' && Number.isSafeInteger(id)) return id;
  throw new AppleSearchAdsError(400, 'ASA_INVALID_INPUT', `${label} must be a number.`);
}

const numericId = (value: unknown): number | null => {
  const id = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof id === 'number' && Number.isFinite(id) ? id : null;
};

const textList = (value: unknown): string[] => asArray(value).map(String);

/** Budgets carry their money as `value`, bids are money themselves. */
export function unwrapMoney(value: unknown): V5Money | null {
  const record = asRecord(value);
  const money = asRecord(record?.value) ?? record;
  const amount = money?.amount;
  if (typeof amount !== 'string' && typeof amount !== 'number') return null;
  return { amount: String(amount), currency: String(money?.currency ?? '') };
}

const SUPPLY_SOURCES: Readonly<Record<string, string>> = {
  SEARCH_RESULTS: 'APPSTORE_SEARCH_RESULTS',
  SEARCH_TAB: 'APPSTORE_SEARCH_TAB',
  TODAY_TAB: 'APPSTORE_TODAY_TAB',
  PRODUCT_PAGES: 'APPSTORE_PRODUCT_PAGES_BROWSE',
};

function toV5SupplySources(placements: unknown): string[] {
  return textList(placements).map((placement) =>
    Object.hasOwn(SUPPLY_SOURCES, placement) ? (SUPPLY_SOURCES[placement] ?? placement) : placement,
  );
}

/** Only search results are sold by keyword; the other places show one ad to everybody. */
function adChannelTypeFor(supplySources: readonly string[]): string | null {
  if (supplySources.length === 0) return null;
  return supplySources.includes('APPSTORE_SEARCH_RESULTS') ? 'SEARCH' : 'DISPLAY';
}

export function toV5Campaign(campaign: LooseRecord, orgId: string): LooseRecord {
  const targeting = asRecord(campaign.targeting);
  const supplySources = toV5SupplySources(asRecord(targeting?.supplyPlacement)?.include);
  const adamId = numericId(campaign.promotedObjectId);
  const dailyBudgetAmount = unwrapMoney(campaign.dailyBudget);
  const biddingStrategy = asRecord(campaign.bidStrategy)?.bidStrategyType;
  return {
    ...campaign,
    orgId: numericId(campaign.adAccountId) ?? numericId(orgId),
    adamId,
    app: { adamId },
    countriesOrRegions: textList(asRecord(targeting?.countryOrRegion)?.include),
    supplySources,
    adChannelType: adChannelTypeFor(supplySources),
    servingStatus: campaign.systemStatus ?? null,
    servingStateReasons: textList(campaign.systemStatusReasons),
    ...(dailyBudgetAmount && { dailyBudgetAmount }),
    ...(biddingStrategy !== undefined && { biddingStrategy }),
  };
}

export function toV5AdGroup(adGroup: LooseRecord, orgId: string): LooseRecord {
  const defaultBidAmount = unwrapMoney(asRecord(adGroup.bidStrategy)?.bid);
  return {
    ...adGroup,
    orgId: numericId(adGroup.adAccountId) ?? numericId(orgId),
    servingStatus: adGroup.systemStatus ?? null,
    servingStateReasons: textList(adGroup.systemStatusReasons),
    ...(defaultBidAmount && { defaultBidAmount }),
  };
}

export function toV5Keyword(keyword: LooseRecord): LooseRecord {
  const bidAmount = unwrapMoney(keyword.bid);
  return { ...toV5NegativeKeyword(keyword), ...(bidAmount && { bidAmount }) };
}

export function toV5NegativeKeyword(keyword: LooseRecord): LooseRecord {
  return {
    ...keyword,
    id: numericId(keyword.id),
    campaignId: numericId(keyword.campaignId),
    adGroupId: numericId(keyword.adGroupId),
  };
}

export function toV5List(
  rows: LooseRecord[],
  pagination: LooseRecord | null,
  toV5: (row: LooseRecord) => LooseRecord,
): V5List {
  return { data: rows.map(toV5), pagination: toV5Pagination(pagination, rows.length) };
}

function toV5Pagination(pagination: LooseRecord | null, rowCount: number): V5Pagination {
  return {
    totalResults: parseNumber(pagination?.totalCount) ?? rowCount,
    startIndex: parseNumber(pagination?.offset) ?? 0,
    itemsPerPage: rowCount,
  };
}

const METRIC_ALIASES = [
  ['avgCPT', 'cpt'],
  ['avgCPM', 'cpm'],
  ['viewReDownloads', 'viewRedownloads'],
  ['latOffInstalls', 'tapInstalls'],
  ['latOnInstalls', 'viewInstalls'],
] as const;

export function toV5Metrics(metrics: unknown): LooseRecord {
  const record = { ...asRecord(metrics) };
  for (const [alias, name] of METRIC_ALIASES) {
    if (record[alias] === undefined && record[name] !== undefined) record[alias] = record[name];
  }
  return record;
}

const hasMetrics = (day: LooseRecord): boolean =>
  Object.entries(day).some(([key, value]) => key !== 'date' && value !== null);

type ReportScope = {
  entity: ReportEntity;
  orgId: string;
  /** Set when a daily report covers one day: the platform then gives totals only. */
  singleDay?: string | undefined;
};

export function toV5ReportResponse(answer: LooseRecord, scope: ReportScope): V5ReportResponse {
  const result = asRecord(answer.result);
  // A report names its rows; a bare list, even an empty one, is something else.
  const row = unwrapRows({ ...answer, result }).map((record) => toV5ReportRow(record, scope));
  const grandTotal = asRecord(asRecord(result?.summary)?.grandTotal);
  return {
    data: {
      reportingDataResponse: {
        row,
        ...(grandTotal && { grandTotals: { total: toV5Metrics(grandTotal), other: false } }),
      },
    },
    pagination: toV5Pagination(
      asRecord(answer.pagination) ?? asRecord(result?.pagination),
      row.length,
    ),
  };
}

function toV5ReportRow(row: LooseRecord, scope: ReportScope): V5ReportRow {
  const total = toV5Metrics(row.totalMetrics);
  const days = Array.isArray(row.granularMetrics)
    ? row.granularMetrics.map(asRecord).filter((day) => day !== null && hasMetrics(day))
    : scope.singleDay && [{ date: scope.singleDay, ...total }];
  return {
    metadata: metadataFor(scope, asRecord(row.metadata) ?? {}),
    total,
    ...(days && { granularity: days.map(toV5Metrics) }),
    ...(row.insights !== undefined && { insights: row.insights }),
  };
}

function metadataFor({ entity, orgId }: ReportScope, metadata: LooseRecord): LooseRecord {
  switch (entity) {
    case 'campaigns':
      return campaignMetadata(metadata, orgId);
    case 'adgroups':
      return adGroupMetadata(metadata);
    case 'keywords':
      return keywordMetadata(metadata);
    case 'searchterms':
      return searchTermMetadata(metadata);
    case 'ads':
      return adMetadata(metadata);
  }
}

function campaignMetadata(metadata: LooseRecord, orgId: string): LooseRecord {
  const campaign = toV5Campaign(metadata, orgId);
  return {
    ...campaign,
    campaignId: numericId(metadata.id),
    campaignName: metadata.name,
    campaignStatus: metadata.status,
    app: { appName: asRecord(metadata.promotedObject)?.name ?? null, adamId: campaign.adamId },
    dailyBudget: unwrapMoney(metadata.dailyBudget),
    totalBudget: unwrapMoney(metadata.lifetimeBudget),
  };
}

function adGroupMetadata(metadata: LooseRecord): LooseRecord {
  const campaign = asRecord(metadata.campaign);
  return {
    ...metadata,
    adGroupId: metadata.id,
    adGroupName: metadata.name,
    adGroupStatus: metadata.status,
    adGroupServingStatus: metadata.systemStatus,
    campaignId: metadata.campaignId ?? campaign?.id,
    campaignName: campaign?.name,
    defaultBidAmount:
      unwrapMoney(asRecord(metadata.bidStrategy)?.bid) ?? metadata.defaultBidAmount ?? null,
  };
}

function keywordMetadata(metadata: LooseRecord): LooseRecord {
  const adGroup = asRecord(metadata.adGroup);
  return {
    ...metadata,
    ...keywordFields(metadata),
    adGroupName: adGroup?.name,
    adGroupDeleted: adGroup?.deleted,
  };
}

function searchTermMetadata({ keyword, ...metadata }: LooseRecord): LooseRecord {
  const matchedKeyword = asRecord(keyword);
  const adGroup = asRecord(metadata.adGroup) ?? asRecord(matchedKeyword?.adGroup);
  return {
    ...metadata,
    ...(matchedKeyword && {
      ...keywordFields(matchedKeyword),
      matchType: matchedKeyword.matchType,
      matchedKeyword,
    }),
    adGroupId: metadata.adGroupId ?? matchedKeyword?.adGroupId,
    adGroupName: adGroup?.name,
    adGroupDeleted: adGroup?.deleted,
  };
}

const keywordFields = (keyword: LooseRecord): LooseRecord => ({
  keywordId: keyword.id,
  keyword: keyword.text,
  keywordStatus: keyword.status,
  keywordDisplayStatus: keyword.displayStatus,
  bidAmount: unwrapMoney(keyword.bid),
});

function adMetadata(metadata: LooseRecord): LooseRecord {
  const adGroup = asRecord(metadata.adGroup);
  const campaign = asRecord(metadata.campaign);
  return {
    ...metadata,
    adId: metadata.id,
    adName: metadata.name,
    adStatus: metadata.status,
    adServingStatus: metadata.systemStatus,
    adGroupId: metadata.adGroupId ?? adGroup?.id,
    adGroupName: adGroup?.name,
    campaignId: metadata.campaignId ?? campaign?.id,
    campaignName: campaign?.name,
  };
}
