/** Tasks that the co-founder does on a schedule, and how each run of them went. */

import type { Routine, RoutineRun } from '#common/api/routines.ts';
import { camelCased } from '#common/camel-cased.ts';
import { type RowChanges, type TableRow, unlessRefused } from '#common/database.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { shortText, storableText } from '#common/short-text.ts';
import { HOUR_MS, MINUTE_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import {
  computeNextRunAt,
  type RoutineSchedule,
  RoutineValidationError,
  validateRoutineSchedule,
} from './routine-schedules.ts';

export type { Routine, RoutineRun };

export const MAX_ACTIVE_ROUTINES = 20;
/** Of one owner. */
export const MAX_ROUTINE_RUNS_PER_DAY = 24;
const MAX_CONSECUTIVE_FAILURES = 3;

const MAX_TITLE_CHARS = 120;
const MAX_INSTRUCTION_CHARS = 2000;
const MAX_SUMMARY_CHARS = 600;
const MAX_ERROR_CHARS = 1000;

const LISTED_ROUTINES = 100;
const LISTED_RUNS = 20;
const MAX_LISTED_RUNS = 100;

/** A run that still waits or runs then was cut off. */
const STALE_QUEUED_MINUTES = 30;

/** Later than that nobody waits for what it would have told. */
const AGAIN_WITHIN_MS = 6 * HOUR_MS;
export const CUT_OFF = 'The run was cut off before its end.';

const routines = () => supabase.from('cofounder_routines');
const runs = () => supabase.from('cofounder_routine_runs');

export async function listRoutines(
  ownerEmail: string,
  { appId }: { appId?: string | null } = {},
): Promise<Routine[]> {
  const listed = () => {
    const own = routines().select().eq('owner_email', ownerEmail);
    if (appId) own.eq('app_id', appId);
    return own.order('created_at', { ascending: false });
  };
  const found = await Promise.all([
    // However many follow-ups have come and gone since.
    listed().in('status', ['active', 'paused']),
    listed().eq('status', 'done').limit(LISTED_ROUTINES),
  ]);
  return found
    .flatMap(({ data }) => data.map(routineOf))
    .toSorted((one, other) => other.createdAt.localeCompare(one.createdAt));
}

export async function getRoutine(ownerEmail: string, id: string): Promise<Routine | null> {
  const routine = await getRoutineById(id);
  return routine?.ownerEmail === ownerEmail ? routine : null;
}

/** Whoever's it is. */
export async function getRoutineById(id: string): Promise<Routine | null> {
  const reading = routines().select().eq('id', id).maybeSingle();
  const row = (await unlessRefused('no such value', reading))?.data;
  return row ? routineOf(row) : null;
}

type NewRoutine = Pick<Routine, 'ownerEmail' | 'appId' | 'title' | 'instruction'> & {
  schedule: RoutineSchedule;
} & Partial<Pick<Routine, 'notify' | 'templateKey' | 'createdBy' | 'createdVia' | 'metadata'>>;

export async function createRoutine(input: NewRoutine, now = new Date()): Promise<Routine> {
  const { ownerEmail, appId, schedule, notify = 'notable', templateKey = null } = input;
  const texts = { title: titleFrom(input.title), instruction: instructionFrom(input.instruction) };
  const firstRun = validateRoutineSchedule(schedule, now);
  await refuseOneTooMany(ownerEmail);
  const { data } = await routines()
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      ...texts,
      template_key: templateKey,
      ...scheduleColumns(schedule),
      notify,
      created_by: input.createdBy ?? 'owner',
      created_via: input.createdVia ?? 'dashboard',
      next_run_at: firstRun.toISOString(),
      metadata: input.metadata ?? {},
    })
    .select()
    .single();
  return routineOf(data);
}

export type RoutinePatch = Partial<
  Pick<Routine, 'title' | 'instruction' | 'appId' | 'notify' | 'status'>
> & { schedule?: RoutineSchedule };

