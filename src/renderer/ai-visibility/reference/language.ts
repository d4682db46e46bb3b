import { getStorefront } from '#common/storefronts.ts';

/** In which language prompts are written: that of the country, where the app speaks it. */
export function defaultLanguageFor(
  country: string,
  languages: readonly string[] = [],
  primaryLanguage: string | null = null,
): string {
  const spoken = getStorefront(country)?.language;
  return spoken && languages.includes(spoken) ? spoken : primaryLanguage || 'en';
}
