import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import type { ExternalAction } from '#common/action-schemas.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { buildScorecard, filterSemanticDuplicateActions } from './action-history.ts';

const { db, client, clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
const ownerEmail = 'maya@lanternrow.example';

beforeEach(clear);
afterAll(models.close);

async function propose(payload: ExternalAction, status = 'applied'): Promise<string> {
  const { data } = await client
    .from('cofounder_actions')
    .insert({
      owner_email: ownerEmail,
      app_id: '1',
      fingerprint: crypto.randomUUID(),
      action_type: payload.type,
      payload,
      status,
    })
    .select('id')
    .single();
  return data.id;
}

const issue = (title: string): ExternalAction => ({ type: 'linear_issue', title, description: '' });

test.each([
  ['nothing that was compared', {}, {}, 'pending', null],
  [
    'a small test in the store',
    { revenue7d: 10 },
    { revenue7d: 5, conversionImprovement: 0.01 },
    'negative',
    'revenue $-5.00 | CVR +1.0% (A/B)',
  ],
  [
    'a clear one',
    { revenue7d: 10 },
    { revenue7d: 5, conversionImprovement: 0.02 },
    'positive',
    'revenue $-5.00 | CVR +2.0% (A/B)',
  ],
  [
    'half a dollar',
    { revenue7d: 10, downloads7d: 0 },
    { revenue7d: 10.5, downloads7d: 1 },
    'positive',
    'revenue +$0.50 | downloads +100.0%',
  ],
  [
    'a better score alone',
    { asoScore: 60 },
    { asoScore: 71, downloads7d: 4 },
    'neutral',
    'ASO 60 → 71',
  ],
  [
    'a change that was judged to be chance',
    { revenue7d: 10 },
    { revenue7d: 7.04 },
    'neutral',
    'revenue $-2.96',
    'no measurable change: 100 downloads a day before and after it',
  ],
])(
  'the scorecard with %s',
  async (_, before, after, direction, measuredOutcome, verdict?: string) => {
    const action_id = await propose(issue('Fix the alarm'));
    const episode = { owner_email: ownerEmail, app_id: '1', summary: '', action_id };
    await client.from('cofounder_memory_episodes').insert({
      ...episode,
      metric_before: before,
      metric_after: after,
      observed_outcome: verdict ?? null,
    });
    const { totals, recent } = await buildScorecard({ ownerEmail });
    expect(recent).toMatchObject([{ direction, measuredOutcome }]);
    expect(totals).toMatchObject({ applied: 1, measured: direction === 'pending' ? 0 : 1 });
  },
);

test('the scorecard counts all proposals of its days', async () => {
  await db.exec(`insert into cofounder_actions
      (owner_email, app_id, action_type, payload, status, fingerprint, created_at)
    select '${ownerEmail}', n % 60, 'linear_issue', '{"type": "linear_issue", "title": "Fix it"}',
      case n % 10 when 0 then 'applied' when 1 then 'rejected' else 'proposed' end, n,
      now() - n / 60 * interval '1 day'
    from generate_series(0, 1799) n`);
  const { totals, byType, recent } = await buildScorecard({ ownerEmail });
  expect(totals).toMatchObject({ proposed: 1440, applied: 180, rejected: 180 });
  expect(byType).toMatchObject([{ applied: 180 }]);
  expect(recent).toHaveLength(20);
  const ofSeat = await buildScorecard({ ownerEmail, appIds: ['1', '10'], windowDays: 7 });
  expect(ofSeat.totals).toMatchObject({ proposed: 0, applied: 7, rejected: 7 });
});

test('a proposal that says the same as a recent one is left out', async () => {
  await propose(issue('Fix the alarm of the tide widget'), 'rejected');
  await propose(issue('Translate the listing'), 'superseded');
  await propose({ type: 'github_issue', title: 'Speed up the start', body: '' });
  const same = issue('Fix the alarm of the tide widget!');
  const others = [issue('Translate the listing'), issue('Speed up the start')];
  const filter = () =>
    filterSemanticDuplicateActions({
      ownerEmail,
      appId: '1',
      actions: [same, ...others, others[0] as ExternalAction],
    });
  expect(await filter()).toEqual({
    kept: [...others, others[0]],
    skipped: [
      {
        action: same,
        reason:
          'Semantically duplicates a recent rejected action (100% similar): "Fix the alarm of the tide widget"',
      },
    ],
  });
  const log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  models.openai.fail({ status: 500, times: 3 });
  expect((await filter()).skipped).toMatchObject([{ action: same }]);
  log.mockRestore();
});
