import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { watchWrittenDays, writeDays } from './written-days.ts';

test('days written in bulk are counted as by their triggers, and those outside keep their stamps', () => {
  const db = new DatabaseSync(':memory:');
  db.exec('CREATE TABLE spend (metric_date TEXT, amount REAL)');
  watchWrittenDays(db);
  const add = (...days: string[]) => {
    for (const day of days) db.prepare('INSERT INTO spend VALUES (?, 1)').run(day);
  };
  const written = () =>
    db
      .prepare(
        'SELECT day, row_count AS "rows", CAST(stamp AS TEXT) AS stamp FROM written_days ORDER BY day',
      )
      .all() as {
      day: string;
      rows: number;
      stamp: string;
    }[];
  add('2026-01-01', '2026-01-02', '2026-01-02', '2026-01-03');
  const before = written();
  const window = { from: '2026-01-02', to: '2026-01-04' };
  writeDays(db, ['spend'], window, () => {
    db.exec("DELETE FROM spend WHERE metric_date >= '2026-01-02'");
    add('2026-01-03', '2026-01-04', '2026-01-04');
  });
  add('2026-01-04');
  const after = written();
  expect(after.map(({ day, rows }) => [day, rows])).toEqual([
    ['2026-01-01', 1],
    ['2026-01-02', 0],
    ['2026-01-03', 1],
    ['2026-01-04', 3],
  ]);
  const kept = after.filter(({ stamp }) => before.some((one) => one.stamp === stamp));
  expect(kept.map(({ day }) => day)).toEqual(['2026-01-01']);
});
