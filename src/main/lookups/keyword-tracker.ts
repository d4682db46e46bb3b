/**
 * Watches where apps stand in the stores' own search results. Nothing runs by itself: a check happens
 * when somebody asks for it.
 */

import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import type {
  KeywordRankData,
  KeywordRankPage,
  KeywordRankSort,
  KeywordRefresh,
  LocalKeywordDetails,
  LocalKeywordRow,
  NewTrackedKeyword,
  RankCheck,
  RankedApp,
} from '#bridge/keyword-tracker.ts';
import type { FoundApp } from '#common/api/keywords.ts';
import { errorMessage } from '#common/error-message.ts';
import { atMost } from '#common/in-turn.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { rankIn, searchKeyword } from '#integrations/keywords/keyword-search.ts';
import type { StoreRequest } from '#integrations/store-data/store-access.ts';
import { makeTables } from '#main/databases/columns.ts';
import { getDb, inTransaction } from '#main/databases/connector-store.ts';
import { invalidateConnectorStorageStats } from '#main/databases/storage-statistics.ts';

const RANKED_APPS_LIMIT = 50;
const HISTORY_LIMIT = 90;
const REFRESH_CONCURRENCY = 4;

const TABLES = `
CREATE TABLE IF NOT EXISTS local_tracked_keywords (
  id TEXT PRIMARY KEY,
  app_store_id TEXT NOT NULL,
  platform TEXT NOT NULL,
  app_name TEXT,
  keyword TEXT NOT NULL,
  country TEXT NOT NULL,
  created_at TEXT NOT NULL,
  UNIQUE (app_store_id, platform, keyword, country)
);
CREATE TABLE IF NOT EXISTS local_keyword_rank_snapshots (
  id TEXT PRIMARY KEY,
  tracked_id TEXT NOT NULL,
  rank INTEGER,
  result_count INTEGER,
  checked_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_local_kw_snapshots_tracked
  ON local_keyword_rank_snapshots (tracked_id, checked_at DESC);
CREATE INDEX IF NOT EXISTS idx_local_kw_snapshots_checked ON local_keyword_rank_snapshots (checked_at);
CREATE TABLE IF NOT EXISTS local_keyword_ranked_apps (
  tracked_id TEXT NOT NULL,
  rank INTEGER NOT NULL,
  store_app_id TEXT NOT NULL,
  title TEXT,
  developer TEXT,
  icon_url TEXT,
  rating REAL,
  reviews INTEGER,
  PRIMARY KEY (tracked_id, rank)
);`;

const createTables = (db: DatabaseSync) => makeTables(db, TABLES);
const trackerDb = () => getDb('keyword', createTables);

type TrackedKeyword = Pick<
  LocalKeywordRow,
  'id' | 'appStoreId' | 'platform' | 'appName' | 'keyword' | 'country'
>;

const TRACKED = `SELECT id, app_store_id AS appStoreId, platform, app_name AS appName, keyword, country
  FROM local_tracked_keywords`;

export function addTrackedKeyword(input: NewTrackedKeyword): void {
  const keyword = normalizeKeyword(input.keyword);
  if (!keyword) throw new Error('Keyword is required.');
  trackerDb()
    .prepare(
      `INSERT INTO local_tracked_keywords VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (app_store_id, platform, keyword, country) DO NOTHING`,
    )
    .run(
      randomUUID(),
      input.appStoreId?.trim() ?? '',
      input.platform === 'google' ? 'google' : 'apple',
      input.appName?.trim() || null,
      keyword,
      normalizeStoreCountry(input.country, 'apple'),
      new Date().toISOString(),
    );
  invalidateConnectorStorageStats();
}

export function removeTrackedKeyword(id: string): boolean {
  const db = trackerDb();
  invalidateConnectorStorageStats();
  return inTransaction(db, () => {
    db.prepare('DELETE FROM local_keyword_rank_snapshots WHERE tracked_id = ?').run(id);
    db.prepare('DELETE FROM local_keyword_ranked_apps WHERE tracked_id = ?').run(id);
    return db.prepare('DELETE FROM local_tracked_keywords WHERE id = ?').run(id).changes > 0;
  });
}

