import type { UnitEconomics } from '#common/daily-report-schemas.ts';
import type { DayWindow } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import { getAppleAdsCredentialsFull } from '#integrations/apple-ads/access/credential-store.ts';
import { getAppleAdsProfitability } from '#integrations/apple-ads/profitability.ts';
import { totalsFor } from '#integrations/apple-ads/profitability-result.ts';
import { getAllRevenueCatCredentialsFull } from '#integrations/revenuecat/credentials.ts';

/** What an app's Apple Ads earn, by what RevenueCat attributes to them; null where either isn't known. */
export async function loadAdsReturn(
  ownerEmail: string,
  appId: string,
  { from, to }: DayWindow,
): Promise<UnitEconomics['adsReturn'] | null> {
  const [account, revenueCat] = await Promise.all([
    getAppleAdsCredentialsFull(ownerEmail),
    getAllRevenueCatCredentialsFull(ownerEmail),
  ]);
  if (!account || revenueCat.length === 0) return null;
  const { ownerEmail: _, ...credentials } = account;
  // The same question for every app is asked once: RevenueCat answers only so many a minute.
  const asked = { credentials, revenueCat, from, to, level: 'campaign' } as const;
  const { rows } = await getAppleAdsProfitability(asked);
  const { roas, profit } = totalsFor(rows.filter(({ appAdamId }) => appAdamId === appId));
  return roas === null || profit === null
    ? null
    : { roas: rounded(roas, 2), isProfitable: profit > 0 };
}
