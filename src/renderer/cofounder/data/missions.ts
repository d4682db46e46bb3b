import { missionRoutes } from '#common/api/missions.ts';
import { pollWhile } from '#renderer/data/api/hooks.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

const POLL_MS = 10_000;

/** Of all apps without one. */
export const useMissions = (appId?: string) =>
  useCofounderQuery(
    cofounderKeys.missions,
    missionRoutes.listMissions,
    { appId },
    {
      retries: 1,
      refetchInterval: pollWhile(POLL_MS, ({ missions }) =>
        missions.some(({ status }) => status === 'running' || status === 'approved'),
      ),
    },
  );

export const useCreateMission = () =>
  useShownChange(callCofounder(missionRoutes.createMission), cofounderKeys.missions);

export const useApproveMission = () =>
  useShownChange(callCofounder(missionRoutes.approveMission), cofounderKeys.missions);

export const useCancelMission = () =>
  useShownChange(callCofounder(missionRoutes.cancelMission), cofounderKeys.missions);
