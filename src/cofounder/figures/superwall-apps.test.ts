import { afterAll, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { createCompany } from '../../../demo/company.ts';
import { startSuperwall } from '../../../demo/superwall.ts';
import { attachedSuperwallAppIdsForProduct } from './superwall-apps.ts';

const { db, client } = await testDatabase();
const company = createCompany({ days: 2 });
const superwall = await startSuperwall(company);
for (const [name, value] of Object.entries(superwall.variables)) vi.stubEnv(name, value);
afterAll(async () => {
  setStoreAccountSource(null);
  vi.unstubAllEnvs();
  await superwall.close();
});

test('a product has the applications that its builds are linked to, else those with its ids', async () => {
  const { ownerEmail } = company;
  const userId = crypto.randomUUID();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const both = company.apps.find((app) => app.packageName);
  const shared = { user_id: userId, product_group_id: 'both', is_live: true };
  await client.from('user_apps').insert([
    { ...shared, app_id: 1, platform: 'ios', store_app_id: both?.appleId ?? '' },
    { ...shared, app_id: 2, platform: 'android', store_app_id: both?.packageName ?? '' },
    { ...shared, app_id: 3, platform: 'ios', product_group_id: 'other', superwall_app_ids: ['9'] },
  ]);
  const idsOf = (appId: string) => attachedSuperwallAppIdsForProduct(ownerEmail, appId);
  expect([await idsOf('1'), await idsOf('3'), await idsOf('4')]).toEqual([[], ['9'], []]);

  const account = { secretKey: superwall.apiKey, savedAt: null, syncs: [] };
  setStoreAccountSource({ storeAccounts: async () => [account], storeConnections: async () => [] });
  const found = await idsOf('1');
  expect(found).toEqual([5100 + (both?.index ?? 0), 5200 + (both?.index ?? 0)].map(String));
  expect(await idsOf('2')).toEqual(found);

  await client
    .from('user_apps')
    .update({ superwall_app_ids: ['7', '7'] })
    .eq('app_id', 2);
  expect(await idsOf('1')).toEqual(['7']);
});
