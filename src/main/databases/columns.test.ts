import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { makeTables } from './columns.ts';

test('a table of an earlier version gains what its script has now, and begins with what is known', () => {
  const db = new DatabaseSync(':memory:');
  makeTables(db, 'CREATE TABLE IF NOT EXISTS keywords (text TEXT PRIMARY KEY)');
  db.exec("INSERT INTO keywords VALUES ('tides')");
  const script = `
    CREATE TABLE IF NOT EXISTS keywords (
      text TEXT PRIMARY KEY, country TEXT NOT NULL DEFAULT 'us', length INTEGER, seen_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS keywords_by_length ON keywords (length);`;
  const fill = { 'keywords.length': 'UPDATE keywords SET length = length(text)' };
  makeTables(db, script, fill);
  const row = { text: 'tides', country: 'us', length: 5, seen_at: null };
  expect(db.prepare('SELECT * FROM keywords').get()).toEqual(row);

  // Filled once: what was changed since stays.
  db.exec('UPDATE keywords SET length = 0');
  makeTables(db, script, fill);
  expect(db.prepare('SELECT * FROM keywords').get()).toEqual({ ...row, length: 0 });
});

test('two processes that open a table of an earlier version together both get its new column', () => {
  const file = path.join(mkdtempSync(path.join(tmpdir(), 'columns-')), 'keywords.db');
  const [one, other] = [new DatabaseSync(file), new DatabaseSync(file)];
  makeTables(one, 'CREATE TABLE keywords (text TEXT)');
  const script = 'CREATE TABLE IF NOT EXISTS keywords (text TEXT, country TEXT, seen_at TEXT)';
  const exec = vi.spyOn(one, 'exec').mockImplementationOnce((sql) => {
    makeTables(other, script);
    one.exec(sql);
  });
  makeTables(one, script);
  exec.mockRestore();
  expect(one.prepare('SELECT text, country, seen_at FROM keywords').all()).toEqual([]);
});

test('rows that came day by day are put side by side, and what belongs to their table stays', () => {
  const db = new DatabaseSync(':memory:');
  db.exec(`
    CREATE TABLE sales (app TEXT, day TEXT, country TEXT, sold REAL, PRIMARY KEY (app, day, country));
    CREATE TABLE written (day TEXT);
    CREATE INDEX sales_by_day ON sales (day);
    CREATE TRIGGER sales_written AFTER INSERT ON sales BEGIN INSERT INTO written VALUES (new.day); END;
    INSERT INTO sales VALUES ('b', '1', 'us', 3), ('a', '1', NULL, 4), ('b', '2', 'us', NULL), (NULL, '2', 'us', 5);
    DELETE FROM written`);
  const script = `
    CREATE TABLE IF NOT EXISTS sales (
      app TEXT NOT NULL, day TEXT NOT NULL, country TEXT NOT NULL DEFAULT '', sold REAL NOT NULL DEFAULT 0,
      refunds REAL, PRIMARY KEY (app, day, country)
    ) WITHOUT ROWID;`;
  makeTables(db, script);
  makeTables(db, script);
  const rows = db.prepare('SELECT app || day || country || sold AS row FROM sales').all();
  expect(rows.map(({ row }) => row)).toEqual(['a14.0', 'b1us3.0', 'b2us0.0']);
  expect(db.prepare('SELECT * FROM written').all()).toEqual([]);
  db.exec("INSERT INTO sales (app, day) VALUES ('c', '3')");
  expect(db.prepare('SELECT day FROM written').get()).toEqual({ day: '3' });
  const names = db
    .prepare('SELECT group_concat(name ORDER BY name) AS names FROM sqlite_schema')
    .get();
  expect(names).toEqual({ names: 'sales,sales_by_day,sales_written,written' });
});
