/** The database client against plain SQL on the same engine, and the engine's start. */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createLocalSupabaseClient } from '#server/database/client.ts';
import { loadLocalSchema, openEmbeddedDatabase } from '#server/database/local-database.ts';
import type { Figure } from '../scripts/bench.ts';

const ROWS_SQL = `
insert into asc_daily_metrics (user_id, app_apple_id, metric_date, app_name, downloads, revenue)
select md5((n % 3)::text)::uuid, (1000 + n % 3)::text, date '2024-01-01' + n / 3, 'Lumen', n % 500, n % 90
from generate_series(0, 2999) n`;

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

export default async function benchmark(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  const open = () => openEmbeddedDatabase(path.join(folder, 'data'), loadLocalSchema());
  try {
    const first = await open();
    await first.db.exec(ROWS_SQL);
    await first.db.close();
    const start = performance.now();
    const { db } = await open();
    const secondStart = (performance.now() - start) / 1000;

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
    await db.close();
    return [
      { name: 'a row by its key, against plain SQL', value: byKey, unit: 'times', limit: 3 },
      { name: '1,000 rows, against plain SQL', value: thousand, unit: 'times', limit: 0.8 },
      { name: 'second start of the embedded database', value: secondStart, unit: 's', limit: 1 },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
