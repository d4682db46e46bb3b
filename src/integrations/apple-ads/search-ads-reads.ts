/** Reading Apple Ads: campaigns and what lies in them, reports, changes and recommendations. */

import { isoDaysAgo } from '#common/days.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { AppleSearchAdsError } from './access/error.ts';
import { platformFetch, resolveAdAccountId } from './access/platform.ts';
import type { AppleAdsCredentials } from './access/token.ts';
import {
  clamp,
  equals,
  type Filter,
  listPage,
  MAX_LIST_ROWS,
  platformQuery,
  type QueryResult,
  runSelectorQuery,
  type Selector,
} from './selector-query.ts';
import {
  idNumber,
  type ReportEntity,
  toV5AdGroup,
  toV5Campaign,
  toV5Keyword,
  toV5List,
  toV5NegativeKeyword,
  toV5ReportResponse,
  type V5List,
  type V5ReportResponse,
} from './v5-shapes.ts';

type Id = string | number;
type ListPage = { limit?: number; offset?: number };

const campaignFilter = (campaignId: Id): Filter =>
  equals('campaignId', idNumber(campaignId, 'campaignId'));

const adGroupScope = (campaignId: Id, adGroupId: Id): Filter[] => [
  campaignFilter(campaignId),
  equals('adGroupId', idNumber(adGroupId, 'adGroupId')),
];

export async function listAppleSearchAdsCampaigns(
  credentials: AppleAdsCredentials,
  { limit = 50, offset = 0 }: ListPage = {},
): Promise<V5List> {
  const { result, pagination } = await platformQuery(credentials, '/v1/campaigns/query', {
    pagination: listPage(offset, limit),
  });
  return toV5List(result, pagination, (campaign) => toV5Campaign(campaign, credentials.orgId));
}

export async function listAppleSearchAdsAdGroups(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  { limit = 50, offset = 0 }: ListPage = {},
): Promise<V5List> {
  const { result, pagination } = await platformQuery(credentials, '/v1/adgroups/query', {
    filters: [campaignFilter(campaignId)],
    pagination: listPage(offset, limit),
  });
  return toV5List(result, pagination, (adGroup) => toV5AdGroup(adGroup, credentials.orgId));
}

export async function listAppleSearchAdsTargetingKeywords(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  adGroupId: Id,
  { limit = MAX_LIST_ROWS, offset = 0 }: ListPage = {},
): Promise<V5List> {
  const { result, pagination } = await platformQuery(credentials, '/v1/keywords/query', {
    filters: adGroupScope(campaignId, adGroupId),
    pagination: listPage(offset, limit),
  });
  return toV5List(result, pagination, toV5Keyword);
}

export async function findAppleSearchAdsTargetingKeywords(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  selector: Selector = {},
): Promise<V5List> {
  const scope = [campaignFilter(campaignId)];
  const { result, pagination } = await runSelectorQuery(
    credentials,
    '/v1/keywords/query',
    scope,
    selector,
    ['campaignId'],
  );
  return toV5List(result, pagination, toV5Keyword);
}

/** Those of an ad group when the scope names one, else those of the campaign itself. */
export async function queryNegativeKeywords(
  credentials: AppleAdsCredentials,
  scope: Filter[],
  selector: Selector = {},
  { offset = 0, limit = MAX_LIST_ROWS }: ListPage = {},
): Promise<V5List> {
  const isBounded = scope.some(({ field }) => field === 'adGroupId' || field === 'id');
  const { result, pagination } = await runSelectorQuery(
    credentials,
    '/v1/negative-keywords/query',
    isBounded ? scope : [...scope, { field: 'adGroupId', operator: 'IS_NULL' }],
    { pagination: { offset, limit }, ...selector },
    scope.map((filter) => filter.field),
  );
  return toV5List(result, pagination, toV5NegativeKeyword);
}

// Reports

/** Days as `YYYY-MM-DD`, both included. */
type ReportWindow = { startTime: string; endTime: string };

export type ReportOptions = {
  window?: ReportWindow;
  /** Rows of one page; each report has its own maximum. */
  limit?: number;
  offset?: number;
  /** One element for each day beside the totals. */
  daily?: boolean;
};

type ReportRequest = ReportOptions & {
  maxRows: number;
  timeZone?: 'UTC' | 'ORTZ';
  filters?: Filter[];
  groupBy?: readonly string[];
  includeEmpty?: boolean;
  grandTotal?: boolean;
};

const MAX_REPORT_ROWS = 5000;
const DEFAULT_REPORT_DAYS = 30;
const BY_IMPRESSIONS = [{ field: 'impressions', order: 'DESC' }] as const;

const defaultAsaReportWindow = (): ReportWindow => ({
  startTime: isoDaysAgo(DEFAULT_REPORT_DAYS - 1),
  endTime: isoDaysAgo(0),
});