/** Null when the owner has no such routine. One that is deleted becomes "archived". */
export async function updateRoutine(
  ownerEmail: string,
  id: string,
  patch: RoutinePatch,
  now = new Date(),
): Promise<Routine | null> {
  const routine = await getRoutine(ownerEmail, id);
  if (!routine) return null;
  const { title, instruction, appId, notify, schedule, status } = patch;
  const changes: RowChanges<'cofounder_routines'> = { updated_at: now.toISOString() };
  if (title !== undefined) changes.title = titleFrom(title);
  if (instruction !== undefined) changes.instruction = instructionFrom(instruction);
  if (appId !== undefined) changes.app_id = appId;
  if (notify) changes.notify = notify;
  if (schedule) {
    validateRoutineSchedule(schedule, now);
    Object.assign(changes, scheduleColumns(schedule));
  }
  if (status === 'active' && routine.status !== 'active') {
    await refuseOneTooMany(ownerEmail);
    changes.consecutive_failures = 0;
  }
  if (status) changes.status = status;
  // While it is paused nothing is due: that is found when it goes on.
  if ((status ?? routine.status) === 'active' && (schedule || status)) {
    const next = computeNextRunAt(schedule ? scheduledBy(schedule) : routine, now);
    if (!next) throw new RoutineValidationError('That schedule has no future run.');
    changes.next_run_at = next.toISOString();
  }
  const { data } = await routines()
    .update(changes)
    .eq('owner_email', ownerEmail)
    .eq('id', id)
    .select()
    .maybeSingle();
  return data && routineOf(data);
}

function titleFrom(given: string): string {
  const title = shortText(storableText(given), MAX_TITLE_CHARS);
  if (!title) throw new RoutineValidationError('A routine needs a title.');
  return title;
}

function instructionFrom(given: string): string {
  const instruction = shortText(storableText(given), MAX_INSTRUCTION_CHARS);
  if (!instruction) throw new RoutineValidationError('A routine needs an instruction.');
  return instruction;
}

async function refuseOneTooMany(ownerEmail: string): Promise<void> {
  const { count } = await routines()
    .select('id', { count: 'exact', head: true })
    .eq('owner_email', ownerEmail)
    .eq('status', 'active');
  if ((count ?? 0) < MAX_ACTIVE_ROUTINES) return;
  throw new RoutineValidationError(
    `You already have ${MAX_ACTIVE_ROUTINES} active routines. Pause or delete one first.`,
  );
}

const scheduledBy = (schedule: RoutineSchedule) => ({
  scheduleKind: schedule.kind,
  scheduleCron: schedule.kind === 'cron' ? schedule.cron.trim() : null,
  runAt: schedule.kind === 'once' ? new Date(schedule.runAt).toISOString() : null,
  timezone: schedule.timezone,
});

function scheduleColumns(schedule: RoutineSchedule) {
  const { scheduleKind, scheduleCron, runAt, timezone } = scheduledBy(schedule);
  return { schedule_kind: scheduleKind, schedule_cron: scheduleCron, run_at: runAt, timezone };
}

/** Of all owners, the longest overdue first. */
export async function listDueRoutines(now: Date): Promise<Routine[]> {
  const { data } = await routines()
    .select()
    .eq('status', 'active')
    .lte('next_run_at', now.toISOString())
    .order('next_run_at')
    .limit(LISTED_ROUTINES);
  return data.map(routineOf);
}

/** What was missed in between stays missed. A routine that has nothing left to run is done. */
export async function scheduleNextRun(routine: Routine, now: Date): Promise<void> {
  const next = computeNextRunAt(routine, now);
  await routines()
    .update(next ? { next_run_at: next.toISOString() } : { next_run_at: null, status: 'done' })
    .eq('id', routine.id)
    // The owner may have set another time since.
    .eq('next_run_at', routine.nextRunAt ?? '');
}

