/** An app's texts in its store, language by language: taken over from there, and sent there. */

import { Hono } from 'hono';
import { asArray, trimmedText } from '#common/loose-values.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { getAscCredentialStatus } from '#integrations/app-store-connect/credentials.ts';
import { hasGooglePlayCredentials } from '#integrations/google-play/credentials.ts';
import { importStorePages, type StorePage } from '#integrations/growth/localization/store-pages.ts';
import { publishStoreTexts } from '#integrations/growth/localization/store-texts.ts';
import { isAppOfSeat, ownerOf, refuseSeat } from '#server/api/requests.ts';
import { error, ok, type ServerContext, type ServerEnv } from '#server/http.ts';
import { loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';

export const localizationRoutes = new Hono<ServerEnv>()
  .post(
    '/pull',
    ofStoreApp(async (c, app) => {
      const wanted = asArray(c.get('body').locales).map((locale) => String(locale).toLowerCase());
      const { live, latest, nextVersion } = await importStorePages(ownerOf(c), app);
      const answered = (pages: readonly StorePage[]) =>
        pages
          .filter(({ locale }) => wanted.length === 0 || wanted.includes(locale.toLowerCase()))
          .map(({ promotional_text: promotionalText, whats_new: whatsNew, ...texts }) => ({
            ...texts,
            promotionalText,
            whatsNew,
          }));
      return ok(c, { localizations: answered(live), latest: answered(latest), nextVersion });
    }),
  )
  .post(
    '/publish',
    ofStoreApp(async (c, app) => {
      const locale = trimmedText(c.get('body').locale) ?? '';
      return ok(c, await publishStoreTexts(ownerOf(c), app, locale));
    }),
  );

function ofStoreApp(answer: (c: ServerContext, app: OwnerApp) => Promise<Response>) {
  return async (c: ServerContext): Promise<Response> => {
    const ownerEmail = ownerOf(c);
    const id = c.get('body').userAppId;
    const app = (await loadOwnerApps(ownerEmail)).find((one) => one.id === id);
    if (!app) return error(c, 'NOT_FOUND', 'App not found', 404);
    if (!isAppOfSeat(c, app.app_id)) return refuseSeat(c);
    const isGoogle = parseStorePlatform(app.platform) === 'google';
    const isConnected = isGoogle
      ? await hasGooglePlayCredentials(ownerEmail)
      : (await getAscCredentialStatus(ownerEmail)).connected;
    if (isConnected) return answer(c, app);
    const missing = `Connect ${isGoogle ? 'Google Play' : 'App Store Connect'} in the settings first.`;
    return error(c, 'STORE_NOT_CONNECTED', missing, 400);
  };
}
