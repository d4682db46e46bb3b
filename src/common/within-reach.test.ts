import { expect, test } from 'vitest';
import { withinReach } from './within-reach.ts';

const rows = (count: number) =>
  Array.from({ length: count }, (_, place) => `row ${place} `.repeat(9));

test('an answer that no model would take keeps its beginning, and says what is missing', () => {
  const small = { totals: { downloads: 7 }, rows: rows(60) };
  expect(withinReach(small)).toEqual({ answer: small, leftOut: null });

  const large = { ...small, apps: rows(300), rows: rows(1800) };
  const { answer, leftOut } = withinReach(large);
  const { length } = JSON.stringify(answer);
  expect(length).toBeLessThanOrEqual(60_000);
  expect(length).toBeGreaterThan(59_000);
  expect(answer).toMatchObject({ totals: small.totals, apps: large.apps });
  expect(leftOut).toMatch(/ it has the first \d+ of 1,800 rows\. /);

  const list = withinReach(large.rows);
  expect(list.answer).toEqual(large.rows.slice(0, (list.answer as string[]).length));
  expect(list.leftOut).toContain(' of 1,800 entries.');
});
