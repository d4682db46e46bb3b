/** What an owner has at Meta, what their ads cost and brought, and changes to what runs. */

import { fieldsOf, type LooseRecord, trimmedText as textOf } from '#common/loose-values.ts';
import * as partnerChanges from './partner-route/changing.ts';
import { isZernioMetaToken } from './partner-route/marker.ts';
import * as partnerReads from './partner-route/reading.ts';
import {
  accountPath,
  type GraphPage,
  graphFetch,
  invalidInput,
  type MetaAdsToken,
  normalizeMetaAdAccountId,
  objectPath,
  type PageOptions,
  readPage,
} from './transport.ts';

/** The partner platform has an owner's token then, and is asked in Meta's place. */
export const isPartner = ({ accessToken }: MetaAdsToken): boolean => isZernioMetaToken(accessToken);

// Who the token belongs to, and what it reaches

export async function readMetaUser({
  accessToken,
}: MetaAdsToken): Promise<{ id: string; name: string | null }> {
  const { id, name } = await graphFetch(accessToken, '/me', { query: { fields: 'id,name' } });
  return { id: String(id ?? ''), name: textOf(name) };
}

const ACCOUNT_FIELDS =
  'id,account_id,name,account_status,currency,timezone_name,business{id,name},amount_spent,balance,spend_cap';

export const listMetaAdAccounts = async (
  token: MetaAdsToken,
  page?: PageOptions,
): Promise<GraphPage> =>
  isPartner(token)
    ? partnerReads.listMetaAdAccounts(token, page)
    : readPage(token, '/me/adaccounts', { fields: ACCOUNT_FIELDS }, page);

/** Without the pages' own tokens. */
export const listMetaPages = async (
  token: MetaAdsToken,
  page?: PageOptions,
): Promise<GraphPage> => {
  if (isPartner(token)) return partnerReads.listMetaPages(token, page);
  const fields = 'id,name,category,tasks,instagram_business_account{id,name,username}';
  return readPage(token, '/me/accounts', { fields }, page);
};

/** In whose name ads can appear. */
export async function listMetaPublisherIdentities(token: MetaAdsToken, page?: PageOptions) {
  const { data } = await listMetaPages(token, page);
  const pages = data.flatMap(({ id, name }) => (id ? { id: String(id), name: textOf(name) } : []));
  const instagramAccounts = data.flatMap((one) => {
    const { id, name, username } = fieldsOf(one.instagram_business_account);
    if (!id) return [];
    const names = { name: textOf(name), username: textOf(username) };
    return { id: String(id), ...names, linkedPageId: String(one.id) };
  });
  return { pages, instagramAccounts };
}

export async function listMetaAdvertisableApplications(
  token: MetaAdsToken,
  adAccountId: string,
  { applicationId, ...page }: PageOptions & { applicationId?: string } = {},
): Promise<GraphPage> {
  const fields = 'id,name,object_store_urls,supported_platforms';
  const path = `${accountPath(adAccountId)}/advertisable_applications`;
  return readPage(token, path, { fields, app_id: applicationId?.trim() }, page);
}

// Campaigns, ad sets and ads

const STATE_FIELDS = 'id,name,status,effective_status,configured_status';
const TIME_FIELDS = 'created_time,updated_time';

export async function listMetaCampaigns(
  token: MetaAdsToken,
  adAccountId: string,
  page?: PageOptions,
): Promise<GraphPage> {
  if (isPartner(token)) return partnerReads.listMetaCampaigns(token, adAccountId, page);
  const fields = `${STATE_FIELDS},objective,buying_type,daily_budget,lifetime_budget,start_time,stop_time,${TIME_FIELDS}`;
  return readPage(token, `${accountPath(adAccountId)}/campaigns`, { fields }, page);
}

/** Those of one campaign, or all of the account's. */
export async function listMetaAdSets(
  token: MetaAdsToken,
  adAccountId: string,
  { campaignId, ...page }: PageOptions & { campaignId?: string } = {},
): Promise<GraphPage> {
  if (isPartner(token)) {
    return partnerReads.listMetaAdSets(token, adAccountId, { campaignId, ...page });
  }
  const fields = `${STATE_FIELDS},campaign_id,daily_budget,lifetime_budget,bid_strategy,billing_event,optimization_goal,promoted_object,start_time,end_time,${TIME_FIELDS}`;
  const parent = campaignId ? objectPath(campaignId) : accountPath(adAccountId);
  return readPage(token, `${parent}/adsets`, { fields }, page);
}

/** Those of one ad set or one campaign, or all of the account's. */
export async function listMetaAds(
  token: MetaAdsToken,
  adAccountId: string,
  { adsetId, campaignId, ...page }: PageOptions & { adsetId?: string; campaignId?: string } = {},
): Promise<GraphPage> {
  if (isPartner(token)) {
    return partnerReads.listMetaAds(token, adAccountId, { adsetId, campaignId, ...page });
  }
  const fields = `${STATE_FIELDS},campaign_id,adset_id,${TIME_FIELDS}`;
  const parent = adsetId ?? campaignId;
  const path = parent ? objectPath(parent) : accountPath(adAccountId);
  return readPage(token, `${path}/ads`, { fields }, page);
}

export async function listMetaCreatives(
  token: MetaAdsToken,
  adAccountId: string,
  page?: PageOptions,
): Promise<GraphPage> {
  const fields =
    'id,name,title,body,object_story_spec,asset_feed_spec,thumbnail_url,image_url,video_id,call_to_action_type,url_tags,link_url,effective_object_story_id';
  return readPage(token, `${accountPath(adAccountId)}/adcreatives`, { fields }, page);
}

// Figures

