/** What the App Store shows of an app in each language, not what waits for the next release. */

import { trimmedText } from '#common/loose-values.ts';
import type { AscResource } from '../client/request.ts';
import { listAppInfoLocalizations, listAppStoreVersionLocalizations } from '../client/resources.ts';
import { loadAscCredentials } from '../credentials.ts';
import { localeOf, normalLocale } from './localizations.ts';
import { appInfosOf, iosVersionsOf } from './versions.ts';

const ATTRIBUTES = {
  title: 'name',
  subtitle: 'subtitle',
  description: 'description',
  keywords: 'keywords',
  promotionalText: 'promotionalText',
  whatsNew: 'whatsNew',
} as const;

export type LiveTexts = { locale: string } & Record<keyof typeof ATTRIBUTES, string | null>;

/** None for an app that was never released. */
export async function pullAscLocalizations(
  ownerEmail: string,
  appAppleId: string,
): Promise<LiveTexts[]> {
  const key = await loadAscCredentials(ownerEmail);
  const [infos, versions] = await Promise.all([
    appInfosOf(key, appAppleId),
    iosVersionsOf(key, appAppleId),
  ]);
  const [ofApp, ofVersion] = await Promise.all([
    infos.live && listAppInfoLocalizations(key, infos.live.id),
    versions.live && listAppStoreVersionLocalizations(key, versions.live.id),
  ]);
  const all = [...(ofApp?.data ?? []), ...(ofVersion?.data ?? [])].filter(localeOf);
  const byLocale = Map.groupBy(all, (one) => normalLocale(localeOf(one) ?? ''));
  return [...byLocale.values()].map(textsOf);
}

/** The languages that the next release brings, or keeps. */
export async function pullWaitingLocales(
  ownerEmail: string,
  appAppleId: string,
): Promise<string[]> {
  const key = await loadAscCredentials(ownerEmail);
  const { next } = await iosVersionsOf(key, appAppleId);
  const texts = next && (await listAppStoreVersionLocalizations(key, next.id));
  return (texts?.data ?? []).flatMap((one) => localeOf(one) ?? []);
}

function textsOf(parts: AscResource[]): LiveTexts {
  const textOf = (attribute: string) =>
    parts.map(({ attributes }) => trimmedText(attributes?.[attribute])).find(Boolean) ?? null;
  const texts = Object.entries(ATTRIBUTES).map(([field, attribute]) => [field, textOf(attribute)]);
  return { locale: textOf('locale') ?? '', ...Object.fromEntries(texts) };
}
