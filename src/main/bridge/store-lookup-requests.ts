/** Data of any store app, for pages: looked up from here where the stores answer anybody. */

import { requestOf } from '#common/api/request.ts';
import { type AppLiveSnapshot, storeAppRoutes } from '#common/api/store-apps.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import { type RequestHandlers, whenAsked } from './register.ts';

type SnapshotQuery = { appId: string; country: string; platform: string };

export function storeLookupRequests(hostedApi: HostedApi) {
  const lookups = async () => {
    const { createLocalFirstWebApi } = await import('#main/lookups/local-first-web-api.ts');
    return createLocalFirstWebApi(hostedApi.fetchWebApiRaw);
  };

  async function getAppLiveSnapshot(query: SnapshotQuery): Promise<AppLiveSnapshot | null> {
    const { appId, country } = query;
    const platform = parseStorePlatform(query.platform);
    const { lookupAppMetadata } = await import('#main/lookups/store-lookups.ts');
    const app = platform === 'apple' ? await lookupAppMetadata(appId, country) : null;
    if (app?.title) {
      const { title, developer, iconUrl } = app;
      return { intelligence: { app: { title, developer: developer ?? '', icon: iconUrl } } };
    }
    const asked = requestOf(storeAppRoutes.getLiveSnapshot, { appId, country, platform });
    const snapshot = await hostedApi.fetchWebApiJson(asked.path);
    return snapshot as AppLiveSnapshot;
  }

  return {
    fetchWebApi: whenAsked(async () => (await lookups()).fetchLocalFirstWebApi),
    searchApps: whenAsked(async () => (await lookups()).searchAppsLocalFirst),
    getAppReviews: whenAsked(async () => (await lookups()).getAppReviewsLocalFirst),
    getCountryRankings: whenAsked(async () => (await lookups()).getCountryRankingsLocalFirst),
    getAppLiveSnapshot,
  } satisfies Partial<RequestHandlers>;
}
