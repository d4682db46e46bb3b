import { keepPreviousData, skipToken, useQuery } from '@tanstack/react-query';
import { type CofounderRun, runRoutes } from '#common/api/runs.ts';
import { pollWhile } from '#renderer/data/api/hooks.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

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
  return useCofounderQuery(
    cofounderKeys.runs,
    runRoutes.listRuns,
    { appId, limit },
    {
      retries: 1,
      enabled,
      refetchInterval:
        jobs > 0 ? POLL_MS : pollWhile(POLL_MS, ({ runs }) => runs.some(isUnfinished)),
    },
  );
}

export const useTriggerRun = () =>
  useShownChange(callCofounder(runRoutes.triggerRun), cofounderKeys.runs);

type ReportFilter = {
  appId?: string | undefined;
  limit?: number;
  offset?: number;
  enabled?: boolean;
};

export const useReports = ({ appId, limit = 30, offset = 0, enabled = true }: ReportFilter = {}) =>
  useCofounderQuery(
    cofounderKeys.reports,
    runRoutes.listReports,
    { appId, limit, offset },
    { retries: 1, enabled, placeholderData: keepPreviousData },
  );

export const useReport = (reportId: string | null) =>
  useCofounderQuery(
    cofounderKeys.reports,
    runRoutes.getReport,
    { reportId: reportId ?? '' },
    { retries: 1, enabled: Boolean(reportId) },
  );
