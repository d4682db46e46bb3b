/** What the co-founder interrupted its owner with, and what it does on a schedule. */

import type { alertRoutes, CofounderAlert } from '#common/api/alerts.ts';
import {
  ROUTINE_NOTICES,
  type Routine,
  type routineRoutes,
  type ShownRoutine,
} from '#common/api/routines.ts';
import { camelCased } from '#common/camel-cased.ts';
import type { TableRow } from '#common/database.ts';
import { trimmedText } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import type { Handler } from '#server/api/area.ts';
import { appsOfSeat, limitOf, ownerOf, refuseSeat } from '#server/api/requests.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { JobRunnerError, runsJobsInProcess } from '#server/jobs.ts';
import {
  describeRoutineSchedule,
  formatLocalDateTime,
  localDateTimeToUtc,
  MIN_ROUTINE_INTERVAL_MINUTES,
  type RoutineSchedule,
  RoutineValidationError,
} from '../automation/routine-schedules.ts';
import { ROUTINE_TEMPLATES } from '../automation/routine-templates.ts';
import * as store from '../automation/routines.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';

const LISTED = 20;
const MAX_LISTED = 100;

export const listAlerts: Handler<typeof alertRoutes.listAlerts> = async (c, { appId, limit }) => {
  const alerts = supabase.from('cofounder_alerts').select().eq('owner_email', ownerOf(c));
  const [seat, app] = [appsOfSeat(c), trimmedText(appId)];
  if (app) alerts.eq('app_id', app);
  if (seat) alerts.in('app_id', seat);
  const { data } = await alerts
    .order('created_at', { ascending: false })
    .limit(limitOf(limit, LISTED, MAX_LISTED));
  return ok(c, { alerts: data.map(alertOf) });
};

const alertOf = (row: TableRow<'cofounder_alerts'>): CofounderAlert => ({
  ...camelCased(row),
  signalIds: row.signal_ids ?? [],
  kinds: row.kinds ?? [],
  channels: row.channels ?? [],
  proposedActionIds: row.proposed_action_ids ?? [],
  costUsd: row.cost_usd === null ? null : Number(row.cost_usd),
});

/** What a routine answers may tell of every app, so that members of some apps see and change none. */
const isLimited = (c: ServerContext) => appsOfSeat(c) !== null;

export const listRoutines: Handler<typeof routineRoutes.listRoutines> = async (c, { appId }) => {
  const ownerEmail = ownerOf(c);
  const routines = isLimited(c)
    ? []
    : await store.listRoutines(ownerEmail, { appId: trimmedText(appId) });
  return ok(c, {
    routines: routines
      .filter(({ status, runCount }) => status !== 'done' || runCount > 0)
      .map(shown),
    templates: ROUTINE_TEMPLATES,
    timezone: await timezoneOf(ownerEmail),
    limits: {
      maxActive: store.MAX_ACTIVE_ROUTINES,
      minIntervalMinutes: MIN_ROUTINE_INTERVAL_MINUTES,
      maxRunsPerDay: store.MAX_ROUTINE_RUNS_PER_DAY,
    },
  });
};

const shown = (routine: Routine): ShownRoutine => ({
  ...routine,
  scheduleLabel: describeRoutineSchedule(routine),
  nextRunLocal: routine.nextRunAt && formatLocalDateTime(routine.nextRunAt, routine.timezone),
});

const timezoneOf = async (ownerEmail: string): Promise<string> =>
  (await loadCofounderPreferences(ownerEmail))?.timezone || 'UTC';

export const createRoutine: Handler<typeof routineRoutes.createRoutine> = async (c, given) => {
  if (runsJobsInProcess()) return refuseSchedules(c);
  if (isLimited(c)) return refuseSeat(c);
  const ownerEmail = ownerOf(c);
  const key = trimmedText(given.templateKey);
  const template = ROUTINE_TEMPLATES.find((one) => one.key === key);
  if (key && !template) throw new RoutineValidationError('Unknown routine template.');
  const schedule = scheduleFrom(given, await timezoneOf(ownerEmail), template?.cron);
  if (!schedule) throw new RoutineValidationError('A routine needs a schedule (cron or runAt).');
  const title = trimmedText(given.title) ?? template?.title;
  const instruction = trimmedText(given.instruction) ?? template?.instruction;
  if (!title || !instruction) {
    throw new RoutineValidationError('A routine needs a title and an instruction.');
  }
  const routine = await store.createRoutine({
    ownerEmail,
    appId: await appFrom(ownerEmail, given.appId),
    title,
    instruction,
    schedule,
    notify: noticeFrom(given.notify) ?? template?.notify ?? 'notable',
    templateKey: key,
    createdVia: template ? 'template' : 'dashboard',
  });
  return ok(c, { routine: shown(routine) });
};

/** Where the application's own process does the work, nothing would start it. */
const refuseSchedules = (c: ServerContext) =>
  error(
    c,
    'UNAVAILABLE',
    "Routines need the hosted service: schedules don't run on this computer.",
    503,
  );

