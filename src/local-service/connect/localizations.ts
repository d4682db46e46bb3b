/** An app's texts in its store, language by language: taken over from there, and sent there. */

import { renewLiveTexts } from '#cofounder/actions/live-texts.ts';
import type { storeTextRoutes } from '#common/api/store-texts.ts';
import { camelCased } from '#common/camel-cased.ts';
import { asArray, trimmedText } from '#common/loose-values.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { getAscCredentialStatus } from '#integrations/app-store-connect/credentials.ts';
import { hasGooglePlayCredentials } from '#integrations/google-play/credentials.ts';
import { importStorePages, type StorePage } from '#integrations/growth/localization/store-pages.ts';
import { publishStoreTexts } from '#integrations/growth/localization/store-texts.ts';
import type { Handlers } from '#server/api/area.ts';
import { isAppOfSeat, missing, ownerOf, refusal, seatRefusal } from '#server/api/requests.ts';
import { ok, type ServerContext } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';

export const storeTexts: Handlers<typeof storeTextRoutes> = {
  pullTexts: async (c, { userAppId, locales }) => {
    const app = await storeAppOf(c, userAppId);
    const wanted = asArray(locales).map((locale) => String(locale).toLowerCase());
    const { live, latest, ...next } = await importStorePages(ownerOf(c), app);
    const answered = (pages: readonly StorePage[]) =>
      pages
        .filter(({ locale }) => wanted.length === 0 || wanted.includes(locale.toLowerCase()))
        .map((page) => camelCased(page));
    return ok(c, { localizations: answered(live), latest: answered(latest), ...next });
  },
  publishTexts: async (c, { userAppId, locale }) => {
    const app = await storeAppOf(c, userAppId);
    const sent = await publishStoreTexts(ownerOf(c), app, trimmedText(locale) ?? '');
    const renewing = renewLiveTexts(ownerOf(c), app.app_id);
    await optional('the texts that others replace', undefined, renewing);
    return ok(c, sent);
  },
};

/** The owner's app of that row, where its store is connected. */
async function storeAppOf(c: ServerContext, id: unknown): Promise<OwnerApp> {
  const ownerEmail = ownerOf(c);
  const app = (await loadOwnerApps(ownerEmail)).find((one) => one.id === id) ?? missing('App');
  if (!isAppOfSeat(c, app.app_id)) throw seatRefusal();
  const isGoogle = parseStorePlatform(app.platform) === 'google';
  const isConnected = isGoogle
    ? await hasGooglePlayCredentials(ownerEmail)
    : (await getAscCredentialStatus(ownerEmail)).connected;
  if (isConnected) return app;
  const advice = `Connect ${isGoogle ? 'Google Play' : 'App Store Connect'} in the settings first.`;
  throw refusal('STORE_NOT_CONNECTED', advice, 400);
}
