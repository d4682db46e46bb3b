/** How long the company's money lasts, by the costs and the cash of now. All amounts are in US dollars. */

import type { DailyReport, UnitEconomics } from '#common/daily-report-schemas.ts';
import { sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { inDollars } from '#integrations/exchange-rates.ts';
import { supabase } from '#server/database/client.ts';
import { loadOwnerFinance } from './finance.ts';

export type CostsAndCash = {
  cashOnHand: number | null;
  /** Null is an amount in a currency whose rate nobody knows. */
  costs: readonly { appId: string | null; monthlyAmount: number | null }[];
  /** Those currencies. */
  unrated: readonly string[];
};

export async function loadCostsAndCash(ownerEmail: string): Promise<CostsAndCash> {
  const { cashOnHand, currency, costs } = await loadOwnerFinance(ownerEmail);
  const unrated = new Set<string>();
  const dollarsOf = async (amount: number, told: string) => {
    const dollars = await inDollars(told);
    if (dollars.currency === 'USD') return dollars.amountOf(amount);
    unrated.add(told);
    return null;
  };
  return {
    cashOnHand: cashOnHand === null ? null : await dollarsOf(cashOnHand, currency),
    costs: await Promise.all(
      costs.map(async ({ appId, monthlyAmount, currency: told }) => ({
        appId,
        monthlyAmount: await dollarsOf(monthlyAmount, told),
      })),
    ),
    unrated: [...unrated],
  };
}

/** What an app earns and what its ads cost, before any other costs. */
export type Earned = Omit<
  UnitEconomics,
  | 'appCostsUsd'
  | 'contributionMarginUsd'
  | 'monthlyBurnUsd'
  | 'runwayMonths'
  | 'cashOnHandUsd'
  | 'scope'
  | 'inputs'
> & {
  inputs: Pick<UnitEconomics['inputs'], 'hasAdSpend' | 'isAdSpendKnown' | 'hasSubscriptionData'>;
};

export function withCostsAndCash(
  earned: Earned,
  { cashOnHand, costs, unrated }: CostsAndCash,
  appId: string | null,
): UnitEconomics {
  const { monthlyProceedsUsd: proceeds = null, companyAdSpendUsd: companySpend = null } = earned;
  const spend = earned.monthlyAdSpendUsd ?? 0;
  const appCosts = totalOf(costs.filter((cost) => appId !== null && cost.appId === appId));
  const allCosts = totalOf(costs);
  const isActive = spend > 0 || costs.length > 0 || (proceeds ?? 0) > 0;
  const known = isActive && earned.inputs.isAdSpendKnown !== false ? proceeds : null;
  const burn =
    known === null || allCosts === null || companySpend === null
      ? null
      : rounded(allCosts + companySpend - known, 2);
  return {
    ...earned,
    appCostsUsd: appCosts ? rounded(appCosts, 2) : null,
    contributionMarginUsd:
      known === null || appCosts === null ? null : rounded(known - spend - appCosts, 2),
    monthlyBurnUsd: burn,
    runwayMonths: cashOnHand !== null && burn && burn > 0 ? rounded(cashOnHand / burn, 1) : null,
    cashOnHandUsd: companySpend === null ? null : cashOnHand,
    scope: burn === null ? null : 'company',
    inputs: {
      ...earned.inputs,
      hasCosts: costs.length > 0,
      hasCash: cashOnHand !== null,
      unrated: [...unrated],
    },
  };
}

/** Null where one of them is unknown. */
function totalOf(costs: CostsAndCash['costs']): number | null {
  const amounts = costs.flatMap(({ monthlyAmount }) => monthlyAmount ?? []);
  return amounts.length === costs.length ? sumOf(amounts) : null;
}

/** What the newest briefing knew of income and ads, with what the owner has told of costs and cash since. */
export async function loadPresentEconomics(ownerEmail: string): Promise<UnitEconomics | null> {
  const { data } = await supabase
    .from('cofounder_reports')
    .select('app_id, report')
    .eq('owner_email', ownerEmail)
    .order('created_at', { ascending: false })
    .limit(1)
    .overrideTypes<{ report: Partial<DailyReport> }>()
    .maybeSingle();
  const economics = data?.report.health?.economics;
  if (!economics) return null;
  return withCostsAndCash(economics, await loadCostsAndCash(ownerEmail), data.app_id);
}
