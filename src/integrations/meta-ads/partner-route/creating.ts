/**
 * New campaigns, ad sets and ads through the partner, which makes an ad set only together with an ad.
 * What is new starts paused unless told otherwise.
 */

import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import type {
  MetaAdContent,
  NewMetaAd,
  NewMetaAdSet,
  NewMetaCampaign,
  NewMetaStandaloneAd,
} from '../creation.ts';
import type { MetaBudget } from '../graph-operations.ts';
import { invalidInput, type MetaAdsToken, normalizeMetaAdAccountId } from '../transport.ts';
import { loadZernioMetaAdsAccount, partnerUnits } from './account.ts';
import { zernioBudgetOf } from './changing.ts';
import { zernioFetch } from './platform.ts';
import {
  givenOf,
  graphTargetingToZernioFlat,
  metaObjectiveToZernioGoal,
  promotedObjectOf,
  zernioGoalToMetaObjective,
} from './words.ts';

async function placeOf(token: MetaAdsToken, adAccountId: string) {
  const { id: accountId } = await loadZernioMetaAdsAccount(token);
  return { accountId, adAccountId: normalizeMetaAdAccountId(adAccountId) };
}

type Place = Awaited<ReturnType<typeof placeOf>>;

async function budgetOf({ accountId, adAccountId }: Place, budget: MetaBudget) {
  const counted = zernioBudgetOf(budget);
  if (!counted) return null;
  const units = await partnerUnits(accountId, adAccountId);
  return { budgetAmount: counted.minor / units, budgetType: counted.type };
}

export async function createMetaCampaign(
  token: MetaAdsToken,
  adAccountId: string,
  campaign: NewMetaCampaign,
): Promise<LooseRecord> {
  const { name, status = 'PAUSED', bidStrategy, specialAdCategories } = campaign;
  const place = await placeOf(token, adAccountId);
  const budget = await budgetOf(place, campaign);
  const goal = metaObjectiveToZernioGoal(campaign.objective);
  const answer = await zernioFetch('/ads/campaigns', {
    method: 'POST',
    body: givenOf({
      ...place,
      name,
      goal,
      status,
      ...(budget && { ...budget, bidStrategy: bidStrategy?.trim() }),
      specialAdCategories,
    }),
  });
  const made = fieldsOf(answer.campaign);
  const id = [answer.campaignId, made.platformCampaignId, made.id, made._id].find(Boolean);
  return { id, name, status, objective: zernioGoalToMetaObjective(goal), ...answer };
}

/** What only the partner knows of a new ad. */
type NewPartnerAd = NewMetaStandaloneAd & {
  campaignStatus?: string;
  gender?: string;
  interests?: readonly LooseRecord[];
  cities?: readonly LooseRecord[];
  regions?: readonly LooseRecord[];
  audienceId?: string;
  leadGenFormId?: string;
  /** Makes nothing, and tells whether it could. */
  validateOnly?: boolean;
};

