/** What was decided and assumed, what came of it, and why a figure moved. */

import type { LooseRecord } from '#common/loose-values.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

export const useDecisionLog = (appId: string, lookbackDays = 60) =>
  useCofounderQuery<{ decisions: LooseRecord[] }>(
    [...cofounderKeys.decisions, appId, lookbackDays],
    withParameters('/decisions', { appId, lookbackDays }),
    { enabled: appId !== '' },
  );

export const useScorecard = (appId?: string, days = 30) =>
  useCofounderQuery<{ windowDays: number; totals: LooseRecord; byType: LooseRecord[] }>(
    [...cofounderKeys.scorecard, appId ?? 'all', days],
    withParameters('/scorecard', { days, appId }),
    { staleTime: 30_000 },
  );

export const useHypotheses = (appId?: string, status = 'open') =>
  useCofounderQuery<{ hypotheses: LooseRecord[] }>(
    [...cofounderKeys.hypotheses, appId, status],
    withParameters('/hypotheses', { status, appId }),
    { staleTime: 30_000 },
  );

export const useRcaReports = (appId?: string, limit = 20) =>
  useCofounderQuery<{ reports: LooseRecord[] }>(
    [...cofounderKeys.rcaReports, appId ?? 'all', limit],
    withParameters('/why/reports', { limit, appId }),
    { staleTime: 15_000 },
  );

export const useRcaReport = (reportId: string) =>
  useCofounderQuery<{ report: LooseRecord }>(
    [...cofounderKeys.rcaReports, 'one', reportId],
    `/why/reports/${reportId}`,
    { enabled: reportId !== '' },
  );

type WhyQuestion = {
  appId: string;
  metricPath: string;
  timeRange: { from: string; to: string };
  userQuestion?: string;
  signalId?: string;
};

export const useTriggerWhyAgent = () =>
  useCofounderChange(
    (question: WhyQuestion) =>
      apiSend<{ triggered: true; triggerRunId: string }>('POST', '/why', question),
    cofounderKeys.rcaReports,
  );
