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

/** Also what became due while the application was closed, or was cut off by a quit. */
export async function queueDueTracks(ownerEmail: string): Promise<void> {
  for (const { id, country } of await dueTracks(await loadOwnerApps(ownerEmail))) {
    await queueCompetitorTrack(id, country, 'due');
  }
}

/** Of all owners. Each competitor's first look was asked for when it was added. */
export async function queueAllDueTracks(): Promise<void> {
  const now = new Date().toISOString();
  const due = await allRows((from, to) =>
    getWebSupabase()
      .from('competitor_track_state')
      .select('user_app_competitor_id, country')
      .lte('next_track_at', now)
      .order('user_app_competitor_id')
      .order('country')
      .range(from, to),
  );
  for (const { user_app_competitor_id: id, country } of due) {
    await queueCompetitorTrack(id, country, 'due');
  }
}

export async function dueTracks(
  builds: readonly { id: string }[],
  firstCountry = 'us',
): Promise<{ id: string; country: string }[]> {
  const { data: watched } = await getWebSupabase()
    .from('user_app_competitors')
    .select('id, competitor_track_state(country, next_track_at)')
    .in(
      'user_app_id',
      builds.map(({ id }) => id),
    );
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
