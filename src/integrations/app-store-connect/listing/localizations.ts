/** The texts of an app in one language: those of the app, and those of a version. */

import { trimmedText } from '#common/loose-values.ts';
import type { AscResource } from '../client/request.ts';
import {
  createAppInfoLocalization,
  createAppStoreVersionLocalization,
  getApp,
  listAppInfoLocalizations,
  listAppStoreVersionLocalizations,
  updateAppInfoLocalization,
  updateAppStoreVersionLocalization,
} from '../client/resources.ts';
import type { AscCredentials } from '../client/token.ts';

/** Null takes a text away. */
type Attributes = Record<string, string | null>;

export const normalLocale = (locale: string): string =>
  locale.trim().toLowerCase().replaceAll('_', '-');

export const localeOf = ({ attributes }: AscResource): string | null =>
  trimmedText(attributes?.locale);

/** "de" and "ja-JP" mean what the App Store calls "de-DE" and "ja"; two regions are two languages. */
export function findByLocale<Each>(
  all: readonly Each[],
  locale: string,
  localeOfEach: (one: Each) => string | null,
): Each | undefined {
  const wanted = normalLocale(locale);
  const isRelated = (other: string) =>
    other.startsWith(`${wanted}-`) || wanted.startsWith(`${other}-`);
  const known = all.map((one) => ({ one, locale: normalLocale(localeOfEach(one) ?? '') }));
  const found =
    known.find((each) => each.locale === wanted) ??
    known.find((each) => each.locale !== '' && isRelated(each.locale));
  return found?.one;
}

export const findLocalization = (localizations: readonly AscResource[], locale: string) =>
  findByLocale(localizations, locale, localeOf);

/**
 * Texts lie in two records, the app's information and a version. App Review takes neither without the
 * required ones in every language; only a first version has nothing that would be new.
 */
const RECORDS = {
  app: {
    list: listAppInfoLocalizations,
    create: createAppInfoLocalization,
    update: updateAppInfoLocalization,
    required: ['name', 'privacyPolicyUrl'],
  },
  version: {
    list: listAppStoreVersionLocalizations,
    create: createAppStoreVersionLocalization,
    update: updateAppStoreVersionLocalization,
    required: ['description', 'keywords', 'supportUrl', 'whatsNew'],
  },
} as const;

type Place = { record: keyof typeof RECORDS; id: string };
export type WrittenTexts = { id: string; before?: AscResource };
type ChangedTexts = Required<WrittenTexts>;

/** Null where the language isn't there. */
export async function changeTexts(
  key: AscCredentials,
  { record, id }: Place,
  locale: string,
  texts: Attributes,
): Promise<ChangedTexts | null> {
  const { data: localizations = [] } = await RECORDS[record].list(key, id);
  const before = findLocalization(localizations, locale);
  if (!before) return null;
  if (Object.keys(texts).length > 0) await RECORDS[record].update(key, before.id, texts);
  return { id: before.id, before };
}

/** A language that isn't there yet is added: nothing is ever written into another one's texts. */
export async function writeTexts(
  key: AscCredentials,
  appId: string,
  place: Place,
  locale: string,
  texts: Attributes,
): Promise<WrittenTexts> {
  const changed = await changeTexts(key, place, locale, texts);
  if (changed) return changed;
  const attributes = { locale, ...(await requiredTexts(key, appId, place)), ...texts };
  const { data } = await RECORDS[place.record].create(key, place.id, attributes);
  return { id: data?.id ?? '' };
}

/** As the app's primary language has them. */
async function requiredTexts(
  key: AscCredentials,
  appId: string,
  { record, id }: Place,
): Promise<Attributes> {
  const { data: localizations = [] } = await RECORDS[record].list(key, id);
  const primary =
    findLocalization(localizations, await primaryLocaleOf(key, appId)) ?? localizations[0];
  const texts = RECORDS[record].required.flatMap((name) => {
    const text = trimmedText(primary?.attributes?.[name]);
    return text ? [[name, text]] : [];
  });
  return Object.fromEntries(texts);
}

export async function primaryLocaleOf(key: AscCredentials, appId: string): Promise<string> {
  const { data: app } = await getApp(key, appId);
  return trimmedText(app?.attributes?.primaryLocale) ?? 'en-US';
}
