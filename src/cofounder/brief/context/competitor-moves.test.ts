import { expect, test } from 'vitest';
import { formatCompetitorMoves, movesFrom } from './competitor-moves.ts';

const event = (
  row: string,
  kind: string,
  field: string | null,
  [before, after]: (string | null)[] = [],
  significance = 'low',
) => ({
  user_app_competitor_id: row,
  kind,
  field,
  significance,
  title: `${kind} ${after ?? ''}`.trim(),
  before_value: before ?? null,
  after_value: after ?? null,
  occurred_at: '2026-12-10T08:00:00Z',
});

test('the timeline is told by competitor, without what was only badly read', () => {
  const moves = movesFrom(
    [
      event('a', 'metadata_update', 'subtitle', ['Tides', 'Tides & surf']),
      event('a', 'apple_ads', null, [], 'high'),
      event('b', 'metadata_update', 'keywords', ['tide', '']),
      ...[4, 3, 2, 1].map((version) =>
        event('c', 'version_release', null, ['', `${version}.0`], 'high'),
      ),
      event('c', 'price_change', 'price_cents', ['299', '499'], 'medium'),
      event('gone', 'price_change', 'price_cents', ['299', '499']),
    ],
    new Map(['a', 'b', 'c'].map((id) => [id, { id: `1${id}`, name: id.toUpperCase() }])),
  );
  expect(formatCompetitorMoves(moves).split('\n').slice(1)).toEqual([
    'A (1a) — HIGH significance',
    '    • subtitle: "Tides" → "Tides & surf"',
    '',
    'C (1c) — MEDIUM significance',
    '    • pricing: 2.99 → 4.99',
    '    • released version_release 4.0 on 2026-12-10',
    '    • released version_release 3.0 on 2026-12-10',
    '    • released version_release 2.0 on 2026-12-10',
  ]);
});