/** Several apps may be watched for the same search: the store is asked once. */
async function check(
  alike: readonly TrackedKeyword[],
  checkedAt: string,
  haste: StoreRequest['haste'],
): Promise<void> {
  const [{ platform, keyword, country }] = alike as [TrackedKeyword];
  const search = await searchKeyword(platform, keyword, country, { haste });
  const { resultCount, apps } = search;
  for (const { id, appStoreId } of alike) {
    store(id, { checkedAt, rank: rankIn(search, appStoreId), resultCount }, apps);
    // Dozens of apps would keep pages waiting.
    await setImmediate();
  }
}

const searchOf = ({ platform, keyword, country }: TrackedKeyword) =>
  [platform, country, keyword].join(' ');

function store(
  trackedId: string,
  { rank, resultCount, checkedAt }: RankCheck,
  apps: readonly FoundApp[],
) {
  const db = trackerDb();
  inTransaction(db, () => {
    // It may have been removed while the store was asked.
    const isThere = db.prepare('SELECT 1 FROM local_tracked_keywords WHERE id = ?').get(trackedId);
    if (!isThere) return;
    db.prepare('INSERT INTO local_keyword_rank_snapshots VALUES (?, ?, ?, ?, ?)').run(
      randomUUID(),
      trackedId,
      rank,
      resultCount,
      checkedAt,
    );
    db.prepare('DELETE FROM local_keyword_ranked_apps WHERE tracked_id = ?').run(trackedId);
    const insert = db.prepare(
      'INSERT INTO local_keyword_ranked_apps VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
    );
    for (const [place, app] of apps.slice(0, RANKED_APPS_LIMIT).entries()) {
      const { appId, title, developer, iconUrl, rating, reviews } = app;
      insert.run(trackedId, place + 1, appId, title, developer, iconUrl, rating, reviews);
    }
  });
}

/** Of all refreshes that run. */
let progress: KeywordRankData['refresh'] = null;

/**
 * The stores answer so many searches a minute: thousands of keywords take hours. Those that were checked longest
 * ago come first, so that a refresh that was cut off goes on with the others.
 */
export async function refreshKeywordRanks(appStoreId?: string): Promise<KeywordRefresh> {
  const where = appStoreId === undefined ? '' : 'WHERE app_store_id = ?';
  const values = appStoreId === undefined ? [] : [appStoreId.trim()];
  const tracked = trackerDb()
    .prepare(
      `${TRACKED} ${where} ORDER BY (SELECT max(checked_at) FROM local_keyword_rank_snapshots
         WHERE tracked_id = local_tracked_keywords.id), created_at DESC`,
    )
    .all(...values) as TrackedKeyword[];
  const checkedAt = new Date().toISOString();
  const inPlace = atMost(REFRESH_CONCURRENCY);
  const failures: string[] = [];
  const mine = { done: 0, total: tracked.length };
  progress ??= { done: 0, total: 0 };
  const whole = progress;
  whole.total += mine.total;
  await Promise.all(
    [...Map.groupBy(tracked, searchOf).values()].map((alike) =>
      inPlace(async () => {
        try {
          await check(alike, checkedAt, 'soon');
        } catch (error) {
          failures.push(...alike.map(() => errorMessage(error)));
        }
        mine.done += alike.length;
        whole.done += alike.length;
      }),
    ),
  );
  if (whole.done === whole.total) progress = null;
  const failed = failures.length;
  const [failure = null] = failures;
  return { refreshed: mine.total - failed, failed, total: mine.total, failure };
}

/** Fails when the store can't be asked now. */
export async function refreshTrackedKeyword(id: string): Promise<void> {
  const tracked = trackerDb().prepare(`${TRACKED} WHERE id = ?`).get(id) as
    | TrackedKeyword
    | undefined;
  if (tracked) await check([tracked], new Date().toISOString(), 'now');
}

const CHECKS_OF = `FROM local_keyword_rank_snapshots WHERE tracked_id = tracked.id
  ORDER BY checked_at DESC LIMIT 1`;

const NEWEST_FIRST = 'created_at DESC, place DESC';

/** Only those that `condition` leaves are looked up. */
const ranksOf = (condition: string, order = NEWEST_FIRST) => `
  SELECT tracked.id, app_store_id AS appStoreId, platform, app_name AS appName, keyword, country,
    latest.rank AS currentRank, latest.result_count AS resultCount, checked_at AS lastCheckedAt,
    (SELECT rank ${CHECKS_OF} OFFSET 1) AS previousRank
  FROM (SELECT rowid AS place, * FROM local_tracked_keywords ${condition}) AS tracked
  LEFT JOIN local_keyword_rank_snapshots AS latest ON latest.rowid = (SELECT rowid ${CHECKS_OF})
  ORDER BY ${order}`;

