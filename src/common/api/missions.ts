import type { Mission, MissionStatus } from '../missions.ts';
import { coreRoute } from './route.ts';

type NewMission = {
  appId: string;
  kind?: string;
  /** Those that the app's figures speak for when left out. */
  targetLocales?: string[];
  rationale?: string;
  title?: string;
  objective?: string;
  sourceLocale?: string;
  /** False leaves it at drafts. */
  publish?: boolean;
};

export const missionRoutes = {
  /** Newest first. */
  listMissions: coreRoute<
    { appId?: string; status?: MissionStatus; limit?: number },
    { count: number; missions: Mission[] }
  >()('GET', '/cofounder/missions'),
  createMission: coreRoute<NewMission, { mission: Mission; created: boolean }>()(
    'POST',
    '/cofounder/missions',
  ),
  /** Also starts one anew that has failed. */
  approveMission: coreRoute<{ missionId: string }, { mission: Mission; triggerRunId: string }>()(
    'POST',
    '/cofounder/missions/:missionId/approve',
  ),
  cancelMission: coreRoute<{ missionId: string }, { mission: Mission }>()(
    'POST',
    '/cofounder/missions/:missionId/cancel',
  ),
};
