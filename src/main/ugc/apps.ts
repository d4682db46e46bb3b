/** The owner's App Store apps, and their pictures for a creator's phone. */

import { asArray, fieldsOf } from '#common/loose-values.ts';
import type { AppScreenshots, StudioApp } from '#common/ugc.ts';
import { getAppScreenshots } from '#integrations/store-data/app-store-screenshots.ts';
import { createLogger } from '#node/logger.ts';
import { badRequest, LocalUgcError } from '#ugc/errors.ts';
import { ugcDeps } from './deps.ts';

const log = createLogger('studio');

const APP_STORE_ID = /^\d{5,12}$/;

/** The account's apps, or those that this machine knows where the account can't be asked. */
export async function listApps(accessToken: string | null): Promise<StudioApp[]> {
  if (accessToken) {
    try {
      const request = { method: 'GET', path: '/ugc/studio/apps', accessToken };
      const { ok, data } = await ugcDeps().cloudApi(request);
      const { apps } = fieldsOf(fieldsOf(data).data);
      if (ok && Array.isArray(apps)) return asArray(apps) as StudioApp[];
    } catch (error) {
      log.warn('the apps of the account could not be read', error);
    }
  }
  return ugcDeps()
    .localApps()
    .filter(({ platform, appId }) => platform !== 'android' && APP_STORE_ID.test(appId));
}

/** Store pictures end in their size, which may be any: these fill a phone's screen. */
const largePicture = (url: string) => url.replace(/\/\d+x\d+(?=\w*\.\w+$)/, '/1290x2796');

export async function appScreenshots(appId: string, country = 'us'): Promise<AppScreenshots> {
  if (!APP_STORE_ID.test(appId)) {
    throw badRequest('appId must be an App Store id', 'INVALID_APP_ID');
  }
  const storefront = /^[a-z]{2}$/i.test(country) ? country.toLowerCase() : 'us';
  const app = await getAppScreenshots(appId, storefront, 'iphone').catch((error) => {
    const message = error instanceof Error && error.message;
    throw new LocalUgcError(
      message || "Could not load the app's screenshots",
      'APP_LOOKUP_FAILED',
      502,
    );
  });
  if (!app) throw new LocalUgcError('App not found on the App Store', 'APP_LOOKUP_FAILED', 502);
  return {
    appId,
    name: app.title,
    developer: app.developer,
    iconUrl: app.icon || null,
    screenshotUrls: app.screenshots.iphone.map(largePicture),
  };
}
