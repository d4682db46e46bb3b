/** What an owner follows in the stores beside an app: search terms, and competitors. */

import { allRows } from '#common/all-rows.ts';
import { unlessRefused } from '#common/database.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { isGooglePackageAppId, normalizeStoreCountry } from '#common/store-platform.ts';
import { optional } from '#server/optional.ts';
import { getWebSupabase } from '#server/web-database.ts';
import * as appStore from './app-store.ts';
import * as googlePlay from './google-play.ts';

/** The owner's row of the app. */
type OwnApp = { id: string; user_id: string };

/** As the pages write it down; signs alone stay as they are. */
export const cleanKeyword = (keyword: string): string =>
  normalizeKeyword(keyword) || keyword.trim();

/** Answers false for one that is tracked there already. */
export async function trackKeyword(
  { id, user_id }: OwnApp,
  keyword: string,
  country: string,
): Promise<boolean> {
  const insert = getWebSupabase()
    .from('user_tracked_keywords')
    .insert({
      user_id,
      user_app_id: id,
      keyword: cleanKeyword(keyword),
      country: normalizeStoreCountry(country, 'apple'),
    });
  return (await unlessRefused('there already', insert)) !== null;
}

/** In every country; answers how many rows went. */
export async function untrackKeyword({ id, user_id }: OwnApp, keyword: string): Promise<number> {
  const web = getWebSupabase();
  const { data: rows } = await web
    .from('user_tracked_keywords')
    .select('id, keyword')
    .eq('user_id', user_id)
    .eq('user_app_id', id);
  const wanted = rows.filter((row) => cleanKeyword(row.keyword) === cleanKeyword(keyword));
  if (wanted.length === 0) return 0;
  await web
    .from('user_tracked_keywords')
    .delete()
    .in(
      'id',
      wanted.map((row) => row.id),
    );
  return wanted.length;
}

type Place = {
  /** Null for a term under which the app isn't found, or hasn't been looked for yet. */
  rank: number | null;
  placesGained7d: number | null;
};

type Term = { keyword: string; country: string | null };

/** Where the owner's apps stand in their stores' search, as the pages show it; best first. */
export async function listedPlaces(userAppIds: readonly string[]) {
  const rows = await allRows((from, to) =>
    getWebSupabase()
      .from('app_keyword_rankings')
      .select('user_app_id, keyword, country, rank, rank_change_7d')
      .in('user_app_id', userAppIds)
      .eq('is_dismissed', false)
      .order('rank')
      .order('id')
      .range(from, to),
  );
  const keyOf = (userAppId: string | null, { keyword, country }: Term) =>
    [userAppId, normalizeStoreCountry(country, 'apple'), cleanKeyword(keyword)].join(' ');
  const places = new Map(
    rows.map((row) => [
      keyOf(row.user_app_id, row),
      { rank: row.rank, placesGained7d: row.rank_change_7d },
    ]),
  );
  return {
    placeOf: (userAppId: string | null, term: Term): Place =>
      places.get(keyOf(userAppId, term)) ?? { rank: null, placesGained7d: null },
    /** Those under which an app is found without their being in the list. */
    besides(userAppId: string, listed: readonly Term[]): (Term & Place)[] {
      const known = new Set(listed.map((term) => keyOf(userAppId, term)));
      return rows
        .filter((row) => row.user_app_id === userAppId && !known.has(keyOf(userAppId, row)))
        .map(({ keyword, country, rank, rank_change_7d: placesGained7d }) => ({
          ...{ keyword, country, rank, placesGained7d },
        }));
    },
  };
}

type NewCompetitor = {
  /** The store's id: digits, or a package name. */
  storeAppId: string;
  name?: string | null;
  notes?: string | null;
  country: string;
};

/** Answers null for one that is watched already. */
export async function addCompetitor(
  { id, user_id }: OwnApp,
  { storeAppId, name, notes = null, country }: NewCompetitor,
) {
  const isGoogle = isGooglePackageAppId(storeAppId);
  const reading = isGoogle
    ? googlePlay.getOrFetchApp(storeAppId, country)
    : appStore.getOrFetchApp(storeAppId, country, 'iphone', { skipHtml: true });
  const listed = await optional('what the store shows of a competitor', null, reading);
  const insert = getWebSupabase()
    .from('user_app_competitors')
    .insert({
      user_id,
      user_app_id: id,
      // Google Play knows no numbers.
      competitor_app_id: isGoogle ? Date.now() : Number(storeAppId),
      competitor_store_app_id: storeAppId,
      competitor_platform: isGoogle ? 'android' : 'ios',
      competitor_name: name || (listed?.title ?? null),
      competitor_developer: listed?.developer || null,
      competitor_icon_url: listed?.iconUrl ?? null,
      notes,
    })
    .select()
    .single();
  return (await unlessRefused('there already', insert))?.data ?? null;
}