/** Newest first. */
export async function listRoutineRuns(
  ownerEmail: string,
  routineId: string,
  limit = LISTED_RUNS,
): Promise<RoutineRun[]> {
  const listed = runs()
    .select()
    .eq('owner_email', ownerEmail)
    .eq('routine_id', routineId)
    .order('created_at', { ascending: false })
    .limit(Math.min(Math.max(limit, 1), MAX_LISTED_RUNS));
  return (await unlessRefused('no such value', listed))?.data.map(runOf) ?? [];
}

/** Without those that were skipped. */
export async function countOwnerRoutineRunsSince(ownerEmail: string, since: Date): Promise<number> {
  const { count } = await runs()
    .select('id', { count: 'exact', head: true })
    .eq('owner_email', ownerEmail)
    .neq('status', 'skipped')
    .gte('created_at', since.toISOString());
  return count ?? 0;
}

/** Null when another process has claimed the occurrence: it has one run, whoever looks first. */
export async function claimRoutineRun({
  routine,
  scheduledFor,
  triggerSource,
  status = 'queued',
  error = null,
}: {
  routine: Routine;
  scheduledFor: Date;
  triggerSource: RoutineRun['triggerSource'];
  status?: 'queued' | 'skipped';
  error?: string | null;
}): Promise<RoutineRun | null> {
  const insert = runs()
    .insert({
      routine_id: routine.id,
      owner_email: routine.ownerEmail,
      app_id: routine.appId,
      scheduled_for: scheduledFor.toISOString(),
      trigger_source: triggerSource,
      status,
      error,
      ...(status === 'skipped' && { completed_at: new Date().toISOString() }),
    })
    .select()
    .single();
  const answer = await unlessRefused('there already', insert);
  return answer && runOf(answer.data);
}

export async function findRoutineRun(
  routineId: string,
  scheduledFor: Date,
): Promise<RoutineRun | null> {
  const { data } = await runs()
    .select()
    .eq('routine_id', routineId)
    .eq('scheduled_for', scheduledFor.toISOString())
    .maybeSingle();
  return data && runOf(data);
}

/** False for a run that has begun already. */
export async function beginRoutineRun(id: string): Promise<boolean> {
  const { data } = await runs()
    .update({ status: 'running', started_at: new Date().toISOString() })
    .eq('id', id)
    .eq('status', 'queued')
    .select('id');
  return data.length > 0;
}

export async function hasRoutineRunInFlight(routineId: string, now = new Date()): Promise<boolean> {
  const since = new Date(now.getTime() - STALE_QUEUED_MINUTES * 60_000);
  const { data } = await runs()
    .select('id')
    .eq('routine_id', routineId)
    .in('status', ['queued', 'running'])
    .gte('created_at', since.toISOString())
    .limit(1);
  return data.length > 0;
}

/** Runs whose process is gone: each gets one more try, and has failed when that is lost as well. */
export async function resumeLostRoutineRuns(now = new Date()): Promise<void> {
  const latest = new Date(now.getTime() - STALE_QUEUED_MINUTES * MINUTE_MS).toISOString();
  // What never began waits for its schedule.
  const lost = runs().select().in('status', ['queued', 'running']).lt('started_at', latest);
  for (const { id, routine_id: routineId, error, started_at: startedAt } of (await lost).data) {
    const routine = await getRoutineById(routineId);
    const isFresh = now.getTime() - Date.parse(startedAt ?? '') < AGAIN_WITHIN_MS;
    if (!routine) {
      await runs().update({ status: 'failed', error: CUT_OFF }).eq('id', id);
    } else if (error || !isFresh) {
      const end = { status: 'failed', error: CUT_OFF, countFailure: false } as const;
      await finishRoutineRun({ run: { id }, routine, ...end });
    } else {
      const again = { status: 'queued', error: CUT_OFF, started_at: now.toISOString() };
      await runs().update(again).eq('id', id);
      const starting = triggerRoutineRun(routine, id, 'schedule', 'again');
      await optional(`the second try of routine ${routineId}`, undefined, starting);
    }
  }
}

