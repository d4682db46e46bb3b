/** What the co-founder suspects, tries out and sees released. */

import type { TableRow } from '../database.ts';
import type { ExperimentOutcome } from './actions.ts';
import { route } from './route.ts';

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
  listHypotheses: route<ListOf, { hypotheses: TableRow<'cofounder_hypotheses'>[] }>(
    'GET',
    '/hypotheses',
  ),
  closeHypothesisManually: route<
    { id: string; status?: string; closedReason?: string },
    { hypothesis: HypothesisVerdict }
  >('POST', '/hypotheses/:id/close'),
  listExperiments: route<ListOf, { experiments: TableRow<'cofounder_experiments'>[] }>(
    'GET',
    '/experiments',
  ),
  /** Of the last 90 days when left out. */
  getEvals: route<{ appId?: string; days?: number }, EvalsSummary>('GET', '/evals'),
  listReleaseIntelligence: route<
    Omit<ListOf, 'status'>,
    { releases: TableRow<'cofounder_release_intelligence'>[] }
  >('GET', '/releases'),
};
