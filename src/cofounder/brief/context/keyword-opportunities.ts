/** Keywords that an app could rank for, as the hosted service's own search for them has found them. */

import type { StorePlatform } from '#common/store-platform.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { rankLabel } from './blocks.ts';

export type KeywordOpportunity = {
  keyword: string;
  status: string;
  source: string | null;
  firstRank: number | null;
  lastRank: number | null;
  volumeScore: number | null;
  difficulty: number | null;
  competitorRank: number | null;
  foundAt: string;
};

const SCAN_INTERVAL_DAYS = 14;

/** In the order in which they are told. */
const STATUSES = ['rising', 'watching', 'won'];

const MAX_ROWS = 60;

/** A keyword that was won before the last search is no news. */
export async function loadOpportunitiesForBrief(
  ownerEmail: string,
  appId: string,
  platform: StorePlatform,
  limit = 8,
): Promise<KeywordOpportunity[]> {
  const lastScan = timeDaysAgo(SCAN_INTERVAL_DAYS);
  const { data } = await supabase
    .from('cofounder_keyword_opportunities')
    .select(
      'keyword, status, source, first_rank, last_rank, volume_score, difficulty, competitor_rank, first_seen_at',
    )
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('platform', platform)
    .in('status', STATUSES)
    .or(`status.neq.won,last_checked_at.gte.${lastScan}`)
    .order('opportunity_score', { ascending: false, nullsFirst: false })
    .limit(MAX_ROWS);
  return STATUSES.flatMap((status) => data.filter((row) => row.status === status))
    .slice(0, limit)
    .map((row) => ({
      keyword: row.keyword,
      status: row.status,
      source: row.source,
      firstRank: row.first_rank,
      lastRank: row.last_rank,
      volumeScore: row.volume_score,
      difficulty: row.difficulty,
      competitorRank: row.competitor_rank,
      foundAt: row.first_seen_at.slice(0, 10),
    }));
}

export function formatOpportunitiesForBrief(rows: readonly KeywordOpportunity[]): string | null {
  if (rows.length === 0) return null;
  return [
    `## Keyword Opportunities (scanned every ${SCAN_INTERVAL_DAYS} days)`,
    'Terms the app could rank for. rising = climbed since found; won = reached the top 10 (now protected). A rising or high-volume term missing from the indexed metadata is a candidate for a metadata change that keeps every top-20 term.',
    ...rows.map(lineOf),
  ].join('\n');
}

function lineOf(row: KeywordOpportunity): string {
  const { firstRank, lastRank, volumeScore, difficulty, competitorRank } = row;
  const move = firstRank === lastRank ? [lastRank] : [firstRank, lastRank];
  const stats = [
    ...(volumeScore === null ? [] : [`vol:${volumeScore}`]),
    ...(difficulty === null ? [] : [`diff:${difficulty}`]),
  ];
  const isGap = row.source === 'competitor_gap' && competitorRank !== null;
  return [
    `[${row.status}] "${row.keyword}" ${move.map(rankLabel).join(' → ')}`,
    stats.join(' '),
    isGap && `a competitor ranks #${competitorRank}`,
    `found ${row.foundAt}`,
  ]
    .filter(Boolean)
    .join(' | ');
}
