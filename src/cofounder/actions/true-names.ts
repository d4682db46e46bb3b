/**
 * A change finds its campaign, keyword, review or offering by an id, and the owner agrees to a name. A text
 * from outside may have the model put a harmless name beside the id of something else.
 */

import type { ExternalAction } from '#common/action-schemas.ts';
import { requireMetaAds } from '#integrations/meta-ads/connection-store.ts';
import { listMetaCampaigns, readMetaAdAccountOf } from '#integrations/meta-ads/graph-operations.ts';
import { readAllPages } from '#integrations/meta-ads/transport.ts';
import { resolveProjectId } from '#integrations/revenuecat/client.ts';
import { getAllRevenueCatCredentialsFull } from '#integrations/revenuecat/credentials.ts';
import { listOfferings } from '#integrations/revenuecat/offerings.ts';
import {
  requireTikTokAds,
  resolveTikTokAdvertiser,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  listTikTokCampaigns,
  readAllTikTokPages,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';

/** As far as they are known. */
export async function withTrueNames(
  ownerEmail: string,
  action: ExternalAction,
): Promise<ExternalAction> {
  const names = await optional('the name of what is changed', {}, namesIn(ownerEmail, action));
  const known = Object.entries(names).filter(([, name]) => name !== null && name !== undefined);
  return { ...action, ...Object.fromEntries(known) };
}

/** By the members of the action that hold them. */
async function namesIn(ownerEmail: string, action: ExternalAction): Promise<object> {
  switch (action.type) {
    case 'asa_campaign_update':
    case 'asa_add_negative_keywords': {
      const { data } = await supabase
        .from('apple_ads_campaign_daily_metrics')
        .select('campaign_name')
        .eq('owner_email', ownerEmail)
        .eq('campaign_id', action.campaignId)
        .order('metric_date', { ascending: false })
        .limit(1);
      return { campaignName: data[0]?.campaign_name };
    }
    case 'asa_keyword_bid_update': {
      const { data } = await supabase
        .from('apple_ads_keyword_daily_metrics')
        .select('keyword_text')
        .eq('owner_email', ownerEmail)
        .eq('keyword_id', action.keywordId)
        .order('metric_date', { ascending: false })
        .limit(1);
      return { keywordText: data[0]?.keyword_text };
    }
    case 'asc_review_reply': {
      const userId = await resolveWebUserIdByEmail(ownerEmail);
      if (!userId) return {};
      const { data } = await supabase
        .from('asc_reviews')
        .select('title, rating')
        .eq('user_id', userId)
        .eq('id', action.reviewId)
        .limit(1);
      return { reviewTitle: data[0]?.title, reviewRating: data[0]?.rating };
    }
    case 'meta_campaign_update': {
      const connection = await requireMetaAds(ownerEmail);
      const account = await readMetaAdAccountOf(connection, action.objectId);
      const campaigns = await readAllPages((page) => listMetaCampaigns(connection, account, page));
      return { objectName: campaigns.find(({ id }) => id === action.objectId)?.name };
    }
    case 'tiktok_campaign_update': {
      const connection = await requireTikTokAds(ownerEmail);
      const { advertiser_id: id } = await resolveTikTokAdvertiser(connection, action.advertiserId);
      const campaigns = await readAllTikTokPages((page) =>
        listTikTokCampaigns(connection, id, page),
      );
      const campaign = campaigns.find(({ campaign_id }) => campaign_id === action.campaignId);
      return { campaignName: campaign?.campaign_name };
    }
    case 'revenuecat_experiment': {
      for (const { secretKey, projectId } of await getAllRevenueCatCredentialsFull(ownerEmail)) {
        const project = await resolveProjectId(secretKey, projectId);
        const offerings = await listOfferings(secretKey, project);
        const offering = offerings.find(({ id }) => id === action.offeringId);
        if (offering) return { offeringName: offering.displayName ?? offering.lookupKey };
      }
      return {};
    }
    default:
      return {};
  }
}
