import { beforeEach, expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import {
  formatAppsContextForAsk,
  type PortfolioApp,
  resolveAppFromQuestion,
  scoreAppMatch,
} from './app-context.ts';
import { cleanChatReply } from './chat-reply.ts';
import { formatRecentResults, loadRecentActionOutcomes } from './recent-results.ts';

const { db, client, clear } = await testDatabase();
beforeEach(clear);

const userId = '00000000-0000-4000-8000-000000000001';
const owner = 'ida@example.com';

const app = (listIndex: number, appName: string | null, appId = String(listIndex * 1000)) =>
  ({ appId, appName, developerName: null, isLive: true, listIndex }) satisfies PortfolioApp;

test.each([
  ['How is Sleep going?', 45],
  ['how is sleep sounds pro going', 100 + 70 + 75 - 25],
  ['2. Sleep Sounds Pro', 50 + 80 + 100 + 70 + 50],
  ['2 sleep sounds', 80 + 40 + 50],
  ['What about 2000?', 120],
  ['We got 2.5 stars from a pro', 20],
])('"%s" scores %i', (question, score) => {
  expect(scoreAppMatch(question, app(2, 'Sleep Sounds Pro'))).toBe(score);
});

test('a message finds its app, or stays with the one at hand', async () => {
  expect(await resolveAppFromQuestion(owner, 'Tidewatch?', '7')).toEqual({
    appId: '7',
    appName: null,
    matchedFromQuestion: false,
    apps: [],
  });
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, owner]);
  const rows = [
    { app_id: 1, app_name: 'C++ (Notes) [Pro', created_at: '2025-01-01' },
    { app_id: 2, app_name: 'Tidewatch', created_at: '2025-02-01' },
    { app_id: null, app_name: 'Tidewatch', created_at: '2025-03-01' },
    { app_id: 3, app_name: 'Tidewatch', created_at: '2025-04-01' },
    { app_id: 4, app_name: 'Amber Market', created_at: '2025-05-01' },
    { app_id: 5, app_name: 'Copper Market', created_at: '2025-06-01' },
  ];
  await client.from('user_apps').insert(rows.map((row) => ({ ...row, user_id: userId })));
  const resolve = async (question: string) => {
    const { apps, ...found } = await resolveAppFromQuestion(owner, question, '1');
    expect(apps.map(({ appId, listIndex }) => [appId, listIndex])).toEqual([
      ['1', 1],
      ['2', 2],
      ['3', 3],
      ['4', 4],
      ['5', 5],
    ]);
    return found;
  };
  const first = { appId: '1', appName: 'C++ (Notes) [Pro' };
  expect(await resolve('tidewatch reviews')).toMatchObject({ appId: '2' });
  expect(await resolve('And the notes?')).toEqual({ ...first, matchedFromQuestion: true });
  expect(await resolve('And Copper Market?')).toMatchObject({ appId: '5' });
  for (const question of ['What now?', 'How is the market in Germany?']) {
    expect(await resolve(question)).toEqual({ ...first, matchedFromQuestion: false });
  }
});

test('the model sees the list as the owner does', () => {
  const apps = [app(1, 'Tidewatch'), { ...app(2, null), isLive: false }];
  expect(formatAppsContextForAsk([], '1')).toBe('');
  expect(formatAppsContextForAsk(apps, '2000')).toContain(`
## Your My Apps portfolio
  1. Tidewatch (app_id: 1000, live)
  2. Unnamed (app_id: 2000, not live) ← ACTIVE CONTEXT
ACTIVE app_id for this turn: 2000.`);
  expect(formatAppsContextForAsk(apps, '2000', 'portfolio')).not.toContain('ACTIVE');
});

test('results that are known come before those still measured', async () => {
  const owned = { owner_email: owner, app_id: '1', source_type: 'action' };
  const outcomes = ['too_early', null, 'won', 'lost'];
  const experiments = outcomes.map((_, n) => ({
    ...owned,
    id: `00000000-0000-4000-8000-00000000000${n}`,
    title: `Change ${n}`,
    changed_at: `${isoDaysAgo(n + 1)}T12:00:00Z`,
  }));
  const old = { id: userId.replace('1', '9'), title: 'Old', changed_at: isoDaysAgo(40) };
  await client.from('cofounder_experiments').insert([...experiments, { ...owned, ...old }]);
  const observations = experiments.flatMap(({ id }, n) =>
    outcomes[n]
      ? [
          { experiment_id: id, outcome: outcomes[n], summary: 'now', observed_at: '2026-01-02' },
          { experiment_id: id, outcome: 'neutral', summary: 'then', observed_at: '2026-01-01' },
        ]
      : [],
  );
  await client
    .from('cofounder_experiment_observations')
    .insert(observations.map((row) => ({ ...row, owner_email: owner, app_id: '1' })));

  const rows = await loadRecentActionOutcomes(owner, '1', 4);
  expect(rows.map(({ title }) => title)).toEqual(['Change 2', 'Change 3', 'Change 0', 'Change 1']);
  const lines = formatRecentResults(rows).split('\n- ').slice(1);
  const day = (age: number) => isoDaysAgo(age).slice(5);
  expect(lines).toEqual([
    `Change 2 (${day(3)}) → ✅ worked: now`,
    `Change 3 (${day(4)}) → ❌ underperformed: now`,
    `Change 0 (${day(1)}) → ⏳ too early: now`,
  ]);
  expect(formatRecentResults(rows.slice(3))).toMatch(/→ ⏳ measuring$/);
});

const rest = 'downloads rose by a fifth, and most of it came from search in Germany.';

test.each([
  [`Sure! Here’s the answer: ${rest}`, `D${rest.slice(1)}`],
  [`Here's the rundown:\n\n- ${rest}`, `- ${rest}`],
  [`Hi-res screenshots first: ${rest}`, `Hi-res screenshots first: ${rest}`],
  ['Got it. Thanks!', 'Got it. Thanks!'],
  ['I used `propose_action` to queue it.', 'I used to queue it.'],
  ['Up 20% (`get_daily_downloads` returned 14 rows).', 'Up 20%.'],
  [
    'An asc_review_reply and a `asa_campaign_update`',
    'A review reply and an Apple Ads campaign change',
  ],
  [
    'The ppo_experiment_create waits for your approval, and an engineering_delegate.',
    'The product page experiment waits for your approval, and a task for a coding agent.',
  ],
  ['The field app_name stays.', 'The field app_name stays.'],
])('%s is shown as %s', (answer, shown) => {
  expect(cleanChatReply(answer)).toBe(shown);
});