async function runReport(
  credentials: AppleAdsCredentials,
  entity: ReportEntity,
  {
    window = defaultAsaReportWindow(),
    limit = 50,
    offset = 0,
    daily = false,
    maxRows,
    timeZone = 'UTC',
    filters = [],
    groupBy = [],
    includeEmpty = false,
    grandTotal = false,
  }: ReportRequest,
): Promise<V5ReportResponse> {
  const { startTime, endTime } = window;
  const singleDay = daily && startTime === endTime ? startTime : undefined;
  const includeRows = [
    ...(grandTotal ? ['GRAND_TOTAL'] : []),
    ...(includeEmpty && groupBy.length === 0 ? ['EMPTY_METRICS'] : []),
  ];
  const body = {
    timeRange: {
      start: startTime,
      end: endTime,
      timeZone,
      ...(daily && !singleDay && { granularity: 'DAILY' }),
    },
    pagination: { offset, pageSize: clamp(limit, 1, Math.min(maxRows, MAX_REPORT_ROWS)) },
    sorting: BY_IMPRESSIONS,
    ...(filters.length > 0 && { filters }),
    ...(groupBy.length > 0 && { groupBy }),
    ...(includeRows.length > 0 && { options: { includeRows } }),
  };
  const path = `/v1/reports/apps/${entity}/query`;
  const answer = await platformFetch(credentials, path, { method: 'POST', isRead: true, body });
  return toV5ReportResponse(answer, { entity, orgId: credentials.orgId, singleDay });
}

export function reportAppleSearchAdsCampaigns(
  credentials: AppleAdsCredentials,
  options: ReportOptions = {},
): Promise<V5ReportResponse> {
  return runReport(credentials, 'campaigns', {
    ...options,
    maxRows: 200,
    includeEmpty: !options.daily,
    grandTotal: !options.daily,
  });
}

/** One row for each campaign and country. */
export function reportAppleSearchAdsCampaignsByCountry(
  credentials: AppleAdsCredentials,
  options: ReportOptions = {},
): Promise<V5ReportResponse> {
  return runReport(credentials, 'campaigns', {
    ...options,
    maxRows: 1000,
    groupBy: ['countryOrRegion'],
  });
}

export function reportAppleSearchAdsKeywords(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  { adGroupId, ...options }: ReportOptions & { adGroupId?: Id } = {},
): Promise<V5ReportResponse> {
  const inAdGroup = adGroupId === undefined ? [] : [equals('adGroupId', String(adGroupId))];
  return runReport(credentials, 'keywords', {
    ...options,
    maxRows: 1000,
    filters: [campaignFilter(campaignId), ...inAdGroup],
    includeEmpty: !options.daily,
    grandTotal: !options.daily,
  });
}

/** Apple gives search terms in the time zone of the organisation only, and without a grand total. */
export function reportAppleSearchAdsSearchTerms(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  options: ReportOptions = {},
): Promise<V5ReportResponse> {
  return runReport(credentials, 'searchterms', {
    ...options,
    maxRows: 200,
    timeZone: 'ORTZ',
    filters: [campaignFilter(campaignId)],
    groupBy: ['countryOrRegion'],
  });
}

export function reportAppleSearchAdsAdGroups(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  options: ReportOptions & { groupBy?: readonly string[] } = {},
): Promise<V5ReportResponse> {
  return runReport(credentials, 'adgroups', {
    ...options,
    maxRows: 1000,
    filters: [campaignFilter(campaignId)],
    includeEmpty: !options.daily,
    grandTotal: !options.daily,
  });
}

export function reportAppleSearchAdsAds(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  { byCountry = false, ...options }: ReportOptions & { byCountry?: boolean } = {},
): Promise<V5ReportResponse> {
  return runReport(credentials, 'ads', {
    ...options,
    maxRows: 1000,
    filters: [campaignFilter(campaignId)],
    groupBy: byCountry ? ['countryOrRegion'] : [],
    includeEmpty: !options.daily,
    grandTotal: true,
  });
}

// Changes, recommendations, suggestions

const CHANGE_HISTORY_ENTITY_TYPES = [
  'Campaign',
  'AdGroup',
  'Ad',
  'Keyword',
  'NegativeKeyword',
] as const;

/** The platform keeps 30 days. */
const CHANGE_HISTORY_DAYS = 30;

type DataPage = { data: LooseRecord[]; pagination: LooseRecord | null };

const dataPage = ({ result, pagination }: QueryResult): DataPage => ({ data: result, pagination });

