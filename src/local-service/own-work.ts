/** What the service does without being asked. */

import { MINUTE_MS } from '#common/times.ts';
import { optional } from '#server/optional.ts';
import { keepRanksFresh } from './daily-ranks.ts';
import { keepSchedule } from './social/publishing.ts';
import { resumeDiscoveries } from './web-api/keyword-searches.ts';

/** A database that doesn't open now may do so later: without this, no planned post would go out until the next start. */
export function startOwnWork(database: () => Promise<unknown>, mediaFolder: string): void {
  database().then(
    () => {
      void optional('cut-off keyword searches', undefined, resumeDiscoveries());
      void keepSchedule(mediaFolder);
      keepRanksFresh();
    },
    () => void setTimeout(startOwnWork, MINUTE_MS, database, mediaFolder).unref(),
  );
}
