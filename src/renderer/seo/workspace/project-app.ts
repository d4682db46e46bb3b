/** Which of the owner's apps a project is about, and what is known of it from there. */

import type { SeoProject } from '#common/seo.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';

type Listed = Pick<UserApp, 'id' | 'app_id' | 'store_app_id' | 'app_name'>;

const wordsOf = (name: string | null) => name?.trim().toLowerCase() ?? '';

/** By its row, else by its id in the store. */
export const linkedApp = <App extends Listed>(
  { userAppId, appId }: Pick<SeoProject, 'userAppId' | 'appId'>,
  apps: readonly App[],
): App | null =>
  (userAppId && apps.find(({ id }) => id === userAppId)) ||
  (appId && apps.find((app) => [app.store_app_id, String(app.app_id)].includes(appId))) ||
  null;

/** The linked one, else the one whose name the project has or continues. */
export function matchUserAppForSeoProject<App extends Listed>(
  project: Pick<SeoProject, 'userAppId' | 'appId' | 'name'>,
  apps: readonly App[],
): App | null {
  const wanted = wordsOf(project.name);
  const isNamed = ({ app_name }: App) => {
    const own = wordsOf(app_name);
    return own !== '' && (wanted === own || [':', ' '].some((end) => wanted.startsWith(own + end)));
  };
  return linkedApp(project, apps) ?? apps.find(isNamed) ?? null;
}

type StoreApp = Pick<UserApp, 'id' | 'platform' | 'store_app_id' | 'is_live'>;

/** Its page in the American store; none for an app that isn't in the App Store. */
const appStoreAddressOf = ({ platform, store_app_id, is_live }: StoreApp): string | null =>
  platform !== 'android' && is_live && store_app_id
    ? `https://apps.apple.com/us/app/id${store_app_id}`
    : null;

/** What links a project to an app, or to none. An address that the owner gave stays. */
export const linkTo = (app: StoreApp | null, appStoreUrl: string | null) => ({
  userAppId: app?.id ?? null,
  appId: app?.store_app_id || null,
  appStoreUrl: appStoreUrl?.trim() || (app && appStoreAddressOf(app)),
});
