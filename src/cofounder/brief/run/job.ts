/** A briefing as a job: pages follow it by its row, so that one which never gets that far has one too. */

import { errorMessage } from '#common/error-message.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import {
  appsWithRunToday,
  loadRunsOfToday,
  type RunMarks,
} from '../../automation/runs-of-today.ts';
import { loadCofounderPreferences } from '../../preferences/preferences.ts';

export async function runBriefingJob(
  payload: JobPayload,
  jobId: string,
  closing: AbortSignal,
): Promise<void> {
  if (await optional("today's briefings", false, isBriefedMeanwhile(payload))) return;
  try {
    const { executeCofounderRun } = await import('./task/task.ts');
    await executeCofounderRun(payload, jobId, closing);
  } catch (error) {
    if (!closing.aborted) await noteUnstarted(payload, jobId, error);
    throw error;
  }
}

/** With dozens of apps a planned briefing waits for hours, in which the owner may have asked for it. */
async function isBriefedMeanwhile(payload: JobPayload): Promise<boolean> {
  const { ownerEmail, appId, triggerSource } = fieldsOf(payload);
  if (triggerSource !== 'schedule') return false;
  const owner = String(ownerEmail);
  const { timezone = 'UTC' } = (await loadCofounderPreferences(owner)) ?? {};
  const now = new Date();
  return appsWithRunToday(await loadRunsOfToday(owner, timezone, now), now).has(String(appId));
}

async function noteUnstarted(payload: JobPayload, jobId: string, cause: unknown): Promise<void> {
  const { ownerEmail, appId, triggerSource, cadence, internal, catchUpAttempt } = fieldsOf(payload);
  const owner = trimmedText(ownerEmail);
  const runs = supabase.from('cofounder_runs');
  const { data: own } = await runs.select('status').eq('task_run_id', jobId).maybeSingle();
  if ((own && own.status !== 'queued') || !owner) return;
  const marks: RunMarks = typeof catchUpAttempt === 'number' ? { catchUpAttempt } : {};
  const row = {
    owner_email: owner,
    app_id: trimmedText(appId),
    status: 'failed',
    trigger_source: trimmedText(triggerSource),
    cadence: trimmedText(cadence),
    internal: internal === true,
    task_run_id: jobId,
    completed_at: new Date().toISOString(),
    error: `The analysis could not begin: ${errorMessage(cause)}`,
    metrics: marks,
  };
  await supabase.from('cofounder_runs').upsert(row, { onConflict: 'task_run_id' });
}
