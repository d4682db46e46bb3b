/** What the co-founder does on its own: every week, or once at a given time. */

import type { LooseRecord } from '../loose-values.ts';
import { coreRoute } from './route.ts';

/** When the owner hears of a run: of each, or of those that need them. */
export const ROUTINE_NOTICES = ['always', 'notable'] as const;

type RoutineNotice = (typeof ROUTINE_NOTICES)[number];

export type Routine = {
  id: string;
  ownerEmail: string;
  /** Null for all of the owner's apps. */
  appId: string | null;
  title: string;
  /** The task, as the co-founder reads it. */
  instruction: string;
  templateKey: string | null;
  scheduleKind: 'cron' | 'once';
  scheduleCron: string | null;
  runAt: string | null;
  timezone: string;
  notify: RoutineNotice;
  status: 'active' | 'paused' | 'archived' | 'done';
  createdBy: 'owner' | 'cofounder';
  createdVia: 'dashboard' | 'template' | 'chat';
  nextRunAt: string | null;
  lastRunAt: string | null;
  lastStatus: string | null;
  lastSummary: string | null;
  /** Without those that were skipped. */
  runCount: number;
  consecutiveFailures: number;
  lastError: string | null;
  /** Of the agent's own follow-ups: what they follow. */
  metadata: LooseRecord;
  createdAt: string;
  updatedAt: string;
};

export type RoutineRun = {
  id: string;
  routineId: string;
  ownerEmail: string;
  appId: string | null;
  /** The occurrence that it serves. */
  scheduledFor: string;
  triggerSource: 'schedule' | 'manual';
  status: 'queued' | 'running' | 'completed' | 'failed' | 'skipped';
  output: string | null;
  /** Where the owner got the result. */
  channels: string[];
  threadId: string | null;
  proposedActionIds: string[];
  error: string | null;
  costUsd: number | null;
  startedAt: string | null;
  completedAt: string | null;
  createdAt: string;
};

export type ShownRoutine = Routine & {
  /** Such as "Mondays at 09:00 (Europe/Berlin)". */
  scheduleLabel: string;
  /** On the clocks of the routine's time zone. */
  nextRunLocal: string | null;
};

export type RoutineTemplate = Pick<Routine, 'title' | 'instruction' | 'notify'> & {
  key: string;
  cron: string;
};

type RoutineFields = {
  title?: string;
  instruction?: string;
  notify?: RoutineNotice;
  /** "portfolio" or null for all apps. */
  appId?: string | null;
  cron?: string;
  /** On the owner's clocks: `YYYY-MM-DDTHH:mm`. */
  runAt?: string;
};

export const routineRoutes = {
  listRoutines: coreRoute<
    { appId?: string },
    {
      routines: ShownRoutine[];
      templates: readonly RoutineTemplate[];
      timezone: string;
      limits: { maxActive: number; minIntervalMinutes: number; maxRunsPerDay: number };
    }
  >()('GET', '/cofounder/routines'),
  createRoutine: coreRoute<RoutineFields & { templateKey?: string }, { routine: ShownRoutine }>()(
    'POST',
    '/cofounder/routines',
  ),
  updateRoutine: coreRoute<
    RoutineFields & { routineId: string; status?: 'active' | 'paused' },
    { routine: ShownRoutine }
  >()('PATCH', '/cofounder/routines/:routineId'),
  /** It is kept, and no longer listed. */
  deleteRoutine: coreRoute<{ routineId: string }, { id: string; status: 'archived' }>()(
    'DELETE',
    '/cofounder/routines/:routineId',
  ),
  runRoutineNow: coreRoute<{ routineId: string }, { runId: string; status: 'queued' }>()(
    'POST',
    '/cofounder/routines/:routineId/run',
  ),
  /** Newest first. */
  listRoutineRuns: coreRoute<{ routineId: string; limit?: number }, { runs: RoutineRun[] }>()(
    'GET',
    '/cofounder/routines/:routineId/runs',
  ),
};
