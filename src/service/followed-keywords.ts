/** Where apps stand for the terms that are followed, looked up once a day: a change needs two readings. */

import { parseStorePlatform } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { readKeywordRanks } from '#integrations/keywords/app-store-keywords.ts';
import { checkKeyword, findWatchedApp } from '#integrations/keywords/keyword-check.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { finishing } from '#server/running-work.ts';

/** The start belongs to the owner. */
const FIRST_ROUND_MS = HOUR_MS / 6;
const FRESH_MS = 24 * HOUR_MS;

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
  const { data } = await supabase
    .from('user_tracked_keywords')
    .select('keyword, country, is_active, user_apps!inner(app_id, store_app_id, platform)');
  const active = data.filter((row) => row.is_active !== false);
  const followed = Map.groupBy(active, ({ country, user_apps: app }) =>
    [app.platform, app.store_app_id ?? app.app_id, country ?? 'us'].join(' '),
  );
  for (const rows of followed.values()) {
    const [{ country, user_apps: app }] = rows as [(typeof rows)[0]];
    const storeAppId = app.store_app_id ?? String(app.app_id);
    const watched = await findWatchedApp(
      parseStorePlatform(app.platform),
      storeAppId,
      country ?? 'us',
    );
    const keywords = rows.map(({ keyword }) => keyword);
    const readings = await readKeywordRanks(watched, 2, keywords);
    const fresh = new Set(
      readings
        .filter(({ scrapedAt }) => Date.parse(scrapedAt) > Date.now() - FRESH_MS)
        .map(({ keyword }) => keyword),
    );
    for (const keyword of keywords) {
      if (!fresh.has(keyword)) await finishing(checkKeyword(watched, keyword));
    }
  }
}
