/** The missions of all owners: proposed, approved, run and ended, whatever their kind. */

import { camelCased } from '#common/camel-cased.ts';
import { type RowChanges, type TableRow, unlessRefused } from '#common/database.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import {
  type Mission,
  type MissionStatus,
  type MissionStep,
  OPEN_MISSION_STATUSES,
} from '#common/missions.ts';
import { cutText } from '#common/short-text.ts';
import { supabase } from '#server/database/client.ts';

const TABLE = 'cofounder_missions';

const MAX_TITLE_CHARS = 200;
const MAX_OBJECTIVE_CHARS = 1000;
const MAX_SUMMARY_CHARS = 2000;
const MAX_ERROR_CHARS = 1000;
const MISSIONS = 50;

const MAX_SILENCE_MS = 20 * 60_000;
const INTERRUPTED = 'Interrupted. Retry goes on where it stopped.';

const missions = () => supabase.from(TABLE);
const now = () => new Date().toISOString();

const missionFingerprint = (kind: string, appId: string): string => `${kind}:${appId}`;

type Proposal = Pick<Mission, 'ownerEmail' | 'appId' | 'kind' | 'title' | 'objective' | 'source'> &
  Partial<Pick<Mission, 'agentId' | 'params'>>;

/** Where an open one is in the way, that one comes back, unless it has just ended. */
export async function proposeMission({
  ownerEmail,
  appId,
  agentId = 'aso',
  kind,
  title,
  objective,
  source,
  params = {},
}: Proposal): Promise<{ mission: Mission | null; created: boolean }> {
  const written = missions()
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      agent_id: agentId,
      kind,
      title: cutText(title, MAX_TITLE_CHARS),
      objective: cutText(objective, MAX_OBJECTIVE_CHARS),
      source,
      params,
      fingerprint: missionFingerprint(kind, appId),
    })
    .select()
    .single();
  const answer = await unlessRefused('there already', written);
  if (answer) return { mission: missionOf(answer.data), created: true };
  return { mission: await findOpenMission(ownerEmail, appId, kind), created: false };
}

export async function findOpenMission(
  ownerEmail: string,
  appId: string,
  kind: string,
): Promise<Mission | null> {
  const { data } = await missions()
    .select()
    .eq('owner_email', ownerEmail)
    .eq('fingerprint', missionFingerprint(kind, appId))
    .in('status', OPEN_MISSION_STATUSES)
    .maybeSingle();
  return data && missionOf(data);
}

/** Of any owner: whoever acts for one compares it. */
export async function getMission(id: string): Promise<Mission | null> {
  const answer = await unlessRefused(
    'no such value',
    missions().select().eq('id', id).maybeSingle(),
  );
  return answer?.data ? missionOf(answer.data) : null;
}

/** Newest first. */
export async function listMissions(
  ownerEmail: string,
  {
    appId,
    withinApps,
    statuses = [],
    limit = MISSIONS,
  }: {
    appId?: string | null;
    /** All of them when null. */
    withinApps?: readonly string[] | null;
    statuses?: readonly MissionStatus[];
    limit?: number;
  } = {},
): Promise<Mission[]> {
  const listed = missions().select().eq('owner_email', ownerEmail);
  if (appId) listed.eq('app_id', appId);
  if (withinApps) listed.in('app_id', withinApps);
  if (statuses.length > 0) listed.in('status', statuses);
  const { data } = await listed.order('created_at', { ascending: false }).limit(limit);
  return data.map(missionOf);
}

export const approveMission = (
  id: string,
  ownerEmail: string,
  approvedBy: string,
): Promise<Mission | null> =>
  changeOwn(id, ownerEmail, ['proposed'], {
    status: 'approved',
    approved_at: now(),
    approved_by: approvedBy,
  });

export const cancelMission = (id: string, ownerEmail: string): Promise<Mission | null> =>
  changeOwn(id, ownerEmail, OPEN_MISSION_STATUSES, { status: 'cancelled', completed_at: now() });

/** A step that ended counts as done, even where all that it tried had failed: these run anew. */
const REPEATED_STEPS: ReadonlySet<string> = new Set(['localize', 'verify']);

