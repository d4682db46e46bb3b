/** What an owner has told of costs and cash, set against what an app earns and spends. */

import type { UnitEconomics } from '#common/daily-report-schemas.ts';
import { dedupeUserAppsByProduct } from '#common/products.ts';
import { inDollars } from '#integrations/exchange-rates.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { loadOwnerFinance } from '../../../ledger/finance.ts';
import type { BriefedApp } from '../owner-conversations.ts';
import { type CostsAndCash, computeEconomics, type MoneyFigures } from '../unit-economics.ts';

export async function loadEconomics(
  { ownerEmail, appId }: BriefedApp,
  figures: MoneyFigures,
): Promise<UnitEconomics> {
  const apps = await loadOwnerApps(ownerEmail);
  // Of several products this one's revenue alone would make the company look poor.
  const companyRunway = dedupeUserAppsByProduct(apps).length === 1;
  const finance = await loadFinanceInDollars(ownerEmail);
  return computeEconomics(figures, finance, { appId, companyRunway });
}

async function loadFinanceInDollars(ownerEmail: string): Promise<CostsAndCash> {
  const { cashOnHand, currency, costs, hasCosts } = await loadOwnerFinance(ownerEmail);
  const unrated = new Set<string>();
  const dollarsOf = async (amount: number, told: string) => {
    const dollars = await inDollars(told);
    if (dollars.currency === 'USD') return dollars.amountOf(amount);
    unrated.add(told);
    return null;
  };
  const cash = cashOnHand === null ? null : await dollarsOf(cashOnHand, currency);
  const inUsd = await Promise.all(
    costs.map(async ({ appId, monthlyAmount, currency: told }) => ({
      appId,
      monthlyAmount: await dollarsOf(monthlyAmount, told),
    })),
  );
  return {
    cashOnHand: cash,
    costs: inUsd,
    unrated: [...unrated],
    hasCosts,
    hasCash: cash !== null,
  };
}
