/** The keywords for which the owner's apps rank, and those that the owner follows. */

import { allRows } from '#common/all-rows.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { supabase } from '#renderer/data/session.ts';

export type KeywordRanking = TableRow<'app_keyword_rankings'>;
export type TrackedKeyword = TableRow<'user_tracked_keywords'>;

export const MIN_KEYWORD_LENGTH = 2;

/** Of both stores' countries the lists have one form. */
const normalizeCountry = (country: string) => normalizeStoreCountry(country, 'apple');

/** Best first; those that the owner has hidden are among them unless said otherwise. */
export const getStoredKeywordRankings = (
  userAppId: string,
  country = 'us',
  includeDismissed = true,
): Promise<KeywordRanking[]> =>
  allRows((from, to) => {
    const rankings = supabase
      .from('app_keyword_rankings')
      .select()
      .match({ user_app_id: userAppId, country })
      .order('rank')
      .order('id')
      .range(from, to);
    return includeDismissed ? rankings : rankings.eq('is_dismissed', false);
  });

const setDismissed =
  (isDismissed: boolean) =>
  async (userAppId: string, country: string, keywords: readonly string[]): Promise<void> => {
    if (keywords.length === 0) return;
    await supabase
      .from('app_keyword_rankings')
      .update({ is_dismissed: isDismissed })
      .match({ user_app_id: userAppId, country })
      .in('keyword', keywords);
  };

export const dismissKeywordRankings = setDismissed(true);
export const restoreKeywordRankings = setDismissed(false);

/** Newest first; of every app where none is named. */
export const getTrackedKeywords = (
  userId: string,
  userAppIds: readonly string[],
): Promise<TrackedKeyword[]> =>
  allRows((from, to) => {
    const tracked = supabase
      .from('user_tracked_keywords')
      .select()
      .eq('user_id', userId)
      .order('created_at', { ascending: false })
      .order('id')
      .range(from, to);
    return userAppIds.length > 0 ? tracked.in('user_app_id', userAppIds) : tracked;
  });

/** One that is tracked already stays as it is. */
export async function addTrackedKeyword(
  userId: string,
  keyword: string,
  userAppId: string,
  country = 'us',
): Promise<TrackedKeyword> {
  const row = {
    user_id: userId,
    user_app_id: userAppId,
    keyword: normalizeKeyword(keyword),
    country: normalizeCountry(country),
  };
  if (row.keyword.length < MIN_KEYWORD_LENGTH) {
    throw new Error(`Keyword must be at least ${MIN_KEYWORD_LENGTH} characters`);
  }
  const tracked = supabase.from('user_tracked_keywords');
  const added = await unlessRefused('there already', tracked.insert(row).select().single());
  return (added ?? (await tracked.select().match(row).single())).data;
}

/** Without an app, only those that belong to none. */
export async function removeTrackedKeyword(
  userId: string,
  keyword: string,
  userAppId: string | null,
  country = 'us',
): Promise<void> {
  const removal = supabase
    .from('user_tracked_keywords')
    .delete()
    .eq('user_id', userId)
    .eq('keyword', normalizeKeyword(keyword))
    .eq('country', normalizeCountry(country));
  await (userAppId ? removal.eq('user_app_id', userAppId) : removal.is('user_app_id', null));
}
