/** Starts the briefings that are due, and those that were missed earlier in the day. */

import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { localDay } from '#common/time-zones.ts';
import { createLogger } from '#node/logger.ts';
import { loadCofounderAppDeliveryPrefs } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs, type JobTriggerOptions } from '#server/jobs.ts';
import { resolveLlmChain } from '../models/llm-providers.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { loadBriefedApps } from './briefed-apps.ts';
import { computeDailyDeliveryPlan, DIGESTS, dueDigests } from './digests.ts';
import {
  appsWithRunToday,
  isGood,
  loadRunsOfToday,
  type RunOfToday,
  selectCatchUpApps,
} from './runs-of-today.ts';
import {
  type CatchUpWindow,
  cronFiresToday,
  missedScheduleToday,
  type Schedules,
  shouldCronRunNow,
} from './schedules.ts';
import { listOpenSignals } from './signals.ts';

const log = createLogger('cofounder:schedule');

export const BRIEF_TASK = 'cofounder-run-for-app';

type ScheduledBrief = {
  ownerEmail: string;
  appId: string;
  triggerSource: 'schedule';
  cadence: 'daily' | 'weekly_portfolio';
  /** A digest tells of the app there. */
  suppressEmailPerApp: boolean;
  suppressTelegramPerApp: boolean;
  suppressSlackPerApp: boolean;
  suppressPhonePerApp: boolean;
  /** Of what happened, for the briefing to take up. */
  signalIds?: string[];
  catchUpAttempt?: number;
};

type Job = { task: string; payload: Record<string, unknown>; options: JobTriggerOptions };

/** Those who haven't paused their co-founder. */
export async function loadActivePreferences(ownerEmail?: string): Promise<CofounderPreferences[]> {
  const active = supabase.from('cofounder_preferences').select().eq('enabled', true);
  const { data } = await (ownerEmail ? active.eq('owner_email', ownerEmail) : active);
  return data.map(mapPreferences);
}

export const dailySchedules = ({
  scheduleCrons,
  proactiveMode,
  timezone,
}: CofounderPreferences): Schedules => ({
  crons: proactiveMode === 'event_only' ? [] : scheduleCrons,
  timeZone: timezone,
});

export const portfolioSchedules = ({
  portfolioEnabled,
  portfolioScheduleCrons,
  timezone,
}: CofounderPreferences): Schedules => ({
  crons: portfolioEnabled ? portfolioScheduleCrons : [],
  timeZone: timezone,
});

type PassOptions = {
  now: Date;
  catchUp?: CatchUpWindow;
  /** Whose briefings wait or are being written just now. */
  inFlightApps?: (ownerEmail: string) => ReadonlySet<string>;
};

/** Answers the briefings that it has started. */
export async function runSchedules(
  owners: readonly CofounderPreferences[],
  options: PassOptions,
): Promise<ScheduledBrief[]> {
  const due = await Promise.all(owners.filter(hasModelKey).map((owner) => jobsOf(owner, options)));
  const jobs = due.flat();
  const isBrief = ({ task }: Job) => task === BRIEF_TASK;
  for (const { task, payload, options: how } of jobs.filter(isBrief)) {
    await cofounderJobs().trigger(task, payload, how);
  }
  for (const { task, payload, options: how } of jobs.filter((job) => !isBrief(job))) {
    await cofounderJobs()
      .trigger(task, payload, how)
      .catch((error) => log.warn(`${task} was not started`, error));
  }
  return jobs.filter(isBrief).map(({ payload }) => payload as ScheduledBrief);
}

/** Until there is one every briefing would fail, and count as that day's. */
function hasModelKey(owner: CofounderPreferences): boolean {
  try {
    return resolveLlmChain(owner).length > 0;
  } catch {
    return false;
  }
}

