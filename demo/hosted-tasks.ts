/** What only a hosted service runs beside the tasks of a user's machine, and the clock that starts it. */

import { next } from '#common/cron.ts';
import { MINUTE_MS } from '#common/times.ts';
import { HANDLERS, type JobHandlers, type LocalJobRunner } from '#worker/job-runner.ts';

export const HOSTED_TASKS: JobHandlers = {
  ...HANDLERS,
  'cofounder-lost-runs': async () => {
    const { endLostRuns } = await import('#cofounder/automation/interrupted-runs.ts');
    const { endLostMissions } = await import('#cofounder/agents/missions.ts');
    return () => Promise.all([endLostRuns(), endLostMissions()]);
  },
  'cofounder-routine-run': async () =>
    (await import('#cofounder/hosted/routine-runs.ts')).runRoutineJob,
  'cofounder-routine-scheduler': async () => {
    const { startDueRoutines } = await import('#cofounder/hosted/routine-runs.ts');
    return () => startDueRoutines();
  },
  'cofounder-workflow-run': async () =>
    (await import('#cofounder/hosted/workflow-runs.ts')).runWorkflowJob,
  'cofounder-workflow-scheduler': async () => {
    const { runWorkflowScheduler } = await import('#cofounder/hosted/workflow-runs.ts');
    return () => runWorkflowScheduler();
  },
  'store-account-sync': async () =>
    (await import('#integrations/hosted/store-sync-tasks.ts')).runStoreSync,
  'store-sync-scheduler': async () => {
    const { startDueStoreSyncs } = await import('#integrations/hosted/store-sync-tasks.ts');
    return () => startDueStoreSyncs();
  },
  'telegram-webhook': async () => {
    const { keepWebhook } = await import('#cofounder/hosted/telegram-webhook.ts');
    return () => keepWebhook();
  },
};

/** In UTC. */
const SCHEDULES: readonly { cron: string; task: string }[] = [
  { cron: '*/5 * * * *', task: 'cofounder-lost-runs' },
  { cron: '* * * * *', task: 'cofounder-routine-scheduler' },
  { cron: '*/15 * * * *', task: 'cofounder-workflow-scheduler' },
  { cron: '15 * * * *', task: 'store-sync-scheduler' },
  { cron: '*/10 * * * *', task: 'telegram-webhook' },
];

/** Starts every minute what is due in it. */
export function startClock(jobs: LocalJobRunner): void {
  const tick = () => {
    const minute = Date.now() - (Date.now() % MINUTE_MS);
    for (const { cron, task } of SCHEDULES) {
      const isDue = next(cron, 'UTC', new Date(minute - 1))?.getTime() === minute;
      if (isDue) void jobs.trigger(task, {});
    }
    wait();
  };
  const wait = () => setTimeout(tick, MINUTE_MS - (Date.now() % MINUTE_MS)).unref();
  wait();
}
