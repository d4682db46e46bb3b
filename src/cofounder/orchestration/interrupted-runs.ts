/** Runs that ended with their process: when it starts again, none of the owner's can still be going on. */

import { fieldsOf } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { reopenSignalsForRun } from './signals.ts';

const INTERRUPTED = 'Interrupted';

/** Sends a briefing that stood when its process ended to where it hadn't been sent yet. */
export const DELIVERY_TASK = 'cofounder-finish-delivery';

/** Whoever brings the process down every time isn't tried for ever. */
const MAX_INTERRUPTIONS = 3;

const DAY_MS = 86_400_000;

/** Their briefings are still to come, so they don't count as attempts. */
export async function endInterruptedRuns(ownerEmail: string): Promise<void> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('id, app_id, started_at, metrics')
    .eq('owner_email', ownerEmail)
    .in('status', ['queued', 'running']);
  for (const { id, app_id: appId, started_at: startedAt, metrics } of data) {
    const briefing = appId && (await findBriefing(ownerEmail, appId, startedAt));
    if (briefing) {
      await supabase
        .from('cofounder_runs')
        .update({ status: 'completed', completed_at: briefing.created_at })
        .eq('id', id);
      await cofounderJobs().trigger(DELIVERY_TASK, { runId: id, reportId: briefing.id });
      continue;
    }
    const { catchUpAttempt, ...others } = fieldsOf(metrics);
    const earlier = await countInterruptions(ownerEmail, appId ?? '', startedAt);
    const isLast = earlier + 1 >= MAX_INTERRUPTIONS;
    await supabase
      .from('cofounder_runs')
      .update({
        status: 'failed',
        error: INTERRUPTED,
        metrics: isLast ? { ...others, catchUpAttempt: catchUpAttempt ?? 1 } : others,
      })
      .eq('id', id);
    await reopenSignalsForRun(id);
  }
}

/** The end came when the briefing already stood. */
async function findBriefing(ownerEmail: string, appId: string, since: string) {
  const { data } = await supabase
    .from('cofounder_reports')
    .select('id, created_at')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .gte('created_at', since)
    .limit(1)
    .maybeSingle();
  return data;
}

/** Within the day before that run. */
async function countInterruptions(
  ownerEmail: string,
  appId: string,
  startedAt: string,
): Promise<number> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('id')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('error', INTERRUPTED)
    .gte('started_at', new Date(Date.parse(startedAt) - DAY_MS).toISOString());
  return data.length;
}
