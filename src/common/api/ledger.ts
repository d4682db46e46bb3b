/** What the owner is aiming at, has promised, and has to spend. */

import type { UnitEconomics } from '../daily-report-schemas.ts';
import { coreRoute } from './route.ts';

export const GOAL_METRICS = ['downloads', 'mrr', 'revenue', 'ltv_cac'] as const;
/** Those that can be added up over all apps. */
export const PORTFOLIO_GOAL_METRICS: readonly GoalMetric[] = ['downloads', 'mrr'];
export const GOAL_STATUSES = ['active', 'achieved', 'missed', 'archived'] as const;
export const COMMITMENT_STATUSES = ['open', 'done', 'cancelled', 'missed'] as const;

export type GoalMetric = (typeof GOAL_METRICS)[number];

export const METRIC_LABELS: Readonly<Record<GoalMetric, string>> = {
  downloads: 'Downloads',
  mrr: 'MRR',
  revenue: 'Revenue',
  ltv_cac: 'LTV:CAC',
};
export type GoalStatus = (typeof GOAL_STATUSES)[number];
export type CommitmentStatus = (typeof COMMITMENT_STATUSES)[number];

export type Goal = {
  id: string;
  ownerEmail: string;
  /** "portfolio" for all of the owner's apps together. */
  scope: 'app' | 'portfolio';
  /** Null for the portfolio. */
  appId: string | null;
  label: string | null;
  metric: GoalMetric;
  targetValue: number;
  baselineValue: number | null;
  currentValue: number | null;
  deadline: string;
  status: GoalStatus;
  /** The co-founder has told of it. */
  offTrack: boolean;
  lastProgressAt: string | null;
  createdAt: string;
  updatedAt: string;
};

export type GoalPace = {
  /** 1 at the target. */
  progressFraction: number;
  /** 1 at the deadline, and no more than 1.5. */
  timeFraction: number;
  /** At the deadline, if it goes on like this; null at the very beginning. */
  projectedValue: number | null;
  onTrack: boolean;
  daysToDeadline: number;
  /** After the deadline; less than 0 before it. */
  projectedMissDays: number | null;
};

export type Commitment = {
  id: string;
  ownerEmail: string;
  /** Null for what no single app is about. */
  appId: string | null;
  body: string;
  source: 'chat' | 'manual' | 'briefing';
  status: CommitmentStatus;
  dueAt: string | null;
  resolvedAt: string | null;
  createdAt: string;
  updatedAt: string;
};

export type Finance = {
  ownerEmail: string;
  cashOnHand: number | null;
  currency: string;
  /** Warnings that were given and still hold. */
  runwayLowActive: boolean;
  paybackDegradingActive: boolean;
  updatedAt: string;
};

export type MonthlyCost = {
  id: string;
  ownerEmail: string;
  /** Null for what the whole company shares. */
  appId: string | null;
  label: string;
  monthlyAmount: number;
  currency: string;
  category: string | null;
  active: boolean;
  createdAt: string;
  updatedAt: string;
};

export type GoalInput = Pick<Goal, 'scope' | 'metric' | 'targetValue' | 'deadline'> &
  Partial<Pick<Goal, 'appId' | 'label' | 'baselineValue'>>;
export type GoalChanges = Partial<
  Pick<Goal, 'label' | 'targetValue' | 'baselineValue' | 'currentValue' | 'deadline' | 'status'>
>;
export type CommitmentChanges = Partial<Pick<Commitment, 'body' | 'status' | 'dueAt'>>;
export type CostInput = Pick<MonthlyCost, 'label' | 'monthlyAmount'> &
  Partial<Pick<MonthlyCost, 'currency' | 'category' | 'appId'>>;
export type CostChanges = Partial<CostInput & Pick<MonthlyCost, 'active'>>;

export const ledgerRoutes = {
  listGoals: coreRoute<
    { appId?: string; status?: GoalStatus },
    { goals: (Goal & { pace: GoalPace | null })[] }
  >()('GET', '/cofounder/goals'),
  createGoal: coreRoute<GoalInput, { goal: Goal }>()('POST', '/cofounder/goals'),
  updateGoal: coreRoute<GoalChanges & { id: string }, { goal: Goal }>()(
    'PATCH',
    '/cofounder/goals/:id',
  ),
  archiveGoal: coreRoute<{ id: string }, { id: string; status: 'archived' }>()(
    'DELETE',
    '/cofounder/goals/:id',
  ),

  listCommitments: coreRoute<
    { appId?: string; status?: CommitmentStatus },
    { commitments: Commitment[] }
  >()('GET', '/cofounder/commitments'),
  createCommitment: coreRoute<
    { body: string; appId?: string | null; dueAt?: string | null; source?: 'briefing' },
    { commitment: Commitment }
  >()('POST', '/cofounder/commitments'),
  updateCommitment: coreRoute<CommitmentChanges & { id: string }, { commitment: Commitment }>()(
    'PATCH',
    '/cofounder/commitments/:id',
  ),
  cancelCommitment: coreRoute<{ id: string }, { id: string; status: 'cancelled' }>()(
    'DELETE',
    '/cofounder/commitments/:id',
  ),

  getFinance: coreRoute<
    object,
    {
      finance: Finance | null;
      costs: MonthlyCost[];
      /** Of the newest briefing, with the costs and the cash of now. */
      economics: UnitEconomics | null;
    }
  >()('GET', '/cofounder/finance'),
  updateFinance: coreRoute<
    { cashOnHand?: number | null; currency?: string | null },
    { finance: Finance }
  >()('PUT', '/cofounder/finance'),
  createCost: coreRoute<CostInput, { cost: MonthlyCost }>()('POST', '/cofounder/finance/costs'),
  updateCost: coreRoute<CostChanges & { id: string }, { cost: MonthlyCost }>()(
    'PATCH',
    '/cofounder/finance/costs/:id',
  ),
  deleteCost: coreRoute<{ id: string }, { id: string; deleted: true }>()(
    'DELETE',
    '/cofounder/finance/costs/:id',
  ),
};
