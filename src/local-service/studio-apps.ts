import { isValidStoreAppId, parseStorePlatform } from '#common/store-platform.ts';
import type { StudioApp } from '#common/ugc.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok, type Reply, type ServerContext } from '#server/http.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';

/** The owner's apps whose store pictures a video can show. */
export async function studioApps(c: ServerContext): Promise<Reply<{ apps: StudioApp[] }>> {
  const builds = await loadOwnerApps(ownerOf(c));
  const apps: StudioApp[] = builds.flatMap((build) => {
    const appId = build.store_app_id ?? build.app_id;
    const isThere =
      parseStorePlatform(build.platform) === 'apple' && isValidStoreAppId(appId, 'apple');
    if (!isThere) return [];
    return [
      {
        id: build.id,
        appId,
        name: build.app_name ?? '',
        iconUrl: build.app_icon_url,
        platform: 'ios',
      },
    ];
  });
  return ok(c, { apps });
}
