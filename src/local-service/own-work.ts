/** What the service does without being asked. */

import type { LocalDb } from '#server/database/connection.ts';
import { optional } from '#server/optional.ts';
import { keepRanksFresh } from './daily-ranks.ts';
import { keepSchedule } from './social/publishing.ts';
import { resumeDiscoveries } from './web-api/keyword-searches.ts';

export function startOwnWork(database: () => Promise<LocalDb>, mediaFolder: string): void {
  void optional('cut-off keyword searches', undefined, database().then(resumeDiscoveries));
  void optional(
    'planned posts',
    undefined,
    database().then(() => keepSchedule(mediaFolder)),
  );
  keepRanksFresh();
}
