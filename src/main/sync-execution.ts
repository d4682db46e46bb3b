/** Where each local sync does its work. */

import type { SyncSummary } from '#bridge/sync.ts';
import { canSync, capabilityLabel, providerLabel } from '#common/providers.ts';
import { listRevenueCatKeys } from './local-data/revenuecat-keys.ts';
import { syncRevenueCat } from './local-data/revenuecat-sync.ts';
import { failed, type SyncExecutor } from './sync-runner.ts';
import { runSyncInWorker } from './sync-worker/run-in-worker.ts';

export const executeLocalSync: SyncExecutor = async (input, signal) => {
  const { provider, capability } = input;
  if (provider === 'revenuecat' && capability === 'revenue') return syncSavedKeys(signal);
  if (canSync(provider, capability)) return runSyncInWorker(input, signal);
  return failed(
    `This version cannot sync ${providerLabel(provider)} ${capabilityLabel(capability)}.`,
  );
};

async function syncSavedKeys(signal: AbortSignal): Promise<SyncSummary> {
  const keys = await listRevenueCatKeys();
  if (keys.length === 0) return failed('RevenueCat secret key is not saved in Keychain.');
  const { rowsImported, message } = await syncRevenueCat(keys, { signal });
  return { status: 'success', rowsImported, message };
}
