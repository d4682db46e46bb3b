/** Into which languages a mission translates an app's page in the App Store. */

import { pullAppPages } from '#integrations/app-store-connect/listing/pages.ts';
import { optional } from '#server/optional.ts';
import { COUNTRY_TO_LOCALE, localeCovered } from './localized-markets.ts';
import { buildLocalizationSignal, type CountryOpportunity } from './signal.ts';

export type LocalizationMissionPlan = {
  sourceLocale: string;
  /** As the App Store writes them, best market first. */
  targetLocales: string[];
  opportunities: (Omit<CountryOpportunity, 'hasLocalization' | 'roiScore'> & { locale: string })[];
  rationale: string;
};

const MAX_LOCALES_PER_RUN = 10;

/** Null when no country without a page in its language, now or from the next release on, is worth a mission. */
export async function planLocalizationMission(
  ownerEmail: string,
  appId: string,
): Promise<LocalizationMissionPlan | null> {
  const reading = buildLocalizationSignal(ownerEmail, appId);
  const signal = await optional('the countries of a mission', null, reading);
  if (!signal || signal.topOpportunities.length === 0) return null;
  // The signal may be older than the last mission.
  const reread = pullAppPages(ownerEmail, appId);
  const pages = await optional('the languages of the next release', null, reread);
  const written = new Set(pages?.latest.map(({ locale }) => locale.toLowerCase()));
  const opportunities = signal.topOpportunities
    .flatMap(({ hasLocalization: _, roiScore: __, ...market }) => {
      const locale = COUNTRY_TO_LOCALE[market.country];
      return locale ? [{ ...market, locale }] : [];
    })
    .filter(({ locale }, place, all) => all.findIndex((one) => one.locale === locale) === place)
    .filter(({ locale }) => !localeCovered(written, locale));
  if (opportunities.length === 0) return null;
  const markets = opportunities.map(
    ({ country, downloadsShare, locale }) =>
      `${country} (${(downloadsShare * 100).toFixed(1)}% of downloads → ${locale})`,
  );
  return {
    sourceLocale: 'en-US',
    targetLocales: opportunities.map(({ locale }) => locale),
    opportunities,
    rationale: `Unlocalized markets already driving downloads: ${markets.join(', ')}. Localizing the App Store page (title/subtitle/keywords/description) typically lifts conversion in these storefronts.`,
  };
}

const LOCALE = /^[a-z]{2,3}(-[a-z0-9]{2,8})*$/i;

/** Of what an owner, a caller or a model names, the well-formed ones, each once. */
export function sanitizeTargetLocales(raw: unknown): string[] {
  const kept = new Map<string, string>();
  for (const item of Array.isArray(raw) ? raw : []) {
    const locale = typeof item === 'string' ? item.trim() : '';
    const key = locale.toLowerCase();
    if (LOCALE.test(locale) && !kept.has(key)) kept.set(key, locale);
  }
  return [...kept.values()].slice(0, MAX_LOCALES_PER_RUN);
}
