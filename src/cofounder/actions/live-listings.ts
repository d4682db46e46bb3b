/** An app's page in the App Store, language by language. */

import type { LiveListing } from '#common/api/aso-review.ts';
import { ServiceError } from '#common/service-error.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { getAscCredentialStatus } from '#integrations/app-store-connect/credentials.ts';
import { importStorePages, type StorePage } from '#integrations/growth/localization/store-pages.ts';
import { localeToCountry } from '#integrations/keywords/keyword-field.ts';
import { findOwnerApp, loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';

/** Null for an app that the owner doesn't have in the App Store. */
export async function resolveUserApp(ownerEmail: string, appId: string): Promise<OwnerApp | null> {
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  return app && parseStorePlatform(app.platform) === 'apple' ? app : null;
}

/**
 * By locale, with what waits for the next version: the owner has decided on that already. Without the
 * account's key, as they were last taken over.
 */
export async function loadPublishedLocales(
  ownerEmail: string,
  app: OwnerApp,
): Promise<LiveListing[]> {
  const { connected } = await getAscCredentialStatus(ownerEmail);
  const latest = connected ? await readLatest(ownerEmail, app) : null;
  return (latest ?? (await readPublished(app.id)))
    .map(({ locale, title, subtitle, keywords }) => ({
      locale,
      countryCode: localeToCountry(locale),
      keywordField: keywords,
      title,
      subtitle,
    }))
    .sort((one, other) => one.locale.localeCompare(other.locale));
}

/** Null for an app of somebody else's, which the owner only follows. */
async function readLatest(ownerEmail: string, app: OwnerApp): Promise<StorePage[] | null> {
  try {
    return (await importStorePages(ownerEmail, app)).latest;
  } catch (error) {
    if (error instanceof ServiceError && error.kind === 'not_found') return null;
    throw error;
  }
}

async function readPublished(userAppId: string) {
  const { data } = await getWebSupabase()
    .from('app_localizations')
    .select('locale, title, subtitle, keywords')
    .match({ user_app_id: userAppId, status: 'published' });
  return data;
}

/** Stores and models write a locale in either case. */
export const localeIn = (
  listings: readonly LiveListing[],
  locale: string,
): LiveListing | undefined =>
  listings.find((one) => one.locale.toLowerCase() === locale.toLowerCase());
