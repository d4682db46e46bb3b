/** The runs that write briefings, and the briefings. */

import type { BriefAlert, DailyReport } from '../daily-report-schemas.ts';
import { coreRoute } from './route.ts';

export type CofounderRun = {
  id: string;
  app_id: string | null;
  status: 'queued' | 'running' | 'completed' | 'failed';
  /** "schedule", "manual", "event" or "signal". */
  trigger_source: string | null;
  cadence: string | null;
  country: string | null;
  started_at: string;
  completed_at: string | null;
  error: string | null;
  /** What it does just now; null unless it is running. */
  step: string | null;
};

type RunEvent = {
  id: string;
  seq: number;
  event_type: string;
  status: string;
  name: string | null;
  duration_ms: number | null;
  metadata: unknown;
  error: string | null;
  parent_id: string | null;
  created_at: string;
  /** Whole prompts and answers, only where they were asked for. */
  input?: unknown;
  output?: unknown;
};

export type BriefingSummary = {
  id: string;
  app_id: string | null;
  cadence: string | null;
  headline: string | null;
  /** The worst first. */
  urgentAlerts: BriefAlert[];
  period_from: string | null;
  period_to: string | null;
  created_at: string;
};

export type Briefing = Omit<BriefingSummary, 'headline' | 'urgentAlerts'> & { report: DailyReport };

type Page = { appId?: string | null; limit?: number; offset?: number };

export const runRoutes = {
  listRuns: coreRoute<Page, { runs: CofounderRun[]; total: number }>()('GET', '/cofounder/runs'),
  /** By app, from when it may have another one: those that had one lately. */
  listNextRuns: coreRoute<object, { from: Record<string, string> }>()(
    'GET',
    '/cofounder/runs/next',
  ),
  triggerRun: coreRoute<
    { appId: string; country?: string; analysisDepth?: 'quick' | 'standard' | 'deep' },
    { triggered: true; triggerRunId: string }
  >()('POST', '/cofounder/runs'),
  /** One run for each live app. */
  triggerPortfolioRun: coreRoute<
    { country?: string },
    { triggered: number; appCount: number; triggerRunIds: string[]; digestTriggered: boolean }
  >()('POST', '/cofounder/runs/portfolio'),
  listRunEvents: coreRoute<{ runId: string; full?: boolean }, { events: RunEvent[] }>()(
    'GET',
    '/cofounder/runs/:runId/events',
  ),
  listReports: coreRoute<
    Page & {
      /** In place of a page the last week's newest of every app. */
      lastOfEachApp?: boolean;
    },
    { reports: BriefingSummary[]; total: number }
  >()('GET', '/cofounder/reports'),
  getReport: coreRoute<{ reportId: string }, Briefing>()('GET', '/cofounder/reports/:reportId'),
};
