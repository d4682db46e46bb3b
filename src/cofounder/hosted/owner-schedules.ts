/** The hosted service's clock for all owners: their briefings, and what is done without being asked. */

import { z } from 'zod';
import { pMap } from '#common/p-map.ts';
import { HOUR_MS } from '#common/times.ts';
import { cofounderJobs, type JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { queueDueTracks } from '../agents/competitor-tracking/due-tracks.ts';
import { keepUp } from '../agents/upkeep.ts';
import { resumeScans, startDueScans } from '../ai-visibility/scan-task.ts';
import { loadActivePreferences, runSchedules } from '../automation/passes.ts';
import { expireOldSignals } from '../automation/signals.ts';

const UPKEEP_TASK = 'cofounder-upkeep';
/** One that takes longer has lost its process. */
const LONGEST_SCAN_MS = HOUR_MS;
const OWNERS_AT_ONCE = 10;

/** To be asked every minute. */
export async function startDueBriefings(now = new Date()): Promise<{ started: number }> {
  await expireOldSignals();
  const started = await pMap(await loadActivePreferences(), OWNERS_AT_ONCE, (owner) =>
    optional(`the briefings of ${owner.ownerEmail}`, [], runSchedules([owner], { now })),
  );
  return { started: started.flat().length };
}

/** To be asked every hour. */
export async function startUpkeep(now = new Date()): Promise<void> {
  const lost = new Date(now.getTime() - LONGEST_SCAN_MS);
  await optional('the rest of interrupted scans', undefined, resumeScans(null, lost));
  await optional('the AI visibility scans', undefined, startDueScans());
  await optional('looks at competitors', undefined, queueDueTracks());
  const hour = Math.floor(now.getTime() / HOUR_MS);
  for (const { ownerEmail } of await loadActivePreferences()) {
    const once = { idempotencyKey: ['upkeep', ownerEmail, hour].join(':') };
    const start = cofounderJobs().trigger(UPKEEP_TASK, { ownerEmail }, once);
    await optional(`the upkeep for ${ownerEmail}`, null, start);
  }
}

const payloadOf = z.object({ ownerEmail: z.string() });

/** The task of one owner's upkeep. */
export const runUpkeep = (payload: JobPayload): Promise<void> =>
  keepUp(payloadOf.parse(payload).ownerEmail);
