/** The row of each run in `cofounder_runs`, by which pages and schedules know how it goes. */

import type { RowChanges } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import { supabase } from '#server/database/client.ts';
import type { RunMarks } from '../../../automation/runs-of-today.ts';
import { LlmProviderError } from '../../../models/provider-failures.ts';
import { UnusableAnswers } from '../../../models/unusable-answer.ts';
import type { RunForApp } from './payload.ts';

export const digestsOf = (order: RunForApp): string[] => [
  ...(order.suppressTelegramPerApp ? ['telegram'] : []),
  ...(order.suppressEmailPerApp ? ['email'] : []),
  ...(order.suppressSlackPerApp ? ['slack'] : []),
  ...(order.suppressPhonePerApp ? ['phone'] : []),
];

function marksOf(order: RunForApp): RunMarks {
  const digests = digestsOf(order);
  const { catchUpAttempt } = order;
  return { ...(digests.length > 0 && { digests }), ...(catchUpAttempt && { catchUpAttempt }) };
}

/** The row of one that the owner asked for has waited for it. */
export async function openRun(order: RunForApp, taskRunId: string): Promise<string> {
  const row = {
    owner_email: order.ownerEmail,
    app_id: order.appId,
    status: 'running',
    trigger_source: order.triggerSource,
    cadence: order.cadence,
    country: order.country ?? null,
    internal: order.internal,
    task_run_id: taskRunId,
    started_at: new Date().toISOString(),
    metrics: marksOf(order),
    // Of an earlier attempt at the same job.
    completed_at: null,
    error: null,
  };
  const { data } = await supabase
    .from('cofounder_runs')
    .upsert(row, { onConflict: 'task_run_id' })
    .select('id')
    .single();
  return data.id;
}

export async function completeRun(
  runId: string,
  order: RunForApp,
  {
    metrics,
    ...outcome
  }: Pick<RowChanges<'cofounder_runs'>, 'result' | 'report' | 'country'> & {
    metrics: object;
  },
): Promise<void> {
  await close(runId, {
    ...outcome,
    status: 'completed',
    metrics: { ...marksOf(order), ...metrics },
  });
}

export async function failRun(runId: string, order: RunForApp, error: unknown): Promise<void> {
  const marks = marksOf(order);
  if (error instanceof LlmProviderError) {
    const { provider, byok, nonRetryable } = error;
    marks.failure = { provider, ...(byok && nonRetryable && { isOwnKeyRefused: true }) };
  }
  if (error instanceof UnusableAnswers) marks.unusableModel = error.modelId;
  await close(runId, { status: 'failed', error: errorMessage(error), metrics: marks });
}

async function close(runId: string, changes: RowChanges<'cofounder_runs'>): Promise<void> {
  await supabase
    .from('cofounder_runs')
    .update({ ...changes, completed_at: new Date().toISOString() })
    .eq('id', runId);
}

/** When the newest finished run of one of the apps began; null before the first. */
export async function getLastRunAt(
  ownerEmail: string,
  appIds: readonly string[],
): Promise<Date | null> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('started_at')
    .eq('owner_email', ownerEmail)
    .in('app_id', appIds)
    .eq('internal', false)
    .eq('status', 'completed')
    .order('started_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  return data && new Date(data.started_at);
}

/** The day's messages about an app lie in one thread; null before the first. */
export async function getTodaySlackThread(
  ownerEmail: string,
  appIds: readonly string[],
): Promise<string | null> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('slack_thread_ts')
    .eq('owner_email', ownerEmail)
    .in('app_id', appIds)
    .eq('internal', false)
    .gte('started_at', new Date(new Date().setHours(0, 0, 0, 0)).toISOString())
    .not('slack_thread_ts', 'is', null)
    .order('started_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  return data?.slack_thread_ts ?? null;
}
