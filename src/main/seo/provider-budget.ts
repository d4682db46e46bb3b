/** What a project spends at the provider, and how much of its day's budget is left. */

import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { rounded } from '#common/rounded.ts';
import { SEARCH_PRICE, type SeoProject } from '#common/seo.ts';
import { createLogger } from '#node/logger.ts';
import { seoDb } from './database.ts';
import { LocalSeoError } from './errors.ts';
import { newId } from './store/rows.ts';

const log = createLogger('seo-local');

const MICROS_PER_CENT = 10_000;

export type SpendStep =
  | 'serp'
  /** A search of the same day, which costs nothing. */
  | 'pool_hit'
  | 'keyword_metrics'
  | 'competitor_keywords'
  | 'domain_overview'
  | 'backlink_profile';

type Spend = {
  projectId: string;
  ownerEmail: string;
  provider: string;
  step: SpendStep;
  units?: number;
  costMicros: number;
};

/** Never fails the work that it books. */
export function recordSpend(spend: Spend): void {
  const { projectId, ownerEmail, provider, step, units = 1, costMicros } = spend;
  const cost = Math.max(Math.round(costMicros), 0);
  try {
    seoDb()
      .prepare(
        `INSERT INTO seo_usage_ledger (id, project_id, owner_email, provider, step, units, cost_micros,
           created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        newId('use'),
        projectId,
        ownerEmail,
        provider,
        step,
        units,
        cost,
        new Date().toISOString(),
      );
  } catch (error) {
    log.warn(`recordSpend failed: ${errorMessage(error)}`);
  }
}

const startOfUtcDay = () => `${isoDaysAgo(0)}T00:00:00.000Z`;

function spent(projectId: string, since: string): { cents: number; poolHits: number } {
  const row = seoDb()
    .prepare(
      `SELECT coalesce(sum(cost_micros), 0) AS micros, count(*) FILTER (WHERE step = 'pool_hit') AS hits
       FROM seo_usage_ledger WHERE project_id = ? AND created_at >= ?`,
    )
    .get(projectId, since);
  return { cents: Number(row?.micros) / MICROS_PER_CENT, poolHits: Number(row?.hits) };
}

export type BudgetState = {
  spentCentsToday: number;
  dailyBudgetCents: number;
  /** Infinite without a budget. */
  remainingCents: number;
  exhausted: boolean;
  poolHitsToday: number;
};

/** A budget of 0 never ends. */
export function getBudgetState({
  id,
  dailyProviderBudgetCents: budget,
}: Pick<SeoProject, 'id' | 'dailyProviderBudgetCents'>): BudgetState {
  const { cents, poolHits } = spent(id, startOfUtcDay());
  return {
    spentCentsToday: rounded(cents, 2),
    dailyBudgetCents: budget,
    remainingCents: budget > 0 ? rounded(Math.max(budget - cents, 0), 2) : Number.POSITIVE_INFINITY,
    exhausted: budget > 0 && cents >= budget,
    poolHitsToday: poolHits,
  };
}

/** Searches of each project that have begun: what they cost is booked at their end. */
const underWay = new Map<string, number>();

/** Null where the rest of the day's budget is needed for what is under way. */
export function searchWithinBudget<Found>(
  project: SeoProject,
  search: () => Promise<Found>,
): Promise<Found> | null {
  const { id } = project;
  const others = underWay.get(id) ?? 0;
  if (getBudgetState(project).remainingCents <= others * SEARCH_PRICE * 100) return null;
  underWay.set(id, others + 1);
  return search().finally(() => underWay.set(id, (underWay.get(id) ?? 1) - 1));
}

export function getUsageTotals(projectId: string) {
  const today = spent(projectId, startOfUtcDay());
  return {
    spentCentsToday: rounded(today.cents, 2),
    spentCentsTotal: rounded(spent(projectId, '').cents, 2),
    poolHitsToday: today.poolHits,
  };
}

export class BudgetExhaustedError extends LocalSeoError {
  constructor() {
    super(
      'BUDGET_EXHAUSTED',
      "Today's DataForSEO budget of this project is spent. Raise it in the project's settings, or go on tomorrow.",
      402,
    );
  }
}

export function assertBudget(project: SeoProject): void {
  if (getBudgetState(project).exhausted) throw new BudgetExhaustedError();
}
