/** The apps that owners watch, when each is due for another look, and the queue of looks. */

import { allRows } from '#common/all-rows.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';

const COMPETITOR_TRACK_TASK = 'competitor-track-one';

export const DEFAULT_TRACK_INTERVAL_DAYS = 3;

export type WatchedRow = Pick<
  TableRow<'user_app_competitors'>,
  | 'id'
  | 'user_id'
  | 'user_app_id'
  | 'competitor_app_id'
  | 'competitor_store_app_id'
  | 'competitor_platform'
  | 'competitor_name'
>;

const WATCHED_COLUMNS =
  'id, user_id, user_app_id, competitor_app_id, competitor_store_app_id, competitor_platform, competitor_name';

export async function loadWatchlistRow(id: string): Promise<WatchedRow | null> {
  const row = getWebSupabase().from('user_app_competitors').select(WATCHED_COLUMNS).eq('id', id);
  return (await unlessRefused('no such value', row.maybeSingle()))?.data ?? null;
}

/** Starts a track at once, in the background. Each asked for by a person runs, whatever ran before. */
export async function queueCompetitorTrack(
  userAppCompetitorId: string,
  country = 'us',
  reason: 'init' | 'due' | 'manual' = 'init',
): Promise<{ queued: true } | { queued: false; reason: 'competitor_not_found' }> {
  if (!(await loadWatchlistRow(userAppCompetitorId))) {
    return { queued: false, reason: 'competitor_not_found' };
  }
  const storefront = country.toLowerCase();
  const now = new Date().toISOString();
  await saveState(userAppCompetitorId, storefront, {
    interval_days: DEFAULT_TRACK_INTERVAL_DAYS,
    next_track_at: now,
    last_error: null,
  });
  const once = { init: storefront, due: `${storefront}:${isoDaysAgo(0)}`, manual: Date.now() };
  await cofounderJobs().trigger(
    COMPETITOR_TRACK_TASK,
    { userAppCompetitorId, country: storefront },
    {
      idempotencyKey: `competitor-track:${reason}:${userAppCompetitorId}:${once[reason]}`,
      tags: [`competitor:${userAppCompetitorId}`, `reason:${reason}`],
    },
  );
  return { queued: true };
}

/** Of one owner or all; also what became due while the application was closed, or was cut off by a quit. */
export async function queueDueTracks(ownerEmail?: string): Promise<void> {
  const builds = ownerEmail ? await loadOwnerApps(ownerEmail) : null;
  for (const { id, country } of await dueTracks(builds)) {
    await queueCompetitorTrack(id, country, 'due');
  }
}

/** Of these builds; null takes all. */
export async function dueTracks(
  builds: readonly { id: string }[] | null,
  firstCountry = 'us',
): Promise<{ id: string; country: string }[]> {
  const watched = await allRows((from, to) => {
    const rows = getWebSupabase()
      .from('user_app_competitors')
      .select('id, competitor_track_state(country, next_track_at)');
    const chosen = builds?.map(({ id }) => id);
    return (chosen ? rows.in('user_app_id', chosen) : rows).order('id').range(from, to);
  });
  const now = Date.now();
  return watched.flatMap(({ id, competitor_track_state: states }) => {
    if (states.length === 0) return [{ id, country: firstCountry }];
    return states
      .filter(({ next_track_at: next }) => next === null || Date.parse(next) <= now)
      .map((state) => ({ id, country: state.country }));
  });
}

type TrackState = TableRow<'competitor_track_state'>;

export async function saveState(
  competitorId: string,
  country: string,
  changes: Partial<Omit<TrackState, 'user_app_competitor_id' | 'country'>>,
): Promise<void> {
  await getWebSupabase()
    .from('competitor_track_state')
    .upsert(
      {
        updated_at: new Date().toISOString(),
        ...changes,
        user_app_competitor_id: competitorId,
        country,
      },
      { onConflict: 'user_app_competitor_id,country' },
    );
}
