/** Changes the owner's Apple Ads campaigns and keywords. */

import type { ActionOf } from '#common/action-schemas.ts';
import { getAppleAdsCredentialsFull } from '#integrations/apple-ads/access/credential-store.ts';
import type { AppleAdsCredentials } from '#integrations/apple-ads/access/token.ts';
import {
  createAppleSearchAdsNegativeKeywords,
  describeRefused,
  updateAppleSearchAdsCampaign,
  updateAppleSearchAdsTargetingKeywords,
} from '#integrations/apple-ads/search-ads-writes.ts';
import {
  noteStatus,
  resolveAdsCurrency,
  resolveCampaignId,
} from '#integrations/apple-ads/synced-campaigns.ts';
import { type ActionExecutionResult, type ActionProvider, refusal } from '../executor-interface.ts';

export const AppleAdsWriteProvider: ActionProvider = {
  async execute(action, { ownerEmail: owner }) {
    const isOurs =
      action.type === 'asa_campaign_update' ||
      action.type === 'asa_keyword_bid_update' ||
      action.type === 'asa_add_negative_keywords';
    if (!isOurs) {
      return refusal(`AppleAdsWriteProvider does not handle action type: ${action.type}`);
    }
    if (!owner) return refusal('Apple Search Ads: missing ownerEmail');
    const ownerEmail = String(owner);
    const account = await getAppleAdsCredentialsFull(ownerEmail);
    if (!account) {
      return refusal('Apple Search Ads not connected — link it in Settings → Connections.');
    }
    const { ownerEmail: _, ...credentials } = account;
    if (action.type === 'asa_keyword_bid_update') return changeBid(credentials, action);

    const campaign = await resolveCampaignId(ownerEmail, action.campaignId, action.campaignName);
    if ('error' in campaign) return refusal(campaign.error);
    return action.type === 'asa_campaign_update'
      ? changeCampaign(credentials, ownerEmail, campaign.id, action)
      : addNegatives(credentials, campaign.id, action);
  },
};

const isPositive = (amount: string) => Number(amount) > 0;

async function changeCampaign(
  credentials: AppleAdsCredentials,
  ownerEmail: string,
  campaignId: string,
  { operation, dailyBudgetAmount, currency }: ActionOf<'asa_campaign_update'>,
): Promise<ActionExecutionResult> {
  if (operation === 'set_budget') {
    const amount = dailyBudgetAmount?.trim() ?? '';
    if (!isPositive(amount)) return refusal('set_budget requires a positive dailyBudgetAmount.');
    const code = currency?.trim() || (await resolveAdsCurrency(ownerEmail));
    await updateAppleSearchAdsCampaign(credentials, campaignId, {
      dailyBudgetAmount: { amount, currency: code.toUpperCase() },
    });
  } else {
    const status = operation === 'pause' ? 'PAUSED' : 'ENABLED';
    await updateAppleSearchAdsCampaign(credentials, campaignId, { status });
    await noteStatus(ownerEmail, { campaign_id: campaignId }, status);
  }
  return { success: true, externalId: campaignId };
}

async function changeBid(
  credentials: AppleAdsCredentials,
  { keywordId, proposedBid, currency }: ActionOf<'asa_keyword_bid_update'>,
): Promise<ActionExecutionResult> {
  const amount = proposedBid.trim();
  if (!isPositive(amount)) return refusal('proposedBid must be a positive amount.');
  const bidAmount = { amount, currency: currency.trim().toUpperCase() };
  await updateAppleSearchAdsTargetingKeywords(credentials, [{ id: keywordId, bidAmount }]);
  return { success: true, externalId: keywordId };
}

async function addNegatives(
  credentials: AppleAdsCredentials,
  campaignId: string,
  { keywords }: ActionOf<'asa_add_negative_keywords'>,
): Promise<ActionExecutionResult> {
  const wanted = keywords.map(({ text, matchType }) => ({ text: text.trim(), matchType }));
  const added = await createAppleSearchAdsNegativeKeywords(credentials, { campaignId }, wanted);
  const refused = describeRefused(added);
  return {
    success: true,
    externalId: campaignId,
    ...(refused && {
      detail: `${added.data.length} of ${wanted.length} negative keywords were added. Apple refused ${refused}.`,
    }),
  };
}
