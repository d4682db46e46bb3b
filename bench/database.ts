/** The database client against plain SQL on the same engine, and the engine's start. */

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { isoDaysAgo } from '#common/days.ts';
import { createLocalSupabaseClient } from '#server/database/client.ts';
import { openEmbeddedDatabase } from '#server/database/local-database.ts';
import { loadLocalSchema } from '#server/database/migrations.ts';
import type { Figure } from '../scripts/bench.ts';

const ROWS_SQL = `
insert into asc_daily_metrics (user_id, app_apple_id, metric_date, app_name, downloads, revenue)
select md5((n % 3)::text)::uuid, (1000 + n % 3)::text, date '2024-01-01' + n / 3, 'Lumen', n % 500, n % 90
from generate_series(0, 2999) n`;

/** 90 days of an ad account that meets 2,200 search terms a day. */
const SEARCH_TERMS_SQL = `
insert into apple_ads_search_term_daily_metrics
  (owner_email, metric_date, campaign_id, search_term, country_or_region, taps, installs, spend)
select 'ida@example.com', current_date - day, 'c' || term % 20, 'term ' || term, 'US', 5, term % 2, 3.5
from generate_series(0, 89) day, generate_series(1, 2222) term`;

const KEY = { user_id: 'cfcd2084-95d5-65ef-66e7-dff9f98764da', app_apple_id: '1000' };
const DAY = '2024-03-01';

type Work = () => PromiseLike<unknown>;

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

/** Takes turns, so that a busy machine slows both; the median leaves out what disturbed one. */
async function ratio(work: Work, baseline: Work, rounds: number): Promise<number> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds * 1.2; round += 1) {
    for (const [index, run] of [work, baseline].entries()) {
      const start = performance.now();
      await run();
      // The first rounds only warm up.
      if (round >= rounds * 0.2) times[index]?.push(performance.now() - start);
    }
  }
  return median(times[0]) / median(times[1]);
}

/** In a process of its own, which has the engine still to load. */
function secondsToOpen(dataDir: string): number {
  const program = `
    const { openEmbeddedDatabase } = await import('#server/database/local-database.ts');
    const { loadLocalSchema } = await import('#server/database/migrations.ts');
    const start = performance.now();
    const { db } = await openEmbeddedDatabase(process.argv[1], loadLocalSchema());
    console.log((performance.now() - start) / 1000);
    await db.close();`;
  const options = ['--input-type=module', '-e', program, dataDir];
  const cwd = path.resolve(import.meta.dirname, '..');
  return Number(execFileSync(process.execPath, options, { cwd, encoding: 'utf8' }));
}

export default async function benchmark(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  const open = () => openEmbeddedDatabase(path.join(folder, 'data'), loadLocalSchema());
  try {
    const first = await open();
    await first.db.exec(ROWS_SQL);
    await first.db.close();
    // The quickest is the one that nothing else on the machine slowed down.
    const start = Math.min(...[1, 2, 3].map(() => secondsToOpen(path.join(folder, 'data'))));

    const { db } = await open();
    const client = createLocalSupabaseClient({ db });
    const metrics = () => client.from('asc_daily_metrics').select('*');
    const byKey = await ratio(
      () =>
        metrics()
          .match({ ...KEY, metric_date: DAY })
          .single()
          .throwOnError(),
      () =>
        db.query(
          'select * from asc_daily_metrics where user_id = $1 and app_apple_id = $2 and metric_date = $3',
          [KEY.user_id, KEY.app_apple_id, DAY],
        ),
      1000,
    );
    const thousand = await ratio(
      () => metrics().match(KEY).limit(1000).throwOnError(),
      () =>
        db.query(
          'select * from asc_daily_metrics where user_id = $1 and app_apple_id = $2 limit 1000',
          [KEY.user_id, KEY.app_apple_id],
        ),
      60,
    );
    await db.exec(SEARCH_TERMS_SQL);
    const terms: number[] = [];
    for (let round = 0; round < 10; round += 1) {
      const asked = performance.now();
      await client
        .rpc('apple_ads_search_term_sums', {
          p_owner_email: 'ida@example.com',
          p_from: isoDaysAgo(90),
          p_campaign_ids: null,
          p_is_wasteful: round % 2 === 1,
          p_limit: 30,
        })
        .throwOnError();
      terms.push(performance.now() - asked);
    }
    await db.close();
    return [
      { name: '200,000 rows of search terms', value: Math.min(...terms), unit: 'ms', limit: 150 },
      { name: 'a row by its key, against plain SQL', value: byKey, unit: 'times', limit: 2.5 },
      { name: '1,000 rows, against plain SQL', value: thousand, unit: 'times', limit: 0.5 },
      { name: 'second start of the embedded database', value: start, unit: 's', limit: 0.8 },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
