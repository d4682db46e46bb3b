/** How scans begin; the scan itself loads with the first one. */

import { isCutShort } from '#common/ai-visibility.ts';
import { inTurn } from '#common/in-turn.ts';
import { DAY_MS, isWithin } from '#common/times.ts';
import {
  type AppInCountry,
  mapRunRow,
  RUN_SELECT,
  scopeOf,
} from '#integrations/growth/ai-visibility/data-model.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';

export const SCAN_TASK = 'ai-visibility-scan';

export type ScanTrigger = 'schedule' | 'manual' | 'bootstrap';

/** Later the first answers would be of another day than the last. */
const isOfToday = (startedAt: string) => isWithin(DAY_MS, startedAt);

const scans = () => supabase.from('ai_visibility_runs');
const settings = () => supabase.from('ai_visibility_app_settings');
const now = () => new Date().toISOString();

const inOrder = inTurn();

/**
 * Answers the scan's id once it stands; the answers come in over the next minutes. Where it can't be
 * written nothing is asked: the answers would be paid for and lost. While a scan of the app runs, no
 * second one begins, and one that was cut short goes on.
 */
export const startScan = (
  app: AppInCountry,
  trigger: ScanTrigger,
): Promise<{ runId: string; isNew: boolean }> =>
  inOrder(async () => {
    const { data: row } = await scans()
      .select(RUN_SELECT)
      .match(scopeOf(app))
      .order('started_at', { ascending: false })
      .limit(1)
      .maybeSingle();
    const last = row && mapRunRow(row);
    if (last?.status === 'running') return { runId: last.id, isNew: false };
    if (last && isCutShort(last) && isOfToday(last.startedAt)) {
      await scans().update({ status: 'running', degraded_reason: null }).eq('id', last.id);
      await begin(app.ownerEmail, last.id);
      return { runId: last.id, isNew: true };
    }
    const { data } = await scans()
      .insert({ ...scopeOf(app), trigger_source: trigger, status: 'running' })
      .select('id')
      .single();
    await begin(app.ownerEmail, data.id);
    return { runId: data.id, isNew: true };
  });

const begin = (ownerEmail: string, runId: string) =>
  cofounderJobs().trigger(SCAN_TASK, { ownerEmail, runId });

/**
 * Scans that ended with the process that ran them go on: what they have asked is paid for. Those that began
 * later may still run, or begin meanwhile.
 */
export async function resumeScans(owner: string | null, startedBefore = new Date()): Promise<void> {
  const { data } = await scans()
    .select('id, owner_email, started_at')
    .match({ status: 'running', ...(owner && { owner_email: owner }) })
    .lt('started_at', startedBefore.toISOString())
    .order('started_at');
  for (const { id, owner_email: ownerEmail, started_at: startedAt } of data) {
    if (isOfToday(startedAt)) await begin(ownerEmail, id);
    else {
      const degraded_reason = 'Orvanta was closed before this scan had ended.';
      await scans().update({ status: 'failed', completed_at: now(), degraded_reason }).eq('id', id);
    }
  }
}

/** Of the apps whose day has come, of all owners or one. The scan itself sets the day of the next one. */
export async function startDueScans(owner?: string): Promise<void> {
  const { data: due } = await settings()
    .update({ next_scan_at: new Date(Date.now() + DAY_MS).toISOString() })
    .match({ enabled: true, ...(owner && { owner_email: owner }) })
    .not('last_bootstrap_at', 'is', null)
    .lte('next_scan_at', now())
    .select('owner_email, app_id, country');
  for (const { owner_email: ownerEmail, app_id: appId, country } of due) {
    await startScan({ ownerEmail, appId, country }, 'schedule');
  }
}
