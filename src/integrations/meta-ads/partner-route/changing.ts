/** Changes to what runs, and what is taken away, through the partner. */

import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import type { MetaBudget, MetaStatus } from '../graph-operations.ts';
import {
  invalidInput,
  type MetaAdsToken,
  MetaMarketingError,
  normalizeMetaAdAccountId,
  objectPath,
} from '../transport.ts';
import { loadZernioMetaAdsAccount, partnerUnits } from './account.ts';
import { listZernioAdsRows, zernioFetch } from './platform.ts';

type MetaObjectKind = 'campaign' | 'adset' | 'ad';

type Found = { kind: MetaObjectKind; id: string; accountId: string; adAccountId: string };

/** Of each kind, whose ad account it spends from; undefined for what the owner's account doesn't hold. */
const FINDERS: Record<MetaObjectKind, (accountId: string, id: string) => Promise<unknown>> = {
  ad: async (accountId, id) => {
    const [ad] = await listZernioAdsRows(accountId, { platformAdId: id });
    return ad?.platformAdAccountId;
  },
  adset: async (accountId, id) => {
    // A field that Meta has of ad sets alone.
    const query = { accountId, fields: 'account_id,optimization_goal' };
    const { adSet } = await zernioFetch(`/ads/ad-sets/${id}`, { query });
    return fieldsOf(adSet).account_id;
  },
  campaign: async (accountId, id) => {
    const query = { accountId, fields: 'account_id,objective' };
    const { campaign } = await zernioFetch(`/ads/campaigns/${id}`, { query });
    return fieldsOf(campaign).account_id;
  },
};

const isUnknown = (error: unknown) =>
  error instanceof MetaMarketingError && ['not_found', 'rejected'].includes(error.kind);

/** The service's key reaches every owner's ads, so that an id alone would change anybody's. */
export async function findPartnerObject(
  token: MetaAdsToken,
  objectId: string,
  kind?: MetaObjectKind,
): Promise<Found> {
  if (!objectId.trim()) throw invalidInput('META_OBJECT_REQUIRED', 'Meta object id is required.');
  const id = objectPath(objectId).slice(1);
  const { id: accountId } = await loadZernioMetaAdsAccount(token);
  for (const one of kind ? [kind] : (['ad', 'adset', 'campaign'] as const)) {
    const found = await FINDERS[one](accountId, id).catch((error) => {
      if (!isUnknown(error)) throw error;
    });
    const adAccountId = normalizeMetaAdAccountId(trimmedText(found) ?? '');
    if (adAccountId) return { kind: one, id, accountId, adAccountId };
  }
  const message = `The partner-connected Meta Ads account has nothing with the id ${id}.`;
  throw new MetaMarketingError(404, 'META_PARTNER_OBJECT_NOT_FOUND', message);
}

const PLACES = { campaign: '/ads/campaigns', adset: '/ads/ad-sets', ad: '/ads' };

/** Ids of campaigns and ad sets are Meta's, and the partner knows other networks too. */
const PLATFORM = { platform: 'facebook' };

export async function updateMetaObjectStatus(
  token: MetaAdsToken,
  objectId: string,
  status: MetaStatus,
  objectKind?: MetaObjectKind,
): Promise<LooseRecord> {
  const { kind, id } = await findPartnerObject(token, objectId, objectKind);
  const body = { status: status.toLowerCase(), ...(kind !== 'ad' && PLATFORM) };
  const answer = await zernioFetch(`${PLACES[kind]}/${id}/status`, { method: 'PUT', body });
  return { id, success: true, ...answer };
}

export async function updateMetaBudget(
  token: MetaAdsToken,
  objectId: string,
  budget: MetaBudget,
  objectKind?: MetaObjectKind,
): Promise<LooseRecord> {
  const counted = zernioBudgetOf(budget);
  if (!counted) {
    const message = 'dailyBudgetMinor or lifetimeBudgetMinor is required.';
    throw invalidInput('META_BUDGET_REQUIRED', message);
  }
  const { kind, id, accountId, adAccountId } = await findPartnerObject(token, objectId, objectKind);
  if (kind === 'ad') {
    const message = 'Budget updates on a partner connection are campaign or ad set only.';
    throw invalidInput('META_BUDGET_LEVEL_UNSUPPORTED', message);
  }
  const { type, minor } = counted;
  const amount = minor / (await partnerUnits(accountId, adAccountId));
  const body = { ...PLATFORM, budget: { amount, type } };
  const answer = await zernioFetch(`${PLACES[kind]}/${id}`, { method: 'PUT', body });
  return { id, success: true, ...answer };
}

/** The partner takes one budget; null where none is given. */
export function zernioBudgetOf({ lifetimeBudgetMinor = 0, dailyBudgetMinor = 0 }: MetaBudget) {
  if (Number.isFinite(lifetimeBudgetMinor) && lifetimeBudgetMinor > 0) {
    return { type: 'lifetime', minor: lifetimeBudgetMinor };
  }
  return Number.isFinite(dailyBudgetMinor) && dailyBudgetMinor > 0
    ? { type: 'daily', minor: dailyBudgetMinor }
    : null;
}

export async function deleteZernioMetaObjectAsGraph(
  token: MetaAdsToken,
  objectId: string,
  objectKind: MetaObjectKind,
): Promise<LooseRecord> {
  const { kind, id, accountId } = await findPartnerObject(token, objectId, objectKind);
  const body = kind === 'campaign' ? { ...PLATFORM, accountId } : undefined;
  const answer = await zernioFetch(`${PLACES[kind]}/${id}`, { method: 'DELETE', body });
  return { id, success: true, ...answer };
}
