/** What the ads that an action changes cost and brought. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { mapMetaInsightsToAdsPayload } from '#common/ads-payloads.ts';
import type { DayWindow } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { per } from '#common/per.ts';
import { rounded } from '#common/rounded.ts';
import { requireMetaAds } from '#integrations/meta-ads/connection-store.ts';
import { getMetaInsights } from '#integrations/meta-ads/graph-operations.ts';
import {
  requireTikTokAds,
  resolveTikTokAdvertiser,
} from '#integrations/tiktok-ads/connection-store.ts';
import { getTikTokAdsPerformance } from '#integrations/tiktok-ads/performance.ts';
import { supabase } from '#server/database/client.ts';

/** Amounts are in the account's currency. */
export type AdFigures = {
  spend: number;
  installs: number;
  taps: number;
  /** Cost per install; null without any. */
  cpa: number | null;
};

/** Null while the figures don't reach the window's last day, and for actions that change no ads. */
export async function readAdFigures(
  ownerEmail: string,
  action: ExternalAction,
  window: DayWindow,
): Promise<AdFigures | null> {
  if (action.type === 'meta_campaign_update') {
    const range = { since: window.from, until: window.to };
    const connection = await requireMetaAds(ownerEmail);
    const insights = await getMetaInsights(connection, 'campaign', action.objectId, range);
    return totalOf(mapMetaInsightsToAdsPayload(insights, 'campaign', window).rows);
  }
  if (action.type === 'tiktok_campaign_update') {
    const token = await requireTikTokAds(ownerEmail);
    const advertiser = await resolveTikTokAdvertiser(token, action.advertiserId);
    const asked = { token, advertiserId: advertiser.advertiser_id };
    const { rows } = await getTikTokAdsPerformance({ ...asked, ...window });
    return totalOf(rows.filter(({ id }) => id === action.campaignId));
  }
  const isOfKeyword = action.type === 'asa_keyword_bid_update';
  const isOfCampaign =
    action.type === 'asa_campaign_update' || action.type === 'asa_add_negative_keywords';
  if (!isOfKeyword && !isOfCampaign) return null;
  const { data: newest } = await supabase
    .from('apple_ads_campaign_daily_metrics')
    .select('metric_date')
    .eq('owner_email', ownerEmail)
    .gte('metric_date', window.to)
    .limit(1)
    .maybeSingle();
  if (!newest) return null;
  const { data } = isOfKeyword
    ? await supabase
        .from('apple_ads_keyword_daily_metrics')
        .select('spend, installs, taps')
        .match({ owner_email: ownerEmail, keyword_id: action.keywordId })
        .gte('metric_date', window.from)
        .lte('metric_date', window.to)
    : await supabase
        .from('apple_ads_campaign_daily_metrics')
        .select('spend, installs, taps')
        .match({ owner_email: ownerEmail, campaign_id: action.campaignId })
        .gte('metric_date', window.from)
        .lte('metric_date', window.to);
  return totalOf(data);
}

type AdsDay = { spend: number | null; installs: number | null; taps: number | null };

function totalOf(rows: readonly AdsDay[]): AdFigures {
  const total = (column: keyof AdsDay) => sumOf(rows.map((row) => row[column] ?? 0));
  const [spend, installs] = [total('spend'), total('installs')];
  const cost = per(spend, installs);
  return {
    spend: rounded(spend, 2),
    installs,
    taps: total('taps'),
    cpa: cost && rounded(cost, 2),
  };
}
