/** New campaigns, ad sets, creatives and ads at Meta. What is new starts paused unless told otherwise. */

import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import {
  budgetFields,
  isPartner,
  type MetaBudget,
  type MetaStatus,
  wholeUnits,
} from './graph-operations.ts';
import * as partner from './partner-route/creating.ts';
import { zernioGoalToMetaObjective } from './partner-route/words.ts';
import {
  accountPath,
  graphFetch,
  invalidInput,
  type MetaAdsToken,
  MetaMarketingError,
} from './transport.ts';

/** The trimmed text, which must be there. */
function given(text: string | undefined, code: string, message: string): string {
  const trimmed = text?.trim();
  if (!trimmed) throw invalidInput(code, message);
  return trimmed;
}

const create = (
  { accessToken }: MetaAdsToken,
  adAccountId: string,
  edge: string,
  body: LooseRecord,
) => graphFetch(accessToken, `${accountPath(adAccountId)}/${edge}`, { method: 'POST', body });

// Campaigns and ad sets

type Bidding = { bidStrategy?: string | undefined };

export type NewMetaCampaign = MetaBudget &
  Bidding & {
    name: string;
    objective: string;
    status?: MetaStatus | undefined;
    buyingType?: string;
    adSetBudgetSharingEnabled?: boolean;
    spendCapMinor?: number;
    specialAdCategories?: readonly string[] | undefined;
  };

export async function createMetaCampaign(
  token: MetaAdsToken,
  adAccountId: string,
  campaign: NewMetaCampaign,
): Promise<LooseRecord> {
  const {
    status = 'PAUSED',
    specialAdCategories = [],
    adSetBudgetSharingEnabled = false,
  } = campaign;
  const name = given(campaign.name, 'META_CAMPAIGN_NAME_REQUIRED', 'Campaign name is required.');
  const objective = given(
    campaign.objective,
    'META_CAMPAIGN_OBJECTIVE_REQUIRED',
    'Campaign objective is required.',
  );
  if (isPartner(token)) {
    return partner.createMetaCampaign(token, adAccountId, { ...campaign, name, objective });
  }
  const budget = budgetFields(campaign);
  const hasBudget = Object.values(budget).some((amount) => amount !== undefined);
  return create(token, adAccountId, 'campaigns', {
    name,
    objective,
    status,
    special_ad_categories: specialAdCategories,
    buying_type: campaign.buyingType,
    ...(!hasBudget && { is_adset_budget_sharing_enabled: adSetBudgetSharingEnabled }),
    ...budget,
    spend_cap: wholeUnits(campaign.spendCapMinor),
    bid_strategy: campaign.bidStrategy?.trim(),
  });
}

/** What an ad shows. Through the partner an ad set is made only together with one. */
export type MetaAdContent = {
  existingCreativeId?: string | undefined;
  headline?: string | undefined;
  body?: string | undefined;
  linkUrl?: string | undefined;
  imageUrl?: string | undefined;
  callToAction?: string | undefined;
  pageId?: string | undefined;
  instagramUserId?: string | undefined;
};

export type NewMetaAdSet = Bidding &
  MetaAdContent & {
    name: string;
    campaignId: string;
    /** Left out where the campaign has the budget. */
    dailyBudgetMinor?: number | undefined;
    hasCampaignBudget?: boolean;
    status?: MetaStatus | undefined;
    targeting: LooseRecord;
    promotedObject?: LooseRecord | undefined;
    startTime?: string | undefined;
    endTime?: string | undefined;
    bidAmountMinor?: number | undefined;
    optimizationGoal?: string | undefined;
    billingEvent?: string | undefined;
    destinationType?: string;
  };

