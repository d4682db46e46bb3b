import type { UgcApi } from '#bridge/ugc.ts';
import { isValidStoreAppId, parseStorePlatform } from '#common/store-platform.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok, type Reply, type ServerContext } from '#server/http.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';

type StudioApps = UgcApi['GET ugc/studio/apps']['reply'];

/** The owner's apps whose store pictures a video can show. */
export async function studioApps(c: ServerContext): Promise<Reply<StudioApps>> {
  const builds = await loadOwnerApps(ownerOf(c));
  const apps: StudioApps['apps'] = builds.flatMap((build) => {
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
