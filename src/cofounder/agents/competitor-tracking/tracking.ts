/** Looks every few days at the store pages of the apps that an owner watches, and notes what has changed. */

import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { isoDay } from '#common/days.ts';
import { pMap } from '#common/p-map.ts';
import { parseStorePlatform, platformLabel, storeDevice } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { type CompetitorAppleAds, diffAppleAds, fetchCompetitorAppleAds } from './apple-ads.ts';
import {
  DEFAULT_TRACK_INTERVAL_DAYS,
  dueTracks,
  loadWatchlistRow,
  saveState,
  type WatchedRow,
} from './due-tracks.ts';
import {
  diffSnapshots,
  type ListingEvent,
  snapshotFingerprint,
  versionHistoryToEvents,
} from './listing-changes.ts';
import { type CompetitorListing, scrapeCompetitorListing } from './store-listing.ts';

type TrackResult =
  | { ok: true; eventsCreated: number; snapshotId: string }
  | { ok: false; eventsCreated: 0; error: string };

const TRACKS_AT_ONCE = 4;

const log = createLogger('competitor-track');

const payloadOf = z.object({
  userAppCompetitorId: z.uuid(),
  country: z.string().default('us'),
});

/** The body of the task. */
export async function runCompetitorTrack(payload: JobPayload): Promise<TrackResult> {
  const { userAppCompetitorId, country } = payloadOf.parse(payload);
  const result = await trackOneCompetitor(userAppCompetitorId, country);
  if (!result.ok) log.warn('competitor track failed', { userAppCompetitorId, ...result });
  return result;
}

export async function trackOneCompetitor(
  userAppCompetitorId: string,
  country = 'us',
): Promise<TrackResult> {
  const watched = await loadWatchlistRow(userAppCompetitorId);
  if (!watched) return failed('Competitor watchlist row not found');
  const storefront = country.toLowerCase();
  const platform = parseStorePlatform(watched.competitor_platform);
  const storeId = watched.competitor_store_app_id ?? String(watched.competitor_app_id);
  const reading = scrapeCompetitorListing(storeId, storefront, platform);
  const listing = await optional(`the listing of ${storeId}`, null, reading);
  if (!listing) {
    const store = platformLabel(platform);
    const error = `Failed to fetch competitor listing from ${store}`;
    await saveState(watched.id, storefront, { last_error: error });
    return failed(error);
  }
  const { data: state } = await getWebSupabase()
    .from('competitor_track_state')
    .select('interval_days, version_history_backfilled')
    .match({ user_app_competitor_id: watched.id, country: storefront })
    .maybeSingle();
  const isBackfilled = state?.version_history_backfilled === true;
  const at = new Date().toISOString();
  const appleAds = platform === 'apple' ? await fetchCompetitorAppleAds(storeId, at) : null;
  const { snapshotId, eventsCreated } = await store(watched, listing, {
    country: storefront,
    at,
    isBackfilled,
    appleAds,
  });
  const intervalDays = state?.interval_days ?? DEFAULT_TRACK_INTERVAL_DAYS;
  await saveState(watched.id, storefront, {
    interval_days: intervalDays,
    last_tracked_at: at,
    next_track_at: new Date(Date.parse(at) + intervalDays * DAY_MS).toISOString(),
    last_error: null,
    // A page whose releases couldn't be read gets another chance.
    version_history_backfilled: isBackfilled || listing.versionHistory.length > 0,
    updated_at: at,
  });
  return { ok: true, eventsCreated, snapshotId };
}

const failed = (error: string): TrackResult => ({ ok: false, eventsCreated: 0, error });

type Track = {
  country: string;
  at: string;
  isBackfilled: boolean;
  /** Null when nobody could tell. */
  appleAds: CompetitorAppleAds | null;
};

/** The changes go first: what isn't stored with a snapshot would be found no second time. */
async function store(
  watched: WatchedRow,
  { fields, versionHistory, raw }: CompetitorListing,
  { country, at, isBackfilled, appleAds }: Track,
): Promise<{ snapshotId: string; eventsCreated: number }> {
  const web = getWebSupabase();
  const { data: previous } = await web
    .from('competitor_track_snapshots')
    .select()
    .match({ user_app_competitor_id: watched.id, country })
    .order('capture_date', { ascending: false })
    .limit(1)
    .maybeSingle();
  const today = isoDay(Date.parse(at));
  const snapshotId = previous?.capture_date === today ? previous.id : randomUUID();
  const reading = { listId: watched.id, country, at };
  const knownAppleAds = (previous?.apple_ads ?? null) as CompetitorAppleAds | null;
  const events: ListingEvent[] = [
    ...(isBackfilled
      ? []
      : versionHistoryToEvents(versionHistory, watched.competitor_name, reading)),
    ...(previous ? diffSnapshots(previous, fields, reading) : []),
    ...(appleAds
      ? diffAppleAds(knownAppleAds, appleAds, watched.competitor_name ?? fields.title, reading)
      : []),
  ];
  const owner = {
    user_id: watched.user_id,
    user_app_id: watched.user_app_id,
    user_app_competitor_id: watched.id,
    competitor_app_id: watched.competitor_app_id,
    country,
  };
  const written =
    events.length === 0
      ? []
      : await web
          .from('competitor_timeline_events')
          .upsert(
            events.map((event) => ({
              ...owner,
              ...event,
              snapshot_before_id: event.source === 'track_job_diff' ? (previous?.id ?? null) : null,
              snapshot_after_id: snapshotId,
            })),
            { onConflict: 'user_id,fingerprint', ignoreDuplicates: true },
          )
          .select('id')
          .then(({ data }) => data);
  await web.from('competitor_track_snapshots').upsert(
    {
      id: snapshotId,
      ...owner,
      device: storeDevice(parseStorePlatform(watched.competitor_platform)),
      captured_at: at,
      capture_date: today,
      ...fields,
      fingerprint: snapshotFingerprint(fields),
      raw,
      apple_ads: appleAds ?? knownAppleAds,
    },
    { onConflict: 'user_app_competitor_id,country,capture_date' },
  );
  if (watched.competitor_name === null && fields.title) {
    await web
      .from('user_app_competitors')
      .update({
        competitor_name: fields.title,
        competitor_icon_url: fields.icon_url,
        competitor_developer: fields.developer,
      })
      .eq('id', watched.id);
  }
  return { snapshotId, eventsCreated: written.length };
}

/**
 * Tracks whatever of the app's watch list is due, in the storefronts in which it was tracked before; one
 * that never was, in this. Briefings call it first, so that they know of the newest moves.
 */
export async function trackDueCompetitors(
  ownerEmail: string,
  appId: string,
  country = 'us',
): Promise<void> {
  const builds = buildsOf(await loadOwnerApps(ownerEmail), appId);
  await pMap(await dueTracks(builds, country), TRACKS_AT_ONCE, async (one) => {
    try {
      await trackOneCompetitor(one.id, one.country);
    } catch (error) {
      log.warn('competitor track failed', { ...one, error });
    }
  });
}
