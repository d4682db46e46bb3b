/** What the last sync knows of the owner's campaigns, for whoever changes one. */

import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

const MAX_ROWS = 200;

/** Apple takes numbers alone, where a proposal may name the campaign. */
export async function resolveCampaignId(
  ownerEmail: string,
  idOrName: string,
  campaignName = '',
): Promise<{ id: string } | { error: string }> {
  const given = idOrName.trim();
  if (/^\d+$/.test(given)) return { id: given };
  const names = [...new Set([given, campaignName.trim()])].filter(Boolean);
  const { data } = await supabase
    .from('apple_ads_campaign_daily_metrics')
    .select('campaign_id')
    .eq('owner_email', ownerEmail)
    .in('campaign_name', names)
    .order('metric_date', { ascending: false })
    .limit(MAX_ROWS);
  const [id, ...others] = new Set(data.flatMap(({ campaign_id }) => campaign_id ?? []));
  const needed = 'the action needs the numeric campaign id.';
  if (!id) {
    return {
      error: `Apple Search Ads: no campaign named "${given}" in the synced campaigns — ${needed}`,
    };
  }
  if (others.length === 0) return { id };
  const ids = [id, ...others];
  return {
    error: `Apple Search Ads: ${ids.length} campaigns are named "${given}" (${ids.join(', ')}) — ${needed}`,
  };
}

/** Whether a sync has ever brought what the owner's ads cost. */
export async function hasSyncedCampaigns(ownerEmail: string): Promise<boolean> {
  const { data } = await supabase
    .from('apple_ads_campaign_daily_metrics')
    .select('campaign_id')
    .eq('owner_email', ownerEmail)
    .limit(1);
  return data.length > 0;
}

/** Of all budgets and bids: an ad account has one, also for a campaign that no sync knows yet. */
export async function resolveAdsCurrency(ownerEmail: string): Promise<string> {
  const { data } = await supabase
    .from('apple_ads_campaign_daily_metrics')
    .select('currency')
    .eq('owner_email', ownerEmail)
    .order('metric_date', { ascending: false })
    .limit(1)
    .maybeSingle();
  return data?.currency?.trim() || 'USD';
}

/** The next sync may be a day away: until then, too, what was just paused is to read as paused. */
export function noteStatus(
  ownerEmail: string,
  changed: { campaign_id: string } | { keyword_id: string },
  status: 'ENABLED' | 'PAUSED',
): Promise<unknown> {
  const rows = { owner_email: ownerEmail, ...changed };
  const written =
    'campaign_id' in rows
      ? supabase.from('apple_ads_campaign_daily_metrics').update({ status }).match(rows)
      : supabase.from('apple_ads_keyword_daily_metrics').update({ status }).match(rows);
  return optional<unknown>('the new status of an ad', null, written);
}
