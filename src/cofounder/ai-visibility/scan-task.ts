/** How scans begin; the scan itself loads with the first one. */

import { DAY_MS } from '#common/times.ts';
import { type AppInCountry, scopeOf } from '#integrations/growth/ai-visibility/data-model.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';

export const SCAN_TASK = 'ai-visibility-scan';

export type ScanTrigger = 'schedule' | 'manual' | 'bootstrap';

const scans = () => supabase.from('ai_visibility_runs');
const settings = () => supabase.from('ai_visibility_app_settings');
const now = () => new Date().toISOString();

/**
 * Answers the scan's id once it stands; the answers come in over the next minutes. Where it can't be
 * written nothing is asked: the answers would be paid for and lost.
 */
export async function startScan(app: AppInCountry, trigger: ScanTrigger): Promise<string> {
  const { data } = await scans()
    .insert({ ...scopeOf(app), trigger_source: trigger, status: 'running' })
    .select('id')
    .single();
  await cofounderJobs().trigger(SCAN_TASK, { ownerEmail: app.ownerEmail, runId: data.id });
  return data.id;
}

export async function runningScanOf(app: AppInCountry): Promise<string | null> {
  const { data } = await scans()
    .select('id')
    .match({ ...scopeOf(app), status: 'running' })
    .limit(1)
    .maybeSingle();
  return data?.id ?? null;
}

/** Scans that ended with the process that ran them. */
export async function endInterruptedScans(ownerEmail: string): Promise<void> {
  const before = now();
  await scans()
    .update({
      status: 'failed',
      completed_at: now(),
      degraded_reason: 'Orvanta was closed before this scan had ended.',
    })
    .match({ owner_email: ownerEmail, status: 'running' })
    // The first scan of this process may begin meanwhile.
    .lt('started_at', before);
}

/** Of the apps whose day has come. */
export async function startDueScans(ownerEmail: string): Promise<void> {
  const { data } = await settings()
    .select('app_id, country')
    .match({ owner_email: ownerEmail, enabled: true })
    .not('last_bootstrap_at', 'is', null)
    .lte('next_scan_at', now());
  for (const { app_id: appId, country } of data) {
    const app = { ownerEmail, appId, country };
    await startScan(app, 'schedule');
    // The scan itself sets the day of the next one.
    const tomorrow = new Date(Date.now() + DAY_MS).toISOString();
    await settings().update({ next_scan_at: tomorrow }).match(scopeOf(app));
  }
}
