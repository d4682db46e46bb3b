import { afterAll, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startAppleAds } from '../../../../demo/apple-ads.ts';
import { createCompany } from '../../../../demo/company.ts';
import { saveAppleAdsCredentials } from '../../apple-ads/access/credential-store.ts';
import { planAppleAdsSyncs, syncOneAppleAdsUser } from './figures-sync.ts';

const { db, client } = await testDatabase('hosted');
const company = createCompany({ days: 100, apps: 2, countries: 2 });
const apple = await startAppleAds(company);
for (const [name, value] of Object.entries(apple.variables)) vi.stubEnv(name, value);
afterAll(() => apple.close());

const { ownerEmail } = company;

async function stored() {
  const levels = ['campaign', 'keyword', 'search_term'].map(
    (level) => `select '${level}' as level, count(distinct metric_date)::int as days, count(*)::int
      as rows, round(sum(spend))::int as spend from apple_ads_${level}_daily_metrics`,
  );
  return (await db.query<{ days: number; spend: number }>(levels.join(' union all '))).rows;
}

test('an owner’s newest figures replace those of the last time, and a refusal leaves them', async () => {
  await saveAppleAdsCredentials({ ownerEmail, ...apple.credentials });
  expect(await planAppleAdsSyncs()).toEqual([ownerEmail]);
  expect(await syncOneAppleAdsUser(ownerEmail)).toBeNull();
  const first = await stored();
  expect(first).toMatchObject([{ days: 89 }, { days: 89 }, { days: 89 }]);
  expect(first.every(({ spend }) => spend > 0)).toBe(true);
  const { data } = await client.from('apple_ads_credentials').select().single();
  expect(data).toMatchObject({
    ads_sync_status: 'success',
    ads_last_synced_date: isoDaysAgo(1),
  });
  expect(await planAppleAdsSyncs()).toEqual([]);

  await syncOneAppleAdsUser(ownerEmail);
  expect(await stored()).toEqual(first);

  apple.fail({ on: 'reports', status: 403, times: 9 });
  const tomorrow = Date.now() + 24 * 3_600_000;
  expect(await planAppleAdsSyncs(tomorrow)).toEqual([ownerEmail]);
  expect(await syncOneAppleAdsUser(ownerEmail)).toBeTruthy();
  expect(await stored()).toEqual(first);
  expect(await planAppleAdsSyncs(Date.now() + 3 * 3_600_000)).toEqual([]);
});
