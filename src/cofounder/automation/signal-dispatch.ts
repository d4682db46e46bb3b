/** Has the co-founder look at an urgent signal at once, in place of with the next briefing. */

import { createHash } from 'node:crypto';
import { createLogger } from '#node/logger.ts';
import { getProductGroupSiblingAppIds, resolveCanonicalAppId } from '#server/app-lookup.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs, type JobPayload } from '#server/jobs.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';
import { ALERTABLE_KINDS, alertPrefsFrom, isAlertableSignal } from './alert-policy.ts';
import { BRIEF_TASK } from './passes.ts';
import { type CofounderSignal, severityAtLeast } from './signals.ts';

const ALERT_TASK = 'cofounder-signal-alert';

const COOLDOWN_MS = 30 * 60_000;

const log = createLogger('dispatchSignalNow');

/** Whether an alert or a run was started; what isn't stays open for the next briefing. */
export async function dispatchSignalNow(signal: CofounderSignal): Promise<boolean> {
  const { id, ownerEmail, severity, status } = signal;
  // Any other status than "open" means that somebody has looked at it already.
  if (status !== 'open' || !severityAtLeast(severity, 'high')) return false;
  const prefs = await loadCofounderPreferences(ownerEmail);
  if (!prefs?.enabled || prefs.proactiveMode === 'off') return false;
  if (!severityAtLeast(severity, prefs.minSignalSeverity)) return false;

  const appId = await resolveCanonicalAppId(ownerEmail, signal.appId);
  const about = { ownerEmail, appId, signalIds: [id] };
  const alerts = alertPrefsFrom(prefs);
  const mayAlert =
    prefs.proactiveMode === 'mixed' &&
    alerts.enabled &&
    !config.cofounder.isAlwaysOnDisabled &&
    ALERTABLE_KINDS.includes(signal.kind);
  if (mayAlert) {
    if (!isAlertableSignal(signal, alerts.minSeverity, new Date())) return false;
    const payload = { ...about, source: 'webhook' };
    // Where nobody sends alerts, the owner hears of it by a briefing.
    if (await isStarted(ALERT_TASK, payload, ['alert-now', ownerEmail, appId, id])) return true;
  }
  if (await wasRunLately(ownerEmail, appId)) return false;
  const payload = { ...about, triggerSource: 'event', cadence: 'event', eventType: signal.kind };
  // Of several events at the same moment none sees a run of the others yet.
  const halfHour = String(Math.floor(Date.now() / COOLDOWN_MS));
  return isStarted(BRIEF_TASK, payload, ['event', ownerEmail, appId, halfHour]);
}

/** The same key never starts anything twice. */
async function isStarted(
  task: string,
  payload: JobPayload,
  key: readonly string[],
): Promise<boolean> {
  if (!cofounderJobs().supports(task)) return false;
  const { ownerEmail, appId } = payload;
  try {
    await cofounderJobs().trigger(task, payload, {
      idempotencyKey: createHash('sha1').update(key.join(':')).digest('hex'),
      tags: [
        `user:${ownerEmail}`,
        `app:${appId}`,
        task === ALERT_TASK ? 'kind:alert' : 'kind:event',
      ],
    });
    return true;
  } catch (error) {
    log.warn(`${task} was not started`, error);
    return false;
  }
}

async function wasRunLately(ownerEmail: string, appId: string): Promise<boolean> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('id')
    .eq('owner_email', ownerEmail)
    .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
    .in('trigger_source', ['signal', 'event'])
    .gte('started_at', new Date(Date.now() - COOLDOWN_MS).toISOString())
    .limit(1);
  return data.length > 0;
}
