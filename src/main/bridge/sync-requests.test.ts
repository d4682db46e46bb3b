import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { ConnectorStatus } from '#bridge/connector.ts';
import type { LocalConnectorServer } from '#main/connector/connector-lifecycle.ts';
import { openDesktopDatabase } from '#main/databases/desktop-database.ts';
import type { LocalSyncs } from '#main/syncs/local-syncs.ts';
import type { Desktop } from '#shell/desktop.ts';
import { syncRequests } from './sync-requests.ts';

test('a routing choice holds here also when the hosted service refuses it', async () => {
  const database = openDesktopDatabase(
    path.join(mkdtempSync(path.join(tmpdir(), 'routing-')), 'orvanta.db'),
  );
  const told: unknown[] = [];
  const { setRoutingPreference, getRoutingMode } = syncRequests({
    database,
    syncs: {} as LocalSyncs,
    desktop: {} as Desktop,
    connector: {} as LocalConnectorServer,
    overview: () => database.getOverview({ state: 'stopped' } as ConnectorStatus),
    mirrorRouting: async (choice) => {
      told.push(choice);
      throw new Error('Plan too small');
    },
  });
  const choice = { provider: 'dataforseo', capability: 'seo', mode: 'local' } as const;
  expect(await setRoutingPreference(choice)).not.toHaveProperty('routingSyncError');
  expect(told).toEqual([]);

  const reply = await setRoutingPreference({ ...choice, accessToken: 'T' });
  expect(reply.routingSyncError).toBe('Plan too small');
  expect(reply.preference).not.toHaveProperty('accessToken');
  const errors = reply.overview.syncRuns.filter((run) => run.status === 'error');
  expect(errors).toMatchObject([{ provider: 'dataforseo', message: 'Plan too small' }]);
  expect(await getRoutingMode('dataforseo', 'seo')).toBe('local');
  database.close();
});
