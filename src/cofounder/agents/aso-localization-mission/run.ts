/** Brings an app's App Store page into further languages: the whole way, after one approval. */

import { z } from 'zod';
import { errorMessage } from '#common/error-message.ts';
import { fieldsOf } from '#common/loose-values.ts';
import type { Mission, MissionStep } from '#common/missions.ts';
import { cutText } from '#common/short-text.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { recordSignal } from '../../automation/signals.ts';
import { notifyMissionFinished } from '../../messaging/mission-notices.ts';
import {
  getMission,
  markMissionCompleted,
  markMissionFailed,
  markMissionRunning,
  updateMissionSteps,
} from '../missions.ts';
import { analyze, type Plan } from './analyze.ts';
import { type LocaleResult, localize } from './localize.ts';
import { verify } from './verify.ts';

export const LOCALIZATION_MISSION = 'asc_localization';
export const LOCALIZATION_MISSION_TASK = 'cofounder-aso-mission-run';

const STEPS: readonly MissionStep[] = [
  { id: 'analyze', label: 'Analyze markets & current ASC locales', status: 'pending' },
  {
    id: 'localize',
    label: 'Translate, save drafts & publish to App Store Connect',
    status: 'pending',
  },
  { id: 'verify', label: 'Verify live locales & report back', status: 'pending' },
];

const MAX_SIGNAL_CHARS = 500;

type Ending = { status: 'completed' | 'failed'; summary: string };
type MissionOutcome = Ending | { status: 'skipped'; summary: string };

const payloadOf = z.object({ missionId: z.uuid() });

export const runLocalizationMission = (payload: JobPayload, jobId: string) =>
  executeAsoLocalizationMission(payloadOf.parse(payload).missionId, jobId);

/** The owner has cancelled the mission: nothing more is to happen. */
class Cancelled extends Error {}

const now = () => new Date().toISOString();

/** What earlier runs have completed stands. */
export async function executeAsoLocalizationMission(
  missionId: string,
  triggerRunId: string,
): Promise<MissionOutcome> {
  const mission = await getMission(missionId);
  if (!mission) return skipped('Mission not found.');
  if (mission.kind !== LOCALIZATION_MISSION) {
    return skipped(`Unsupported mission kind: ${mission.kind}`);
  }
  const known = mission.steps.length === STEPS.length ? mission.steps : STEPS;
  const steps = known.map((step) =>
    step.status === 'completed' ? step : { ...step, status: 'pending' as const },
  );
  if (!(await markMissionRunning(missionId, triggerRunId, steps))) {
    return skipped(`Mission is '${mission.status}' — only approved/running missions execute.`);
  }
  try {
    const { summary, isFailed } = await runSteps(mission, steps);
    const mark = isFailed ? markMissionFailed : markMissionCompleted;
    if (!(await mark(missionId, steps, summary))) throw new Cancelled();
    return await report(mission, { status: isFailed ? 'failed' : 'completed', summary });
  } catch (error) {
    const reason = errorMessage(error);
    const isCancelled =
      error instanceof Cancelled || !(await markMissionFailed(missionId, steps, reason));
    if (isCancelled) return skipped('The mission was cancelled.');
    return report(mission, { status: 'failed', summary: reason });
  }
}

const skipped = (summary: string): MissionOutcome => ({ status: 'skipped', summary });

/** Writes into `steps` how far it is. */
async function runSteps(
  mission: Mission,
  steps: MissionStep[],
): Promise<{ summary: string; isFailed: boolean }> {
  let { params } = mission;
  const write = async (index: number, change: Partial<MissionStep>) => {
    Object.assign(steps[index] ?? {}, change);
    if (!(await updateMissionSteps(mission.id, steps, index, { params }))) throw new Cancelled();
  };

  async function step<Result extends object>(
    index: number,
    work: (earlier: Partial<Result>) => Promise<Result>,
  ): Promise<Result> {
    const { status, result } = steps[index] ?? {};
    const earlier = fieldsOf(result) as Partial<Result>;
    if (status === 'completed') return earlier as Result;
    await write(index, { status: 'running', startedAt: now(), error: undefined });
    try {
      const done = await work(earlier);
      await write(index, { status: 'completed', completedAt: now(), result: done });
      return done;
    } catch (error) {
      if (error instanceof Cancelled) throw error;
      await write(index, { status: 'failed', completedAt: now(), error: errorMessage(error) });
      throw error;
    }
  }

  const plan = await step<Plan>(0, () => analyze(mission));
  // The owner reads there into which languages it goes, and why.
  params = { ...params, ...plan.found };
  if (plan.pending.length === 0) {
    const skip = { status: 'completed', completedAt: now(), result: { skipped: true } } as const;
    await write(1, skip);
    await write(2, skip);
    const there = plan.alreadyLive.join(', ');
    const summary = `All target locales are already on App Store Connect (${there}). Nothing to localize.`;
    return { summary, isFailed: false };
  }
  const { results } = await step<{ results: LocaleResult[] }>(1, async (earlier) => ({
    results: await localize(mission, plan, earlier.results ?? [], (soFar) =>
      write(1, { result: { results: soFar } }),
    ),
  }));
  const { summary } = await step(2, () => verify(mission, results));
  // A draft with an error was to be published.
  return { summary, isFailed: results.every(({ error }) => error !== undefined) };
}

async function report(mission: Mission, outcome: Ending): Promise<Ending> {
  const { id, ownerEmail, appId, kind, agentId, title } = mission;
  const { status, summary } = outcome;
  const signal = recordSignal({
    ownerEmail,
    appId,
    kind: 'mission_update',
    severity: status === 'failed' ? 'medium' : 'low',
    fingerprint: `mission:${id}:${status}`,
    summary: cutText(`ASO mission "${title}" ${status}: ${summary}`, MAX_SIGNAL_CHARS),
    payload: { missionId: id, kind, agentId, outcome: status },
  });
  await optional<unknown>('the signal of a mission that ended', null, signal);
  await notifyMissionFinished(mission, status, summary);
  return outcome;
}