export async function createMetaStandaloneAd(
  token: MetaAdsToken,
  adAccountId: string,
  ad: NewPartnerAd,
): Promise<LooseRecord> {
  const place = await placeOf(token, adAccountId);
  const { status = 'PAUSED', goal = 'traffic', adSetId, targeting, bidAmountMinor = 0 } = ad;
  const budget = adSetId ? null : await budgetOf(place, ad);
  const { countries, cities, regions, ageMin, ageMax, gender, interests } = ad;
  const isBidGiven = bidAmountMinor > 0;
  const answer = await zernioFetch('/ads/create', {
    method: 'POST',
    body: givenOf({
      ...place,
      name: ad.name,
      status,
      ...(!adSetId && { goal: metaObjectiveToZernioGoal(goal) }),
      campaignStatus: ad.campaignStatus,
      campaignName: ad.campaignName,
      adSetName: ad.adSetName,
      adName: ad.adName,
      existingCampaignId: ad.existingCampaignId,
      adSetId,
      existingCreativeId: ad.existingCreativeId,
      ...(budget && { ...budget, budgetLevel: ad.budgetLevel }),
      headline: ad.headline,
      body: ad.body,
      description: ad.description,
      linkUrl: ad.linkUrl,
      imageUrl: ad.imageUrl,
      callToAction: ad.callToAction,
      pageId: ad.pageId,
      instagramAccountId: ad.instagramUserId,
      ...graphTargetingToZernioFlat(fieldsOf(targeting)),
      ...givenOf({ countries, cities, regions, ageMin, ageMax, gender, interests }),
      audienceId: ad.audienceId,
      ...(ad.promotedObject && { promotedObject: promotedObjectOf(ad.promotedObject) }),
      optimizationGoal: ad.optimizationGoal,
      billingEvent: ad.billingEvent,
      bidStrategy: ad.bidStrategy,
      ...(isBidGiven && {
        bidAmount: bidAmountMinor / (await partnerUnits(place.accountId, place.adAccountId)),
      }),
      startDate: ad.startDate,
      endDate: ad.endDate,
      leadGenFormId: ad.leadGenFormId,
      specialAdCategories: ad.specialAdCategories,
      ...(ad.urlTags && { tracking: { urlTags: urlTagsOf(ad.urlTags) } }),
      ...(ad.validateOnly && { validateOnly: true }),
    }),
  });
  return { ...graphIdsFromZernioCreate(answer), ...answer };
}

const urlTagsOf = (text: string) =>
  [...new URLSearchParams(text)].map(([key, value]) => ({ key, value }));

function graphIdsFromZernioCreate(answer: LooseRecord): LooseRecord {
  const ad = fieldsOf(answer.ad);
  const campaign = fieldsOf(answer.campaign);
  const adSet = fieldsOf(answer.adSet ?? answer.adset);
  const creative = fieldsOf(ad.creative ?? answer.creative);
  const first = (...ids: unknown[]) => ids.find(Boolean);
  const campaignId = first(
    ad.platformCampaignId,
    campaign.platformCampaignId,
    answer.campaignId,
    campaign.id,
  );
  const adId = first(ad.platformAdId, answer.adId, ad.id, ad._id);
  return givenOf({
    id: adId ?? campaignId,
    campaign_id: campaignId,
    adset_id: first(ad.platformAdSetId, adSet.platformAdSetId, answer.adSetId, adSet.id),
    creative_id: first(creative.creativeId, answer.creativeId, creative.id),
    success: true,
  });
}

const hasContent = ({ existingCreativeId, headline, body, linkUrl, imageUrl }: MetaAdContent) =>
  Boolean(trimmedText(existingCreativeId) || (headline && body && (linkUrl || imageUrl)));

export async function createMetaAdSet(
  token: MetaAdsToken,
  adAccountId: string,
  { campaignId, startTime, endTime, ...adSet }: NewMetaAdSet,
): Promise<LooseRecord> {
  if (!hasContent(adSet)) {
    throw invalidInput(
      'META_ADSET_CREATIVE_REQUIRED',
      'A partner connection cannot create an empty ad set. Pass existingCreativeId, or headline + body + linkUrl/imageUrl. Prefer the standalone create endpoint to build campaign + ad set + ad in one call.',
    );
  }
  const made = await createMetaStandaloneAd(token, adAccountId, {
    ...adSet,
    existingCampaignId: campaignId,
    adSetName: adSet.name,
    startDate: startTime,
    endDate: endTime,
  });
  return { ...made, id: made.adset_id ?? made.id };
}

export async function createMetaAd(
  token: MetaAdsToken,
  adAccountId: string,
  { creativeId, ...ad }: NewMetaAd,
): Promise<LooseRecord> {
  const shown = { ...ad, existingCreativeId: creativeId ?? ad.existingCreativeId };
  if (!hasContent(shown)) {
    throw invalidInput(
      'META_AD_CREATIVE_REQUIRED',
      'A partner connection needs existingCreativeId or headline + body + imageUrl/linkUrl to attach a new ad to the ad set.',
    );
  }
  return createMetaStandaloneAd(token, adAccountId, { ...shown, adName: ad.name });
}
