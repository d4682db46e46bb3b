/** An App Store app's pictures in the store, alone and beside those of its neighbours. */

import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import { getSimilarApps } from './app-store.ts';
import { type AppStoreLookupRecord, lookupApps, readAppRecord } from './app-store-lookup.ts';
import { readStorePage } from './app-store-page.ts';
import { unlessNotListed } from './store-access.ts';

const TTL_MS = 15 * 60_000;
const SIMILAR_ASKED = 10;

type Screenshots = { iphone: string[]; ipad: string[] };

type Pictured = { appId: string; title: string; developer: string; icon: string };

type AppScreenshots = Pictured & { screenshots: Screenshots; totalCount: number };

type CompetitorScreenshots = {
  /** As it was asked for. */
  appId: string;
  /** The app itself first. */
  apps: (Pictured & { screenshots: Screenshots; screenshotCount: number })[];
};

/** Null when the store has no such app; raises when it can't be asked. */
export async function getAppScreenshots(
  appId: string,
  country = 'us',
  device: 'iphone' | 'ipad' | 'all' = 'all',
): Promise<AppScreenshots | null> {
  const key = `app-store-screenshots:${appId}:${country.toLowerCase()}:${device}`;
  return kept(key, async () => {
    const app = await unlessNotListed(readAppRecord(appId, country));
    if (!app) return null;
    const { iphone, ipad } = await screenshotsOf(app, country);
    const screenshots = {
      iphone: device === 'ipad' ? [] : iphone,
      ipad: device === 'iphone' ? [] : ipad,
    };
    return { ...picturedOf(app), screenshots, totalCount: countOf(screenshots) };
  });
}

export async function getCompetitorScreenshots(
  appId: string,
  country = 'us',
  limit = 5,
): Promise<CompetitorScreenshots | null> {
  const key = `app-store-competitor-screenshots:${appId}:${country.toLowerCase()}:${limit}`;
  return kept(key, async () => {
    const app = await unlessNotListed(readAppRecord(appId, country));
    if (!app) return null;
    const { primaryGenreName = null, trackName, artistName = null } = app;
    const similar = await getSimilarApps(
      appId,
      country,
      SIMILAR_ASKED,
      primaryGenreName,
      trackName,
      artistName,
    );
    const ids = similar.slice(0, limit).map((one) => one.appId);
    const records = new Map(
      (await lookupApps(ids, country)).map((record) => [String(record.trackId), record]),
    );
    const others = ids.flatMap((id) => records.get(id) ?? []);
    const withPictures = async (one: AppStoreLookupRecord) => {
      const screenshots = await screenshotsOf(one, country);
      return { ...picturedOf(one), screenshots, screenshotCount: countOf(screenshots) };
    };
    const [own, ...beside] = await Promise.all([
      withPictures(app),
      ...others.map((one) => optional(`the pictures of ${one.trackId}`, null, withPictures(one))),
    ]);
    return { appId, apps: [own, ...beside.filter((one) => one !== null)] };
  });
}

/** An app that isn't there now may be in a moment. */
async function kept<Found>(key: string, read: () => Promise<Found | null>): Promise<Found | null> {
  const known = await cache.getIfPresent<Found>(key, TTL_MS);
  if (known !== undefined) return known;
  const found = await read();
  if (found) cache.set(key, found, TTL_MS);
  return found;
}

/** Of many newer apps Apple's record has none. */
async function screenshotsOf(app: AppStoreLookupRecord, country: string): Promise<Screenshots> {
  const { screenshotUrls: iphone = [], ipadScreenshotUrls: ipad = [] } = app;
  if (iphone.length + ipad.length > 0) return { iphone, ipad };
  const page = await readStorePage(String(app.trackId), country);
  if (!page) throw new Error(`The store page of ${app.trackName} can't be read just now.`);
  return page.screenshots;
}

const picturedOf = (app: AppStoreLookupRecord): Pictured => ({
  appId: String(app.trackId),
  title: app.trackName,
  developer: app.artistName ?? '',
  icon: app.artworkUrl512 ?? app.artworkUrl100 ?? '',
});

const countOf = ({ iphone, ipad }: Screenshots) => iphone.length + ipad.length;
