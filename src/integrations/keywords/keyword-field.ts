/** The rules of search terms, and of the field in which an App Store app lists its own. */

import { normalizeKeyword } from '#common/keyword.ts';

/** A term of signs alone is compared as it is. */
const formOf = (term: string) => normalizeKeyword(term) || term;

export function parseKeywordField(text: string | null): string[] {
  const terms = new Map<string, string>();
  for (const piece of (text ?? '').split(',')) {
    const term = piece.trim();
    if (term && !terms.has(formOf(term))) terms.set(formOf(term), term);
  }
  return [...terms.values()];
}

export function diffKeywordFields(
  current: string | null,
  proposed: string | null,
): { add: string[]; remove: string[] } {
  const [before, after] = [parseKeywordField(current), parseKeywordField(proposed)];
  return { add: without(after, before), remove: without(before, after) };
}

function without(terms: readonly string[], others: readonly string[]): string[] {
  const forms = new Set(others.map((term) => formOf(term.trim())));
  return terms.filter((term) => !forms.has(formOf(term)));
}

/** What doesn't fit any more is skipped, and a shorter term behind it may still find its place. */
export function composeKeywordField(
  current: string | null,
  additions: readonly string[],
  removals: readonly string[],
  limit = 100,
): { value: string; skipped: string[] } {
  const terms = without(parseKeywordField(current), removals);
  const skipped: string[] = [];
  for (const term of without(parseKeywordField(additions.join(',')), terms)) {
    if ([...terms, term].join(',').length <= limit) terms.push(term);
    else skipped.push(term);
  }
  return { value: terms.join(','), skipped };
}

export const NOT_SEARCHED_MAX_VOLUME = 5;
export const LOW_VISIBILITY_MIN_RANK = 50;
export const RANKING_WELL_MAX_RANK = 10;
export const HIGH_VOLUME_MIN = 40;

const MIN_BRAND_LENGTH = 3;

type KeywordVerdict =
  | {
      kind: 'remove';
      reason: 'competitor_brand' | 'duplicate_in_title' | 'not_searched' | 'low_visibility';
    }
  | { kind: 'good'; reason: 'ranking_well' | 'high_volume' };

type JudgedKeyword = {
  keyword: string;
  titleText: string;
  competitorBrands: readonly string[];
  ownBrand: string;
  volumeScore: number | null;
  rank: number | null;
  /** The owner follows it, in a country where the app's ranks are measured. */
  tracked: boolean;
};

/** What a term is worth in the app's keyword field; null where nothing speaks for or against it. */
export function classifyKeyword(judged: JudgedKeyword): KeywordVerdict | null {
  const { titleText, competitorBrands, ownBrand, volumeScore, rank, tracked } = judged;
  const keyword = normalizeKeyword(judged.keyword);
  if (!keyword) return null;
  const brands = competitorBrands.map(normalizeKeyword);
  const isOthers = brands.some(
    (brand) => brand.length >= MIN_BRAND_LENGTH && keyword.includes(brand),
  );
  if (isOthers && keyword !== normalizeKeyword(ownBrand)) return remove('competitor_brand');
  const titleWords: readonly string[] = titleText.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  if (titleWords.includes(keyword)) return remove('duplicate_in_title');
  if (volumeScore !== null && volumeScore <= NOT_SEARCHED_MAX_VOLUME) return remove('not_searched');
  if (rank === null ? tracked : rank > LOW_VISIBILITY_MIN_RANK) return remove('low_visibility');
  if (rank !== null && rank <= RANKING_WELL_MAX_RANK) return good('ranking_well');
  if (volumeScore !== null && volumeScore >= HIGH_VOLUME_MIN) return good('high_volume');
  return rank === null ? null : good('ranking_well');
}

const remove = (reason: Extract<KeywordVerdict, { kind: 'remove' }>['reason']) =>
  ({ kind: 'remove', reason }) as const;
const good = (reason: Extract<KeywordVerdict, { kind: 'good' }>['reason']) =>
  ({ kind: 'good', reason }) as const;

/** Apps are called "Name: what it does". */
export function extractBrandName(title: string): string {
  return (title.split(/[:\-–]/)[0] ?? '').trim() || title.trim();
}

const LANGUAGE_COUNTRIES: Readonly<Record<string, string>> = {
  ar: 'SA',
  ca: 'ES',
  cs: 'CZ',
  da: 'DK',
  el: 'GR',
  fi: 'FI',
  he: 'IL',
  hi: 'IN',
  hr: 'HR',
  hu: 'HU',
  id: 'ID',
  it: 'IT',
  ja: 'JP',
  ko: 'KR',
  ms: 'MY',
  no: 'NO',
  pl: 'PL',
  ro: 'RO',
  ru: 'RU',
  sk: 'SK',
  sv: 'SE',
  th: 'TH',
  tr: 'TR',
  uk: 'UA',
  vi: 'VN',
  'zh-Hans': 'CN',
  'zh-Hant': 'TW',
  'es-419': 'MX',
};

/** The storefront whose searches a locale's texts are for; null where none is known. */
export function storefrontOfLocale(locale: string): string | null {
  const region = /[-_]([a-z]{2})$/i.exec(locale)?.[1];
  return region?.toUpperCase() ?? LANGUAGE_COUNTRIES[locale] ?? null;
}

export const localeToCountry = (locale: string): string => storefrontOfLocale(locale) ?? 'US';
