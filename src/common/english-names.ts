/** What countries and languages are called in English, as all texts here are. */

import { onFirstUse } from './on-first-use.ts';

const regions = onFirstUse(() => new Intl.DisplayNames('en', { type: 'region' }));
const languages = onFirstUse(() => new Intl.DisplayNames('en', { type: 'language' }));

/** By a code of two letters, in capitals. */
export const countryName = (code: string): string => regions().of(code) ?? code;

/** By a code such as "pt-BR"; what is no language stays as it is. */
export const languageName = (code: string): string =>
  (languageTag(code) && languages().of(code)) ?? code;

/** Where a language is mostly spoken; empty for what is no language. */
export const countryOfLanguage = (code: string): string =>
  languageTag(code)?.maximize().region ?? '';

function languageTag(code: string): Intl.Locale | null {
  try {
    return new Intl.Locale(code);
  } catch {
    // Not everything that a store or a model names is a language.
    return null;
  }
}
