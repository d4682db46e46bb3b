/** The texts of an app's page on Google Play, language by language, under the names that the App Store has. */

import type { AscTextField } from '#common/store-text-limits.ts';
import {
  type EditOutcome,
  type GooglePlayListing,
  listListings,
  patchListing,
  putListing,
} from './client.ts';
import { getGooglePlayCredentialsFull } from './credentials.ts';
import { GooglePlayConnectError } from './errors.ts';

/** Where Google's names of the App Store's languages are others. */
const PLAY_LANGUAGES: Readonly<Record<string, string>> = {
  'ar-SA': 'ar',
  cs: 'cs-CZ',
  da: 'da-DK',
  el: 'el-GR',
  'es-MX': 'es-419',
  fi: 'fi-FI',
  he: 'iw-IL',
  hi: 'hi-IN',
  hu: 'hu-HU',
  it: 'it-IT',
  ja: 'ja-JP',
  ko: 'ko-KR',
  no: 'no-NO',
  pl: 'pl-PL',
  ru: 'ru-RU',
  sv: 'sv-SE',
  tr: 'tr-TR',
  'zh-Hans': 'zh-CN',
  'zh-Hant': 'zh-TW',
};

const LOCALES = new Map(
  Object.entries(PLAY_LANGUAGES).map(([locale, language]) => [language, locale]),
);

const PLAY_TEXTS = {
  title: 'title',
  subtitle: 'shortDescription',
  description: 'fullDescription',
} as const satisfies Partial<Record<AscTextField, keyof GooglePlayListing>>;

type PlayText = keyof typeof PLAY_TEXTS;

type PlayTexts = { locale: string } & Record<PlayText, string | null>;

async function keyOf(ownerEmail: string) {
  const key = await getGooglePlayCredentialsFull(ownerEmail);
  if (key) return key;
  const missing = 'Connect Google Play in the settings first.';
  throw new GooglePlayConnectError(400, 'GOOGLE_PLAY_NOT_CONNECTED', missing);
}

export async function pullPlayTexts(ownerEmail: string, packageName: string): Promise<PlayTexts[]> {
  const { listings = [] } = await listListings(await keyOf(ownerEmail), packageName);
  return listings.flatMap(({ language, title, shortDescription, fullDescription }) =>
    language
      ? {
          locale: LOCALES.get(language) ?? language,
          title: title || null,
          subtitle: shortDescription || null,
          description: fullDescription || null,
        }
      : [],
  );
}

/** What becomes of a change of the page, for the owner. */
export const afterPlayChange = ({
  isHeldBack,
}: Pick<EditOutcome<unknown>, 'isHeldBack'>): string =>
  isHeldBack
    ? 'It waits in Play Console: since Google refused an update of the app, nothing goes to review by itself. Send the changes there, under Publishing overview.'
    : 'It shows on Google Play once Google has reviewed it.';

/** Answers what becomes of them. */
export async function publishPlayTexts(
  ownerEmail: string,
  packageName: string,
  locale: string,
  texts: Partial<Record<PlayText, string>>,
  { isNew }: { isNew: boolean },
): Promise<string> {
  const language = PLAY_LANGUAGES[locale] ?? locale;
  const changes = Object.entries(texts).map(([name, text]) => [PLAY_TEXTS[name as PlayText], text]);
  const listing = { language, ...Object.fromEntries(changes) };
  const write = isNew ? putListing : patchListing;
  return afterPlayChange(await write(await keyOf(ownerEmail), packageName, language, listing));
}