async function jobsOf(owner: CofounderPreferences, options: PassOptions): Promise<Job[]> {
  const { now, catchUp, inFlightApps } = options;
  const { ownerEmail, timezone } = owner;
  // Once a week a briefing about all apps takes the place of the daily ones.
  const isPortfolioDay = cronFiresToday(portfolioSchedules(owner), now);
  const schedules = isPortfolioDay ? portfolioSchedules(owner) : dailySchedules(owner);
  const isDue = shouldCronRunNow(schedules, now);
  if (!isDue && !missedScheduleToday(schedules, now, catchUp)) return [];

  const inFlight = inFlightApps?.(ownerEmail);
  const apps = await loadBriefedApps(ownerEmail);
  const free = apps.filter((appId) => !inFlight?.has(appId));
  const runs = await loadRunsOfToday(ownerEmail, timezone, now);
  const cadence = isPortfolioDay ? 'weekly_portfolio' : 'daily';
  const wanted = isDue ? dueBriefs(free, runs, now) : missedBriefs(free, runs, now);
  const briefs = await briefJobs(owner, wanted, cadence, now);
  const isWriting =
    briefs.length > 0 ||
    free.length < apps.length ||
    apps.some((appId) => runs.every((run) => run.appId !== appId)) ||
    runs.some((run) => run.status !== 'completed' && isGood(run, now));
  return [...briefs, ...dueDigests(runs, isWriting, now).map((digest) => digestJob(owner, digest))];
}

/** On which channels a digest tells of the app. */
async function suppressionsOf(ownerEmail: string, appIds: readonly string[]) {
  const plan = computeDailyDeliveryPlan(appIds, await loadCofounderAppDeliveryPrefs(ownerEmail));
  const isTogether = (channel: keyof typeof DIGESTS, appId: string) =>
    plan[channel].includes(appId) && cofounderJobs().supports(DIGESTS[channel]);
  return (appId: string) => ({
    suppressEmailPerApp: isTogether('email', appId),
    suppressTelegramPerApp: isTogether('telegram', appId),
    suppressSlackPerApp: isTogether('slack', appId),
    suppressPhonePerApp: isTogether('phone', appId),
  });
}

function missedBriefs(
  appIds: readonly string[],
  runs: readonly RunOfToday[],
  now: Date,
): WantedBrief[] {
  // One that is due and still waits for its turn has no run yet: it isn't asked for a second time.
  const runsOf = (appId: string) => runs.filter((run) => run.appId === appId).length;
  return selectCatchUpApps(appIds, runs, now).map(({ appId, attempt }) => ({
    appId,
    catchUpAttempt: attempt,
    occurrence: runsOf(appId),
  }));
}

function dueBriefs(
  appIds: readonly string[],
  runs: readonly RunOfToday[],
  now: Date,
): WantedBrief[] {
  const briefed = appsWithRunToday(runs, now);
  return appIds.filter((appId) => !briefed.has(appId)).map((appId) => ({ appId, occurrence: 0 }));
}

type WantedBrief = Pick<ScheduledBrief, 'appId' | 'catchUpAttempt'> & {
  /** Which one of the day it is. */
  occurrence: number;
};

/** A computer that is off at the hour of its briefings catches up every morning: they take up as much. */
async function briefJobs(
  owner: CofounderPreferences,
  wanted: readonly WantedBrief[],
  cadence: ScheduledBrief['cadence'],
  now: Date,
): Promise<Job[]> {
  const { ownerEmail, timezone, proactiveMode, minSignalSeverity: minSeverity } = owner;
  const suppressions = await suppressionsOf(
    ownerEmail,
    wanted.map(({ appId }) => appId),
  );
  const takesSignals = cadence === 'daily' && proactiveMode !== 'off';
  return Promise.all(
    wanted.map(async ({ occurrence, ...brief }) => {
      const { appId } = brief;
      const signals = takesSignals ? await listOpenSignals({ ownerEmail, appId, minSeverity }) : [];
      return briefJob(
        {
          ownerEmail,
          triggerSource: 'schedule',
          cadence,
          ...suppressions(appId),
          ...(signals.length > 0 && { signalIds: signals.map(({ id }) => id) }),
          ...brief,
        },
        `${localDay(now, timezone)}#${occurrence}`,
      );
    }),
  );
}

const digestJob = (
  { ownerEmail }: CofounderPreferences,
  { task, channel, runIds }: ReturnType<typeof dueDigests>[number],
): Job => ({
  task,
  payload: { ownerEmail, runIds },
  options: {
    // The same at every pass until it is sent.
    idempotencyKey: [ownerEmail, channel, runIds[0], runIds.length].join(':'),
    tags: [`user:${ownerEmail}`, `kind:${channel}-digest`],
  },
});

const briefJob = (payload: ScheduledBrief, occurrence: string): Job => ({
  task: BRIEF_TASK,
  payload,
  options: {
    idempotencyKey: [payload.ownerEmail, payload.appId, occurrence].join(':'),
    tags: [
      `user:${payload.ownerEmail}`,
      `app:${payload.appId}`,
      payload.catchUpAttempt ? 'kind:daily-catchup' : `cadence:${payload.cadence}`,
    ],
  },
});