const noticeFrom = (given: unknown) => ROUTINE_NOTICES.find((known) => known === given);

function scheduleFrom(
  given: { readonly cron?: unknown; readonly runAt?: unknown },
  timezone: string,
  usual?: string,
): RoutineSchedule | null {
  const [cron, runAt] = [trimmedText(given.cron), trimmedText(given.runAt)];
  if (cron && runAt) throw new RoutineValidationError('Give either cron or runAt, not both.');
  if (runAt) {
    const time = localDateTimeToUtc(runAt, timezone, new Date());
    if (time) return { kind: 'once', runAt: time.toISOString(), timezone };
    throw new RoutineValidationError(
      `"${runAt}" is not a future local date-time (YYYY-MM-DDTHH:mm).`,
    );
  }
  const recurring = cron ?? usual;
  return recurring ? { kind: 'cron', cron: recurring, timezone } : null;
}

/** Null for all of the owner's apps. */
async function appFrom(ownerEmail: string, given: unknown): Promise<string | null> {
  if (given === undefined || given === null || given === '' || given === 'portfolio') return null;
  const appId = String(given);
  if ((await getTrackedAppsForUser(ownerEmail)).includes(appId)) return appId;
  throw new RoutineValidationError("That app isn't in your apps.");
}

async function routineOfCaller(c: ServerContext, id: unknown): Promise<Routine | null> {
  if (isLimited(c)) return null;
  const routine = await store.getRoutine(ownerOf(c), String(id));
  return routine?.status === 'archived' ? null : routine;
}

const notFound = (c: ServerContext) => error(c, 'NOT_FOUND', 'Routine not found', 404);

export const updateRoutine: Handler<typeof routineRoutes.updateRoutine> = async (c, given) => {
  if (runsJobsInProcess()) return refuseSchedules(c);
  const routine = await routineOfCaller(c, given.routineId);
  if (!routine) return notFound(c);
  const { id, ownerEmail, timezone } = routine;
  const { title, instruction, appId } = given;
  const notify = noticeFrom(given.notify);
  const schedule = scheduleFrom(given, timezone);
  const status = (['active', 'paused'] as const).find((known) => known === given.status);
  const updated = await store.updateRoutine(ownerEmail, id, {
    ...(typeof title === 'string' && { title }),
    ...(typeof instruction === 'string' && { instruction }),
    ...(appId !== undefined && { appId: await appFrom(ownerEmail, appId) }),
    ...(notify && { notify }),
    ...(schedule && { schedule }),
    ...(status && { status }),
  });
  return updated ? ok(c, { routine: shown(updated) }) : notFound(c);
};

export const deleteRoutine: Handler<typeof routineRoutes.deleteRoutine> = async (
  c,
  { routineId },
) => {
  const routine = await routineOfCaller(c, routineId);
  const status = 'archived';
  const deleted = routine && (await store.updateRoutine(ownerOf(c), routine.id, { status }));
  return deleted ? ok(c, { id: deleted.id, status }) : notFound(c);
};

export const runRoutineNow: Handler<typeof routineRoutes.runRoutineNow> = async (
  c,
  { routineId },
) => {
  const refused = () => error(c, 'UNAVAILABLE', "Routines can't run on this runtime.", 503);
  const isRunning = () => error(c, 'CONFLICT', 'This routine is already running.', 409);
  if (runsJobsInProcess()) return refused();
  const routine = await routineOfCaller(c, routineId);
  if (!routine) return notFound(c);
  const now = Date.now();
  if (await store.hasRoutineRunInFlight(routine.id)) return isRunning();
  const since = new Date(now - DAY_MS);
  if (
    (await store.countOwnerRoutineRunsSince(ownerOf(c), since)) >= store.MAX_ROUTINE_RUNS_PER_DAY
  ) {
    const message = `Routines can run ${store.MAX_ROUTINE_RUNS_PER_DAY} times a day. Try again tomorrow.`;
    return error(c, 'RATE_LIMITED', message, 429);
  }
  const run = await store.claimRoutineRun({
    routine,
    // Two presses within a second are one.
    scheduledFor: new Date(now - (now % 1000)),
    triggerSource: 'manual',
  });
  if (!run) return isRunning();
  try {
    await store.triggerRoutineRun(routine, run.id, 'manual');
  } catch (failure) {
    const reason = 'Could not start the run.';
    await store.finishRoutineRun({ run, routine, status: 'failed', error: reason });
    const isUnserved =
      failure instanceof JobRunnerError && ['UNSUPPORTED', 'NOT_CONFIGURED'].includes(failure.code);
    if (isUnserved) return refused();
    throw failure;
  }
  return ok(c, { runId: run.id, status: 'queued' });
};

export const listRoutineRuns: Handler<typeof routineRoutes.listRoutineRuns> = async (
  c,
  { routineId, limit },
) => {
  const runs = isLimited(c)
    ? []
    : await store.listRoutineRuns(
        ownerOf(c),
        String(routineId),
        limitOf(limit, LISTED, MAX_LISTED),
      );
  return ok(c, { runs });
};
