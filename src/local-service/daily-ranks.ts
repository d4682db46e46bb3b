/**
 * Where apps stand for the terms in their owners' lists, looked up once a day: a change needs two
 * readings.
 */

import { allRows } from '#common/all-rows.ts';
import type { TableRow } from '#common/database.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { DAY_MS, HOUR_MS, isWithin } from '#common/times.ts';
import { type RankReading, readKeywordRanks } from '#integrations/keywords/app-store-keywords.ts';
import {
  findWatchedApp,
  keepRanks,
  type WatchedApp,
} from '#integrations/keywords/keyword-check.ts';
import { measureKeyword } from '#integrations/keywords/keyword-metrics.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { finishing } from '#server/running-work.ts';

/** The start belongs to the owner. */
const FIRST_ROUND_MS = HOUR_MS / 6;
const FRESH_MS = DAY_MS;
const FOLLOWED_DAYS = 30;

const log = createLogger('followed-keywords');

export function keepRanksFresh(): void {
  const round = async () => {
    try {
      await measureFollowedKeywords();
    } catch (error) {
      log.warn('the ranks of this round are left for the next one', error);
    }
    setTimeout(round, HOUR_MS).unref();
  };
  setTimeout(round, FIRST_ROUND_MS).unref();
}

/** One after another, so that whoever searches a store meanwhile needn't wait. */
export async function measureFollowedKeywords(): Promise<void> {
  const { data: apps } = await supabase
    .from('user_apps')
    .select('id, app_id, store_app_id, platform');
  const buildOf = new Map(apps.map((app) => [app.id, app]));
  const lists = Map.groupBy(await listedTerms(), ({ userAppId, country }) =>
    [userAppId, country].join(' '),
  );
  const due: DueTerm[] = [];
  for (const terms of lists.values()) {
    const app = buildOf.get(terms[0]?.userAppId ?? '');
    if (app) due.push(...(await optional('ranks that are due', [], dueOfList(app, terms))));
  }
  // A store that can't be read keeps nobody from the other one: the others of such a list wait.
  const waiting = new Set<WatchedApp>();
  for (const alike of Map.groupBy(due, searchOf).values()) {
    const followers = alike.filter(({ app }) => !waiting.has(app));
    const [first] = followers;
    if (!first) continue;
    try {
      const { platform, country } = first.app;
      const measured = await finishing(measureKeyword(platform, first.keyword, country));
      for (const { app, keyword } of followers) {
        await finishing(keepRanks(app, keyword, measured));
      }
    } catch (error) {
      log.warn(`no ranks for "${first.keyword}"`, error);
      for (const { app } of followers) waiting.add(app);
    }
  }
}

type DueTerm = { app: WatchedApp; keyword: string };

/** Several apps may follow the same one. */
const searchOf = ({ app, keyword }: DueTerm) => [app.platform, app.country, keyword].join(' ');

type Build = Pick<TableRow<'user_apps'>, 'app_id' | 'store_app_id' | 'platform'>;

/** The terms of one app in one country. */
async function dueOfList(app: Build, terms: readonly ListedTerm[]): Promise<DueTerm[]> {
  const [{ country }] = terms as [ListedTerm];
  const storeAppId = app.store_app_id ?? String(app.app_id);
  const watched = await findWatchedApp(parseStorePlatform(app.platform), storeAppId, country);
  const readings = await readKeywordRanks(watched, FOLLOWED_DAYS);
  return [...dueTerms(terms, readings)].map((keyword) => ({ app: watched, keyword }));
}

type ListedTerm = { userAppId: string; keyword: string; country: string; isHidden: boolean };

/** Those that the owners have chosen come before those under which their apps were found. */
async function listedTerms(): Promise<ListedTerm[]> {
  const { data: tracked } = await supabase
    .from('user_tracked_keywords')
    .select('user_app_id, keyword, country, is_active')
    .order('created_at');
  const ranked = await allRows((from, to) =>
    supabase
      .from('app_keyword_rankings')
      .select('user_app_id, keyword, country, is_dismissed')
      .order('rank')
      .order('id')
      .range(from, to),
  );
  return [
    ...tracked.filter((row) => row.is_active !== false).map((row) => termOf(row, false)),
    ...ranked.map((row) => termOf(row, row.is_dismissed)),
  ];
}

const termOf = (
  row: { user_app_id: string | null; keyword: string; country: string | null },
  isHidden: boolean,
): ListedTerm => ({
  userAppId: row.user_app_id ?? '',
  keyword: row.keyword,
  country: row.country ?? 'us',
  isHidden,
});

/** An app that is no longer found under a term leaves that list, and may be found again. */
function dueTerms(terms: readonly ListedTerm[], readings: readonly RankReading[]): Set<string> {
  const { hidden = [], shown = [] } = Object.groupBy(terms, (term) =>
    term.isHidden ? 'hidden' : 'shown',
  );
  const found = readings.filter(({ rank }) => rank !== null);
  const measured = readings.filter(({ scrapedAt }) => isWithin(FRESH_MS, scrapedAt));
  return keywordsOf(shown)
    .union(keywordsOf(found).difference(keywordsOf(hidden)))
    .difference(keywordsOf(measured));
}

const keywordsOf = (rows: readonly { keyword: string }[]) =>
  new Set(rows.map(({ keyword }) => keyword));
