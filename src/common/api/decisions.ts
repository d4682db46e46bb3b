/** What became of the actions that the co-founder proposed. */

import type { ActionStatus } from '../action-types.ts';
import { coreRoute } from './route.ts';

export type DecisionLogEntry = {
  actionId: string;
  actionType: string;
  status: ActionStatus;
  title: string;
  proposedAt: string;
  reviewedAt: string | null;
  appliedAt: string | null;
  outcomeSummary: string | null;
  /** How the app's figures moved since, on one line. */
  measuredOutcome: string | null;
  /** Of an execution that failed. */
  lastError: string | null;
  /** What was created or changed, in the outside service. */
  externalId: string | null;
};

export type ScoredDecision = {
  actionId: string;
  appId: string | null;
  actionType: string;
  title: string;
  status: ActionStatus;
  proposedAt: string;
  appliedAt: string | null;
  /** Where the app's figures went after it was applied. */
  direction: 'positive' | 'negative' | 'neutral' | 'pending';
  measuredOutcome: string | null;
};

export type Scorecard = {
  /** From 7 to 180, whatever was asked for. */
  windowDays: number;
  totals: {
    proposed: number;
    applied: number;
    /** Approved, and not carried out yet. */
    approvedPending: number;
    rejected: number;
    measured: number;
    positive: number;
    negative: number;
    neutral: number;
  };
  /** Only types of which something was applied, the most first. */
  byType: {
    actionType: string;
    applied: number;
    positive: number;
    negative: number;
    neutral: number;
  }[];
  /** Newest first. */
  recent: ScoredDecision[];
};

export const DECISIONS_AT_ONCE = 100;

export const decisionRoutes = {
  /** Newest first, beginning after as many as `offset` says. */
  getDecisionLog: coreRoute<
    { appId: string; lookbackDays?: number; offset?: number },
    { decisions: DecisionLogEntry[] }
  >()('GET', '/cofounder/decisions'),
  getScorecard: coreRoute<{ appId?: string | null; days?: number }, Scorecard>()(
    'GET',
    '/cofounder/scorecard',
  ),
};