export type MetaTargetType = 'ad_account' | 'campaign' | 'adset' | 'ad';

export type MetaInsightsOptions = PageOptions & {
  fields?: string;
  level?: string | undefined;
  /** Both days are included; without both the last 30 days count. */
  since?: string;
  until?: string;
  datePreset?: string;
  /** In days; without it one row covers the whole range. */
  timeIncrement?: number;
  breakdowns?: readonly string[];
};

export const META_INSIGHT_FIELDS = [
  ...['account_id', 'account_name', 'account_currency', 'campaign_id', 'campaign_name'],
  ...['adset_id', 'adset_name', 'ad_id', 'ad_name', 'impressions', 'reach', 'spend', 'clicks'],
  ...['inline_link_clicks', 'cpc', 'cpm', 'ctr', 'actions', 'action_values'],
  ...['cost_per_action_type', 'date_start', 'date_stop'],
].join();

const LIVE_OR_NOT = ['ACTIVE', 'PAUSED', 'ARCHIVED', 'DELETED', 'IN_PROCESS', 'WITH_ISSUES'];
const STATES: Readonly<Record<string, readonly string[]>> = {
  campaign: LIVE_OR_NOT,
  adset: [...LIVE_OR_NOT, 'CAMPAIGN_PAUSED'],
  ad: [
    ...[...LIVE_OR_NOT, 'CAMPAIGN_PAUSED', 'ADSET_PAUSED', 'DISAPPROVED', 'PREAPPROVED'],
    ...['PENDING_REVIEW', 'PENDING_BILLING_INFO'],
  ],
};

/** What was deleted since has cost its money all the same. Meta leaves it out unless it is asked for. */
const inAnyState = (level: string) => {
  const value = STATES[level];
  const filter = { field: `${level}.effective_status`, operator: 'IN', value };
  return value && JSON.stringify([filter]);
};

export async function getMetaInsights(
  token: MetaAdsToken,
  targetType: MetaTargetType,
  targetId: string,
  options: MetaInsightsOptions = {},
): Promise<GraphPage> {
  const { fields = META_INSIGHT_FIELDS, since, until, datePreset = 'last_30d' } = options;
  if (isPartner(token)) {
    return partnerReads.getMetaInsights(token, targetType, targetId, { ...options, fields });
  }
  const { level, timeIncrement, breakdowns, ...page } = options;
  const target = targetType === 'ad_account' ? accountPath(targetId) : objectPath(targetId);
  const range = since && until ? { time_range: { since, until } } : { date_preset: datePreset };
  const filtering = level && inAnyState(level);
  const query = { fields, ...range, level, filtering, time_increment: timeIncrement, breakdowns };
  return readPage(token, `${target}/insights`, query, page);
}

// Changes

/** Whose money a campaign, an ad set or an ad spends. */
export async function readMetaAdAccountOf(token: MetaAdsToken, objectId: string): Promise<string> {
  if (isPartner(token))
    return (await partnerChanges.findPartnerObject(token, objectId)).adAccountId;
  const query = { fields: 'account_id' };
  const { account_id: id } = await graphFetch(token.accessToken, objectPath(objectId), { query });
  return normalizeMetaAdAccountId(String(id ?? ''));
}

/** What a campaign or an ad set may spend itself, 0 where it has no such budget. The partner doesn't tell. */
export async function readMetaBudgets(token: MetaAdsToken, objectId: string) {
  if (isPartner(token)) {
    return { adAccountId: await readMetaAdAccountOf(token, objectId), budgets: null };
  }
  const found = await graphFetch(token.accessToken, objectPath(objectId), {
    query: { fields: 'account_id,daily_budget,lifetime_budget' },
  });
  const budgetOf = (amount: unknown) => Number(amount) || 0;
  return {
    adAccountId: normalizeMetaAdAccountId(String(found.account_id ?? '')),
    budgets: { daily: budgetOf(found.daily_budget), lifetime: budgetOf(found.lifetime_budget) },
  };
}

export type MetaStatus = 'ACTIVE' | 'PAUSED';

export const updateMetaObjectStatus = async (
  token: MetaAdsToken,
  objectId: string,
  status: MetaStatus,
): Promise<LooseRecord> =>
  isPartner(token)
    ? partnerChanges.updateMetaObjectStatus(token, objectId, status)
    : graphFetch(token.accessToken, objectPath(objectId), { method: 'POST', body: { status } });

/** In the units that Meta counts the account's currency in. */
export type MetaBudget = {
  dailyBudgetMinor?: number | undefined;
  lifetimeBudgetMinor?: number | undefined;
};

export async function updateMetaBudget(
  token: MetaAdsToken,
  objectId: string,
  budget: MetaBudget,
): Promise<LooseRecord> {
  if (isPartner(token)) return partnerChanges.updateMetaBudget(token, objectId, budget);
  const body = budgetFields(budget);
  if (Object.values(body).every((amount) => amount === undefined)) {
    throw invalidInput(
      'META_BUDGET_REQUIRED',
      'dailyBudgetMinor or lifetimeBudgetMinor is required.',
    );
  }
  return graphFetch(token.accessToken, objectPath(objectId), { method: 'POST', body });
}

export const budgetFields = ({ dailyBudgetMinor, lifetimeBudgetMinor }: MetaBudget) => ({
  daily_budget: wholeUnits(dailyBudgetMinor),
  lifetime_budget: wholeUnits(lifetimeBudgetMinor),
});

/** Undefined for what is no amount. */
export const wholeUnits = (amount: number | undefined): number | undefined =>
  Number.isFinite(amount) ? Math.max(Math.floor(amount ?? 0), 0) : undefined;