export async function queryAppleAdsChangeHistory(
  credentials: AppleAdsCredentials,
  query: ListPage & {
    from?: string;
    to?: string;
    entityTypes?: readonly string[];
    eventTypes?: readonly string[];
    campaignId?: Id;
    adGroupId?: Id;
  } = {},
): Promise<DataPage> {
  const { campaignId, adGroupId, eventTypes = [], offset = 0, limit = 50 } = query;
  const { from = isoDaysAgo(CHANGE_HISTORY_DAYS - 1), to = isoDaysAgo(0) } = query;
  const filters: Filter[] = [
    { field: 'eventTime', operator: 'BETWEEN', value: [from, to] },
    { field: 'entityType', operator: 'IN', value: changedTypes(query) },
  ];
  if (eventTypes.length > 0)
    filters.push({ field: 'eventType', operator: 'IN', value: eventTypes });
  if (campaignId !== undefined) filters.push(campaignFilter(campaignId));
  if (adGroupId !== undefined) filters.push(equals('adGroupId', idNumber(adGroupId, 'adGroupId')));
  return dataPage(
    await platformQuery(credentials, '/v1/change-history/query', {
      filters,
      sorting: [{ field: 'eventTime', order: 'DESC' }],
      pagination: { offset, pageSize: clamp(limit, 1, MAX_LIST_ROWS) },
      options: { needTotals: 'true', metadata: 'latest' },
    }),
  );
}

function changedTypes(query: {
  entityTypes?: readonly string[];
  campaignId?: Id;
  adGroupId?: Id;
}): readonly string[] {
  if (query.entityTypes?.length) return query.entityTypes;
  if (query.adGroupId !== undefined) return ['Keyword', 'NegativeKeyword'];
  if (query.campaignId !== undefined) return ['AdGroup', 'Keyword', 'NegativeKeyword'];
  return CHANGE_HISTORY_ENTITY_TYPES;
}

export async function getAppleAdsChangeHistoryDetail(
  credentials: AppleAdsCredentials,
  detailId: string,
): Promise<{ data: LooseRecord | null }> {
  const id = detailId.trim();
  if (!/^[A-Za-z]+\.\d+\.[\w-]+$/.test(id)) {
    throw new AppleSearchAdsError(
      400,
      'ASA_INVALID_INPUT',
      'detailId must look like EntityType.entityId.txnId.',
    );
  }
  const path = `/v1/change-history/${encodeURIComponent(id)}`;
  return { data: asRecord((await platformFetch(credentials, path)).result) };
}

/** The filters that name the app a recommendation or suggestion is for. */
function promotedApp(adamId: Id): Filter[] {
  const id = String(adamId ?? '').trim();
  if (!id) throw new AppleSearchAdsError(400, 'ASA_INVALID_INPUT', 'adamId is required.');
  return [equals('promotedObjectId', [id]), equals('promotedObjectType', ['APPSTORE_APP'])];
}

export async function queryAppleAdsRecommendations(
  credentials: AppleAdsCredentials,
  kind: string,
  query: { adamId: Id; state?: string; campaignId?: Id; limit?: number },
): Promise<DataPage> {
  const { adamId, state = 'AVAILABLE', campaignId, limit = 50 } = query;
  const filters = [...promotedApp(adamId), equals('state', [state])];
  if (campaignId !== undefined) {
    filters.push(equals('campaignId', [idNumber(campaignId, 'campaignId')]));
  }
  const path = `/v1/recommendations/${encodeURIComponent(kind)}/query`;
  return dataPage(
    await platformQuery(credentials, path, {
      filters,
      pagination: { offset: 0, pageSize: clamp(limit, 1, 200) },
    }),
  );
}

type KeywordSuggestion = { text: string; popularity: number | null };

export async function queryKeywordSuggestions(
  credentials: AppleAdsCredentials,
  query: ListPage & {
    adamId: Id;
    countries: readonly string[];
    terms?: readonly string[];
    adAccountId?: string;
  },
): Promise<{
  result: KeywordSuggestion[];
  pagination: LooseRecord | null;
  adAccountId: string;
}> {
  const { limit = 50, offset = 0 } = query;
  const countries = query.countries.map((code) => code.trim().toUpperCase()).filter(Boolean);
  const terms = (query.terms ?? []).map((term) => term.trim()).filter(Boolean);
  const filters: Filter[] = [
    ...promotedApp(query.adamId),
    { field: 'countriesOrRegions', operator: 'IN', value: countries },
  ];
  if (terms.length > 0) filters.push({ field: 'terms', operator: 'IN', value: terms });
  const adAccountId = await resolveAdAccountId(credentials, query.adAccountId);
  const { result, pagination } = await platformQuery(
    credentials,
    '/v1/suggestions/keywords/query',
    { filters, pagination: { offset, pageSize: clamp(limit, 1, 200) } },
    adAccountId,
  );
  const suggestions = result.flatMap(({ text, popularity }) => {
    const trimmed = typeof text === 'string' ? text.trim() : '';
    if (!trimmed) return [];
    return { text: trimmed, popularity: typeof popularity === 'number' ? popularity : null };
  });
  return { result: suggestions, pagination, adAccountId };
}