/** Null also where another mission for the same has been opened since. */
export async function reopenMissionForRetry(
  id: string,
  ownerEmail: string,
): Promise<Mission | null> {
  const failed = await getMission(id);
  if (!failed) return null;
  const steps = failed.steps.map((step) =>
    REPEATED_STEPS.has(step.id) ? { ...step, status: 'pending' } : step,
  );
  const reopened = changeOwn(id, ownerEmail, ['failed'], {
    status: 'approved',
    steps,
    last_error: null,
    completed_at: null,
  });
  return unlessRefused('there already', reopened);
}

/** Puts one that was approved, and whose run couldn't be started, back to what it was before. */
export const withdrawApproval = (before: Mission): Promise<Mission | null> =>
  changeOwn(before.id, before.ownerEmail, ['approved'], {
    status: before.status,
    steps: before.steps,
    last_error: before.lastError,
    approved_at: before.approvedAt,
    approved_by: before.approvedBy,
    completed_at: before.completedAt,
  });

/** Null when the owner has no such mission in one of these states. */
async function changeOwn(
  id: string,
  ownerEmail: string,
  from: readonly MissionStatus[],
  change: RowChanges<typeof TABLE>,
): Promise<Mission | null> {
  const changed = missions()
    .update({ ...change, updated_at: now() })
    .eq('id', id)
    .eq('owner_email', ownerEmail)
    .in('status', from)
    .select()
    .maybeSingle();
  const answer = await unlessRefused('no such value', changed);
  return answer?.data ? missionOf(answer.data) : null;
}

/** False when it was cancelled in the meantime. */
export const markMissionRunning = (id: string, triggerRunId: string, steps: MissionStep[]) =>
  changeRun(id, ['approved', 'running'], {
    status: 'running',
    trigger_run_id: triggerRunId,
    steps,
    started_at: now(),
  });

export const updateMissionSteps = (
  id: string,
  steps: MissionStep[],
  currentStepIndex: number,
  { params }: { params?: LooseRecord } = {},
) =>
  changeRun(id, ['running'], {
    steps,
    current_step_index: currentStepIndex,
    ...(params && { params }),
  });

export const markMissionCompleted = (id: string, steps: MissionStep[], summary: string) =>
  changeRun(id, ['running'], {
    status: 'completed',
    steps,
    result_summary: cutText(summary, MAX_SUMMARY_CHARS),
    last_error: null,
    completed_at: now(),
  });

export const markMissionFailed = (id: string, steps: MissionStep[], reason: string) =>
  changeRun(id, ['running'], {
    status: 'failed',
    steps,
    last_error: cutText(reason, MAX_ERROR_CHARS),
    completed_at: now(),
  });

/** What the owner has cancelled stays so, whatever its run still writes. */
async function changeRun(
  id: string,
  from: readonly MissionStatus[],
  change: RowChanges<typeof TABLE>,
): Promise<boolean> {
  const { data } = await missions()
    .update({ ...change, updated_at: now() })
    .eq('id', id)
    .in('status', from)
    .select('id');
  return data.length > 0;
}

/** When the process that runs them starts, none can still be going on, and nobody would begin them. */
export async function endInterruptedMissions(ownerEmail: string): Promise<void> {
  await missions()
    .update(interrupted())
    .eq('owner_email', ownerEmail)
    .in('status', ['approved', 'running']);
}

/** Of all owners: where many processes work, one that writes nothing for so long has lost its own. */
export async function endLostMissions(at = new Date()): Promise<void> {
  const latest = new Date(at.getTime() - MAX_SILENCE_MS).toISOString();
  await missions().update(interrupted()).eq('status', 'running').lt('updated_at', latest);
}

const interrupted = (): RowChanges<typeof TABLE> => ({
  status: 'failed',
  last_error: INTERRUPTED,
  completed_at: now(),
  updated_at: now(),
});

const missionOf = (row: TableRow<typeof TABLE>): Mission => ({
  ...camelCased(row),
  agentId: row.agent_id ?? 'aso',
  title: row.title ?? '',
  objective: row.objective ?? '',
  status: row.status as MissionStatus,
  source: row.source === 'manual' ? 'manual' : 'specialist',
  params: fieldsOf(row.params),
  steps: asArray(row.steps) as MissionStep[],
  currentStepIndex: row.current_step_index ?? 0,
});
