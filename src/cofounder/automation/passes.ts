/** Starts the briefings that are due, and those that were missed earlier in the day. */

import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { localClock, localDay } from '#common/time-zones.ts';
import { createLogger } from '#node/logger.ts';
import { loadCofounderAppDeliveryPrefs } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs, type JobTriggerOptions } from '#server/jobs.ts';
import { resolveLlmChain } from '../models/llm-providers.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { loadBriefedApps } from './briefed-apps.ts';
import { computeDailyDeliveryPlan } from './delivery-plan.ts';
import { appsWithRunToday, loadRunsOfToday, selectCatchUpApps } from './runs-of-today.ts';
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

/** A message for several apps, sent when their briefings should be written. */
export const DIGESTS = {
  email: { task: 'cofounder-email-digest', delay: '12m' },
  telegram: { task: 'cofounder-telegram-digest', delay: '12m' },
  portfolio: { task: 'cofounder-portfolio-digest', delay: '20m' },
} as const;

type ScheduledBrief = {
  ownerEmail: string;
  appId: string;
  triggerSource: 'schedule';
  cadence: 'daily' | 'weekly_portfolio';
  /** A digest tells of the app there. */
  suppressEmailPerApp: boolean;
  suppressTelegramPerApp: boolean;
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
  const apps = (await loadBriefedApps(ownerEmail)).filter((appId) => !inFlight?.has(appId));
  const runs = await loadRunsOfToday(ownerEmail, timezone, now);
  const cadence = isPortfolioDay ? 'weekly_portfolio' : 'daily';
  if (isDue) {
    const briefed = appsWithRunToday(runs, now);
    const missing = apps.filter((appId) => !briefed.has(appId));
    return dueJobs(owner, missing, cadence, now);
  }
  // One that is due and still waits for its turn has no run yet: it isn't asked for a second time.
  const runsOf = (appId: string) => runs.filter((run) => run.appId === appId).length;
  return selectCatchUpApps(apps, runs, now).map(({ appId, attempt }) =>
    briefJob(
      {
        ownerEmail,
        appId,
        triggerSource: 'schedule',
        cadence,
        // The day's digests went out without it.
        suppressEmailPerApp: false,
        suppressTelegramPerApp: false,
        catchUpAttempt: attempt,
      },
      `${localDay(now, timezone)}#${runsOf(appId)}`,
    ),
  );
}

async function dueJobs(
  owner: CofounderPreferences,
  appIds: readonly string[],
  cadence: ScheduledBrief['cadence'],
  now: Date,
): Promise<Job[]> {
  const { ownerEmail, timezone, proactiveMode, minSignalSeverity: minSeverity } = owner;
  // The same at every pass that finds the schedule due.
  const hour = localClock(now, timezone).toISOString().slice(0, 13);
  const can = (digest: keyof typeof DIGESTS) => cofounderJobs().supports(DIGESTS[digest].task);
  const isDaily = cadence === 'daily';
  const wanted = computeDailyDeliveryPlan(appIds, await loadCofounderAppDeliveryPrefs(ownerEmail));
  const email = can(isDaily ? 'email' : 'portfolio') ? wanted.email : [];
  const telegram = can(isDaily ? 'telegram' : 'portfolio') ? wanted.telegram : [];
  const briefs = await Promise.all(
    appIds.map(async (appId) => {
      const takesSignals = isDaily && proactiveMode !== 'off';
      const signals = takesSignals ? await listOpenSignals({ ownerEmail, appId, minSeverity }) : [];
      return briefJob(
        {
          ownerEmail,
          appId,
          triggerSource: 'schedule',
          cadence,
          suppressEmailPerApp: email.includes(appId),
          suppressTelegramPerApp: telegram.includes(appId),
          ...(signals.length > 0 && { signalIds: signals.map(({ id }) => id) }),
        },
        `${localDay(now, timezone)}#0`,
      );
    }),
  );
  const digest = (kind: keyof typeof DIGESTS, payload: object): Job => ({
    task: DIGESTS[kind].task,
    payload: { ownerEmail, ...payload },
    options: {
      idempotencyKey: [ownerEmail, kind, hour].join(':'),
      tags: [`user:${ownerEmail}`, `cadence:${cadence}`, `kind:${kind}-digest`],
      delay: DIGESTS[kind].delay,
    },
  });
  if (!isDaily) {
    const isWorthwhile = appIds.length > 1 && can('portfolio');
    return [
      ...briefs,
      ...(isWorthwhile ? [digest('portfolio', { triggerSource: 'schedule' })] : []),
    ];
  }
  return [
    ...briefs,
    ...(telegram.length > 0 ? [digest('telegram', { appIds: telegram })] : []),
    ...(email.length > 0 ? [digest('email', { appIds: email })] : []),
  ];
}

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
