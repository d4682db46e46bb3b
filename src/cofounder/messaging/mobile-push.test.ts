import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { startExpoPush } from '../../../demo/expo-push.ts';
import { pushActionsAwaitingApproval, pushBriefingReady } from './mobile-push.ts';

const { client, clear } = await testDatabase('hosted');
const ownerEmail = 'maya@lanternrow.example';
const phones = await startExpoPush();
for (const [name, value] of Object.entries(phones.variables)) vi.stubEnv(name, value);

const tokenOf = (place: number) => `ExponentPushToken[${place}]`;
const register = (count: number) =>
  client.from('device_push_tokens').insert(
    Array.from({ length: count }, (_, place) => ({
      owner_email: ownerEmail,
      expo_push_token: tokenOf(place),
    })),
  );

beforeEach(async () => {
  await clear();
  phones.notices.length = 0;
  phones.requests.length = 0;
  phones.gone.clear();
});
afterEach(() => setCofounderJobRunner(null));
afterAll(() => phones.close());

const briefing = () =>
  pushBriefingReady({
    ownerEmail,
    reportId: 'a/b',
    appName: 'Tidewatch',
    headline: 'h '.repeat(150),
  });

test('every phone hears of a briefing, and one that is gone is asked no more', async () => {
  await register(250);
  phones.gone.add(tokenOf(0));
  expect(await briefing()).toEqual({ sent: 249, invalidated: 1, failed: 0 });
  expect(phones.requests).toHaveLength(3);
  expect(phones.notices[0]).toMatchObject({
    title: 'Your Tidewatch briefing is ready',
    body: expect.stringMatching(/^(h ){84}h…$/),
    data: { category: 'briefing', reportId: 'a/b', url: '/cofounder/reports/a%2Fb' },
  });
  phones.fail({ status: 400 });
  expect(await briefing()).toEqual({ sent: 149, invalidated: 0, failed: 100 });

  setCofounderJobRunner({ kind: 'local', supports: () => true, trigger: vi.fn() });
  await briefing();
  expect(phones.notices.at(-1)?.data).not.toHaveProperty('url');
});

test('approvals are asked for together, unless the owner doesn’t want to be', async () => {
  await register(1);
  const ask = (...titles: string[]) =>
    pushActionsAwaitingApproval({
      ownerEmail,
      appName: 'Tidewatch',
      actions: titles.map((title) => ({ id: title, title })),
    });
  expect(await ask()).toBeNull();
  await ask('Reply');
  await ask('Reply', 'Rename');
  expect(phones.notices).toMatchObject([
    { title: 'Approval needed · Tidewatch', body: 'Reply', data: { actionId: 'Reply' } },
    { title: '2 actions need your approval · Tidewatch', body: 'Reply · Rename' },
  ]);
  await client
    .from('user_notification_prefs')
    .insert({ owner_email: ownerEmail, push_cofounder_actions: false });
  expect(await ask('Reply')).toBeNull();
  expect(await briefing()).toMatchObject({ sent: 1 });
});
