/** The searches that run beside the service's other work, each once however many ask for it. */

import { setTimeout as wait } from 'node:timers/promises';
import { errorMessage } from '#common/error-message.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import {
  type DiscoveryPayload,
  discoverAppKeywords,
  discoverGoogleKeywords,
  hasteOf,
} from '#integrations/keywords/keyword-discovery.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { finishing } from '#server/running-work.ts';
import type { StoreQuery } from './store-query.ts';

const log = createLogger('keyword-searches');

/** What is older is looked up again. */
const FRESH_MS = DAY_MS;
const PATIENCE_MS = 20_000;

const searches = new Map<string, Promise<unknown>>();

/**
 * Answers whether the search goes on: who asks has waited long enough, and finds its result the next time.
 * What is known is fresh where `checkedAt` is of today.
 */
export async function refreshed(
  key: readonly string[],
  checkedAt: string | undefined,
  search: () => Promise<unknown>,
): Promise<boolean> {
  if (checkedAt && Date.parse(checkedAt) > Date.now() - FRESH_MS) return false;
  const name = key.join('\n');
  const running = searches.getOrInsertComputed(name, () =>
    finishing(search()).finally(() => searches.delete(name)),
  );
  const late = wait(PATIENCE_MS, 'late', { ref: false });
  try {
    return (await Promise.race([running, late])) === 'late';
  } catch (error) {
    // An old answer is better than none.
    if (!checkedAt) throw error;
    log.warn('a keyword could not be searched again', error);
    return false;
  }
}

type Discovery = {
  /** The searches that run or wait, each around a theme of its own or with another haste. */
  running: ReturnType<typeof hasteOf>[];
  checked: number;
  /** 0 while the terms are still being gathered. */
  total: number;
  /** Why the last one ended early. */
  failure: string | null;
};

const discoveries = new Map<string, Discovery>();

const keyOf = (appId: string, { platform, country }: StoreQuery) =>
  [platform, country, appId].join(':');

export function discoveryOf(appId: string, store: StoreQuery) {
  const { running = [], ...progress } = discoveries.get(keyOf(appId, store)) ?? {};
  return { discovering: running.length > 0, ...progress };
}

/**
 * The same search isn't started twice, unless an owner now waits for what is only due in the background;
 * another theme waits for its turn.
 */
export function startDiscovery(store: StoreQuery, payload: DiscoveryPayload): void {
  const key = keyOf(payload.appId, store);
  const known = discoveries.get(key);
  const haste = hasteOf(payload);
  if (known?.running.includes(haste) && !payload.themeHint) return;
  const progress = known?.running.length
    ? known
    : { running: [], checked: 0, total: 0, failure: null };
  discoveries.set(key, progress);
  progress.running.push(haste);
  const task = store.platform === 'google' ? discoverGoogleKeywords : discoverAppKeywords;
  const run = task.run({ ...payload, country: store.country }, (checked, total) =>
    Object.assign(progress, { checked, total }),
  );
  finishing(run)
    .catch((error) => {
      log.warn('a search for keywords failed', error);
      progress.failure = errorMessage(error);
    })
    .finally(() => {
      progress.running.splice(progress.running.indexOf(haste), 1);
    });
}

/** What the last quit has cut off goes on: the terms that were searched by then are known. */
export async function resumeDiscoveries(): Promise<void> {
  const { data: cutOff } = await supabase
    .from('keyword_discovery_jobs')
    .select('app_id, country, device')
    .eq('status', 'running');
  for (const { app_id: appId, country, device } of cutOff) {
    startDiscovery({ platform: parseStorePlatform(device), country }, { appId });
  }
}
