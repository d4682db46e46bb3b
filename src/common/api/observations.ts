/** What the co-founder suspects, tries out and sees released. */

import type { TableRow } from '../database.ts';
import type { ExperimentOutcome } from './actions.ts';
import { coreRoute } from './route.ts';

type ListOf = { appId?: string; status?: string; limit?: number };

/** A claim that it isn't sure of yet, or the verdict on one. */
type HypothesisVerdict = { id: string; status: string; closedReason: string | null };

/** A change to an app, and what was last said of it: nothing before its first check. */
export type MeasuredExperiment = {
  id: string;
  appId: string;
  /** Such as "aso_metadata" or "ads". */
  category: string;
  title: string;
  status: string;
  changedAt: string;
  outcome: ExperimentOutcome | null;
  summary: string | null;
};

type EvalCounts = {
  total: number;
  won: number;
  lost: number;
  neutral: number;
  /** Of those that won or lost; null without any. */
  winRatePct: number | null;
};

export type EvalsSummary = EvalCounts & {
  windowDays: number;
  decided: number;
  tooEarly: number;
  byCategory: (EvalCounts & { category: string })[];
  rows: MeasuredExperiment[];
};

export const observationRoutes = {
  /** The open ones, due soonest first, unless another status is named. */
  listHypotheses: coreRoute<ListOf, { hypotheses: TableRow<'cofounder_hypotheses'>[] }>()(
    'GET',
    '/cofounder/hypotheses',
  ),
  closeHypothesisManually: coreRoute<
    { id: string; status?: string; closedReason?: string },
    { hypothesis: HypothesisVerdict }
  >()('POST', '/cofounder/hypotheses/:id/close'),
  listExperiments: coreRoute<ListOf, { experiments: TableRow<'cofounder_experiments'>[] }>()(
    'GET',
    '/cofounder/experiments',
  ),
  /** Of the last 90 days when left out. */
  getEvals: coreRoute<{ appId?: string; days?: number }, EvalsSummary>()('GET', '/cofounder/evals'),
  listReleaseIntelligence: coreRoute<
    Omit<ListOf, 'status'>,
    { releases: TableRow<'cofounder_release_intelligence'>[] }
  >()('GET', '/cofounder/releases'),
};
