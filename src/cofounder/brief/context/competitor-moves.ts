/** What the competitors that an owner watches have changed in their store listings lately. */

import type { TableRow } from '#common/database.ts';
import { clipText } from '#common/short-text.ts';
import { timeDaysAgo } from '#common/times.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import type { BriefedApp } from './owner-conversations.ts';

export type CompetitorMove = {
  /** The store's id. */
  competitorId: string;
  competitorName: string;
  changes: string[];
  significance: 'low' | 'medium' | 'high';
};

type TimelineEvent = Pick<
  TableRow<'competitor_timeline_events'>,
  | 'user_app_competitor_id'
  | 'kind'
  | 'field'
  | 'significance'
  | 'title'
  | 'before_value'
  | 'after_value'
  | 'occurred_at'
>;

/** The id is the store's. */
type WatchedName = { id: string; name: string };

type WebDatabase = NonNullable<ReturnType<typeof tryGetWebSupabase>>;

const RECENT_DAYS = 14;
const MAX_EVENTS = 100;
const MAX_RELEASES = 3;
const MAX_TEXT_CHARS = 80;
const MAX_DESCRIPTION_CHARS = 1500;

export async function loadCompetitorMoves(
  { ownerEmail, appId }: BriefedApp,
  country: string,
): Promise<CompetitorMove[]> {
  const web = tryGetWebSupabase();
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!web || !app) return [];
  const [{ data: events }, watched] = await Promise.all([
    web
      .from('competitor_timeline_events')
      .select(
        'user_app_competitor_id, kind, field, significance, title, before_value, after_value, occurred_at',
      )
      .match({ user_app_id: app.id, country: country.toLowerCase() })
      .gte('occurred_at', timeDaysAgo(RECENT_DAYS))
      .order('occurred_at', { ascending: false })
      .limit(MAX_EVENTS),
    loadWatched(web, app.id),
  ]);
  return movesFrom(events, watched);
}

/** By the ids of their rows. */
async function loadWatched(web: WebDatabase, userAppId: string): Promise<Map<string, WatchedName>> {
  const { data } = await web
    .from('user_app_competitors')
    .select('id, competitor_app_id, competitor_store_app_id, competitor_name')
    .eq('user_app_id', userAppId);
  const names = data.map((row) => {
    const id = row.competitor_store_app_id ?? String(row.competitor_app_id);
    return [row.id, { id, name: row.competitor_name ?? `App ${id}` }] as const;
  });
  return new Map(names);
}

/** What the store page of a watched app said when it was last read; null for one that isn't watched. */
export async function loadCompetitorDetail(
  { ownerEmail, appId }: Pick<BriefedApp, 'ownerEmail' | 'appId'>,
  country: string,
  competitorId: string,
) {
  const web = tryGetWebSupabase();
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  const watched = web && app ? [...(await loadWatched(web, app.id))] : [];
  const [rowId, competitor] = watched.find(([, { id }]) => id === competitorId) ?? [];
  if (!web || !rowId || !competitor) return null;
  const { data: page } = await web
    .from('competitor_track_snapshots')
    .select(
      'capture_date, developer, subtitle, keywords, version, rating, review_count, price_cents, currency, description',
    )
    .match({ user_app_competitor_id: rowId, country: country.toLowerCase() })
    .order('capture_date', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!page) return { ...competitor, note: 'Its store page has not been read yet.' };
  const { capture_date: readOn, review_count: reviewCount, price_cents: cents, ...texts } = page;
  const description = clipText(page.description ?? '', MAX_DESCRIPTION_CHARS);
  const price = cents === null ? null : cents / 100;
  return { ...competitor, readOn, ...texts, reviewCount, price, description };
}

/** The events come newest first. */
export function movesFrom(
  events: readonly TimelineEvent[],
  watched: ReadonlyMap<string, WatchedName>,
): CompetitorMove[] {
  const byCompetitor = Map.groupBy(events, (event) => event.user_app_competitor_id);
  return [...byCompetitor].flatMap(([rowId, own]) => {
    const competitor = watched.get(rowId);
    const isRelease = ({ kind }: TimelineEvent) => kind === 'version_release';
    const changes = [
      ...own.filter((event) => !isRelease(event) && event.kind !== 'apple_ads').flatMap(changeOf),
      ...own
        .filter(isRelease)
        .slice(0, MAX_RELEASES)
        .flatMap(({ title, occurred_at: at }) =>
          title ? [`released ${title} on ${at.slice(0, 10)}`] : [],
        ),
    ];
    if (!competitor || changes.length === 0) return [];
    // Every release counts as high, and most bring nothing.
    const weights = own.map((event) => (isRelease(event) ? 'low' : event.significance));
    const significance = weights.includes('high')
      ? 'high'
      : weights.includes('medium')
        ? 'medium'
        : 'low';
    const { id: competitorId, name: competitorName } = competitor;
    return [{ competitorId, competitorName, changes, significance }];
  });
}

/** A text that one of the readings lacks may just not have been read. */
function changeOf({ field, before_value, after_value }: TimelineEvent): string[] {
  const before = before_value?.trim();
  const after = after_value?.trim();
  if (!field || !before || !after) return [];
  const quoted = (text: string) => `"${text.slice(0, MAX_TEXT_CHARS)}"`;
  if (field !== 'price_cents') {
    return [`${field.replaceAll('_', ' ')}: ${quoted(before)} → ${quoted(after)}`];
  }
  const price = (cents: string) => (Number(cents) / 100).toFixed(2);
  return [`pricing: ${price(before)} → ${price(after)}`];
}

export function formatCompetitorMoves(moves: readonly CompetitorMove[]): string {
  if (moves.length === 0) return '';
  const texts = moves.map(({ competitorId, competitorName, significance, changes }) =>
    [
      `${competitorName} (${competitorId}) — ${significance.toUpperCase()} significance`,
      ...changes.map((change) => `    • ${change}`),
    ].join('\n'),
  );
  return `## 📡 Competitor Moves (last ${RECENT_DAYS} days)\n${texts.join('\n\n')}`;
}
