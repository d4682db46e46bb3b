/** What the owner wants to be found in communities, and what has come of it. */

import { allRows } from '#common/all-rows.ts';
import { type CamelCased, camelCased } from '#common/camel-cased.ts';
import type { TableRow } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

export type GrowthProject = Omit<CamelCased<TableRow<'growth_projects'>>, 'channelConfig'> & {
  channelConfig: Record<string, unknown>;
};

const CENTS_TO_MICROS = 10_000;
const USUAL_MIN_INTENT = 60;

type ProjectFilter = { channel?: string; enabled?: boolean };

/** The newest first. */
export async function listProjects(
  ownerEmail: string,
  { channel, enabled }: ProjectFilter = {},
): Promise<GrowthProject[]> {
  let query = supabase.from('growth_projects').select().eq('owner_email', ownerEmail);
  if (channel) query = query.eq('channel', channel);
  if (enabled !== undefined) query = query.eq('enabled', enabled);
  const { data } = await query.order('created_at', { ascending: false });
  return data.map((row) => ({ ...camelCased(row), channelConfig: fieldsOf(row.channel_config) }));
}

export type GrowthProjectStats = {
  windowDays: number;
  funnel: {
    scanned: number;
    scored: number;
    aboveThreshold: number;
    approved: number;
    replied: number;
    dismissed: number;
  };
  /** Those that the owner approves most often first. */
  byGrouping: {
    grouping: string;
    scored: number;
    approved: number;
    avgIntentScore: number;
    /** From 0 to 1. */
    approvalRate: number;
  }[];
  budget: {
    spentCentsTotal: number;
    spentCentsToday: number;
    dailyBudgetCents: number;
    pausedDueToBudget: boolean;
  };
  ai: { citationsCount: number; citedOpportunities: number };
};

type StatsRequest = {
  projectId: string;
  ownerEmail: string;
  windowDays: number;
  dailyBudgetCents: number;
  minIntentScore?: number | null;
};

export async function buildProjectStats({
  projectId,
  ownerEmail,
  windowDays,
  dailyBudgetCents,
  minIntentScore,
}: StatsRequest): Promise<GrowthProjectStats> {
  const since = timeDaysAgo(windowDays);
  const [found, charges] = await Promise.all([
    allRows((from, to) =>
      supabase
        .from('growth_opportunities')
        .select('status, intent_score, channel_grouping, ai_citations_count')
        .eq('owner_email', ownerEmail)
        .eq('project_id', projectId)
        .gte('created_at', since)
        .order('created_at')
        .order('id')
        .range(from, to),
    ),
    allRows((from, to) =>
      supabase
        .from('growth_llm_budget_ledger')
        .select('spent_micros, created_at')
        .eq('project_id', projectId)
        .gte('created_at', since)
        .order('id')
        .range(from, to),
    ),
  ]);
  const threshold = minIntentScore ?? USUAL_MIN_INTENT;
  const within = (rows: typeof found, ...states: string[]) =>
    rows.filter(({ status }) => states.includes(status)).length;
  const microsOf = (rows: typeof charges) =>
    sumOf(rows.map(({ spent_micros: micros }) => Number(micros)));
  const today = charges.filter(({ created_at: at }) => at.slice(0, 10) === isoDaysAgo(0));
  const cited = found.map(({ ai_citations_count: count }) => count);
  return {
    windowDays,
    funnel: {
      // Whoever scans keeps no count.
      scanned: 0,
      scored: found.length,
      aboveThreshold: found.filter(({ intent_score: score }) => Number(score) >= threshold).length,
      approved: within(found, 'approved', 'replied'),
      replied: within(found, 'replied'),
      dismissed: within(found, 'dismissed'),
    },
    byGrouping: [...Map.groupBy(found, (row) => row.channel_grouping || '(unknown)')]
      .map(([grouping, rows]) => {
        const approved = within(rows, 'approved', 'replied');
        const scores = rows.map(({ intent_score: score }) => Number(score));
        return {
          grouping,
          scored: rows.length,
          approved,
          avgIntentScore: Math.round(sumOf(scores) / rows.length),
          approvalRate: approved / rows.length,
        };
      })
      .sort((one, other) => other.approvalRate - one.approvalRate),
    budget: {
      spentCentsTotal: Math.round(microsOf(charges) / CENTS_TO_MICROS),
      spentCentsToday: Math.round(microsOf(today) / CENTS_TO_MICROS),
      dailyBudgetCents,
      pausedDueToBudget: microsOf(today) >= dailyBudgetCents * CENTS_TO_MICROS,
    },
    ai: {
      citationsCount: sumOf(cited),
      citedOpportunities: cited.filter((count) => count > 0).length,
    },
  };
}
