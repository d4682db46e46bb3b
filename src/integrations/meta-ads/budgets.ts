/** Budgets as people name them, such as 50 dollars or 5,000 yen, and as Meta counts them. */

import type { MetaAdsConnection } from '#common/ad-connections.ts';
import { metaUnitsOf } from '#common/meta-budgets.ts';
import { getStoredMetaAdAccounts } from './connection-store.ts';
import { readMetaAdAccountOf } from './graph-operations.ts';
import { invalidInput } from './transport.ts';

/** Raises rather than guess: a wrong currency would mean a hundred times the budget. */
export async function metaBudgetCurrency(
  connection: MetaAdsConnection,
  objectId: string,
): Promise<{ adAccountId: string; currency: string; counted: (amount: number) => number }> {
  const adAccountId = await readMetaAdAccountOf(connection, objectId);
  const accounts = await getStoredMetaAdAccounts(connection.ownerEmail);
  const currency = accounts.find(({ id }) => id === adAccountId)?.currency;
  const units = currency && metaUnitsOf(currency);
  if (units) return { adAccountId, currency, counted: (amount) => Math.round(amount * units) };
  throw invalidInput(
    'META_CURRENCY_UNKNOWN',
    `Nobody knows the currency of the Meta ad account ${adAccountId}. Reconnect Meta Ads in Settings → Connections.`,
  );
}
