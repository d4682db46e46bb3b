/** What an app's page says in each language: in the App Store, and once its next version is released. */

import { trimmedText } from '#common/loose-values.ts';
import type { AscResource } from '../client/request.ts';
import { listAppInfoLocalizations, listAppStoreVersionLocalizations } from '../client/resources.ts';
import type { AscCredentials } from '../client/token.ts';
import { loadAscCredentials } from '../credentials.ts';
import { localeOf, normalLocale } from './localizations.ts';
import { appInfosOf, iosVersionsOf, nextStepOf, versionStringOf } from './versions.ts';

const ATTRIBUTES = {
  title: 'name',
  subtitle: 'subtitle',
  description: 'description',
  keywords: 'keywords',
  promotionalText: 'promotionalText',
  whatsNew: 'whatsNew',
} as const;

export type PageTexts = { locale: string } & Record<keyof typeof ATTRIBUTES, string | null>;

export type AppPages<Texts = PageTexts> = {
  /** What the store shows; none for an app that was never released. */
  live: Texts[];
  /** What a change replaces, and starts from: the texts of the next version where there is one. */
  latest: Texts[];
  /** Null where the latest texts are the live ones. */
  nextVersion: string | null;
  /** What keeps that version from the store. */
  nextStep: string | null;
};

export async function pullAppPages(ownerEmail: string, appAppleId: string): Promise<AppPages> {
  const key = await loadAscCredentials(ownerEmail);
  const [infos, versions] = await Promise.all([
    appInfosOf(key, appAppleId),
    iosVersionsOf(key, appAppleId),
  ]);
  const { next } = versions;
  const [live, coming] = await Promise.all([
    readTexts(key, infos.live, versions.live),
    next ? readTexts(key, infos.next ?? infos.live, next) : null,
  ]);
  // The promotional text alone shows without a release.
  const latest = coming?.map((texts) => {
    const shown = live.find(({ locale }) => locale === texts.locale);
    return shown ? { ...texts, promotionalText: shown.promotionalText } : texts;
  });
  return {
    live,
    latest: latest ?? live,
    nextVersion: next ? versionStringOf(next) : null,
    nextStep: next ? nextStepOf(next) : null,
  };
}

async function readTexts(
  key: AscCredentials,
  appInfo: AscResource | undefined,
  version: AscResource | undefined,
): Promise<PageTexts[]> {
  const [ofApp, ofVersion] = await Promise.all([
    appInfo && listAppInfoLocalizations(key, appInfo.id),
    version && listAppStoreVersionLocalizations(key, version.id),
  ]);
  const all = [...(ofApp?.data ?? []), ...(ofVersion?.data ?? [])].filter(localeOf);
  const byLocale = Map.groupBy(all, (one) => normalLocale(localeOf(one) ?? ''));
  return [...byLocale.values()].map(textsOf);
}

function textsOf(parts: AscResource[]): PageTexts {
  const textOf = (attribute: string) =>
    parts.map(({ attributes }) => trimmedText(attributes?.[attribute])).find(Boolean) ?? null;
  const texts = Object.entries(ATTRIBUTES).map(([field, attribute]) => [field, textOf(attribute)]);
  return { locale: textOf('locale') ?? '', ...Object.fromEntries(texts) };
}
