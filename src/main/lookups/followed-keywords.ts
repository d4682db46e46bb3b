/** The search terms that the owner's pages list, with the apps' places, for whatever answers without a page. */

import type { HostedService } from '#bridge/hosted-service.ts';
import { allRows } from '#common/all-rows.ts';
import { databaseOf } from '#common/database.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { loadDatabaseClient } from '#main/account/database-client.ts';

export type FollowedKeyword = {
  appName: string;
  keyword: string;
  country: string;
  /** Null for one under which the app isn't found, or hasn't been looked for yet. */
  rank: number | null;
  placesGained7d: number | null;
  /** Put into the list by the owner; the app was found under the others. */
  isTracked: boolean;
};

type Account = {
  hostedService: Pick<HostedService, 'databaseUrl' | 'databaseKey'>;
  accessToken: () => Promise<string>;
};

/** Those of one row of the owner's apps, or of all; the owner's own come first, each best first. */
export async function readFollowedKeywords(
  { hostedService, accessToken }: Account,
  rowId: string | null,
): Promise<FollowedKeyword[]> {
  const { createClient } = await loadDatabaseClient();
  const { databaseUrl, databaseKey } = hostedService;
  const account = databaseOf(createClient(databaseUrl, databaseKey, { accessToken }));
  const { data: apps } = await account.from('user_apps').select('id, app_name');
  const names = new Map(apps.map((app) => [app.id, app.app_name ?? '']));
  const ids = rowId ? [rowId] : [...names.keys()];
  const [tracked, ranked] = await Promise.all([
    allRows((from, to) =>
      account
        .from('user_tracked_keywords')
        .select('user_app_id, keyword, country')
        .in('user_app_id', ids)
        .order('created_at', { ascending: false })
        .order('id')
        .range(from, to),
    ),
    allRows((from, to) =>
      account
        .from('app_keyword_rankings')
        .select('user_app_id, keyword, country, rank, rank_change_7d')
        .in('user_app_id', ids)
        .eq('is_dismissed', false)
        .order('rank')
        .order('id')
        .range(from, to),
    ),
  ]);
  const keywords = new Map<string, FollowedKeyword>();
  const listed = [
    ...tracked.map((row) => ({ ...row, rank: null, rank_change_7d: null, isTracked: true })),
    ...ranked.map((row) => ({ ...row, isTracked: false })),
  ];
  for (const { user_app_id: id, rank, rank_change_7d: placesGained7d, ...row } of listed) {
    const keyword = normalizeKeyword(row.keyword) || row.keyword;
    const country = normalizeStoreCountry(row.country, 'apple');
    const key = [id, country, keyword].join(' ');
    const isTracked = keywords.get(key)?.isTracked ?? row.isTracked;
    const appName = names.get(id ?? '') ?? '';
    keywords.set(key, { appName, keyword, country, rank, placesGained7d, isTracked });
  }
  const place = ({ rank }: FollowedKeyword) => rank ?? Number.POSITIVE_INFINITY;
  return [...keywords.values()].sort(
    (one, other) =>
      Number(other.isTracked) - Number(one.isTracked) || (place(one) < place(other) ? -1 : 1),
  );
}
