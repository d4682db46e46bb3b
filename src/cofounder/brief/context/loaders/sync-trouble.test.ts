import { beforeEach, expect, test, vi } from 'vitest';
import type { StoreAccount } from '#common/store-accounts.ts';
import {
  ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE,
  ASC_API_KEY_SCOPE_USER_MESSAGE,
} from '#integrations/app-store-connect/client/sync-errors.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { startAppStoreConnect } from '../../../../../demo/app-store-connect.ts';
import { createCompany } from '../../../../../demo/company.ts';
import { gapCause, loadSyncTrouble } from './sync-trouble.ts';

const service = await startAppStoreConnect(createCompany({ days: 20 }));
for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);

function failWith(message: string) {
  const startedAt = new Date().toISOString();
  const sync = { capability: 'analytics', status: 'error', startedAt, message, succeededAt: null };
  const account = { ...service.credentials, savedAt: null, syncs: [sync] };
  setStoreAccountSource({
    storeAccounts: async () => [account as unknown as StoreAccount],
    storeConnections: async () => [],
  });
}
const load = () => loadSyncTrouble('maya@lanternrow.example', 'apple');

beforeEach(() => () => setStoreAccountSource(null));

test.each([
  ['App Store Connect did not answer in time.', 'Orvanta-side, retried', []],
  [
    'Apple did not accept your App Store Connect API key. Check it in Settings.',
    'API key rejected — the owner fix',
    ['API key rejected (blocks sales)'],
  ],
  [
    'The clock of this computer seems to be wrong, so App Store Connect refuses it.',
    'computer clock wrong — the owner fix',
    ['computer clock wrong (blocks sales)'],
  ],
  [
    ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE,
    'API key role too weak — the owner fix',
    ['API key role too weak (blocks App Analytics)'],
  ],
])('%s', async (message, reason, fixes) => {
  failWith(message);
  const { cause, gapReason, ownerFixes } = await load();
  expect(cause).toBe(`the sync fails: ${message}`);
  expect(gapReason).toContain(reason);
  expect(ownerFixes.map((line) => line.split(':')[0])).toEqual(
    fixes.map((fix) => `Owner fix — ${fix}`),
  );
});

test('a refused request is the owner’s task once the key is refused again', async () => {
  failWith(ASC_API_KEY_SCOPE_USER_MESSAGE);
  expect(await load()).toMatchObject({
    gapReason: expect.stringContaining('Orvanta-side bug'),
    ownerFixes: [],
  });
  service.fail({ on: '/v1/salesReports', status: 403, times: 3 });
  expect(await load()).toMatchObject({
    gapReason: expect.stringContaining('API key role too weak'),
    ownerFixes: [expect.stringContaining('(blocks sales)')],
  });
});

test('a store that publishes nothing is not the fault of a sync that works', () => {
  const now = new Date().toISOString();
  expect(gapCause(null, now)).toContain('nothing newer has been published there');
  expect(gapCause('No answer.', now)).toBe('the sync fails: No answer.');
  expect(gapCause(null, '2026-01-01T00:00:00Z')).toBeUndefined();
});
