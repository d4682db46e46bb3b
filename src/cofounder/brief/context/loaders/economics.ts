/** What an owner has told of costs and cash, set against what an app earns and spends. */

import type { UnitEconomics } from '#common/daily-report-schemas.ts';
import { dedupeUserAppsByProduct } from '#common/products.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { loadCostsAndCash } from '../../../ledger/runway.ts';
import type { BriefedApp } from '../owner-conversations.ts';
import { computeEconomics, type MoneyFigures } from '../unit-economics.ts';

export async function loadEconomics(
  { ownerEmail, appId }: BriefedApp,
  figures: MoneyFigures,
): Promise<UnitEconomics> {
  const apps = await loadOwnerApps(ownerEmail);
  // Of several products this one's revenue alone would make the company look poor.
  const companyRunway = dedupeUserAppsByProduct(apps).length === 1;
  return computeEconomics(figures, await loadCostsAndCash(ownerEmail), { appId, companyRunway });
}
