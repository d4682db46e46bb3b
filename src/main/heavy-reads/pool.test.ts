import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, expect, test, vi } from 'vitest';

// The store's folder is settled when its module loads.
vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'reads-')));
const { closeConnectorStore, DB_PATHS } = await import('#main/databases/connector-store.ts');
const { appleAdsDb } = await import('#main/datasets/apple-ads/tables.ts');
const { endHeavyReads, readElsewhere } = await import('./pool.ts');

afterAll(endHeavyReads);

const window = { from: '2026-01-01', to: '2026-01-31' };

test('reads of the pool see what was just written, page by page', async () => {
  const db = appleAdsDb();
  const add = db.prepare(`INSERT INTO apple_ads_keyword_daily_metrics
    (metric_date, campaign_id, campaign_name, keyword_id, keyword, spend)
    VALUES ('2026-01-02', 'c1', 'Tides', ?, ?, ?)`);
  for (let spend = 1; spend <= 5; spend += 1) add.run(`k${spend}`, `surf ${spend}`, spend);
  const page = (query: object) =>
    readElsewhere('adsIntelligence', [{ ...window, offset: 1, limit: 2, ...query }]);
  expect(await page({})).toMatchObject({
    rows: [{ name: 'surf 4' }, { name: 'surf 3' }],
    rowCount: 5,
    totals: { spend: 15 },
  });
  add.run('k6', 'moon', 6);
  expect(await page({})).toMatchObject({ rows: [{ spend: 5 }, { spend: 4 }], rowCount: 6 });
  expect(await page({ search: 'SURF' })).toMatchObject({ rows: [{ spend: 4 }, { spend: 3 }] });
  const ended = endHeavyReads();
  expect(await page({})).toMatchObject({ rowCount: 6 });
  await ended;
});

test('a failure comes with its own words, and an aborted read makes room for the next', async () => {
  await expect(readElsewhere('adsIntelligence', [null as never])).rejects.toThrow(/null/);

  closeConnectorStore();
  const held = new DatabaseSync(DB_PATHS.monetization);
  held.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE');
  const controllers = [new AbortController(), new AbortController()];
  const reads = controllers.map(({ signal }) =>
    readElsewhere('adsIntelligence', [window], signal).catch((error: Error) => error.message),
  );
  const next = readElsewhere('adsIntelligence', [window]);
  for (const controller of controllers) controller.abort();
  expect(await Promise.all(reads)).toEqual(
    Array(2).fill('The figures could not be read to their end. Please try again.'),
  );
  held.exec('ROLLBACK');
  held.close();
  expect(await next).toMatchObject({ rowCount: 6 });
});
