import { keepPreviousData, skipToken, useQuery } from '@tanstack/react-query';
import { type CofounderRun, runRoutes } from '#common/api/runs.ts';
import { pollWhile, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** Quick enough to follow a run's steps. */
const POLL_MS = 1000;

/** How many jobs wait or run on this machine: a run has no record until it begins. */
export const LOCAL_JOBS_KEY = ['cofounder-local-jobs'];

type RunFilter = {
  appId?: string | undefined;
  limit?: number;
  enabled?: boolean;
};

export const isUnfinished = ({ status }: Pick<CofounderRun, 'status'>): boolean =>
  status === 'queued' || status === 'running';

/** Newest first. */
export function useRuns({ appId, limit = 30, enabled = true }: RunFilter = {}) {
  const { data: jobs = 0 } = useQuery<number>({ queryKey: LOCAL_JOBS_KEY, queryFn: skipToken });
  return useApiQuery(runRoutes.listRuns, enabled ? { appId, limit } : null, {
    retries: 1,
    refetchInterval: jobs > 0 ? POLL_MS : pollWhile(POLL_MS, ({ runs }) => runs.some(isUnfinished)),
  });
}

export const useTriggerRun = () => useApiChange(runRoutes.triggerRun, runRoutes.listRuns);

/** From when an app may have another one; null for one that may now. */
export function useNextRunOf(): (appId: string) => string | null {
  const { data } = useApiQuery(runRoutes.listNextRuns, {});
  return (appId) => {
    const from = data?.from[appId];
    return from && Date.parse(from) > Date.now() ? from : null;
  };
}

type ReportFilter = {
  appId?: string | undefined;
  limit?: number;
  offset?: number;
  enabled?: boolean;
};

export const useReports = ({ appId, limit = 30, offset = 0, enabled = true }: ReportFilter = {}) =>
  useApiQuery(runRoutes.listReports, enabled ? { appId, limit, offset } : null, {
    retries: 1,
    placeholderData: keepPreviousData,
  });

/** Each app's last word, however many others have been written since. */
export const useLastReports = () =>
  useApiQuery(runRoutes.listReports, { lastOfEachApp: true, limit: 100 }, { retries: 1 });

export const useReport = (reportId: string | null) =>
  useApiQuery(runRoutes.getReport, reportId ? { reportId } : null, { retries: 1 });
