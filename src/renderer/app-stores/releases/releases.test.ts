import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import {
  getAppVersions,
  proposeRelease,
  releaseVersion,
  revertVersion,
  updateVersion,
  versionStatusKey,
} from '../app-versions-store.ts';

const OWNER = crypto.randomUUID();
const APP = crypto.randomUUID();
const { client, clear } = await testDatabase();
beforeEach(clear);

vi.mock('#renderer/data/session.ts', () => ({
  get supabase() {
    return client;
  },
  getOwnerIdentity: () => ({ ownerUserId: OWNER, ownerEmail: 'maya@example.com' }),
}));
vi.mock('#renderer/data/api/call.ts', () => ({
  callApi: async () => {
    throw new Error('No hosted service');
  },
}));

const listed = (listing: object) =>
  client
    .from('app_store_listings')
    .insert({ user_app_id: APP, country: 'us', listing, synced_at: new Date().toISOString() });
const texts = ({ title, subtitle, description }: Awaited<ReturnType<typeof proposeRelease>>) => [
  title,
  subtitle,
  description,
];

test('a new release takes up the open draft and keeps what was written there', async () => {
  await listed({ title: 'Tides', subtitle: 'Old', description: 'Sea.' });
  const first = await proposeRelease(APP, { targetDate: '2026-03-05', country: 'US' });
  expect(first).toMatchObject({ version_number: 1, notes: 'New draft from live baseline' });
  expect(texts(first)).toEqual(['Tides', 'Old', 'Sea.']);
  await updateVersion(first.id, { subtitle: 'Mine' });

  // The store shows other texts by now, and no longer tells the description.
  await listed({ title: 'Tides & Surf', subtitle: 'New' });
  const second = await proposeRelease(APP, {});
  expect(second).toMatchObject({ id: first.id, target_date: null });
  expect(texts(second)).toEqual(['Tides & Surf', 'Mine', 'Sea.']);
  expect(texts(await proposeRelease(APP, { replacesWritten: true }))[1]).toBe('New');

  await releaseVersion(first.id);
  expect((await proposeRelease(APP, {})).version_number).toBe(2);
  expect(await getAppVersions(APP)).toHaveLength(2);
});

test('each state allows only its own changes', async () => {
  const { id } = await proposeRelease(APP, {});
  await expect(revertVersion(id)).rejects.toThrow("isn't released any more");
  expect((await releaseVersion(id)).released_at).not.toBeNull();
  await expect(updateVersion(id, { title: 'Late' })).rejects.toThrow("isn't a draft any more");
  expect(await revertVersion(id)).toMatchObject({ status: 'draft', released_at: null });
});

test.each([
  ['draft', '2026-03-06', 'scheduled'],
  ['draft', '2026-03-05', 'draft'],
  ['draft', null, 'draft'],
  ['released', '2026-03-06', 'released'],
] as const)('a %s for %s shows as %s on March 5', (status, target_date, shown) => {
  const version = { status, target_date, created_at: '2026-03-01T00:00:00Z' };
  expect(versionStatusKey(version, new Date(2026, 2, 5, 23, 59))).toBe(shown);
});
