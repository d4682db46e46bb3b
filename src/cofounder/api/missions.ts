/** Missions: what was proposed, the owner's own ones, their approval and their end. */

import type { missionRoutes } from '#common/api/missions.ts';
import { errorMessage } from '#common/error-message.ts';
import { trimmedText } from '#common/loose-values.ts';
import { MISSION_STATUSES, type Mission, OPEN_MISSION_STATUSES } from '#common/missions.ts';
import {
  planLocalizationMission,
  sanitizeTargetLocales,
} from '#integrations/growth/localization/mission-planner.ts';
import type { Handler } from '#server/api/area.ts';
import { appsOfSeat, isAppOfSeat, limitOf, ownerOf } from '#server/api/requests.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { cofounderJobs } from '#server/jobs.ts';
import {
  LOCALIZATION_MISSION,
  LOCALIZATION_MISSION_TASK,
} from '../agents/aso-localization-mission/run.ts';
import * as store from '../agents/missions.ts';

const MISSIONS = 50;
const MAX_MISSIONS = 200;
const MAX_OPEN = 1000;

export const listMissions: Handler<typeof missionRoutes.listMissions> = async (
  c,
  { appId, status, limit },
) => {
  const asked = { appId: trimmedText(appId), withinApps: appsOfSeat(c) };
  const statuses = MISSION_STATUSES.filter((known) => known === status);
  const [open, newest] = await Promise.all([
    // Each app has one at most; behind newer ones of others it would wait for ever.
    statuses.length > 0
      ? []
      : store.listMissions(ownerOf(c), {
          ...asked,
          statuses: OPEN_MISSION_STATUSES,
          limit: MAX_OPEN,
        }),
    store.listMissions(ownerOf(c), {
      ...asked,
      statuses,
      limit: limitOf(limit, MISSIONS, MAX_MISSIONS),
    }),
  ]);
  const all = new Map([...newest, ...open].map((mission) => [mission.id, mission]));
  const missions = [...all.values()];
  return ok(c, { count: missions.length, missions });
};

export const createMission: Handler<typeof missionRoutes.createMission> = async (c, given) => {
  const ownerEmail = ownerOf(c);
  const appId = trimmedText(given.appId) ?? '';
  const isAppStore =
    /^\d+$/.test(appId) && (await resolveAppListing(ownerEmail, appId)).platform === 'apple';
  if (!isAppStore) {
    return error(c, 'BAD_REQUEST', 'appId must be the numeric App Store id.', 400);
  }
  if ((given.kind ?? LOCALIZATION_MISSION) !== LOCALIZATION_MISSION) {
    return error(c, 'BAD_REQUEST', 'Only asc_localization missions are supported.', 400);
  }
  const open = await store.findOpenMission(ownerEmail, appId, LOCALIZATION_MISSION);
  if (open) {
    const message = 'An open localization mission already exists for this app.';
    return error(c, 'MISSION_EXISTS', message, 409, { missionId: open.id, status: open.status });
  }
  const own = sanitizeTargetLocales(given.targetLocales);
  const plan =
    own.length > 0
      ? { targetLocales: own, rationale: trimmedText(given.rationale) ?? '' }
      : await planLocalizationMission(ownerEmail, appId);
  if (!plan) {
    const message =
      'No target locales provided and no unlocalized market opportunity found for this app.';
    return error(c, 'NO_OPPORTUNITY', message, 400);
  }
  const { targetLocales, rationale } = plan;
  const locales = targetLocales.join(', ');
  const { mission, created } = await store.proposeMission({
    ownerEmail,
    appId,
    kind: LOCALIZATION_MISSION,
    source: 'manual',
    title: trimmedText(given.title) ?? `Localize App Store page (${locales})`,
    objective:
      trimmedText(given.objective) ??
      `Translate and publish the App Store product page into ${targetLocales.length} locale(s): ${locales}.`,
    params: {
      sourceLocale: trimmedText(given.sourceLocale) ?? 'en-US',
      targetLocales,
      publish: given.publish !== false,
      rationale,
    },
  });
  if (!mission) return error(c, 'DB_ERROR', 'Could not create the mission.', 500);
  return ok(c, { mission, created }, created ? 201 : 200);
};

export const approveMission: Handler<typeof missionRoutes.approveMission> = async (
  c,
  { missionId },
) => {
  const ownerEmail = ownerOf(c);
  const before = await missionOfCaller(c, missionId);
  if (!before) return error(c, 'NOT_FOUND', 'Mission not found.', 404);
  const { id, status } = before;
  const mission =
    status === 'failed'
      ? await store.reopenMissionForRetry(id, ownerEmail)
      : await store.approveMission(id, ownerEmail, ownerEmail);
  if (!mission) {
    const message =
      status === 'failed'
        ? 'Another mission for this app is open. Finish or cancel it first.'
        : `Mission is '${status}' — only proposed missions can be approved and failed ones retried.`;
    return error(c, 'NOT_APPROVABLE', message, 409);
  }
  try {
    const run = await cofounderJobs().trigger(LOCALIZATION_MISSION_TASK, { missionId: id });
    return ok(c, { mission, triggerRunId: run.id }, 202);
  } catch (failure) {
    await store.withdrawApproval(before);
    return error(c, 'TRIGGER_ERROR', errorMessage(failure), 500);
  }
};

export const cancelMission: Handler<typeof missionRoutes.cancelMission> = async (
  c,
  { missionId },
) => {
  const known = await missionOfCaller(c, missionId);
  const mission = known && (await store.cancelMission(known.id, ownerOf(c)));
  if (mission) return ok(c, { mission });
  return error(c, 'NOT_CANCELLABLE', 'Mission not found or already finished.', 409);
};

async function missionOfCaller(c: ServerContext, id: unknown): Promise<Mission | null> {
  const mission = await store.getMission(String(id).trim());
  const isTheirs = mission?.ownerEmail === ownerOf(c) && isAppOfSeat(c, mission.appId);
  return isTheirs ? mission : null;
}