export async function createMetaAdSet(
  token: MetaAdsToken,
  adAccountId: string,
  adSet: NewMetaAdSet,
): Promise<LooseRecord> {
  const { dailyBudgetMinor = 0, hasCampaignBudget = false, promotedObject = {} } = adSet;
  const named = {
    name: given(adSet.name, 'META_ADSET_NAME_REQUIRED', 'Ad set name is required.'),
    campaign_id: given(adSet.campaignId, 'META_CAMPAIGN_ID_REQUIRED', 'campaignId is required.'),
  };
  if (isPartner(token)) return partner.createMetaAdSet(token, adAccountId, adSet);
  if (!hasCampaignBudget && !(dailyBudgetMinor > 0)) {
    throw invalidInput('META_ADSET_BUDGET_REQUIRED', 'dailyBudgetMinor must be greater than zero.');
  }
  return create(token, adAccountId, 'adsets', {
    ...named,
    status: adSet.status ?? 'PAUSED',
    ...(!hasCampaignBudget && { daily_budget: Math.max(Math.floor(dailyBudgetMinor), 1) }),
    billing_event: adSet.billingEvent ?? 'IMPRESSIONS',
    optimization_goal: adSet.optimizationGoal ?? 'LINK_CLICKS',
    destination_type: adSet.destinationType ?? 'WEBSITE',
    targeting: adSet.targeting,
    ...(Object.keys(promotedObject).length > 0 && { promoted_object: promotedObject }),
    start_time: adSet.startTime?.trim(),
    end_time: adSet.endTime?.trim(),
    bid_strategy: adSet.bidStrategy?.trim(),
    bid_amount: wholeUnits(adSet.bidAmountMinor),
  });
}

// Images and creatives

export async function uploadMetaAdImageFromUrl(
  token: MetaAdsToken,
  adAccountId: string,
  imageUrl: string,
): Promise<LooseRecord> {
  const url = given(imageUrl, 'META_IMAGE_URL_REQUIRED', 'imageUrl is required.');
  return create(token, adAccountId, 'adimages', { url });
}

const MAX_IMAGE_BYTES = 5 * 1024 * 1024;

/** Takes base64, also as a data URL. */
export async function uploadMetaAdImageBytes(
  token: MetaAdsToken,
  adAccountId: string,
  imageBase64: string,
  name?: string,
): Promise<LooseRecord> {
  const bytes = given(
    imageBase64.slice(imageBase64.lastIndexOf(',') + 1).replaceAll(/\s/g, ''),
    'META_IMAGE_BYTES_REQUIRED',
    'imageBase64 is required.',
  );
  // Looking for what doesn't belong there: a pattern of the whole would overflow on a large image.
  if (/[^\w+/-]/.test(bytes.replace(/=+$/, ''))) {
    throw invalidInput('META_IMAGE_BYTES_INVALID', 'imageBase64 must be a valid base64 image.');
  }
  const size = Buffer.from(bytes, 'base64').length;
  if (size === 0) {
    throw invalidInput('META_IMAGE_BYTES_INVALID', 'imageBase64 did not decode to an image.');
  }
  if (size > MAX_IMAGE_BYTES) {
    throw invalidInput('META_IMAGE_TOO_LARGE', 'Meta ad image uploads are limited to 5MB.');
  }
  return create(token, adAccountId, 'adimages', { bytes, name: name?.trim() });
}

type NewMetaCreative = {
  /** A link unless it says otherwise. */
  format?: 'link' | 'app_install';
  name: string;
  pageId?: string | undefined;
  instagramUserId?: string | undefined;
  linkUrl: string;
  message: string;
  headline: string;
  description?: string | undefined;
  callToActionType?: string | undefined;
  imageHash?: string;
  pictureUrl?: string | undefined;
  urlTags?: string | undefined;
};

