/** What proposals would change of the owner's ads as it is now: asked of the ad networks, never of a model. */

import type { ActionOf, ExternalAction } from '#common/action-schemas.ts';
import { amountText } from '#common/figures.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { metaBudgetText } from '#common/meta-budgets.ts';
import { getAppleAdsCredentialsFull } from '#integrations/apple-ads/access/credential-store.ts';
import { readCampaigns } from '#integrations/apple-ads/campaigns.ts';
import {
  findAppleSearchAdsTargetingKeywords,
  queryNegativeKeywords,
} from '#integrations/apple-ads/search-ads-reads.ts';
import { equals } from '#integrations/apple-ads/selector-query.ts';
import { resolveAdsCurrency, resolveCampaignId } from '#integrations/apple-ads/synced-campaigns.ts';
import { unwrapMoney } from '#integrations/apple-ads/v5-shapes.ts';
import { readOwnMetaBudget } from '#integrations/meta-ads/budgets.ts';
import { requireMetaAds } from '#integrations/meta-ads/connection-store.ts';
import {
  requireTikTokAds,
  resolveTikTokAdvertiser,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  listTikTokCampaigns,
  readAllTikTokPages,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { optional } from '#server/optional.ts';

/** Without the present budget the owner reads that it isn't known. */
export async function withBudgets(
  ownerEmail: string,
  action: ExternalAction,
): Promise<ExternalAction> {
  const present = <Found>(reading: Promise<Found>) =>
    optional('a campaign’s present budget', null, reading);
  switch (action.type) {
    case 'asa_campaign_update': {
      const { presentBudget: _, currency: _currency, ...change } = action;
      if (change.operation !== 'set_budget') return change;
      return { ...change, ...(await present(appleBudget(ownerEmail, change))) };
    }
    case 'asa_add_negative_keywords': {
      const known = (await present(negativeKeywords(ownerEmail, action))) ?? new Set();
      const keywords = action.keywords.filter((keyword) => !known.has(negativeKey(keyword)));
      // What cost money last week stays in its figures for a month.
      if (keywords.length === 0)
        throw new Error('The campaign has these negative keywords already.');
      return { ...action, keywords };
    }
    case 'asa_keyword_bid_update': {
      const { currentBid: _, ...change } = action;
      return { ...change, ...(await present(appleBid(ownerEmail, action))) };
    }
    case 'meta_campaign_update':
      return withMetaBudget(ownerEmail, action);
    case 'tiktok_campaign_update': {
      const { presentBudget: _, currency: _currency, ...change } = action;
      if (change.operation !== 'set_budget') return change;
      const found = await present(tiktokBudget(ownerEmail, change));
      if (found?.isElsewhere) {
        throw new Error(
          'The campaign has no budget of its own on TikTok: its ad groups have theirs.',
        );
      }
      return { ...change, ...found?.budget };
    }
    default:
      return action;
  }
}

/** The same of a change that is queued: what it changes the budget into stays as the owner saw it. */
export async function withPresentBudget(
  ownerEmail: string,
  action: ExternalAction,
): Promise<ExternalAction> {
  switch (action.type) {
    case 'asa_campaign_update':
    case 'asa_keyword_bid_update':
    case 'tiktok_campaign_update':
      return withBudgets(ownerEmail, action);
    case 'meta_campaign_update': {
      if (action.operation !== 'set_budget') return action;
      const connection = await requireMetaAds(ownerEmail);
      const { currency, present } = await readOwnMetaBudget(connection, action.objectId, 'daily');
      return { ...action, ...(present && { presentBudget: metaBudgetText(present, currency) }) };
    }
    default:
      return action;
  }
}

async function appleBudget(
  ownerEmail: string,
  { campaignId, campaignName }: ActionOf<'asa_campaign_update'>,
) {
  const account = await getAppleAdsCredentialsFull(ownerEmail);
  const meant = await resolveCampaignId(ownerEmail, campaignId, campaignName);
  if (!account || 'error' in meant) return null;
  const currency = await resolveAdsCurrency(ownerEmail);
  const campaign = (await readCampaigns(account)).find(({ id }) => id === meant.id);
  return {
    currency,
    ...(campaign?.dailyBudget && { presentBudget: amountText(campaign.dailyBudget, currency) }),
  };
}

async function appleBid(
  ownerEmail: string,
  { campaignId, keywordId, currentBid }: ActionOf<'asa_keyword_bid_update'>,
) {
  const account = await getAppleAdsCredentialsFull(ownerEmail);
  // Nobody can be asked then, and nothing can be changed either.
  if (!account) return { currentBid };
  const conditions = [{ field: 'keywordId', values: [keywordId] }];
  const { data } = await findAppleSearchAdsTargetingKeywords(account, campaignId, { conditions });
  const bid = unwrapMoney(data[0]?.bidAmount);
  return bid && { currentBid: bid.amount, currency: bid.currency };
}

const negativeKey = ({ text, matchType }: LooseRecord) =>
  `${matchType} ${String(text).trim().toLowerCase()}`;

async function negativeKeywords(
  ownerEmail: string,
  { campaignId, campaignName }: ActionOf<'asa_add_negative_keywords'>,
): Promise<Set<string> | null> {
  const account = await getAppleAdsCredentialsFull(ownerEmail);
  const meant = await resolveCampaignId(ownerEmail, campaignId, campaignName);
  if (!account || 'error' in meant) return null;
  const ofCampaign = [equals('campaignId', Number(meant.id))];
  const { data } = await queryNegativeKeywords(account, ofCampaign);
  return new Set(data.map(negativeKey));
}

/** The owner approves a Meta budget in the campaign's own currency, whatever a model took for it. */
async function withMetaBudget(
  ownerEmail: string,
  action: ActionOf<'meta_campaign_update'>,
): Promise<ExternalAction> {
  const {
    dailyBudget,
    dailyBudgetMinor: _minor,
    currency: _currency,
    presentBudget: _present,
    ...change
  } = action;
  if (change.operation !== 'set_budget') return change;
  if (!dailyBudget) throw new Error('set_budget requires a positive dailyBudget.');
  const connection = await requireMetaAds(ownerEmail);
  const { currency, counted, present } = await readOwnMetaBudget(
    connection,
    change.objectId,
    'daily',
  );
  return {
    ...change,
    dailyBudgetMinor: counted(dailyBudget),
    currency,
    ...(present && { presentBudget: metaBudgetText(present, currency) }),
  };
}

async function tiktokBudget(
  ownerEmail: string,
  { campaignId, advertiserId }: ActionOf<'tiktok_campaign_update'>,
) {
  const connection = await requireTikTokAds(ownerEmail);
  const { advertiser_id: id, currency } = await resolveTikTokAdvertiser(connection, advertiserId);
  if (!currency) return null;
  const filtering = { campaign_ids: [campaignId] };
  const found = await readAllTikTokPages((page) =>
    listTikTokCampaigns(connection, id, { ...page, filtering }),
  );
  const budget = Number(found.find((one) => one.campaign_id === campaignId)?.budget);
  return {
    isElsewhere: budget === 0,
    budget: { currency, ...(budget > 0 && { presentBudget: amountText(budget, currency) }) },
  };
}
