/** Why a figure of an app moved: analyses are asked for here, and their reports read. */

import { coreRoute } from './route.ts';

export const WHY_TASK = 'cofounder-why-agent';

export type CauseLikelihood = 'unlikely' | 'possible' | 'likely' | 'very_likely';

export type RcaReport = {
  schemaVersion: 1;
  metricPath: string;
  /** What happened, in one sentence. */
  observation: string;
  candidateCauses: {
    summary: string;
    evidenceFor: string[];
    evidenceAgainst: string[];
    likelihood: CauseLikelihood;
  }[];
  topPick: {
    summary: string;
    /** From 0 to 1. */
    confidence: number;
    nextStep: string;
    openHypothesisId: string | null;
  };
  analystNotes?: string | undefined;
};

export type RcaReportEntry = {
  id: string;
  app_id: string;
  metric_path: string;
  user_question: string | null;
  signal_id: string | null;
  llm_tokens: number | null;
  cost_usd: number | null;
  duration_ms: number | null;
  created_at: string;
  cache_until: string;
};

type RcaReportRow = RcaReportEntry & {
  time_range_from: string | null;
  time_range_to: string | null;
  time_range_hash: string;
  report: RcaReport | null;
};

export const whyRoutes = {
  triggerWhyAgent: coreRoute<
    {
      appId: string;
      metricPath: string;
      timeRange: { from: string; to: string };
      userQuestion?: string | undefined;
      signalId?: string | undefined;
    },
    { triggered: true; triggerRunId: string }
  >()('POST', '/cofounder/why'),
  /** Newest first, without their texts. */
  listRcaReports: coreRoute<
    { appId?: string; metricPath?: string; limit?: number },
    { reports: RcaReportEntry[] }
  >()('GET', '/cofounder/why/reports'),
  getRcaReport: coreRoute<{ id: string }, { report: RcaReportRow }>()(
    'GET',
    '/cofounder/why/reports/:id',
  ),
};