export async function createMetaAdCreative(
  token: MetaAdsToken,
  adAccountId: string,
  creative: NewMetaCreative,
): Promise<LooseRecord> {
  const { format = 'link', pageId, instagramUserId, imageHash, pictureUrl } = creative;
  const name = given(creative.name, 'META_CREATIVE_NAME_REQUIRED', 'Creative name is required.');
  if (!pageId && !instagramUserId) {
    throw invalidInput(
      'META_PUBLISHER_IDENTITY_REQUIRED',
      'Provide pageId or instagramUserId. Link ads require a Facebook Page; app-install ads can use an Instagram professional account without a Page for Instagram-only delivery.',
    );
  }
  if (format === 'link' && !pageId) {
    throw invalidInput('META_PAGE_ID_REQUIRED', 'pageId is required for link creatives.');
  }
  const link = given(creative.linkUrl, 'META_LINK_URL_REQUIRED', 'linkUrl is required.');
  const type =
    format === 'app_install' ? 'INSTALL_MOBILE_APP' : creative.callToActionType || 'LEARN_MORE';
  const linkData = {
    link,
    message: given(creative.message, 'META_PRIMARY_TEXT_REQUIRED', 'message is required.'),
    name: given(creative.headline, 'META_HEADLINE_REQUIRED', 'headline is required.'),
    call_to_action: { type, value: { link } },
    ...(creative.description && { description: creative.description }),
    ...(imageHash ? { image_hash: imageHash } : pictureUrl && { picture: pictureUrl }),
  };
  return create(token, adAccountId, 'adcreatives', {
    name,
    object_story_spec: {
      link_data: linkData,
      ...(pageId && { page_id: pageId }),
      ...(instagramUserId && { instagram_user_id: instagramUserId }),
    },
    url_tags: creative.urlTags,
  });
}

// Ads

export type NewMetaAd = MetaAdContent & {
  name: string;
  adSetId: string;
  creativeId?: string;
  status?: MetaStatus | undefined;
};

export async function createMetaAd(
  token: MetaAdsToken,
  adAccountId: string,
  ad: NewMetaAd,
): Promise<LooseRecord> {
  const { creativeId, status = 'PAUSED' } = ad;
  const name = given(ad.name, 'META_AD_NAME_REQUIRED', 'Ad name is required.');
  const adSetId = given(ad.adSetId, 'META_ADSET_ID_REQUIRED', 'adSetId is required.');
  if (isPartner(token)) return partner.createMetaAd(token, adAccountId, { ...ad, name, adSetId });
  return create(token, adAccountId, 'ads', {
    name,
    adset_id: adSetId,
    creative: {
      creative_id: given(creativeId, 'META_CREATIVE_ID_REQUIRED', 'creativeId is required.'),
    },
    status,
  });
}

export type NewMetaStandaloneAd = MetaBudget &
  Bidding &
  MetaAdContent & {
    name: string;
    /** Of all that is made. */
    status?: MetaStatus;
    goal?: string;
    campaignName?: string;
    adSetName?: string;
    adName?: string;
    /** What is there already isn't made. */
    existingCampaignId?: string;
    adSetId?: string;
    /** Where the budget lies: at the ad set unless it says otherwise. */
    budgetLevel?: 'campaign' | 'adset';
    targeting?: LooseRecord;
    countries?: readonly string[];
    ageMin?: number;
    ageMax?: number;
    promotedObject?: LooseRecord;
    startDate?: string;
    endDate?: string;
    bidAmountMinor?: number;
    optimizationGoal?: string;
    billingEvent?: string;
    specialAdCategories?: readonly string[];
    description?: string;
    urlTags?: string;
  };

const LEAST_BUDGET = 100;

/** An ad with all that stands above it. When a step fails, what was made before it stays. */
export async function createMetaStandaloneAd(
  token: MetaAdsToken,
  adAccountId: string,
  ad: NewMetaStandaloneAd,
): Promise<LooseRecord> {
  const name = given(ad.name, 'META_CAMPAIGN_NAME_REQUIRED', 'name is required.');
  if (isPartner(token)) return partner.createMetaStandaloneAd(token, adAccountId, { ...ad, name });
  const knownAdSet = ad.adSetId?.trim();
  const campaignId =
    ad.existingCampaignId?.trim() ||
    (knownAdSet ? undefined : await newCampaign(token, adAccountId, name, ad));
  const adSetId = knownAdSet || (await newAdSet(token, adAccountId, name, campaignId ?? '', ad));
  const creativeId =
    ad.existingCreativeId?.trim() || (await newCreative(token, adAccountId, name, ad));
  const { status } = ad;
  const made = { name: ad.adName || name, adSetId, creativeId, status };
  return {
    ...(campaignId && { campaign_id: campaignId }),
    adset_id: adSetId,
    creative_id: creativeId,
    ...(await createMetaAd(token, adAccountId, made)),
  };
}

