/** What all replicas know of providers whose platform key failed a moment ago. */

import { errorMessage } from '#common/error-message.ts';
import { LLM_PROVIDER_IDS, type LlmProviderId } from '#common/llm-providers.ts';
import { createLogger } from '#node/logger.ts';
import { getRedis } from '#server/redis.ts';
import type { FailedRun } from './billing-alert.ts';
import type { ProviderFailure } from './provider-failures.ts';

const DOWN_KEY_PREFIX = 'orvanta:llm-down:';
const DOWN_SECONDS = 15 * 60;
const ALERT_KEY_PREFIX = 'orvanta:llm-billing-alert:';
const ALERT_SECONDS = 60 * 60;

const log = createLogger('cofounder:models');

/** The next runs try these last. None without a store that the replicas share. */
export async function getDownProviders(): Promise<Set<LlmProviderId>> {
  const redis = getRedis();
  if (!redis) return new Set();
  try {
    const marks = await redis.mget(LLM_PROVIDER_IDS.map((provider) => DOWN_KEY_PREFIX + provider));
    return new Set(LLM_PROVIDER_IDS.filter((_, place) => marks[place] !== null));
  } catch (error) {
    log.warn(`getDownProviders failed: ${errorMessage(error)}`);
    return new Set();
  }
}

/**
 * For platform keys alone: an owner's own key says nothing about the next owner's run. Of an unpaid bill
 * the operators hear, once an hour.
 */
export async function reportPlatformProviderFailure(
  provider: LlmProviderId,
  failure: ProviderFailure,
  run: FailedRun,
): Promise<void> {
  const redis = getRedis();
  if (!redis) return;
  try {
    await redis.set(DOWN_KEY_PREFIX + provider, failure.kind, 'EX', DOWN_SECONDS);
    if (failure.kind !== 'billing') return;
    const isFirst = await redis.set(ALERT_KEY_PREFIX + provider, '1', 'EX', ALERT_SECONDS, 'NX');
    if (!isFirst) return;
    const { sendBillingAlert } = await import('./billing-alert.ts');
    await sendBillingAlert(provider, failure, run);
  } catch (error) {
    log.warn(`reportPlatformProviderFailure failed: ${errorMessage(error)}`);
  }
}
