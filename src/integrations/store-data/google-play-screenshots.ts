/** A Google Play app's pictures in the store, alone and beside those of its neighbours. */

import { asArray } from '#common/loose-values.ts';
import { optional } from '#server/optional.ts';
import { getOrFetchApp, getSimilarApps, readPlayListing } from './google-play.ts';
import { unlessNotListed } from './store-access.ts';

type PlayScreenshots = {
  /** As it was asked for. */
  appId: string;
  title: string;
  developer: string;
  icon: string;
  /** The store shows those of phones alone. */
  screenshots: { android: string[]; phone: string[]; tablet: string[] };
  totalCount: number;
};

/** Null when the store has no such app; raises when it can't be asked. */
export async function getAppScreenshots(
  packageName: string,
  country = 'US',
  lang = 'en',
): Promise<PlayScreenshots | null> {
  const app =
    (await getOrFetchApp(packageName, country, lang)) ??
    // Only the store itself tells why there is none.
    (await unlessNotListed(readPlayListing(packageName, country, lang)));
  if (!app) return null;
  const pictures = asArray(app.metadata.screenshots).filter((one) => typeof one === 'string');
  return {
    appId: packageName,
    title: app.title,
    developer: app.developer,
    icon: app.iconUrl ?? '',
    screenshots: { android: pictures, phone: pictures, tablet: [] },
    totalCount: pictures.length,
  };
}

export async function getCompetitorScreenshots(
  packageName: string,
  country = 'US',
  limit = 5,
  lang = 'en',
): Promise<{ appId: string; apps: (PlayScreenshots & { screenshotCount: number })[] } | null> {
  const own = await getAppScreenshots(packageName, country, lang);
  if (!own) return null;
  const similar = await getSimilarApps(packageName, country, limit, lang);
  const others = await Promise.all(
    similar.map(({ appId }) =>
      optional(`the pictures of ${appId}`, null, getAppScreenshots(appId, country, lang)),
    ),
  );
  const apps = [own, ...others.filter((app) => app !== null)];
  return {
    appId: packageName,
    apps: apps.map((app) => ({ ...app, screenshotCount: app.totalCount })),
  };
}
