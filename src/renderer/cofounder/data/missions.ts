import { missionRoutes as routes } from '#common/api/missions.ts';
import { pollWhile, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

const POLL_MS = 10_000;

/** Of all apps without one. */
export const useMissions = (appId?: string) =>
  useApiQuery(
    routes.listMissions,
    { appId },
    {
      retries: 1,
      refetchInterval: pollWhile(POLL_MS, ({ missions }) =>
        missions.some(({ status }) => status === 'running' || status === 'approved'),
      ),
    },
  );

export const useCreateMission = () => useApiChange(routes.createMission, routes);

export const useApproveMission = () => useApiChange(routes.approveMission, routes);

export const useCancelMission = () => useApiChange(routes.cancelMission, routes);
