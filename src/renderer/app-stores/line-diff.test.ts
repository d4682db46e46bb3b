import { expect, test } from 'vitest';
import { buildUnifiedDiff } from './line-diff.ts';

const lines = Array.from({ length: 20 }, (_, place) => `line ${place + 1}`);
const changed = (...numbers: number[]) =>
  lines.map((line, place) => (numbers.includes(place + 1) ? 'other' : line)).join('\n');

test.each([
  ['nothing and nothing', null, undefined, null],
  ['line ends of two systems', 'a\r\nb', 'a\nb', null],
  ['a new text', null, 'a\nb', ['@@ -0,0 +1,2 @@ +a +b']],
  ['a line break at the end', 'a\nb', 'a\nb\n', ['@@ -1,2 +1,2 @@ a -b +b']],
  ['changes six lines apart', lines.join('\n'), changed(5, 12), ['@@ -2,14 +2,14 @@']],
  [
    'changes seven apart',
    lines.join('\n'),
    changed(5, 13),
    ['@@ -2,7 +2,7 @@', '@@ -10,7 +10,7 @@'],
  ],
])('%s', (_name, before, after, hunks) => {
  const marks = { context: '', add: '+', del: '-' };
  const shown = buildUnifiedDiff(before, after)?.hunks.map((hunk) =>
    [hunk.header, ...hunk.lines.map(({ kind, text }) => marks[kind] + text)].join(' '),
  );
  expect(shown?.map((hunk, place) => hunk.slice(0, hunks?.[place]?.length)) ?? null).toEqual(hunks);
});

test('lines are numbered on the side that has them', () => {
  const diff = buildUnifiedDiff(lines.join('\n'), changed(5));
  expect(diff).toMatchObject({ additions: 1, deletions: 1 });
  expect(diff?.hunks[0]?.lines.map(({ oldNo, newNo }) => [oldNo, newNo])).toEqual([
    [2, 2],
    [3, 3],
    [4, 4],
    [5, null],
    [null, 5],
    [6, 6],
    [7, 7],
    [8, 8],
  ]);
});
