/**
 * Looks every minute whether the owner's briefings are due. It runs as long as the application
 * does; what was missed before that is made up for on the same day.
 */

import { queueDueTracks } from '#cofounder/agents/competitor-tracking/due-tracks.ts';
import { keepUp } from '#cofounder/agents/upkeep.ts';
import { startDueScans } from '#cofounder/ai-visibility/scan-task.ts';
import {
  BRIEF_TASK,
  dailySchedules,
  loadActivePreferences,
  portfolioSchedules,
  runSchedules,
} from '#cofounder/automation/passes.ts';
import { appsWithRunToday, loadRunsOfToday } from '#cofounder/automation/runs-of-today.ts';
import { type CatchUpWindow, nextCronOccurrence } from '#cofounder/automation/schedules.ts';
import { expireOldSignals } from '#cofounder/automation/signals.ts';
import type { CofounderSchedulerStatus } from '#common/cofounder-messages.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { isoDaysAgo } from '#common/days.ts';
import { createLogger } from '#node/logger.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { optional } from '#server/optional.ts';
import type { LocalJobRunner } from './job-runner.ts';

const log = createLogger('cofounder:scheduler');

/** The first figures may still be coming in. */
const FIRST_TICK_MS = 20_000;
const TICK_MS = 60_000;

/** A machine may be switched on at any hour of the day. */
const CATCH_UP: CatchUpWindow = { windowHours: 24, minLagMinutes: 1 };

type SchedulerOptions = {
  ownerEmail: string;
  jobs: Pick<LocalJobRunner, 'activeApps'>;
  onStatus: (status: CofounderSchedulerStatus) => void;
};

export type LocalScheduler = {
  start: () => void;
  stop: () => void;
  /** After a change of the owner's, which may move the next briefing. */
  tellNextBrief: () => Promise<void>;
};

export function createLocalScheduler({
  ownerEmail,
  jobs,
  onStatus,
}: SchedulerOptions): LocalScheduler {
  let timer: NodeJS.Timeout | undefined;
  let isStopped = true;
  let lastTickAt: string | null = null;
  /** The start has looked at the competitors itself. */
  let competitorsDay = isoDaysAgo(0);

  /** The next pass waits for the end of this one. */
  function schedule(delayMs: number): void {
    if (isStopped) return;
    timer = setTimeout(async () => {
      await tick(new Date());
      schedule(TICK_MS);
    }, delayMs);
    timer.unref();
  }

  async function tellNextBrief([owner]: readonly CofounderPreferences[]): Promise<void> {
    const nextBrief = owner ? await findNextBrief(owner, new Date()) : null;
    const briefsToCome = jobs.activeApps(BRIEF_TASK, ownerEmail).size;
    if (!isStopped) onStatus({ lastTickAt, nextBrief, ...(briefsToCome > 0 && { briefsToCome }) });
  }

  async function tick(now: Date): Promise<void> {
    try {
      await expireOldSignals();
      const owners = await loadActivePreferences(ownerEmail);
      const briefs = await runSchedules(owners, {
        now,
        catchUp: CATCH_UP,
        inFlightApps: (email) => jobs.activeApps(BRIEF_TASK, email),
      });
      if (briefs.length > 0) log.info('scheduled runs queued', { count: briefs.length });
      lastTickAt = now.toISOString();
      await tellNextBrief(owners);
      // The next briefings don't wait for any of these.
      void optional('the AI visibility scans', undefined, startDueScans(ownerEmail));
      const today = isoDaysAgo(0);
      if (today !== competitorsDay) {
        competitorsDay = today;
        void optional('looks at competitors', undefined, queueDueTracks(ownerEmail));
      }
      for (const owner of owners) void keepUp(owner.ownerEmail);
    } catch (error) {
      log.warn('scheduler tick failed', error);
    }
  }

  return {
    start: () => {
      isStopped = false;
      onStatus({ lastTickAt, nextBrief: null });
      schedule(FIRST_TICK_MS);
    },
    stop: () => {
      isStopped = true;
      clearTimeout(timer);
    },
    tellNextBrief: async () => tellNextBrief(await loadActivePreferences(ownerEmail)),
  };
}

async function findNextBrief(
  owner: CofounderPreferences,
  now: Date,
): Promise<CofounderSchedulerStatus['nextBrief']> {
  const { ownerEmail, timezone } = owner;
  const apps = await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  if (apps.length === 0) return null;
  const briefed = appsWithRunToday(await loadRunsOfToday(ownerEmail, timezone, now), now);
  const schedules = {
    crons: [...dailySchedules(owner).crons, ...portfolioSchedules(owner).crons],
    timeZone: timezone,
  };
  const skipToday = apps.every((appId) => briefed.has(appId));
  const at = nextCronOccurrence(schedules, now, { skipToday });
  return at === null ? null : { at, timezone };
}
