/** How an app's place for one term has moved. */

import { isoDay } from '#common/days.ts';
import { DAY_MS } from '#common/times.ts';
import type { RankReading } from './app-store-keywords.ts';

type Reading = Pick<RankReading, 'rank' | 'scrapedAt'>;

type RankChange = {
  /** Places gained; null without two ranks. */
  change: number | null;
  /** It wasn't found before. */
  isNew: boolean;
};

/**
 * The readings come oldest first. The newest is compared with the last one that is so many days old, or
 * with the first of a shorter history; what was measured on one day says nothing of a change.
 */
export function rankChange(
  readings: readonly Reading[],
  days = 7,
  now: number = Date.now(),
): RankChange {
  const newest = readings.at(-1);
  const start = now - days * DAY_MS;
  const earlier =
    readings.findLast(({ scrapedAt }) => Date.parse(scrapedAt) <= start) ?? readings[0];
  const isComparable =
    newest &&
    earlier &&
    isoDay(Date.parse(earlier.scrapedAt)) < isoDay(Date.parse(newest.scrapedAt));
  if (!isComparable || newest.rank === null) return { change: null, isNew: false };
  return {
    change: earlier.rank === null ? null : earlier.rank - newest.rank,
    isNew: earlier.rank === null,
  };
}
