/** Changes the owner's TikTok campaigns. */

import {
  requireTikTokAds,
  resolveTikTokAdvertiser,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  updateTikTokCampaign,
  updateTikTokCampaignStatus,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';

export const TikTokAdsWriteProvider: ActionProvider = {
  async execute(action, { ownerEmail: owner }) {
    if (action.type !== 'tiktok_campaign_update') {
      return refusal(`TikTokAdsWriteProvider does not handle action type: ${action.type}`);
    }
    if (!owner) return refusal('TikTok Ads: missing ownerEmail');
    const { campaignId, operation, budget = 0 } = action;
    const connection = await requireTikTokAds(String(owner));
    const { advertiser_id } = await resolveTikTokAdvertiser(connection, action.advertiserId);
    if (operation !== 'set_budget') {
      const status = operation === 'enable' ? 'ENABLE' : 'DISABLE';
      await updateTikTokCampaignStatus(connection, advertiser_id, [campaignId], status);
    } else if (budget > 0) {
      await updateTikTokCampaign(connection, { budget }, advertiser_id, campaignId);
    } else {
      return refusal('set_budget requires a positive budget.');
    }
    return { success: true, externalId: campaignId };
  },
};
