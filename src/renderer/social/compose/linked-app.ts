/** The app that a post promotes, as the post remembers it. */

import type { SocialPost, SocialPostExtra } from '#common/social.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { extraOf } from '../api/posts.ts';

type NamedApp = Pick<UserApp, 'id' | 'app_id' | 'store_app_id' | 'app_name' | 'app_icon_url'>;

export type LinkedApp = {
  userAppId: string | null;
  storeAppId: string | null;
  appId: number | null;
  name: string | null;
  iconUrl: string | null;
  /** One of the owner's apps. */
  tracked: boolean;
};

export const extraFromUserApp = (app: NamedApp): SocialPostExtra => ({
  user_app_id: app.id,
  store_app_id: app.store_app_id,
  app_id: app.app_id,
  app_name: app.app_name,
  app_icon_url: app.app_icon_url,
});

/** Null for a post that promotes none. */
export function getSocialPostLinkedApp(
  post: Pick<SocialPost, 'extra_data'>,
  userApps: readonly NamedApp[],
): LinkedApp | null {
  const extra = extraOf(post);
  const text = (...names: string[]) =>
    names.map((name) => extra[name]).find((value) => typeof value === 'string' && value !== '') as
      | string
      | undefined;
  const userAppId = text('user_app_id', 'userAppId', 'sourceAppRowId') ?? null;
  const storeAppId = text('store_app_id', 'storeAppId') ?? null;
  const numbers = [extra.app_id, extra.appId];
  const appId = numbers.find((value) => typeof value === 'number') ?? null;
  if (userAppId === null && storeAppId === null && appId === null) return null;
  const tracked = userApps.find(
    (app) => app.id === userAppId || app.store_app_id === storeAppId || app.app_id === appId,
  );
  return {
    userAppId: tracked?.id ?? userAppId,
    storeAppId: tracked?.store_app_id ?? storeAppId,
    appId: tracked?.app_id ?? appId,
    name: tracked?.app_name ?? text('app_name', 'appName') ?? null,
    iconUrl: tracked?.app_icon_url ?? text('app_icon_url', 'appIconUrl') ?? null,
    tracked: tracked !== undefined,
  };
}
