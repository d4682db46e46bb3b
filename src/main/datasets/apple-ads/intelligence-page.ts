/** The part of the ads screen's rows that it shows: thousands of search terms would take a page seconds. */

import type {
  KeywordIntelligencePage,
  KeywordIntelligencePageQuery,
  KeywordIntelligencePayload,
} from '#bridge/revenue.ts';
import { COSTLIEST_FIRST, inAdsOrder } from '#common/ads-order.ts';
import { isNamed } from '#common/ads-payloads.ts';
import { stateOfStoreFile } from '#main/databases/connector-store.ts';
import { getKeywordIntelligencePayload } from './keyword-intelligence.ts';

const PAGE_ROWS = 60;

/** Whoever turns pages or types a name asks for the same payload again and again. */
let last: { key: string; payload: KeywordIntelligencePayload } | null = null;

export function getKeywordIntelligencePage({
  search = '',
  order = COSTLIEST_FIRST,
  offset = 0,
  limit = PAGE_ROWS,
  ...query
}: KeywordIntelligencePageQuery): KeywordIntelligencePage {
  const key = JSON.stringify([stateOfStoreFile('monetization'), query]);
  if (last?.key !== key) last = { key, payload: getKeywordIntelligencePayload(query) };
  const { payload } = last;
  const found = inAdsOrder(payload.rows.filter(isNamed(search)), order, payload.currency);
  return { ...payload, rows: found.slice(offset, offset + limit), rowCount: found.length };
}
