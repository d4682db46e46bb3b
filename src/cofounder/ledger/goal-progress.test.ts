import { afterAll, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { createCompany } from '../../../demo/company.ts';
import { startRevenueCat } from '../../../demo/revenuecat.ts';
import { recordGoalProgress } from './goal-progress.ts';
import { createGoal, listGoals } from './goals.ts';

const { client } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const revenueCat = await startRevenueCat(createCompany({ days: 40, apps: 2 }), 1);
afterAll(async () => {
  setStoreAccountSource(null);
  vi.unstubAllEnvs();
  await revenueCat.close();
});

test('a goal for the MRR of all apps keeps its measure while a project cannot be read', async () => {
  for (const [name, value] of Object.entries(revenueCat.variables)) vi.stubEnv(name, value);
  const accounts = revenueCat.projects.map(({ id, name, secretKey }) => ({
    ...{ projectId: id, projectName: name, secretKey },
  }));
  setStoreAccountSource({
    storeAccounts: async () => accounts as never,
    storeConnections: async () => [],
  });
  const userId = crypto.randomUUID();
  await client.from('user_apps').insert({
    user_id: userId,
    app_id: 1,
    app_name: 'Tidewatch',
    platform: 'ios',
    product_group_id: crypto.randomUUID(),
  });
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  const day = { user_id: userId, app_apple_id: '1', metric_date: isoDaysAgo(1) };
  await client.from('asc_daily_metrics').insert(day);
  await client.from('asc_subscription_metrics_daily').insert({ ...day, mrr_usd: 59 });
  const aim = { metric: 'mrr', targetValue: 900_000, deadline: isoDaysAgo(-90) } as const;
  await createGoal({ ownerEmail, scope: 'portfolio', ...aim });
  const valueAfterBriefing = async () => {
    cache.clear();
    await recordGoalProgress({ ownerEmail, appId: '1', report: { health: {} } as never });
    return (await listGoals(ownerEmail))[0]?.currentValue;
  };
  const whole = await valueAfterBriefing();
  expect(whole).toBeGreaterThan(59);
  revenueCat.fail({ on: `${revenueCat.projects[1]?.id}/charts`, status: 500, times: 99 });
  expect(await valueAfterBriefing()).toBe(whole);
  revenueCat.fail({ on: '/charts', status: 500, times: 99 });
  expect(await valueAfterBriefing()).toBe(whole);
  setStoreAccountSource({ storeAccounts: async () => [], storeConnections: async () => [] });
  expect(await valueAfterBriefing()).toBe(59);
});
