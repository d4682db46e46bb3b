/** What Meta offers that this client asks for through the partner alone. */

import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import {
  invalidInput,
  type MetaAdsToken,
  MetaMarketingError,
  normalizeMetaAdAccountId,
  objectPath,
} from '../transport.ts';
import {
  findZernioFacebookAccount,
  loadZernioMetaAdsAccount,
  resolveZernioMetaAdAccountRows,
} from './account.ts';
import { isZernioMetaToken } from './marker.ts';
import { zernioFetch } from './platform.ts';

function partnerAlone({ accessToken }: MetaAdsToken, code: string, what: string): void {
  if (isZernioMetaToken(accessToken)) return;
  const message = `${what} available on partner-connected Meta Ads accounts.`;
  throw new MetaMarketingError(501, `META_${code}_PARTNER_ONLY`, message);
}

const adsPlaceOf = async (token: MetaAdsToken, adAccountId: string) => ({
  accountId: (await loadZernioMetaAdsAccount(token)).id,
  adAccountId: normalizeMetaAdAccountId(adAccountId),
});

type TargetingQuery = {
  q: string;
  dimension?: string;
  geoType?: string;
  countryCode?: string;
  limit?: number;
};

export async function searchMetaTargeting(
  token: MetaAdsToken,
  { q, ...scope }: TargetingQuery,
): Promise<LooseRecord> {
  if (!q.trim()) throw invalidInput('META_TARGETING_QUERY_REQUIRED', 'q is required.');
  partnerAlone(token, 'TARGETING_SEARCH', 'Interest/geo targeting search is');
  const { id: accountId } = await loadZernioMetaAdsAccount(token);
  const query = { accountId, q: q.trim(), ...scope };
  return zernioFetch('/ads/targeting/search', { query });
}

// Audiences

export async function listMetaAudiences(
  token: MetaAdsToken,
  adAccountId: string,
  type?: string,
): Promise<LooseRecord> {
  partnerAlone(token, 'AUDIENCES', 'Custom audience list/create is');
  const query = { ...(await adsPlaceOf(token, adAccountId)), type };
  return zernioFetch('/ads/audiences', { query });
}

export async function createMetaAudience(
  token: MetaAdsToken,
  adAccountId: string,
  audience: LooseRecord,
): Promise<LooseRecord> {
  partnerAlone(token, 'AUDIENCES', 'Custom audience list/create is');
  const body = { ...audience, ...(await adsPlaceOf(token, adAccountId)) };
  return zernioFetch('/ads/audiences', { method: 'POST', body });
}

/** The service's key reaches every owner's audiences. */
async function audiencePath(token: MetaAdsToken, audienceId: string): Promise<string> {
  const accounts = await resolveZernioMetaAdAccountRows(token);
  for (const { id } of accounts) {
    const { audiences } = await listMetaAudiences(token, String(id));
    const ids = asArray(audiences).map((audience) => trimmedText(fieldsOf(audience).id));
    if (ids.includes(audienceId.trim())) {
      return `/ads/audiences/${encodeURIComponent(audienceId.trim())}`;
    }
  }
  const message = 'The partner-connected Meta Ads account has no such audience.';
  throw new MetaMarketingError(404, 'META_PARTNER_OBJECT_NOT_FOUND', message);
}

type AudienceUser = { email?: string; phone?: string };

export async function addMetaAudienceUsers(
  token: MetaAdsToken,
  audienceId: string,
  users: readonly AudienceUser[],
): Promise<LooseRecord> {
  partnerAlone(token, 'AUDIENCES', 'Audience user upload is');
  if (users.length === 0) throw invalidInput('META_AUDIENCE_USERS_REQUIRED', 'users is required.');
  const path = `${await audiencePath(token, audienceId)}/users`;
  return zernioFetch(path, { method: 'POST', body: { users } });
}

export async function deleteMetaAudience(
  token: MetaAdsToken,
  audienceId: string,
): Promise<LooseRecord> {
  partnerAlone(token, 'AUDIENCES', 'Audience delete is');
  return zernioFetch(await audiencePath(token, audienceId), { method: 'DELETE' });
}

// Posts

export async function boostMetaPost(
  token: MetaAdsToken,
  adAccountId: string,
  post: LooseRecord,
): Promise<LooseRecord> {
  partnerAlone(token, 'BOOST', 'Boosting an organic post is');
  const body = { ...post, ...(await adsPlaceOf(token, adAccountId)), platform: 'metaads' };
  return zernioFetch('/ads/boost', { method: 'POST', body });
}

// Instant forms, which belong to the owner's page

async function facebookAccountIdForAds(token: MetaAdsToken): Promise<string> {
  const account = await findZernioFacebookAccount(token);
  if (account) return account.id;
  const message = 'Instant forms need the Facebook account beside the ads at the partner.';
  throw new MetaMarketingError(404, 'META_PARTNER_FACEBOOK_NOT_FOUND', message);
}

export async function listMetaLeadForms(
  token: MetaAdsToken,
  adAccountId: string,
): Promise<LooseRecord> {
  partnerAlone(token, 'LEAD_FORMS', 'Instant forms are');
  const accountId = await facebookAccountIdForAds(token);
  const query = { accountId, adAccountId: normalizeMetaAdAccountId(adAccountId) };
  return zernioFetch('/ads/lead-forms', { query });
}

export async function createMetaLeadForm(
  token: MetaAdsToken,
  form: LooseRecord,
): Promise<LooseRecord> {
  partnerAlone(token, 'LEAD_FORMS', 'Instant forms are');
  const body = { ...form, accountId: await facebookAccountIdForAds(token) };
  return zernioFetch('/ads/lead-forms', { method: 'POST', body });
}

export async function listMetaLeadFormLeads(
  token: MetaAdsToken,
  formId: string,
  limit?: number,
): Promise<LooseRecord> {
  partnerAlone(token, 'LEAD_FORMS', 'Instant form leads are');
  const path = `/ads/lead-forms${objectPath(formId)}/leads`;
  const query = { accountId: await facebookAccountIdForAds(token), limit };
  return zernioFetch(path, { query });
}
