/** What an owner's ads are and cost, read through the partner and answered as Meta itself would. */

import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { metaUnitsOf } from '#common/meta-budgets.ts';
import { optional } from '#server/optional.ts';
import type { MetaInsightsOptions, MetaTargetType } from '../graph-operations.ts';
import {
  type GraphPage,
  type MetaAdsToken,
  MetaMarketingError,
  normalizeMetaAdAccountId,
  objectPath,
  type PageOptions,
  readFitting,
} from '../transport.ts';
import {
  findZernioFacebookAccount,
  loadZernioMetaAdsAccount,
  resolveZernioMetaAdAccountRows,
  zernioMetaAdAccountCurrency,
} from './account.ts';
import { listZernioAdCampaigns, listZernioAdsRows, zernioFetch } from './platform.ts';
import { zernioMetaStatus } from './words.ts';

/** The partner gives whole lists; whoever reads them page by page finds their end. */
function pageOf(rows: LooseRecord[], { limit = 0, after }: PageOptions = {}): GraphPage {
  const from = Number(after ?? 0);
  const to = limit > 0 ? from + limit : rows.length;
  const data = rows.slice(from, to);
  return to < rows.length ? { data, ...nextAt(String(to)) } : { data };
}

const nextAt = (after: string) => ({ paging: { next: true, cursors: { after } } });

export const listMetaAdAccounts = async (token: MetaAdsToken, page?: PageOptions) =>
  pageOf(await resolveZernioMetaAdAccountRows(token), page);

export async function listMetaPages(token: MetaAdsToken, page?: PageOptions): Promise<GraphPage> {
  const account = await findZernioFacebookAccount(token);
  const rows = asArray(account?.metadata.availablePages).map(fieldsOf);
  const pages = rows.flatMap(({ id, pageId, name, category }) => {
    const known = trimmedText(id) ?? trimmedText(pageId);
    return known ? { id: known, name: trimmedText(name) ?? known, category } : [];
  });
  return pageOf(pages, page);
}

const statusesOf = (...statuses: unknown[]) => {
  const status = zernioMetaStatus(...statuses);
  return { status, effective_status: status, configured_status: status };
};

async function readAccount(token: MetaAdsToken, adAccountId: string) {
  const { id: accountId } = await loadZernioMetaAdsAccount(token);
  const asking = zernioMetaAdAccountCurrency(accountId, adAccountId);
  const currency = await optional('the currency of an ad account at the partner', null, asking);
  return { accountId, currency };
}

export async function listMetaCampaigns(
  token: MetaAdsToken,
  adAccountId: string,
  page?: PageOptions,
): Promise<GraphPage> {
  const { accountId, currency } = await readAccount(token, adAccountId);
  const units = currency ? metaUnitsOf(currency) : null;
  const rows = await listZernioAdCampaigns(accountId, normalizeMetaAdAccountId(adAccountId));
  const campaigns = rows.map((row) => {
    const { amount, type } = fieldsOf(row.budget);
    const isDaily = type !== 'lifetime' && typeof amount === 'number' && units !== null;
    return {
      id: String(row.platformCampaignId ?? row._id),
      name: row.campaignName ?? row.name,
      ...statusesOf(row.platformCampaignStatus, row.status),
      objective: row.platformObjective,
      daily_budget: isDaily ? String(Math.round(amount * units)) : undefined,
      account_currency: currency,
      metrics: row.metrics,
    };
  });
  return pageOf(campaigns, page);
}

type Parents = PageOptions & { adsetId?: string; campaignId?: string };

async function readAds(token: MetaAdsToken, adAccountId: string, { adsetId, campaignId }: Parents) {
  const { accountId, currency } = await readAccount(token, adAccountId);
  const filter = {
    adAccountId: normalizeMetaAdAccountId(adAccountId),
    campaignId,
    adSetId: adsetId,
  };
  const rows = await listZernioAdsRows(accountId, filter);
  return rows.map((row) => ({
    id: String(row.platformAdId ?? row._id),
    name: row.name,
    campaign_id: row.platformCampaignId,
    adset_id: trimmedText(row.platformAdSetId),
    adset_name: trimmedText(row.adSetName),
    promoted_object: row.promotedObject,
    ...statusesOf(row.status, row.platformAdStatus),
    account_currency: currency,
    metrics: row.metrics,
  }));
}

export const listMetaAds = async (
  token: MetaAdsToken,
  adAccountId: string,
  options: Parents = {},
): Promise<GraphPage> => pageOf(await readAds(token, adAccountId, options), options);

/** Known by their ads: one without any isn't there. */
export async function listMetaAdSets(
  token: MetaAdsToken,
  adAccountId: string,
  options: Parents = {},
): Promise<GraphPage> {
  const adSets = new Map<string, LooseRecord>();
  for (const ad of await readAds(token, adAccountId, options)) {
    const { adset_id: id, adset_name: name, campaign_id, promoted_object, status } = ad;
    if (!id || adSets.has(id)) continue;
    adSets.set(id, { id, name: name ?? id, campaign_id, promoted_object, ...statusesOf(status) });
  }
  return pageOf([...adSets.values()], options);
}

/** The partner passes the question on, so that it is asked and answered as by Meta. */
export async function getMetaInsights(
  token: MetaAdsToken,
  targetType: MetaTargetType,
  targetId: string,
  options: MetaInsightsOptions & { fields: string },
): Promise<GraphPage> {
  const { id: accountId } = await loadZernioMetaAdsAccount(token);
  const { since, until, datePreset = 'last_30d', breakdowns, limit, ...others } = options;
  const isAccount = targetType === 'ad_account';
  const range = since && until ? { fromDate: since, toDate: until } : { datePreset };
  const objectId = isAccount
    ? normalizeMetaAdAccountId(targetId)
    : objectPath(targetId).replace('/', '');
  const query = { accountId, objectId, ...others, ...range, breakdowns: breakdowns?.join() };
  const answer = await readFitting(`${objectId}/insights`, limit, (size) =>
    zernioFetch('/ads/insights', { query: { ...query, limit: size } }),
  ).catch((error) => {
    if (error instanceof MetaMarketingError && error.kind === 'not_found') return {};
    throw error;
  });
  const { data, paging } = fieldsOf(answer);
  const after = trimmedText(fieldsOf(paging).after);
  return { data: asArray(data).map(fieldsOf), ...(after && nextAt(after)) };
}