function idOf(answer: LooseRecord, code: string, what: string): string {
  if (answer.id) return String(answer.id);
  throw new MetaMarketingError(502, code, `Meta did not return ${what} id.`);
}

async function newCampaign(
  token: MetaAdsToken,
  adAccountId: string,
  name: string,
  ad: NewMetaStandaloneAd,
): Promise<string> {
  const { goal = 'traffic', status, bidStrategy, specialAdCategories } = ad;
  const answer = await createMetaCampaign(token, adAccountId, {
    name: ad.campaignName || `${name} - Campaign`,
    objective: zernioGoalToMetaObjective(goal),
    status,
    bidStrategy,
    specialAdCategories,
    ...(ad.budgetLevel === 'campaign' && {
      dailyBudgetMinor: ad.dailyBudgetMinor,
      lifetimeBudgetMinor: ad.lifetimeBudgetMinor,
    }),
  });
  return idOf(answer, 'META_CAMPAIGN_ID_MISSING', 'a campaign');
}

async function newAdSet(
  token: MetaAdsToken,
  adAccountId: string,
  name: string,
  campaignId: string,
  ad: NewMetaStandaloneAd,
): Promise<string> {
  const { dailyBudgetMinor = 0, status, promotedObject, bidStrategy, bidAmountMinor } = ad;
  const answer = await createMetaAdSet(token, adAccountId, {
    name: ad.adSetName || `${name} - Ad Set`,
    campaignId,
    hasCampaignBudget: ad.budgetLevel === 'campaign',
    dailyBudgetMinor: dailyBudgetMinor > 0 ? dailyBudgetMinor : LEAST_BUDGET,
    status,
    targeting: targetingOf(ad),
    promotedObject,
    startTime: ad.startDate,
    endTime: ad.endDate,
    bidStrategy,
    bidAmountMinor,
    optimizationGoal: ad.optimizationGoal,
    billingEvent: ad.billingEvent,
  });
  return idOf(answer, 'META_ADSET_ID_MISSING', 'an ad set');
}

function targetingOf({ targeting, countries, ageMin, ageMax }: NewMetaStandaloneAd): LooseRecord {
  if (Object.keys(fieldsOf(targeting)).length > 0) return fieldsOf(targeting);
  const codes = countries?.length ? countries : ['US'];
  return {
    geo_locations: { countries: codes.map((code) => code.toUpperCase()) },
    ...(ageMin !== undefined && { age_min: ageMin }),
    ...(ageMax !== undefined && { age_max: ageMax }),
  };
}

async function newCreative(
  token: MetaAdsToken,
  adAccountId: string,
  name: string,
  ad: NewMetaStandaloneAd,
): Promise<string> {
  const { headline, body: message, linkUrl, description, pageId, instagramUserId, urlTags } = ad;
  if (!headline || !message || !linkUrl) {
    throw invalidInput(
      'META_CREATIVE_FIELDS_REQUIRED',
      'headline, body, and linkUrl are required unless existingCreativeId is set.',
    );
  }
  const answer = await createMetaAdCreative(token, adAccountId, {
    name: `${name} - Creative`,
    ...{ headline, message, linkUrl, description, pageId, instagramUserId, urlTags },
    callToActionType: ad.callToAction,
    pictureUrl: ad.imageUrl,
  });
  return idOf(answer, 'META_CREATIVE_ID_MISSING', 'a creative');
}
