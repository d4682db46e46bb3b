/** The apps that an owner watches beside an own one: those that the store itself shows beside it. */

import type { TableRow } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { discoverAppKeywords } from '#integrations/keywords/keyword-discovery.ts';
import { getSimilarApps } from '#integrations/store-data/app-store.ts';
import { lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import { addCompetitor } from '#integrations/store-data/followed.ts';
import { createLogger } from '#node/logger.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { queueCompetitorTrack } from './due-tracks.ts';

const log = createLogger('competitors');

type WatchedCompetitor = Pick<
  TableRow<'user_app_competitors'>,
  'id' | 'competitor_app_id' | 'competitor_store_app_id' | 'competitor_platform' | 'competitor_name'
>;

/**
 * What is new on the list is tracked at once, and an App Store app's keywords are tried. Never raises:
 * the competitor itself was added. `appId` is the store's, of the own app.
 */
export async function followNewCompetitor(
  appId: string,
  competitor: WatchedCompetitor,
  country = 'us',
): Promise<void> {
  const isApple = parseStorePlatform(competitor.competitor_platform) === 'apple';
  const started = await Promise.allSettled([
    queueCompetitorTrack(competitor.id, country),
    isApple && brainstormAround(appId, competitor),
  ]);
  for (const one of started) {
    if (one.status === 'rejected') {
      log.warn(errorMessage(one.reason), { competitor: competitor.id });
    }
  }
}

async function brainstormAround(
  appId: string,
  { competitor_store_app_id, competitor_app_id, competitor_name }: WatchedCompetitor,
): Promise<void> {
  const storeId = competitor_store_app_id ?? String(competitor_app_id);
  await discoverAppKeywords.trigger(
    {
      appId,
      country: 'us',
      device: 'iphone',
      triggerReason: 'new_competitor',
      themeHint: `[competitor:${storeId}] ${competitor_name || '(unnamed)'}`,
      skipLlmBrainstorm: false,
    },
    {
      idempotencyKey: `kw-refresh:${appId}:us:new_competitor:${storeId}:${isoDaysAgo(0)}`,
      tags: [`app:${appId}`, 'reason:new_competitor', `competitor:${storeId}`],
    },
  );
}

/** The search for each one's keywords takes the store's time. */
const MAX_DISCOVERED = 5;

/** Adds the apps that the App Store shows beside the owner's. */
export async function discoverAndAddCompetitors(
  ownerEmail: string,
  appId: string,
  country: string,
): Promise<void> {
  const own = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!own?.user_id) return;
  const { id, user_id } = own;
  const ownStoreId = own.store_app_id ?? appId;
  const listed = await lookupApp(ownStoreId, country);
  const similar = await getSimilarApps(
    ownStoreId,
    country,
    MAX_DISCOVERED,
    listed?.primaryGenreName,
    listed?.trackName,
    listed?.artistName,
  );
  for (const { appId: storeAppId, title: name } of similar) {
    const added = await addCompetitor({ id, user_id }, { storeAppId, name, country });
    if (added) void followNewCompetitor(ownStoreId, added, country);
  }
}
