/** Lookups with the selectors of the older API, whose conditions the platform knows in part. */

import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { AppleSearchAdsError } from './access/error.ts';
import { platformFetch, unwrapRows } from './access/platform.ts';
import type { AppleAdsCredentials } from './access/token.ts';

export type Selector = {
  conditions?: { field: string; operator?: string; values?: readonly unknown[] }[];
  orderBy?: { field: string; sortOrder?: string }[];
  pagination?: { offset?: number; limit?: number };
};

export type Filter = { field: string; operator: string; value?: unknown };
type Sorting = { field: string; order: 'ASC' | 'DESC' };
type Page = { offset: number; pageSize: number; fetchTotalCount?: true };

type PlatformQuery = {
  filters?: Filter[];
  sorting?: Sorting[];
  pagination: Page;
  options?: LooseRecord;
};

export type QueryResult = { result: LooseRecord[]; pagination: LooseRecord | null };

export const MAX_LIST_ROWS = 1000;

/** The most rows that are read to find those a condition keeps that only we can test. */
const MAX_SEARCHED_ROWS = 10_000;

export const clamp = (value: number, least: number, most: number): number =>
  Math.min(Math.max(Math.trunc(value), least), most);

export const equals = (field: string, value: unknown): Filter => ({
  field,
  operator: 'EQUALS',
  value,
});

export function listPage(offset: number, limit: number): Page {
  return { offset, pageSize: clamp(limit, 1, MAX_LIST_ROWS), fetchTotalCount: true };
}

export async function platformQuery(
  credentials: AppleAdsCredentials,
  path: string,
  body: PlatformQuery,
  adAccountId?: string,
): Promise<QueryResult> {
  const request = { method: 'POST', isRead: true, body, adAccountId };
  const answer = await platformFetch(credentials, path, request);
  return { result: unwrapRows(answer), pagination: asRecord(answer.pagination) };
}

const FIELD_MAP: Readonly<Record<string, string>> = {
  adamId: 'promotedObjectId',
  bidAmount: 'bid',
  dailyBudgetAmount: 'dailyBudget',
  keyword: 'text',
  keywordId: 'id',
  keywordText: 'text',
  orgId: 'adAccountId',
  servingStatus: 'systemStatus',
};

const OPERATOR_MAP: Readonly<Record<string, string>> = {
  BETWEEN: 'BETWEEN',
  CONTAINS_ALL: 'CONTAINS_ALL',
  CONTAINS_ANY: 'CONTAINS_ANY',
  ENDSWITH: 'ENDS_WITH',
  EQUALS: 'EQUALS',
  GREATER_THAN: 'GREATER_THAN',
  IN: 'IN',
  LESS_THAN: 'LESS_THAN',
  NOT_EQUALS: 'NOT_EQUALS',
  NOT_IN: 'NOT_IN',
  STARTSWITH: 'STARTS_WITH',
};

const LIST_OPERATORS = new Set(['IN', 'NOT_IN', 'CONTAINS_ANY', 'CONTAINS_ALL', 'BETWEEN']);
const NUMBER_FIELDS = new Set(['id', 'adAccountId', 'campaignId', 'adGroupId']);

const own = (map: Readonly<Record<string, string>>, key: string): string | undefined =>
  Object.hasOwn(map, key) ? map[key] : undefined;

const platformField = (field: string): string => own(FIELD_MAP, field) ?? field;

function coerceValue(field: string, value: unknown): unknown {
  if (field === 'deleted') return String(value) === 'true';
  const number = NUMBER_FIELDS.has(field) ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : String(value);
}

type PostFilter = { field: string; part: string };

export function selectorToQuery(selector: Selector): PlatformQuery & {
  filters: Filter[];
  postFilters: PostFilter[];
} {
  const filters: Filter[] = [];
  const postFilters: PostFilter[] = [];
  for (const { field: name, operator = 'EQUALS', values = [] } of selector.conditions ?? []) {
    const field = platformField(name);
    const wanted = operator.toUpperCase();
    // The platform returns no deleted objects and knows no such filter.
    if (field === 'deleted' && values.length === 1 && String(values[0]) === 'false') continue;
    if (wanted === 'CONTAINS' || wanted === 'LIKE') {
      const part = String(values[0] ?? '').replaceAll('%', '');
      postFilters.push({ field, part: part.toLowerCase() });
      continue;
    }
    const known = own(OPERATOR_MAP, wanted);
    if (!known) {
      throw new AppleSearchAdsError(
        400,
        'ASA_INVALID_SELECTOR',
        `Unsupported selector operator: ${operator}`,
      );
    }
    const all = values.map((value) => coerceValue(field, value));
    filters.push({
      field,
      operator: known,
      value: LIST_OPERATORS.has(known) ? all : (all[0] ?? ''),
    });
  }
  const sorting = (selector.orderBy ?? []).map(
    ({ field, sortOrder }): Sorting => ({
      field: platformField(field),
      order: sortOrder === 'DESCENDING' ? 'DESC' : 'ASC',
    }),
  );
  const { offset = 0, limit = MAX_LIST_ROWS } = selector.pagination ?? {};
  return {
    filters,
    ...(sorting.length > 0 && { sorting }),
    pagination: listPage(offset, limit),
    postFilters,
  };
}

/** `dropFields` are those that the scope settles: a selector can't widen it. */
export async function runSelectorQuery(
  credentials: AppleAdsCredentials,
  path: string,
  scope: Filter[],
  selector: Selector,
  dropFields: readonly string[],
): Promise<QueryResult> {
  const { postFilters, pagination, ...rest } = selectorToQuery(selector);
  const query = {
    ...rest,
    filters: [...scope, ...rest.filters.filter((filter) => !dropFields.includes(filter.field))],
  };
  if (postFilters.length === 0) return platformQuery(credentials, path, { ...query, pagination });

  const kept: LooseRecord[] = [];
  for (let offset = 0; offset < MAX_SEARCHED_ROWS; offset += MAX_LIST_ROWS) {
    const page = listPage(offset, MAX_LIST_ROWS);
    const { result } = await platformQuery(credentials, path, { ...query, pagination: page });
    kept.push(...result.filter((row) => postFilters.every((filter) => passes(row, filter))));
    if (result.length < MAX_LIST_ROWS) break;
  }
  const { offset, pageSize } = pagination;
  return {
    result: kept.slice(offset, offset + pageSize),
    pagination: { offset, pageSize, totalCount: kept.length },
  };
}

const passes = (row: LooseRecord, { field, part }: PostFilter): boolean =>
  String(row[field] ?? '')
    .toLowerCase()
    .includes(part);
