/** Budgets as people name them, such as 50 dollars or 5,000 yen, and as Meta counts them. */

import type { MetaAdsConnection } from '#common/ad-connections.ts';
import { metaUnitsOf } from '#common/meta-budgets.ts';
import { getStoredMetaAdAccounts } from './connection-store.ts';
import { readMetaBudgets } from './graph-operations.ts';
import { invalidInput } from './transport.ts';

type OwnBudget = {
  currency: string;
  /** As Meta counts it; null where the partner platform keeps it to itself. */
  present: number | null;
  counted: (amount: number) => number;
};

/**
 * Raises rather than guess: a wrong currency would mean a hundred times the budget, and one for a campaign
 * whose ad sets have theirs would take those away.
 */
export async function readOwnMetaBudget(
  connection: MetaAdsConnection,
  objectId: string,
  kind: 'daily' | 'lifetime',
): Promise<OwnBudget> {
  const { adAccountId, budgets } = await readMetaBudgets(connection, objectId);
  const accounts = await getStoredMetaAdAccounts(connection.ownerEmail);
  const currency = accounts.find(({ id }) => id === adAccountId)?.currency;
  const units = currency && metaUnitsOf(currency);
  if (!units) {
    throw invalidInput(
      'META_CURRENCY_UNKNOWN',
      `Nobody knows the currency of the Meta ad account ${adAccountId}. Reconnect Meta Ads in Settings → Connections.`,
    );
  }
  if (budgets && !budgets[kind]) {
    const other = kind === 'daily' ? 'lifetime' : 'daily';
    throw invalidInput(
      'META_BUDGET_ELSEWHERE',
      budgets[other]
        ? `${objectId} has a ${other} budget on Meta, and no ${kind} one.`
        : `${objectId} has no budget of its own on Meta: either a campaign has one, or each of its ad sets. Change it where it is.`,
    );
  }
  const present = budgets?.[kind] ?? null;
  return { currency, present, counted: (amount) => Math.round(amount * units) };
}
