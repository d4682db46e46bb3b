import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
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
