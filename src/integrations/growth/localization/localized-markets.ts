/** Which of the stores' languages a country reads, and whether an app's page is there in it. */

import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { type AppPages, pullAppPages } from '#integrations/app-store-connect/listing/pages.ts';
import { type GooglePlayListing, listListings } from '#integrations/google-play/client.ts';
import { getGooglePlayCredentialsFull } from '#integrations/google-play/credentials.ts';
import { languageCodesFromApp, lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import { createLogger } from '#node/logger.ts';
import { MemoryCache } from '#server/memory-cache.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { resolveUserAppByAppleId } from './drafts.ts';

const log = createLogger('localization');

/** The App Store's language for a country. */
export const COUNTRY_TO_LOCALE: Readonly<Record<string, string>> = {
  US: 'en-US',
  GB: 'en-GB',
  CA: 'en-CA',
  AU: 'en-AU',
  DE: 'de-DE',
  AT: 'de-DE',
  CH: 'de-DE',
  FR: 'fr-FR',
  BE: 'fr-FR',
  ES: 'es-ES',
  MX: 'es-MX',
  IT: 'it',
  NL: 'nl-NL',
  TR: 'tr',
  JP: 'ja',
  KR: 'ko',
  CN: 'zh-Hans',
  TW: 'zh-Hant',
  HK: 'zh-Hant',
  RU: 'ru',
  PT: 'pt-PT',
  BR: 'pt-BR',
  PL: 'pl',
  SE: 'sv',
  NO: 'no',
  DK: 'da',
  FI: 'fi',
  ID: 'id',
  TH: 'th',
  VN: 'vi',
};

/** The public store page names languages alone; what isn't here stands for itself. */
const LANGUAGE_LOCALES: Readonly<Record<string, readonly string[]>> = {
  en: ['en-us'],
  de: ['de-de'],
  fr: ['fr-fr'],
  es: ['es-es'],
  nl: ['nl-nl'],
  zh: ['zh-hans', 'zh-hant'],
  pt: ['pt-pt'],
  nb: ['no'],
  ar: ['ar-sa'],
};

/** Where Google Play names a language otherwise than the App Store. */
const PLAY_LOCALES: Readonly<Record<string, string>> = {
  'zh-cn': 'zh-hans',
  'zh-sg': 'zh-hans',
  'zh-tw': 'zh-hant',
  'zh-hk': 'zh-hant',
  iw: 'he',
  'iw-il': 'he',
  'es-419': 'es-mx',
  'es-us': 'es-mx',
  'nb-no': 'no',
  nb: 'no',
  'no-no': 'no',
  fil: 'tl',
};

export type LocaleSource =
  'asc' | 'itunes' | 'asc_metadata_locales' | 'google_play' | 'app_localizations';

/** Locales in lower case. */
export type LocaleCoverage = { locales: ReadonlySet<string>; source: LocaleSource };

const languageOf = (locale: string) => locale.split('-')[0];

/** Whoever reads one kind of a language reads the others, but for the two scripts of Chinese. */
export function localeCovered(localized: ReadonlySet<string>, expectedLocale: string): boolean {
  const expected = expectedLocale.toLowerCase();
  if (localized.has(expected)) return true;
  const language = languageOf(expected);
  return language !== 'zh' && [...localized].some((locale) => languageOf(locale) === language);
}

export function playLanguageToLocaleKey(language: string): string | null {
  const key = language.trim().toLowerCase().replaceAll('_', '-');
  return key ? (PLAY_LOCALES[key] ?? key) : null;
}

const playLocales = (languages: readonly string[]) =>
  new Set(languages.flatMap((language) => playLanguageToLocaleKey(language) ?? []));

/** A store that refuses is asked again after this time, too. */
const LIVE_TEXTS_TTL_MS = 5 * 60_000;
const liveTexts = new MemoryCache(500);

/** Null for what can't be read: one may do without it. */
const readOnce = <Value>(key: string, what: string, read: () => Promise<Value>) =>
  liveTexts.get<Value | null>(key, LIVE_TEXTS_TTL_MS, () =>
    read().catch((error) => {
      log.warn(`${what} failed: ${errorMessage(error)}`);
      return null;
    }),
  );

export const pullAppPagesCached = (ownerEmail: string, appId: string): Promise<AppPages | null> =>
  readOnce(`asc:${normalizeEmail(ownerEmail)}:${appId}`, 'ASC locale pull', () =>
    pullAppPages(ownerEmail, appId),
  );

const pullLivePlayListingsCached = (
  ownerEmail: string,
  packageName: string,
): Promise<GooglePlayListing[] | null> =>
  readOnce(`play:${normalizeEmail(ownerEmail)}:${packageName}`, 'Play listings pull', async () => {
    const credentials = await getGooglePlayCredentialsFull(ownerEmail);
    return credentials ? ((await listListings(credentials, packageName)).listings ?? []) : [];
  });

/**
 * Null when nobody can say which languages an app has in the App Store. Those that come with its next
 * version count: they needn't be written again.
 */
export async function loadLocalizedLocales(
  ownerEmail: string,
  userId: string,
  appId: string,
): Promise<LocaleCoverage | null> {
  const { latest } = (await pullAppPagesCached(ownerEmail, appId)) ?? { latest: [] };
  const written = latest.filter(
    (one) => one.title || one.subtitle || one.description || one.keywords,
  );
  const own = coverage('asc', new Set(written.map(({ locale }) => locale.toLowerCase())));
  if (own) return own;
  const languages = languageCodesFromApp(await lookupApp(appId));
  const listed = languages.flatMap((language) => {
    const code = language.toLowerCase();
    return LANGUAGE_LOCALES[code] ?? [code];
  });
  if (listed.length > 0) return coverage('itunes', new Set(listed));
  const { data } = await getWebSupabase()
    .from('asc_metadata_locales')
    .select('locale')
    .match({ user_id: userId, app_apple_id: appId });
  const kept = data.flatMap(({ locale }) => locale?.toLowerCase() || []);
  return coverage('asc_metadata_locales', new Set(kept));
}

export async function loadGooglePlayLocalizedLocales(
  ownerEmail: string,
  appId: string,
  packageName: string,
): Promise<LocaleCoverage | null> {
  const live = (await pullLivePlayListingsCached(ownerEmail, packageName)) ?? [];
  const written = live.filter((one) => one.title || one.shortDescription || one.fullDescription);
  const own = coverage('google_play', playLocales(written.map(({ language }) => language ?? '')));
  if (own) return own;
  const app = await resolveUserAppByAppleId(ownerEmail, appId);
  if (!app) return null;
  const { data } = await getWebSupabase()
    .from('app_localizations')
    .select('locale, title, description')
    .match({ user_app_id: app.id, status: 'published' });
  const published = data.filter(({ title, description }) => title || description);
  return coverage('app_localizations', playLocales(published.map(({ locale }) => locale)));
}

const coverage = (source: LocaleSource, locales: ReadonlySet<string>): LocaleCoverage | null =>
  locales.size > 0 ? { locales, source } : null;
