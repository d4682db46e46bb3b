/** Runs the routines that are due, on a hosted service alone: every occurrence once, whoever looks first. */

import { z } from 'zod';
import type { AskResult } from '#common/api/ask.ts';
import type { Routine } from '#common/api/routines.ts';
import { errorMessage } from '#common/error-message.ts';
import { DAY_MS } from '#common/times.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import {
  beginRoutineRun,
  claimRoutineRun,
  countOwnerRoutineRunsSince,
  findRoutineRun,
  finishRoutineRun,
  getRoutineById,
  hasRoutineRunInFlight,
  listDueRoutines,
  MAX_ROUTINE_RUNS_PER_DAY,
  scheduleNextRun,
  triggerRoutineRun,
} from '../automation/routines.ts';
import { askCofounder } from '../chat/ask/ask.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';
import { deliverRoutineResult } from './routine-delivery.ts';

/** To be asked every minute. What can't be started now is due again the next time. */
export async function startDueRoutines(now = new Date()): Promise<{ started: number }> {
  const started = await Promise.all(
    (await listDueRoutines(now)).map((routine) =>
      optional(`the start of routine ${routine.id}`, false, startOccurrence(routine, now)),
    ),
  );
  return { started: started.filter(Boolean).length };
}

async function startOccurrence(routine: Routine, now: Date): Promise<boolean> {
  const scheduledFor = new Date(routine.nextRunAt ?? now);
  // Whoever claimed it may have ended before the run was started.
  const run =
    (await findRoutineRun(routine.id, scheduledFor)) ??
    (await claimOccurrence(routine, scheduledFor, now));
  if (!run) return false;
  const isWaiting = run.status === 'queued';
  if (isWaiting) await triggerRoutineRun(routine, run.id, 'schedule');
  await scheduleNextRun(routine, now);
  return isWaiting;
}

async function claimOccurrence(routine: Routine, scheduledFor: Date, now: Date) {
  const reason = await reasonToSkip(routine, now);
  return claimRoutineRun({
    routine,
    scheduledFor,
    triggerSource: 'schedule',
    ...(reason && { status: 'skipped', error: reason }),
  });
}

async function reasonToSkip({ id, ownerEmail }: Routine, now: Date): Promise<string | null> {
  const preferences = await loadCofounderPreferences(ownerEmail);
  if (preferences?.enabled === false) return 'Your co-founder is paused.';
  if (await hasRoutineRunInFlight(id, now)) return 'The run before was still going.';
  const today = await countOwnerRoutineRunsSince(ownerEmail, new Date(now.getTime() - DAY_MS));
  return today < MAX_ROUTINE_RUNS_PER_DAY
    ? null
    : `Routines can run ${MAX_ROUTINE_RUNS_PER_DAY} times a day.`;
}

const payloadOf = z.object({ routineId: z.uuid(), runId: z.uuid() });

/** The task of one run. */
export async function runRoutineJob(payload: JobPayload): Promise<void> {
  const { routineId, runId } = payloadOf.parse(payload);
  const routine = await getRoutineById(routineId);
  if (!routine || !(await beginRoutineRun(runId))) return;
  const run = { id: runId };
  if (routine.status === 'archived') {
    await finishRoutineRun({ run, routine, status: 'skipped', error: 'It was deleted.' });
    return;
  }
  try {
    const result = await carryOut(routine);
    const isWorthTelling = routine.notify === 'always' || !isNothingNew(result);
    const told = isWorthTelling ? await deliverRoutineResult(routine, result) : {};
    await finishRoutineRun({
      run,
      routine,
      status: 'completed',
      output: result.answer,
      threadId: result.threadId,
      proposedActionIds: result.proposedActions.map(({ id }) => id),
      ...told,
    });
  } catch (error) {
    await finishRoutineRun({ run, routine, status: 'failed', error: errorMessage(error) });
    throw error;
  }
}

const NOTHING_NEW = 'Nothing new.';

const isNothingNew = ({ answer, proposedActions }: AskResult): boolean =>
  proposedActions.length === 0 && answer.trim() === NOTHING_NEW;

async function carryOut({ id, ownerEmail, appId, title, instruction, notify }: Routine) {
  const [firstApp] = appId ? [appId] : await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  if (!firstApp) throw new Error('There is no live app to look at.');
  const note = `This is your routine "${title}", which runs by itself: nobody is there to answer a question.`;
  const quietly = `If nothing needs the owner, reply with only: ${NOTHING_NEW}`;
  return askCofounder({
    ownerEmail,
    appId: firstApp,
    question: instruction,
    note: notify === 'always' ? note : `${note} ${quietly}`,
    sourceChannel: 'routine',
    scope: appId ? undefined : 'portfolio',
    autonomous: { kind: 'routine', refId: id },
  });
}
