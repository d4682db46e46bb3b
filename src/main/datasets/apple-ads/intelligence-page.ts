/** The part of Apple Ads' rows that a page shows. */

import type {
  KeywordIntelligencePage,
  KeywordIntelligencePageQuery,
  KeywordIntelligencePayload,
} from '#bridge/revenue.ts';
import { adsPage } from '#common/ads-order.ts';
import { stateOfStoreFile } from '#main/databases/connector-store.ts';
import { getKeywordIntelligencePayload, totalsForKeywords } from './keyword-intelligence.ts';

/** Whoever turns pages or types a name asks for the same payload again and again. */
let last: { key: string; payload: KeywordIntelligencePayload } | null = null;

export function getKeywordIntelligencePage(
  asked: KeywordIntelligencePageQuery,
): KeywordIntelligencePage {
  const { search, order, offset, limit, ...query } = asked;
  const key = JSON.stringify([stateOfStoreFile('monetization'), query]);
  if (last?.key !== key) last = { key, payload: getKeywordIntelligencePayload(query) };
  return adsPage(last.payload, asked, totalsForKeywords);
}
