/** Work that the co-founder does later on its own: again and again, or one more look at something. */

import { tool } from 'ai';
import { z } from 'zod';
import { ROUTINE_NOTICES, type Routine } from '#common/api/routines.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { cutText } from '#common/short-text.ts';
import { localClock } from '#common/time-zones.ts';
import { MINUTE_MS } from '#common/times.ts';
import { optional } from '#server/optional.ts';
import { alertPrefsFrom, isQuietHour } from '../automation/alert-policy.ts';
import {
  describeRoutineSchedule,
  formatLocalDateTime,
  localDateTimeToUtc,
  type RoutineSchedule,
  RoutineValidationError,
} from '../automation/routine-schedules.ts';
import {
  createRoutine,
  getRoutineById,
  listRoutines,
  type RoutinePatch,
  updateRoutine,
} from '../automation/routines.ts';
import type { AskToolContext, AutonomousMarker } from './ask/types.ts';
import { rights, WORD_FOR_WORD } from './tool-rights.ts';

/** Of those that the agent planned by itself. */
const MAX_COFOUNDER_FOLLOWUPS = 5;
/** The follow-up of a follow-up is the last. */
const MAX_FOLLOWUP_CHAIN = 2;

const MAX_TITLE_CHARS = 120;
const MAX_INSTRUCTION_CHARS = 2000;
const SUMMARY_CHARS = 200;

const CRON = 'in five fields: minute, hour, day of the month, month, day of the week';

export function buildRoutineTools({ ownerEmail, appId, prefs, autonomous }: AskToolContext) {
  const timezone = prefs.timezone || 'UTC';
  const recurring = (cron: string): RoutineSchedule => ({ kind: 'cron', cron, timezone });
  return {
    schedule_routine: tool({
      metadata: rights({
        autonomous: true,
        writes: 'word',
        title: 'Schedule work for the co-founder',
        typed: ['title', 'instruction'],
      }),
      description: `Schedules work for yourself: recurring, such as a check of competitors' prices every Monday at 9:00, or once. Use it when the owner wants something on a schedule, a reminder or another look later, and on your own when more data has to arrive first. Times are on the owner's clocks (${timezone}). The instruction says what to check, what is worth reporting and what to queue. The owner gets the results by Telegram, on the phone or by e-mail. Confirm the schedule in one line.`,
      inputSchema: z.object({
        title: z
          .string()
          .min(1)
          .max(MAX_TITLE_CHARS)
          .describe('A short name, of words of the instruction.'),
        instruction: z
          .string()
          .min(1)
          .max(MAX_INSTRUCTION_CHARS)
          .describe(`The task, as you will read it then. ${WORD_FOR_WORD}`),
        cron: z
          .string()
          .optional()
          .describe(
            `For recurring work, at most hourly, ${CRON}. "0 9 * * 1" is Mondays at 09:00, "30 8 * * 1-5" weekdays at 08:30.`,
          ),
        runAt: z
          .string()
          .optional()
          .describe("For one more look: YYYY-MM-DDTHH:mm on the owner's clocks."),
        scope: z
          .enum(['app', 'portfolio'])
          .optional()
          .describe('The current app, or all of the owner\'s apps; "app" when left out.'),
        notify: z
          .enum(ROUTINE_NOTICES)
          .optional()
          .describe(
            'With "always" the owner gets every result, as of a report; with "notable" only what needs them, as of a watch.',
          ),
      }),
      execute: ({ title, instruction, cron, runAt, scope, notify }) =>
        told(async () => {
          if (autonomous && cron) {
            throw new RoutineValidationError(
              'On your own you can only schedule one-off follow-ups (runAt), not recurring routines.',
            );
          }
          if (Boolean(cron) === Boolean(runAt)) {
            throw new RoutineValidationError(
              'Give exactly one of cron (recurring) or runAt (one-off).',
            );
          }
          const schedule = cron ? recurring(cron) : onceAt(runAt ?? '', prefs, autonomous);
          const chainDepth = autonomous && (await nextChainDepth(ownerEmail, autonomous));
          const isFollowUp = !autonomous && !cron;
          const routine = await createRoutine({
            ownerEmail,
            appId: scope === 'portfolio' ? null : appId,
            title,
            instruction,
            schedule,
            notify: notify ?? (isFollowUp ? 'always' : 'notable'),
            createdBy: autonomous ? 'cofounder' : 'owner',
            createdVia: 'chat',
            metadata: autonomous
              ? { source: autonomous.kind, sourceId: autonomous.refId, chainDepth }
              : {},
          });
          return summarize(routine);
        }),
    }),

    list_routines: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Lists the owner's routines and follow-ups, active and paused, with their schedule, next run and last result. Use it before you change one, or when the owner asks what you do on your own.",
      inputSchema: z.object({}),
      execute: async () => {
        const routines = await listRoutines(ownerEmail);
        const listed = routines.filter(({ status }) => status !== 'done');
        return { ok: true, routines: listed.map(summarize) };
      },
    }),

    update_routine: tool({
      metadata: rights({ writes: 'word', title: 'Change a routine' }),
      description:
        'Pauses, resumes or deletes a routine, or changes its instruction or its recurring schedule; only when the owner asks for it. Take the id from list_routines.',
      inputSchema: z.object({
        routineId: z.uuid(),
        action: z.enum(['pause', 'resume', 'delete', 'edit']),
        instruction: z
          .string()
          .min(1)
          .max(MAX_INSTRUCTION_CHARS)
          .optional()
          .describe('The new one, with "edit".'),
        cron: z
          .string()
          .optional()
          .describe(`The new schedule on the owner's clocks, with "edit", ${CRON}.`),
      }),
      execute: ({ routineId, action, instruction, cron }) =>
        told(async () => {
          const patches: Record<typeof action, RoutinePatch> = {
            pause: { status: 'paused' },
            resume: { status: 'active' },
            delete: { status: 'archived' },
            edit: {
              ...(instruction && { instruction }),
              ...(cron && { schedule: recurring(cron) }),
            },
          };
          const routine = await updateRoutine(ownerEmail, routineId, patches[action]);
          if (!routine) throw new RoutineValidationError('No routine with that id.');
          return summarize(routine);
        }),
    }),
  };
}

