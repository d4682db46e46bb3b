/** Warns of a new store text without words under which people find the app now. */

import type { ActionOf, ExternalAction } from '#common/action-schemas.ts';
import { trimmedText } from '#common/loose-values.ts';
import { type RankedApp, rankedKeywords } from '#integrations/keywords/app-store-keywords.ts';
import { localeToCountry } from '#integrations/keywords/keyword-field.ts';
import { getOrFetchApp } from '#integrations/store-data/google-play.ts';
import { resolveGooglePlayPackageName } from '#server/app-lookup.ts';
import { optional } from '#server/optional.ts';
import { storeIdOf } from '#server/store-builds.ts';
import { loadPublishedLocales, localeIn, resolveUserApp } from './live-listings.ts';

type RankingTerm = { keyword: string; rank: number };

type ListingChange = ActionOf<'asc_metadata_update' | 'google_play_metadata_update'>;

/** The texts that the store's search reads, by the field that changes them. */
type IndexedTexts = Readonly<Record<string, string | null>>;

const LAST_RANK_WORTH_KEEPING = 20;
const MAX_TERMS = 10;

/** Never raises: without ranks, or without the live texts, nothing is known to be at risk. */
export async function withRankingTermsAtRisk(
  ownerEmail: string,
  appId: string,
  action: ExternalAction,
): Promise<ExternalAction> {
  if (action.type !== 'asc_metadata_update' && action.type !== 'google_play_metadata_update') {
    return action;
  }
  const finding = findTermsAtRisk(ownerEmail, appId, action);
  const terms = await optional('the ranks that a new store text may cost', [], finding);
  return terms.length > 0 ? { ...action, rankingTermsAtRisk: terms } : action;
}

async function findTermsAtRisk(
  ownerEmail: string,
  appId: string,
  action: ListingChange,
): Promise<RankingTerm[]> {
  const listing = await (action.type === 'asc_metadata_update'
    ? appStoreListing(ownerEmail, appId, action.locale)
    : googlePlayListing(ownerEmail, appId, action.language));
  if (!listing || !(action.field in listing.texts)) return [];
  const { app, texts } = listing;
  const ranked = await rankedKeywords(app, {});
  return droppedTerms(ranked, texts, { ...texts, [action.field]: action.proposedValue });
}

type Listing = { app: RankedApp; texts: IndexedTexts };

async function appStoreListing(
  ownerEmail: string,
  appId: string,
  locale: string,
): Promise<Listing | null> {
  const own = await resolveUserApp(ownerEmail, await storeIdOf(ownerEmail, appId, 'apple'));
  const live = own && localeIn(await loadPublishedLocales(ownerEmail, own), locale);
  if (!live) return null;
  const { title, subtitle, keywordField: keywords, countryCode: country } = live;
  return {
    app: { platform: 'apple', appId: own.store_app_id ?? own.app_id, country },
    texts: { title, subtitle, keywords },
  };
}

async function googlePlayListing(
  ownerEmail: string,
  appId: string,
  language: string,
): Promise<Listing | null> {
  const packageName = await resolveGooglePlayPackageName(ownerEmail, appId);
  const country = localeToCountry(language);
  const live = packageName && (await getOrFetchApp(packageName, country, language));
  if (!live) return null;
  return {
    app: { platform: 'google', appId: packageName, country },
    texts: {
      title: live.title,
      short_description: trimmedText(live.metadata.summary),
      full_description: trimmedText(live.metadata.description),
    },
  };
}

/** Best rank first, as the ranked terms come. */
export function droppedTerms(
  ranked: readonly RankingTerm[],
  before: IndexedTexts,
  after: IndexedTexts,
): RankingTerm[] {
  const [hadAll, hasAll] = [searchableIn(before), searchableIn(after)];
  return ranked
    .filter(({ rank }) => rank <= LAST_RANK_WORTH_KEEPING)
    .filter(({ keyword }) => hadAll(keyword) && !hasAll(keyword))
    .slice(0, MAX_TERMS)
    .map(({ keyword, rank }) => ({ keyword, rank }));
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

/** Written without blanks between words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u;

function searchableIn(texts: IndexedTexts): (term: string) => boolean {
  const all = Object.values(texts).join(' ').toLowerCase();
  const words = new Set(wordsOf(all));
  return (term) =>
    wordsOf(term).every((word) => words.has(word) || (UNSPACED.test(word) && all.includes(word)));
}