type FinishedRun = {
  run: Pick<RoutineRun, 'id'>;
  routine: Routine;
  status: 'completed' | 'failed' | 'skipped';
  /** False for a failure that is none of the routine's. */
  countFailure?: boolean;
} & Partial<
  Pick<RoutineRun, 'output' | 'channels' | 'threadId' | 'proposedActionIds' | 'error' | 'costUsd'>
>;

/** Also pauses a routine that keeps failing. */
export async function finishRoutineRun(finished: FinishedRun): Promise<void> {
  const { run, routine, status, output = null, countFailure = true } = finished;
  const now = new Date().toISOString();
  const error = finished.error ? shortText(finished.error, MAX_ERROR_CHARS) : null;
  const result = runs()
    .update({
      status,
      output,
      channels: finished.channels ?? [],
      thread_id: finished.threadId ?? null,
      proposed_action_ids: finished.proposedActionIds ?? [],
      error,
      cost_usd: finished.costUsd ?? null,
      completed_at: now,
    })
    .eq('id', run.id);
  await optional("the result of a routine's run", null, result);

  const isFailed = status === 'failed';
  const failures = {
    completed: 0,
    skipped: routine.consecutiveFailures,
    failed: routine.consecutiveFailures + (countFailure ? 1 : 0),
  }[status];
  const history = routines()
    .update({
      last_run_at: now,
      last_status: status,
      last_summary: output ? shortText(output, MAX_SUMMARY_CHARS) : routine.lastSummary,
      last_error: isFailed ? (error ?? 'Failed') : null,
      consecutive_failures: failures,
      updated_at: now,
      ...(status !== 'skipped' && { run_count: routine.runCount + 1 }),
    })
    .eq('id', routine.id);
  await optional('the last run of a routine', null, history);
  if (!isFailed || failures < MAX_CONSECUTIVE_FAILURES) return;
  // The owner may have deleted it in the meantime.
  const pause = routines().update({ status: 'paused' }).eq('id', routine.id).eq('status', 'active');
  await optional('the pause of a failing routine', null, pause);
}

const routineOf = (row: TableRow<'cofounder_routines'>): Routine => ({
  ...camelCased(row),
  scheduleKind: row.schedule_kind === 'once' ? 'once' : 'cron',
  timezone: row.timezone ?? 'UTC',
  notify: row.notify === 'always' ? 'always' : 'notable',
  status: row.status as Routine['status'],
  createdBy: row.created_by === 'cofounder' ? 'cofounder' : 'owner',
  createdVia: (row.created_via ?? 'dashboard') as Routine['createdVia'],
  runCount: Number(row.run_count ?? 0),
  consecutiveFailures: Number(row.consecutive_failures ?? 0),
  metadata: fieldsOf(row.metadata),
});

const runOf = (row: TableRow<'cofounder_routine_runs'>): RoutineRun => ({
  ...camelCased(row),
  triggerSource: row.trigger_source === 'manual' ? 'manual' : 'schedule',
  status: row.status as RoutineRun['status'],
  channels: row.channels ?? [],
  proposedActionIds: row.proposed_action_ids ?? [],
  costUsd: row.cost_usd === null ? null : Number(row.cost_usd),
});

const ROUTINE_RUN_TASK = 'cofounder-routine-run';

/** Started twice, it is still one run. */
export async function triggerRoutineRun(
  { id: routineId, ownerEmail }: Routine,
  runId: string,
  source: 'schedule' | 'manual',
  /** Tells one start of the run from another. */
  attempt = '',
): Promise<void> {
  await cofounderJobs().trigger(
    ROUTINE_RUN_TASK,
    { routineId, runId },
    {
      idempotencyKey: runId + attempt,
      tags: [`user:${ownerEmail}`, 'kind:routine', `trigger:${source}`],
    },
  );
}
