import { expect, test } from 'vitest';
import type { SyncRun } from '#bridge/sync.ts';
import { formatSyncRunSummary } from './sync-run-note.tsx';

const result = (message: string, rows?: number) => JSON.stringify({ message, rows });

test.each([
  { name: 'no message', message: null, words: '4,321 rows' },
  { name: 'a short sentence', message: 'a'.repeat(80), words: 'a'.repeat(80) },
  { name: 'a long sentence', message: 'a'.repeat(81), words: '4,321 rows' },
  { name: 'a broken record', message: '{"rows": 12', words: '4,321 rows' },
  {
    name: 'a record with a short sentence',
    message: result('b'.repeat(100), 1234),
    words: 'b'.repeat(100),
  },
  {
    name: 'a record with a long sentence',
    message: result('b'.repeat(101), 1234),
    words: '1,234 rows imported',
  },
  { name: 'a record without rows', message: result('b'.repeat(101)), words: '4,321 rows' },
])('$name', ({ message, words }) => {
  expect(formatSyncRunSummary({ message, rowsImported: 4321 } as SyncRun)).toBe(words);
});
