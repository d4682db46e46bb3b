/** What TikTok ads cost, as the core API tells it in parts: for syncs and for the screens. */

import { type AdsIntelligencePayload, mapTikTokPerformanceToAdsPayload } from './ads-payloads.ts';
import { tiktokAdsRoutes } from './api/ad-networks.ts';
import type { AskApi } from './api/route.ts';

/** One answer with thousands of ads would hold up all others. */
const ROWS_AT_ONCE = 300;

export async function readTikTokLevel(
  ask: AskApi,
  asked: { days: number; level: string; advertiserId?: string },
): Promise<AdsIntelligencePayload> {
  const read = (offset: number) =>
    ask(tiktokAdsRoutes.getPerformance, { ...asked, offset, limit: ROWS_AT_ONCE });
  const first = await read(0);
  const rows = [...first.rows];
  while (rows.length < (first.meta?.rawRowCount ?? 0)) {
    const next = await read(rows.length);
    if (next.rows.length === 0) break;
    rows.push(...next.rows);
  }
  return mapTikTokPerformanceToAdsPayload({ ...first, rows }, asked.level);
}
