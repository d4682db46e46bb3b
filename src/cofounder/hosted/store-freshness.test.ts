import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { saveAscCredentials } from '#integrations/app-store-connect/credentials.ts';
import { saveGooglePlayCredentials } from '#integrations/google-play/credentials.ts';
import { decideSync } from '#integrations/sync-health/cloud-syncs.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startAppStoreConnect } from '../../../demo/app-store-connect.ts';
import { createCompany } from '../../../demo/company.ts';
import { startExchangeRates } from '../../../demo/exchange-rates.ts';
import { startGooglePlay } from '../../../demo/google-play.ts';
import { ensureFreshStoreData } from './store-freshness.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 20, countries: 1 });
const apple = await startAppStoreConnect(company);
const google = await startGooglePlay(company);
const rates = await startExchangeRates();
for (const service of [apple, google, rates]) {
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
}
afterAll(() => Promise.all([apple.close(), google.close(), rates.close()]));

const owner = company.ownerEmail;
const PLATFORMS = ['apple', 'google'] as const;

beforeEach(async () => {
  await clear();
  for (const service of [apple, google]) service.recover();
  await db.query('insert into auth.users (email) values ($1)', [owner]);
});

async function connect() {
  const { serviceAccountJson, reportsBucket } = google;
  await saveAscCredentials({ ...apple.credentials, ownerEmail: owner });
  await saveGooglePlayCredentials({ ownerEmail: owner, serviceAccountJson, reportsBucket });
  // The newest days are enough here.
  const known = { needs_full_resync: false };
  await client.from('integration_sync_health').update(known).eq('owner_email', owner);
}

test.each(PLATFORMS)(
  '%s: old figures are fetched before a brief, new ones serve',
  async (platform) => {
    expect(await ensureFreshStoreData(owner, platform)).toMatchObject({ outcome: 'not_connected' });
    await connect();
    expect(await ensureFreshStoreData(owner, platform)).toMatchObject({
      platform,
      ...{ outcome: 'synced', lastSyncedAt: null },
    });
    const table = platform === 'apple' ? 'asc_daily_metrics' : 'google_play_daily_metrics';
    const { data } = await client
      .from(table)
      .select('metric_date')
      .eq('metric_date', company.lastDay);
    expect(data.length).toBeGreaterThan(0);
    expect(await ensureFreshStoreData(owner, platform)).toMatchObject({ outcome: 'fresh' });
  },
);

async function stateOf(platform: 'apple' | 'google') {
  const asc = await client.from('asc_credentials').select().single();
  const play = await client.from('google_play_credentials').select().single();
  return platform === 'apple'
    ? { attempt: asc.data.last_sync_attempt_at, isRunning: asc.data.sync_status === 'syncing' }
    : {
        attempt: play.data.last_analytics_sync_attempt_at,
        isRunning: play.data.analytics_sync_status === 'running',
      };
}

test.each(PLATFORMS)('%s: the brief waits for no slow or broken store', async (platform) => {
  await connect();
  const store = platform === 'apple' ? apple : google;
  store.fail({ status: 400, delayMs: 300, times: 1000 });
  const late = await ensureFreshStoreData(owner, platform, { budgetMs: 100 });
  expect(late).toMatchObject({ outcome: 'timed_out' });
  await expect.poll(async () => (await stateOf(platform)).attempt).not.toBeNull();
  expect(await ensureFreshStoreData(owner, platform)).toMatchObject({
    outcome: 'skipped',
    detail: 'a sync was attempted in the last 2h',
  });
  // It goes on behind the brief.
  const isRunning = async () => (await stateOf(platform)).isRunning;
  await expect.poll(isRunning, { timeout: 10_000 }).toBe(false);
});

const now = Date.parse('2026-03-10T12:00:00Z');
const ago = (hours: number) => new Date(now - hours * 3_600_000).toISOString();

test.each([
  { synced: ago(19.99), attempted: null, decision: 'fresh' },
  { synced: ago(-1), attempted: null, decision: 'fresh' },
  { synced: ago(20), attempted: ago(1), decision: 'cooldown' },
  { synced: ago(20), attempted: ago(2), decision: 'sync' },
  { synced: null, attempted: null, decision: 'sync' },
  { synced: 'long ago', attempted: '', decision: 'sync' },
])('synced $synced, attempted $attempted: $decision', ({ synced, attempted, decision }) => {
  expect(decideSync({ lastSyncedAt: synced, lastAttemptAt: attempted }, now)).toBe(decision);
});
