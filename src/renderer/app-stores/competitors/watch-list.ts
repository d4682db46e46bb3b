/** The apps that an owner watches beside an own one, and what has changed in their store pages. */

import { type TableRow, unlessRefused } from '#common/database.ts';
import { platformLabel, type StorePlatform, toPersistPlatform } from '#common/store-platform.ts';
import { supabase } from '#renderer/data/session.ts';
import { normalizePlatform } from '#renderer/data/user-apps.ts';

export type Competitor = Omit<
  TableRow<'user_app_competitors'>,
  'competitor_store_app_id' | 'competitor_platform'
> & {
  /** The App Store id, or the Google Play package name. */
  competitor_store_app_id: string;
  competitor_platform: 'ios' | 'android';
  /** With its store where the same app is watched in both. */
  name: string;
  /** Why the last look at its store page failed; null where it didn't. */
  lastError: string | null;
  /** Its store page has been read at least once. */
  isScanned: boolean;
};

export type NewCompetitor = {
  competitorAppId: number;
  competitorStoreAppId: string;
  competitorPlatform: 'ios' | 'android';
  competitorName?: string | null;
  competitorIconUrl?: string | null;
  competitorDeveloper?: string | null;
};

export type CompetitorTimelineEvent = TableRow<'competitor_timeline_events'>;

/** Oldest first. */
export async function getCompetitors(userId: string, userAppId: string): Promise<Competitor[]> {
  const { data } = await supabase
    .from('user_app_competitors')
    .select('*, competitor_track_state(last_error, last_tracked_at)')
    .eq('user_id', userId)
    .eq('user_app_id', userAppId)
    .order('created_at');
  const nameOf = (row: TableRow<'user_app_competitors'>) =>
    row.competitor_name ?? `App ${row.competitor_app_id}`;
  const named = Map.groupBy(data, nameOf);
  const isInBoth = (name: string) =>
    new Set(named.get(name)?.map((row) => row.competitor_platform)).size > 1;
  return data.map(({ competitor_track_state: states, ...row }) => ({
    ...row,
    name: isInBoth(nameOf(row))
      ? `${nameOf(row)} (${platformLabel(normalizePlatform(row.competitor_platform))})`
      : nameOf(row),
    competitor_store_app_id: row.competitor_store_app_id ?? String(row.competitor_app_id),
    competitor_platform: row.competitor_platform === 'android' ? 'android' : 'ios',
    lastError: states.find((state) => state.last_error)?.last_error ?? null,
    isScanned: states.some((state) => state.last_tracked_at),
  }));
}

export async function addCompetitor(
  userId: string,
  userAppId: string,
  added: NewCompetitor,
): Promise<TableRow<'user_app_competitors'>> {
  const inserted = await unlessRefused(
    'there already',
    supabase
      .from('user_app_competitors')
      .insert({
        user_id: userId,
        user_app_id: userAppId,
        competitor_app_id: added.competitorAppId,
        competitor_store_app_id: added.competitorStoreAppId,
        competitor_platform: added.competitorPlatform,
        competitor_name: added.competitorName ?? null,
        competitor_icon_url: added.competitorIconUrl ?? null,
        competitor_developer: added.competitorDeveloper ?? null,
      })
      .select()
      .single(),
  );
  if (!inserted) throw new Error('Competitor already added.');
  return inserted.data;
}

export async function removeCompetitor(userId: string, competitorId: string): Promise<void> {
  await supabase.from('user_app_competitors').delete().eq('user_id', userId).eq('id', competitorId);
}

export type FoundApp = {
  storeId: string;
  title: string;
  developer: string;
  iconUrl: string | null;
};

export const isWatched = (competitors: readonly Competitor[], storeId: string): boolean =>
  competitors.some(
    (one) => one.competitor_store_app_id === storeId || String(one.competitor_app_id) === storeId,
  );

/** Google Play has no numbers: the time of adding stands for one. */
export const competitorFrom = (
  { storeId, title, developer, iconUrl }: FoundApp,
  platform: StorePlatform,
  now: number = Date.now(),
): NewCompetitor => ({
  competitorAppId: platform === 'google' ? now : Number(storeId),
  competitorStoreAppId: storeId,
  competitorPlatform: toPersistPlatform(platform),
  competitorName: title,
  competitorIconUrl: iconUrl,
  competitorDeveloper: developer,
});
