/** Whose change it is: in a chat about one app the owner may answer another one's review, too. */

import type { LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { canonicalAppIdOf } from '#server/product-groups.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';

/** The app of the review or the Apple Ads campaign that is changed; `otherwise` where nobody knows it. */
export async function appOfChange(
  ownerEmail: string,
  action: LooseRecord,
  otherwise: string,
): Promise<string> {
  const finding = findApp(ownerEmail, action);
  return (await optional('the app that is changed', null, finding)) ?? otherwise;
}

async function findApp(ownerEmail: string, action: LooseRecord): Promise<string | null> {
  const storeId = await storeIdIn(ownerEmail, action);
  if (!storeId) return null;
  const apps = await loadOwnerApps(ownerEmail);
  const app = findOwnerApp(apps, storeId);
  return app && canonicalAppIdOf(apps, app.app_id);
}

async function storeIdIn(
  ownerEmail: string,
  { type, reviewId, campaignId }: LooseRecord,
): Promise<string | null> {
  if (type === 'asc_review_reply') {
    const userId = await resolveWebUserIdByEmail(ownerEmail);
    if (!userId) return null;
    const { data } = await supabase
      .from('asc_reviews')
      .select('app_apple_id')
      .match({ user_id: userId, id: String(reviewId) })
      .maybeSingle();
    return data?.app_apple_id ?? null;
  }
  if (!String(type).startsWith('asa_')) return null;
  const { data } = await supabase
    .from('apple_ads_campaign_daily_metrics')
    .select('app_adam_id')
    .match({ owner_email: ownerEmail, campaign_id: String(campaignId) })
    .not('app_adam_id', 'is', null)
    .order('metric_date', { ascending: false })
    .limit(1);
  return data[0]?.app_adam_id ?? null;
}
