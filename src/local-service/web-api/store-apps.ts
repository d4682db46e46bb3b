/** Any app as its store shows it, and the apps beside it. */

import type {
  AppMetadata,
  ListedApp,
  NeighbourApp,
  storeAppRoutes,
} from '#common/api/store-apps.ts';
import { asArray, fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import { isGooglePackageAppId } from '#common/store-platform.ts';
import { searchKeyword } from '#integrations/keywords/keyword-search.ts';
import * as appStore from '#integrations/store-data/app-store.ts';
import { languageCodesFromApp, lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import * as googlePlay from '#integrations/store-data/google-play.ts';
import type { StoreAppRecord } from '#integrations/store-data/stored-apps.ts';
import type { Handlers } from '#server/api/area.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { appKeywords, keywordMetrics } from './app-keywords.ts';
import { bare } from './requests.ts';
import { storeOf } from './store-query.ts';

const SEARCH_HITS = 25;
const SIMILAR_APPS = 12;

export const storeApps: Handlers<typeof storeAppRoutes> = {
  searchApps: async (c, { q }) => {
    const { platform, country } = storeOf(c);
    const term = trimmedText(q);
    if (!term) return bare(c, { apps: [] });
    const { apps } = await searchKeyword(platform, term, country, { haste: 'now' }, SEARCH_HITS);
    return bare(c, {
      apps: apps.map(({ appId, title, developer, iconUrl }) => ({
        id: appId,
        appId,
        storeAppId: appId,
        title: title ?? '',
        developer: developer ?? '',
        iconUrl,
      })),
    });
  },
  getLiveSnapshot: async (c, { appId }) => {
    const app = await readApp(c, appId);
    if (!app) return notListed(c);
    const { title, developer, iconUrl: icon } = app;
    return bare(c, {
      intelligence: { app: { title: title ?? '', developer: developer ?? '', icon } },
    });
  },
  getMetadata: async (c, { appId }) => {
    const app = await readApp(c, appId);
    return app ? bare(c, metadataOf(app)) : notListed(c);
  },
  // Without an estimate of the market, which nobody here can make.
  getIntelligence: async (c, { appId }) => {
    const [app, similar] = await Promise.all([readApp(c, appId), similarApps(c, appId)]);
    if (!app) return notListed(c);
    return bare(c, { app: listingOf(app), metadata: app.metadata, similarApps: similar });
  },
  listSimilar: async (c, { appId }) => ok(c, await similarApps(c, appId)),
  getKeywords: appKeywords,
  getKeywordMetrics: keywordMetrics,
};

const notListed = (c: ServerContext) =>
  error(c, 'NOT_FOUND', 'The store shows no such app in this country.', 404);

function readApp(c: ServerContext, asked: unknown): Promise<StoreAppRecord | null> {
  const appId = String(asked);
  const { platform, country } = storeOf(c, appId);
  return platform === 'google'
    ? googlePlay.getOrFetchApp(appId, country)
    : appStore.getOrFetchApp(appId, country);
}

async function similarApps(c: ServerContext, asked: unknown): Promise<NeighbourApp[]> {
  const appId = String(asked);
  const { platform, country } = storeOf(c, appId);
  if (platform === 'google') return googlePlay.getSimilarApps(appId, country, SIMILAR_APPS);
  const app = await lookupApp(appId, country);
  return appStore.getSimilarApps(
    appId,
    country,
    SIMILAR_APPS,
    app?.primaryGenreName,
    app?.trackName,
    app?.artistName,
  );
}

function metadataOf({ title, developer, iconUrl, metadata }: StoreAppRecord): AppMetadata {
  return {
    iconUrl,
    title,
    developer,
    averageUserRating: parseNumber(metadata.averageUserRating ?? metadata.rating),
    userRatingCount: parseNumber(metadata.userRatingCount ?? metadata.ratings),
    metadata,
  };
}

function listingOf(record: StoreAppRecord): ListedApp {
  const { metadata } = record;
  const { averageUserRating: rating, userRatingCount: reviewsCount } = metadataOf(record);
  const price = parseNumber(metadata.price);
  return {
    title: record.title,
    developer: record.developer,
    icon: record.iconUrl,
    rating,
    reviewsCount,
    description: trimmedText(metadata.description),
    screenshots: screenshotsOf(metadata),
    inAppPurchases: metadata.inAppPurchases,
    mainCategory: trimmedText(metadata.primaryGenreName ?? metadata.genre),
    categories: metadata.genres,
    isFree: price === null ? null : price === 0,
    formattedPrice: trimmedText(metadata.formattedPrice),
    contentAdvisoryRating: trimmedText(metadata.contentAdvisoryRating),
    fileSizeBytes: parseNumber(metadata.fileSizeBytes),
    languageCodes: languagesOf(metadata),
    minimumOsVersion: trimmedText(metadata.minimumOsVersion),
    lastUpdateDate: lastUpdateOf(metadata),
    url: isGooglePackageAppId(record.appId)
      ? googlePlay.appAddress(record.appId)
      : trimmedText(metadata.trackViewUrl),
  };
}

type Metadata = StoreAppRecord['metadata'];

function screenshotsOf({ screenshotUrls, screenshots }: Metadata): unknown[] | null {
  const found = [...asArray(screenshotUrls), ...asArray(screenshots)];
  return found.length > 0 ? found : null;
}

/** Google Play shows none. */
export function languagesOf(metadata: Metadata): string[] | null {
  const codes = languageCodesFromApp({ trackId: 0, trackName: '', ...metadata });
  return codes.length > 0 ? codes : null;
}

export function lastUpdateOf(metadata: Metadata): string | null {
  const { currentVersionReleaseDate, updated } = fieldsOf(metadata);
  const time = parseNumber(updated);
  return (
    trimmedText(currentVersionReleaseDate) ?? (time === null ? null : new Date(time).toISOString())
  );
}
