/** Runs that ended with their process: nobody else would say so, and the owner could start no other. */

import type { RowChanges } from '#common/database.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { type RunMarks, STALE_RUNNING_MS } from './runs-of-today.ts';
import { reopenSignalsForRun } from './signals.ts';

const INTERRUPTED = 'Interrupted';

/** Sends a briefing that stood when its process ended to where it hadn't been sent yet. */
export const DELIVERY_TASK = 'cofounder-finish-delivery';

/** Whoever brings the process down every time isn't tried for ever. */
const MAX_INTERRUPTIONS = 3;

const UNFINISHED = ['queued', 'running'];

const unfinishedRuns = () =>
  supabase
    .from('cofounder_runs')
    .select('id, owner_email, app_id, started_at, metrics')
    .in('status', UNFINISHED);

type UnfinishedRun = Awaited<ReturnType<typeof unfinishedRuns>>['data'][number];

/** When the process that works for the owner alone starts, none of theirs can still be going on. */
export async function endInterruptedRuns(ownerEmail: string): Promise<void> {
  const { data: cutOffAgain } = await supabase
    .from('cofounder_runs')
    .select('id, metrics')
    .eq('owner_email', ownerEmail)
    .not('metrics->>undelivered', 'is', null);
  for (const { id, metrics } of cutOffAgain) {
    const { undelivered } = fieldsOf(metrics) as RunMarks;
    if (undelivered) await goOnDelivering(id, undelivered);
  }
  const { data } = await unfinishedRuns().eq('owner_email', ownerEmail);
  for (const run of data) await endRun(run);
}

const goOnDelivering = (runId: string, reportId: string) =>
  cofounderJobs().trigger(DELIVERY_TASK, { runId, reportId });

/** Of all owners: where many processes work, a run is lost that takes longer than any can. */
export async function endLostRuns(now = new Date()): Promise<void> {
  const latest = new Date(now.getTime() - STALE_RUNNING_MS).toISOString();
  const { data } = await unfinishedRuns().lt('started_at', latest);
  for (const run of data) await endRun(run);
}

/** Its briefing is still to come, so it doesn't count as an attempt. */
async function endRun({
  id,
  owner_email: ownerEmail,
  app_id: appId,
  started_at: startedAt,
  metrics,
}: UnfinishedRun): Promise<void> {
  const end = async (changes: RowChanges<'cofounder_runs'>) => {
    const ending = supabase.from('cofounder_runs').update(changes).eq('id', id);
    const { data } = await ending.in('status', UNFINISHED).select('id');
    return data.length > 0;
  };
  const briefing = appId && (await findBriefing(ownerEmail, appId, startedAt));
  if (briefing) {
    const marks: RunMarks = { ...fieldsOf(metrics), undelivered: briefing.id };
    const completed = { status: 'completed', completed_at: briefing.created_at, metrics: marks };
    if (await end(completed)) await goOnDelivering(id, briefing.id);
    return;
  }
  const { catchUpAttempt, ...others } = fieldsOf(metrics);
  const earlier = await countInterruptions(ownerEmail, appId ?? '', startedAt);
  const isLast = earlier + 1 >= MAX_INTERRUPTIONS;
  await end({
    status: 'failed',
    error: INTERRUPTED,
    metrics: isLast ? { ...others, catchUpAttempt: catchUpAttempt ?? 1 } : others,
  });
  await reopenSignalsForRun(id);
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
