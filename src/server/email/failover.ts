/** Sends through the first provider, and through the other one while the first can't. */

import { DAY_MS, MINUTE_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import type { EmailProvider, EmailSendResult, OutgoingEmail } from './message.ts';
import { QUOTA_TEXT } from './providers.ts';

export type FailoverDecision = {
  reason: 'quota' | 'unusable' | 'unavailable';
  /** How long the provider is left out afterwards. */
  memoMs: number;
};

/** Cloudflare's for an account or sender that may not send at all. */
const PROVIDER_UNUSABLE_CODES = new Set(['10102', '10103', '10105', '10203', '10207']);

const log = createLogger('Email');

/** Until when a provider is left out, by its name. */
const downUntil = new Map<string, number>();

/** Null keeps to the provider: another would fail too, or the mail may have arrived. */
export function failoverDecision(result: EmailSendResult, now: number): FailoverDecision | null {
  const { ok, error = '', errorCode = '', status, retryable, mayHaveArrived } = result;
  const untilMidnight = DAY_MS - (now % DAY_MS);
  if (ok || mayHaveArrived) return null;
  if (QUOTA_TEXT.test(error)) return { reason: 'quota', memoMs: untilMidnight };
  if (PROVIDER_UNUSABLE_CODES.has(errorCode) || status === 401 || status === 403) {
    return { reason: 'unusable', memoMs: 60 * MINUTE_MS };
  }
  if (status === 429) return { reason: 'quota', memoMs: untilMidnight };
  return retryable ? { reason: 'unavailable', memoMs: 10 * MINUTE_MS } : null;
}

export async function sendWithFailover(
  primary: EmailProvider,
  fallback: EmailProvider | null,
  email: OutgoingEmail,
): Promise<{ result: EmailSendResult; provider: EmailProvider }> {
  const now = Date.now();
  if (fallback && now < (downUntil.get(primary.name) ?? 0)) {
    return { result: await fallback.send(email), provider: fallback };
  }
  const result = await primary.send(email);
  const decision = fallback && failoverDecision(result, now);
  if (!fallback || !decision) return { result, provider: primary };
  const { reason, memoMs } = decision;
  const minutes = Math.round(memoMs / MINUTE_MS);
  log.warn(
    `${primary.name} failing over to ${fallback.name} (${reason}: ${result.error}); skipping ${primary.name} for ${minutes} min`,
  );
  downUntil.set(primary.name, now + memoMs);
  return { result: await fallback.send(email), provider: fallback };
}
