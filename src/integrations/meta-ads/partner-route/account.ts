/** The owner's own accounts at the partner, and what of Meta's lies in them. */

import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { metaUnitsOf } from '#common/meta-budgets.ts';
import { optional } from '#server/optional.ts';
import {
  invalidInput,
  type MetaAdsToken,
  MetaMarketingError,
  normalizeMetaAdAccountId,
  plainMetaAdAccountId,
} from '../transport.ts';
import { partnerPlaceOf } from './marker.ts';
import { listZernioAdCampaigns, listZernioPlatformAdAccounts, zernioFetch } from './platform.ts';

type PartnerAccount = {
  id: string;
  platform: string;
  parentId: string | null;
  isActive: boolean;
  metadata: LooseRecord;
};

/** Some members hold an id alone, others the record that it names. */
const idIn = (value: unknown): string | null =>
  trimmedText(value) ?? trimmedText(fieldsOf(value)._id);

function accountOf(row: unknown): PartnerAccount {
  const { _id, platform, parentAccountId, isActive, metadata } = fieldsOf(row);
  return {
    id: idIn(_id) ?? '',
    platform: String(platform ?? ''),
    parentId: idIn(parentAccountId),
    isActive: isActive !== false,
    metadata: fieldsOf(metadata),
  };
}

/** All accounts of the owner's profile: nobody else's come into question. */
async function accountsOfOwner({ accessToken }: MetaAdsToken) {
  const place = partnerPlaceOf(accessToken);
  if (!place) {
    const message = 'Meta Ads is not connected through a partner connection.';
    throw invalidInput('META_PARTNER_TOKEN_INVALID', message);
  }
  const { accounts } = await zernioFetch('/accounts', { query: { profileId: place.profileId } });
  return { connectedId: place.accountId, accounts: asArray(accounts).map(accountOf) };
}

function adsAccountAmong(accounts: readonly PartnerAccount[], connectedId: string): PartnerAccount {
  const forAds = accounts.filter(({ platform }) => platform === 'metaads');
  const found =
    forAds.find(({ id }) => id === connectedId) ??
    forAds.find(({ parentId }) => parentId === connectedId) ??
    forAds.find(({ isActive }) => isActive);
  if (found) return found;
  const message = 'The partner-connected Meta Ads account was not found.';
  throw new MetaMarketingError(404, 'META_PARTNER_ACCOUNT_NOT_FOUND', message);
}

export async function loadZernioMetaAdsAccount(token: MetaAdsToken): Promise<PartnerAccount> {
  const { connectedId, accounts } = await accountsOfOwner(token);
  return adsAccountAmong(accounts, connectedId);
}

/** The sign-in at Facebook above the ads, which has the pages and their forms. */
export async function findZernioFacebookAccount(
  token: MetaAdsToken,
): Promise<PartnerAccount | null> {
  const { connectedId, accounts } = await accountsOfOwner(token);
  const { parentId } = adsAccountAmong(accounts, connectedId);
  const facebook = accounts.filter(({ platform }) => platform === 'facebook');
  const found = parentId
    ? facebook.find(({ id }) => id === parentId)
    : facebook.find(({ isActive }) => isActive);
  return found ?? null;
}

const KNOWN_IDS = ['enumeratedAdAccountIds', 'scopedAdAccountIds', 'subscribedAdAccountIds'];

/** As Meta itself would list them. */
export async function resolveZernioMetaAdAccountRows(token: MetaAdsToken): Promise<LooseRecord[]> {
  const account = await loadZernioMetaAdsAccount(token);
  const [listed, campaigns] = await Promise.all([
    optional('the ad accounts at the partner', [], listZernioPlatformAdAccounts(account.id)),
    optional('the campaigns at the partner', [], listZernioAdCampaigns(account.id)),
  ]);
  const named = new Map<string, { name: string | null; currency?: string | null }>();
  const add = (id: unknown, known: { name: unknown; currency?: string | null }) => {
    const normalized = normalizeMetaAdAccountId(String(id ?? ''));
    const before = named.get(normalized);
    const name = trimmedText(known.name) ?? before?.name ?? null;
    if (normalized) named.set(normalized, { ...before, ...known, name });
  };
  for (const key of KNOWN_IDS) {
    for (const id of asArray(account.metadata[key])) add(id, { name: null });
  }
  for (const { id, ...known } of listed) add(id, known);
  for (const row of campaigns) add(row.platformAdAccountId, { name: row.platformAdAccountName });
  return [...named].map(([id, { name, currency }]) => ({
    id,
    account_id: plainMetaAdAccountId(id),
    name: name ?? id,
    account_status: 1,
    ...(currency && { currency }),
  }));
}

/** Null when the partner doesn't say. */
export async function zernioMetaAdAccountCurrency(
  accountId: string,
  adAccountId: string,
): Promise<string | null> {
  const listed = await listZernioPlatformAdAccounts(accountId);
  const wanted = normalizeMetaAdAccountId(adAccountId);
  return listed.find(({ id }) => normalizeMetaAdAccountId(id) === wanted)?.currency ?? null;
}

/** Meta's units in one of the currency: the partner counts in the currency itself. */
export async function partnerUnits(accountId: string, adAccountId: string): Promise<number> {
  const currency = await zernioMetaAdAccountCurrency(accountId, adAccountId);
  const units = currency && metaUnitsOf(currency);
  if (units) return units;
  const message = `Nobody knows the currency of the Meta ad account ${adAccountId}.`;
  throw invalidInput('META_CURRENCY_UNKNOWN', message);
}
