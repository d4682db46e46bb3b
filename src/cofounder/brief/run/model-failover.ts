/** The models that one briefing is thought out with; the run's timeline tells when another takes over. */

import { knownTimeZone, localDay } from '#common/time-zones.ts';
import type { FailedRun } from '../../models/billing-alert.ts';
import { reportPlatformProviderFailure } from '../../models/down-providers.ts';
import { createFailover, type Failover, type ModelRole } from '../../models/failover-model.ts';
import type { ResolvedLlm } from '../../models/llm-providers.ts';
import type { RunLogger } from './run-event-log.ts';

const CALL_TIMEOUT_MS = 150_000;

export const MODEL_ROLES = {
  research: { use: 'research', timeoutMs: CALL_TIMEOUT_MS, anthropicOutputTokens: 16_000 },
  synthesis: { use: 'synthesis', timeoutMs: CALL_TIMEOUT_MS, anthropicOutputTokens: 16_000 },
  critique: { use: 'synthesis', timeoutMs: CALL_TIMEOUT_MS, anthropicOutputTokens: 8000 },
} as const satisfies Record<string, ModelRole>;

export function createRunFailover(
  chain: readonly [ResolvedLlm, ...ResolvedLlm[]],
  run: FailedRun & { logger: RunLogger; parentId: string | null },
): Failover {
  const { logger, parentId } = run;
  return createFailover(chain, {
    isPatient: true,
    onFailure: async (attempt) => {
      if (!attempt.byok) await reportPlatformProviderFailure(attempt.provider, attempt, run);
    },
    onSwitch: async ({ from: { provider, kind, status, message }, to, use }) => {
      await logger.warn(`LLM provider failover: ${provider} → ${to.provider}`, {
        metadata: { phase: use, from: provider, to: to.provider, kind, status, error: message },
        parentId,
      });
    },
  });
}

/** Models guess the day when nobody tells them. */
export function formatTodayForPrompt(now: Date, timeZone: string | null): string {
  const zone = knownTimeZone(timeZone);
  const weekday = now.toLocaleDateString('en-US', { weekday: 'long', timeZone: zone });
  return `Today is ${weekday}, ${localDay(now, zone)} (${zone}). Use this date and weekday; never infer them.\n\n`;
}