/** What the model can put right is an answer, no failure. */
async function told<Result extends object>(work: () => Promise<Result>) {
  try {
    return { ok: true, ...(await work()) };
  } catch (error) {
    if (error instanceof RoutineValidationError) return { ok: false, error: error.message };
    throw error;
  }
}

function onceAt(
  runAt: string,
  prefs: CofounderPreferences,
  autonomous: AutonomousMarker | undefined,
): RoutineSchedule {
  const timezone = prefs.timezone || 'UTC';
  const time = localDateTimeToUtc(runAt, timezone, new Date());
  if (!time) {
    throw new RoutineValidationError(
      `"${runAt}" is not a future local date-time (YYYY-MM-DDTHH:mm, ${timezone}).`,
    );
  }
  const settled = autonomous ? outsideQuietHours(time, prefs) : time;
  return { kind: 'once', runAt: settled.toISOString(), timezone };
}

/** The end of the quiet hours for a time within them. */
function outsideQuietHours(time: Date, prefs: CofounderPreferences): Date {
  const alerts = alertPrefsFrom(prefs);
  let moved = time;
  while (isQuietHour(alerts, moved)) {
    const minutesLeft = 60 - localClock(moved, alerts.timezone).getUTCMinutes();
    moved = new Date(moved.getTime() + minutesLeft * MINUTE_MS);
  }
  return moved;
}

/** How many follow-ups in a row it would be; refused where they would go on and on. */
async function nextChainDepth(
  ownerEmail: string,
  { kind, refId }: AutonomousMarker,
): Promise<number> {
  const routines = await listRoutines(ownerEmail);
  const pending = routines.filter(
    ({ createdBy, status }) => createdBy === 'cofounder' && status === 'active',
  );
  if (pending.length >= MAX_COFOUNDER_FOLLOWUPS) {
    throw new RoutineValidationError(
      `You already have ${MAX_COFOUNDER_FOLLOWUPS} follow-ups pending; mention the next check in your reply instead.`,
    );
  }
  const running =
    kind === 'routine' ? await optional('the running routine', null, getRoutineById(refId)) : null;
  if (running?.createdBy !== 'cofounder') return 1;
  const depth = Number(running.metadata.chainDepth ?? 1) + 1;
  if (depth <= MAX_FOLLOWUP_CHAIN) return depth;
  throw new RoutineValidationError(
    'This already is a follow-up of a follow-up; say in your reply when to look again instead.',
  );
}

function summarize(routine: Routine) {
  const { timezone, nextRunAt, lastRunAt, lastStatus, lastSummary } = routine;
  return {
    routineId: routine.id,
    title: routine.title,
    status: routine.status,
    scope: routine.appId ? 'app' : 'portfolio',
    schedule: describeRoutineSchedule(routine),
    nextRun: nextRunAt && `${formatLocalDateTime(nextRunAt, timezone)} (${timezone})`,
    lastRun: lastRunAt && {
      at: formatLocalDateTime(lastRunAt, timezone),
      status: lastStatus,
      summary: lastSummary && cutText(lastSummary, SUMMARY_CHARS),
    },
  };
}
