/** What only a hosted service runs beside the tasks of a user's machine, and the clock that starts it. */

import { randomUUID } from 'node:crypto';
import { next } from '#common/cron.ts';
import type { TaskId } from '#common/tasks.ts';
import { MINUTE_MS } from '#common/times.ts';
import type { DiscoveryPayload } from '#integrations/keywords/keyword-discovery.ts';
import { createLogger } from '#node/logger.ts';
import { HANDLERS, type JobHandlers } from '#worker/job-runner.ts';

/** Whoever adds a task to the list must give it a body here. */
export const HOSTED_TASKS: JobHandlers<TaskId> = {
  ...HANDLERS,
  'cofounder-brief-scheduler': async () => {
    const { startDueBriefings } = await import('#cofounder/hosted/owner-schedules.ts');
    return () => startDueBriefings();
  },
  'cofounder-lost-runs': async () => {
    const { endLostRuns } = await import('#cofounder/automation/interrupted-runs.ts');
    const { endLostMissions } = await import('#cofounder/agents/missions.ts');
    const { resumeLostRoutineRuns } = await import('#cofounder/automation/routines.ts');
    const { endLostWorkflowRuns } = await import('#cofounder/automation/workflows.ts');
    return () =>
      Promise.all([
        endLostRuns(),
        endLostMissions(),
        resumeLostRoutineRuns(),
        endLostWorkflowRuns(),
      ]);
  },
  'cofounder-routine-run': async () =>
    (await import('#cofounder/hosted/routine-runs.ts')).runRoutineJob,
  'cofounder-routine-scheduler': async () => {
    const { startDueRoutines } = await import('#cofounder/hosted/routine-runs.ts');
    return () => startDueRoutines();
  },
  'cofounder-upkeep': async () => (await import('#cofounder/hosted/owner-schedules.ts')).runUpkeep,
  'cofounder-upkeep-scheduler': async () => {
    const { startUpkeep } = await import('#cofounder/hosted/owner-schedules.ts');
    return () => startUpkeep();
  },
  'cofounder-workflow-run': async () =>
    (await import('#cofounder/hosted/workflow-runs.ts')).runWorkflowJob,
  'cofounder-workflow-scheduler': async () => {
    const { runWorkflowScheduler } = await import('#cofounder/hosted/workflow-runs.ts');
    return () => runWorkflowScheduler();
  },
  // On an owner's machine the service that keeps the keywords is asked for these: here it is this one.
  'discover-app-keywords': async () => {
    const { discoverAppKeywords } = await import('#integrations/keywords/keyword-discovery.ts');
    return (payload) => discoverAppKeywords.run(payload as DiscoveryPayload);
  },
  'discover-google-keywords': async () => {
    const { discoverGoogleKeywords } = await import('#integrations/keywords/keyword-discovery.ts');
    return (payload) => discoverGoogleKeywords.run(payload as DiscoveryPayload);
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

const log = createLogger('hosted-tasks');

/** In UTC. */
export const SCHEDULES: readonly { cron: string; task: TaskId }[] = [
  { cron: '* * * * *', task: 'cofounder-brief-scheduler' },
  { cron: '*/5 * * * *', task: 'cofounder-lost-runs' },
  { cron: '* * * * *', task: 'cofounder-routine-scheduler' },
  { cron: '5 * * * *', task: 'cofounder-upkeep-scheduler' },
  { cron: '*/15 * * * *', task: 'cofounder-workflow-scheduler' },
  { cron: '15 * * * *', task: 'store-sync-scheduler' },
  { cron: '*/10 * * * *', task: 'telegram-webhook' },
];

/** Starts every minute what is due in it, each beside the others. */
export function startClock(): void {
  // Until then the bot hears nothing.
  void run('telegram-webhook');
  const tick = () => {
    const minute = Date.now() - (Date.now() % MINUTE_MS);
    for (const { cron, task } of SCHEDULES) {
      const isDue = next(cron, 'UTC', new Date(minute - 1))?.getTime() === minute;
      if (isDue) void run(task);
    }
    wait();
  };
  const wait = () => setTimeout(tick, MINUTE_MS - (Date.now() % MINUTE_MS)).unref();
  wait();
}

async function run(task: TaskId): Promise<void> {
  try {
    const body = await HOSTED_TASKS[task]();
    await body({}, randomUUID(), new AbortController().signal);
  } catch (error) {
    log.error(`${task} failed`, error);
  }
}
