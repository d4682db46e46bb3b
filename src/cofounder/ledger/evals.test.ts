import { expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { buildEvalsSummary } from './evals.ts';

const { client } = await testDatabase();
const owner_email = 'maya@lanternrow.example';

test('each change counts by its newest verdict, within the days and apps that are asked for', async () => {
  const changes = [
    { kind: 'ads', days: 1, verdicts: ['too_early', 'won'] },
    { kind: 'ads', days: 2, verdicts: ['lost'] },
    { kind: 'ads', days: 3, verdicts: ['won'] },
    { kind: 'release', days: 4, verdicts: ['inconclusive'] },
    { kind: 'release', days: 5, verdicts: [] },
    { kind: 'release', days: 100, verdicts: ['won'] },
  ];
  for (const { kind, days, verdicts } of changes) {
    const change = { owner_email, app_id: '1', kind, changed_at: isoDaysAgo(days) };
    const { data } = await client
      .from('cofounder_experiments')
      .insert({ ...change, source_type: 'action', source_external_id: String(days) })
      .select('id')
      .single();
    for (const [place, outcome] of verdicts.entries()) {
      const observed_at = `2026-01-0${place + 1}`;
      await client
        .from('cofounder_experiment_observations')
        .insert({ owner_email, app_id: '1', experiment_id: data.id, outcome, observed_at });
    }
  }
  expect(await buildEvalsSummary(owner_email, ['1'])).toMatchObject({
    windowDays: 90,
    total: 5,
    decided: 4,
    tooEarly: 1,
    won: 2,
    lost: 1,
    winRatePct: 67,
    byCategory: [
      { category: 'ads', total: 3, won: 2, winRatePct: 67 },
      { category: 'release', total: 2, won: 0, winRatePct: null },
    ],
    rows: [{ outcome: 'won' }, { outcome: 'lost' }, {}, {}, { outcome: null, summary: null }],
  });
  expect(await buildEvalsSummary(owner_email, null, 1000)).toMatchObject({
    windowDays: 365,
    total: 6,
  });
  expect((await buildEvalsSummary(owner_email, [])).total).toBe(0);
});