const SORTED_BY: Readonly<Record<KeywordRankSort, string>> = {
  added: 'created_at',
  keyword: 'keyword',
  app: 'app_name COLLATE NOCASE',
  store: 'platform',
  rank: 'currentRank',
  change: 'previousRank - currentRank',
  pool: 'resultCount',
  lastCheck: 'lastCheckedAt',
};

const IS_FOUND = `instr(lower(keyword || ' ' || coalesce(app_name, '')), lower(:search))`;

/** Of all apps unless some are named. */
export function readKeywordRanks(
  appStoreIds: readonly string[] | null,
  { search = '', offset = 0, limit = -1, sort }: KeywordRankPage & { limit?: number } = {},
): LocalKeywordRow[] {
  const ids = appStoreIds && JSON.stringify(appStoreIds);
  const found = `WHERE (:ids IS NULL OR app_store_id IN (SELECT value FROM json_each(:ids))) AND ${IS_FOUND}`;
  const page = 'LIMIT :limit OFFSET :offset';
  return trackerDb()
    .prepare(
      sort
        ? ranksOf(found, `${orderOf(sort)} ${page}`)
        : ranksOf(`${found} ORDER BY created_at DESC, rowid DESC ${page}`),
    )
    .all({ ids, search, limit, offset }) as LocalKeywordRow[];
}

function orderOf({ key, isDescending }: NonNullable<KeywordRankPage['sort']>): string {
  const value = SORTED_BY[key];
  return `${value} IS NULL, ${value} ${isDescending ? 'DESC' : 'ASC'}, ${NEWEST_FIRST}`;
}

const PAGE_ROWS = 50;

export function getKeywordRankData({
  search = '',
  offset = 0,
  sort,
}: KeywordRankPage = {}): KeywordRankData {
  const { rowCount, lastRefreshedAt } = trackerDb()
    .prepare(
      `SELECT (SELECT count(*) FROM local_tracked_keywords WHERE ${IS_FOUND}) AS rowCount,
         (SELECT max(checked_at) FROM local_keyword_rank_snapshots) AS lastRefreshedAt`,
    )
    .get({ search }) as Pick<KeywordRankData, 'rowCount' | 'lastRefreshedAt'>;
  const icon = trackerDb().prepare(
    `SELECT icon_url AS iconUrl FROM local_keyword_ranked_apps
     WHERE tracked_id = ? AND store_app_id = ?`,
  );
  const page = { search, offset, limit: PAGE_ROWS, ...(sort && { sort }) };
  const rows = readKeywordRanks(null, page).map((row) => {
    const found = icon.get(row.id, row.appStoreId) as { iconUrl: string | null } | undefined;
    return { ...row, iconUrl: found?.iconUrl ?? null };
  });
  return { rows, rowCount, lastRefreshedAt, refresh: progress };
}

/** Thousands of keywords are searched and sorted in another process, which knows of no refresh here. */
export const withRefresh = (read: KeywordRankData): KeywordRankData => ({
  ...read,
  refresh: progress,
});

export function getTrackedKeyword(id: string): LocalKeywordDetails | null {
  const db = trackerDb();
  const row = db.prepare(ranksOf('WHERE id = ?')).get(id) as LocalKeywordRow | undefined;
  if (!row) return null;
  const newest = db
    .prepare(
      `SELECT checked_at AS checkedAt, rank, result_count AS resultCount
       FROM local_keyword_rank_snapshots WHERE tracked_id = ? ORDER BY checked_at DESC LIMIT ?`,
    )
    .all(id, HISTORY_LIMIT) as RankCheck[];
  const { checks } = db
    .prepare('SELECT COUNT(*) AS checks FROM local_keyword_rank_snapshots WHERE tracked_id = ?')
    .get(id) as { checks: number };
  const rankedApps = db
    .prepare(
      `SELECT rank, store_app_id AS storeAppId, title, developer, icon_url AS iconUrl, rating, reviews
       FROM local_keyword_ranked_apps WHERE tracked_id = ? ORDER BY rank`,
    )
    .all(id) as RankedApp[];
  return { ...row, checks, history: newest.toReversed(), rankedApps };
}
