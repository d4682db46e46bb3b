import { keepPreviousData } from '@tanstack/react-query';
import type { LooseRecord } from '#common/loose-values.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { pollWhile, useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

export type RunSummary = LooseRecord & { status: string; started_at: string };

export type ReportSummary = {
  id: string;
  app_id: string | null;
  cadence: string;
  headline: string | null;
  period_from: string | null;
  period_to: string | null;
  created_at: string;
};

export const useRuns = (appId?: string, limit = 30, enabled = true) =>
  useCofounderQuery<{ runs: RunSummary[]; total?: number }>(
    [...cofounderKeys.runs, appId, limit],
    withParameters('/runs', { appId, limit }),
    {
      enabled,
      retries: 1,
      refetchInterval: pollWhile(5_000, ({ runs }) =>
        runs.some(({ status }) => status === 'running'),
      ),
    },
  );

export const useTriggerRun = () =>
  useCofounderChange(
    (run: { appId: string; country: string }) => apiSend('POST', '/runs', run),
    cofounderKeys.runs,
  );

type FirstApp = {
  appId: number;
  country: string;
  platform: 'ios' | 'android';
  storeAppId?: string | null;
};

export const useCofounderOnboard = () =>
  useCofounderChange(
    (app: FirstApp) => apiSend('POST', '/onboard', app),
    cofounderKeys.preferences,
    cofounderKeys.runs,
  );

/** A page of them, newest first. */
export const useReports = (appId?: string, limit = 30, offset = 0, enabled = true) =>
  useCofounderQuery<{ reports: ReportSummary[]; total?: number }>(
    [...cofounderKeys.reports, appId, limit, offset],
    withParameters('/reports', { appId, limit, offset }),
    { enabled, retries: 1, placeholderData: keepPreviousData },
  );

/** With the briefing itself in `report`. */
export const useReport = (reportId: string) =>
  useCofounderQuery<LooseRecord & { report: LooseRecord }>(
    [...cofounderKeys.reports, 'one', reportId],
    `/reports/${reportId}`,
    { enabled: reportId !== '', retries: 1 },
  );
