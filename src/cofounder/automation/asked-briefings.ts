/** Briefings that the owner asks for: they have their row before their turn comes, so pages see them wait. */

import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { BRIEF_TASK } from './passes.ts';

type Order = {
  ownerEmail: string;
  appId: string;
  triggerSource: 'manual';
  cadence: string;
  country?: string;
  /** Checked when it runs. */
  analysisDepth?: unknown;
};

/** Answers the job's id. */
export async function askForBriefing(order: Order, idempotencyKey?: string): Promise<string> {
  const key = idempotencyKey ? { idempotencyKey } : {};
  const { id } = await cofounderJobs().trigger(BRIEF_TASK, order, key);
  const row = {
    owner_email: order.ownerEmail,
    app_id: order.appId,
    status: 'queued',
    trigger_source: order.triggerSource,
    cadence: order.cadence,
    country: order.country ?? null,
    task_run_id: id,
  };
  // It may run by now.
  const waiting = supabase
    .from('cofounder_runs')
    .upsert(row, { onConflict: 'task_run_id', ignoreDuplicates: true });
  await optional('the place in the queue', undefined, waiting);
  return id;
}
