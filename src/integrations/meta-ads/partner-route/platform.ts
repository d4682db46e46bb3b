/** Requests to the partner platform, which keeps Meta's tokens and speaks to Meta with them. */

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { type RequestFailure, type RequestQuery, requestJson } from '#node/request.ts';
import { config } from '#server/config/config.ts';
import { MetaMarketingError } from '../transport.ts';

type PartnerRequest = { method?: string; query?: RequestQuery; body?: LooseRecord };

const READ_MS = 30_000;

/** Meta takes its time over a new ad with its pictures. */
const WRITE_MS = 120_000;

export async function zernioFetch(
  path: string,
  { method = 'GET', query, body }: PartnerRequest = {},
): Promise<LooseRecord> {
  const { apiKey } = config.zernio;
  if (!apiKey) {
    const message = 'Meta Ads can’t be reached through the partner connection now.';
    throw new MetaMarketingError(503, 'META_PARTNER_NOT_CONFIGURED', message);
  }
  return requestJson('zernio', path, {
    method,
    query,
    body,
    headers: {
      Authorization: `Bearer ${apiKey}`,
      // A request that is sent again pays for no second campaign.
      ...(method === 'POST' && { 'Idempotency-Key': randomUUID() }),
    },
    timeoutMs: method === 'GET' ? READ_MS : WRITE_MS,
    toError: partnerError,
  });
}

function partnerError(failure: RequestFailure): MetaMarketingError {
  const { code, error, message } = fieldsOf(failure.body);
  if (code === 'PAYMENT_REQUIRED' || failure.status === 402) {
    return new MetaMarketingError(
      402,
      'ZERNIO_PAYMENT_REQUIRED',
      'Zernio billing is required to connect more accounts. Add a payment method in the Zernio dashboard.',
      failure,
    );
  }
  const own = trimmedText(error) ?? trimmedText(message);
  return new MetaMarketingError(
    failure.status && failure.status >= 400 ? failure.status : 502,
    trimmedText(code) ?? 'ZERNIO_ERROR',
    own ?? failure.message,
    failure,
  );
}

const PAGE_SIZE = 100;

/** All rows of a list that comes in numbered pages. */
async function readRows(path: string, member: string, query: RequestQuery): Promise<LooseRecord[]> {
  const rows: LooseRecord[] = [];
  for (let page = 1; ; page += 1) {
    const answer = await zernioFetch(path, {
      query: { ...query, source: 'all', page, limit: PAGE_SIZE },
    });
    const found = asArray(answer[member]).map(fieldsOf);
    // A service that knows no pages would answer the first one for ever.
    const isKnown = page > 1 && isDeepStrictEqual(found[0], rows.at(-PAGE_SIZE));
    if (!isKnown) rows.push(...found);
    const { pages } = fieldsOf(answer.pagination);
    const isLast = typeof pages === 'number' && pages > 0 && page >= pages;
    if (isKnown || isLast || found.length < PAGE_SIZE) return rows;
  }
}

/** With an ad account also those without ads. */
export const listZernioAdCampaigns = (accountId: string, adAccountId?: string) =>
  readRows('/ads/campaigns', 'campaigns', {
    accountId,
    adAccountId,
    includeEmpty: adAccountId ? true : undefined,
  });

type AdFilter = {
  adAccountId?: string | undefined;
  campaignId?: string | undefined;
  adSetId?: string | undefined;
  platformAdId?: string;
};

export const listZernioAdsRows = (accountId: string, filter: AdFilter = {}) =>
  readRows('/ads', 'ads', { accountId, ...filter });

export async function listZernioPlatformAdAccounts(accountId: string) {
  const { accounts } = await zernioFetch('/ads/accounts', { query: { accountId, limit: 1000 } });
  return asArray(accounts).flatMap((one) => {
    const { id, name, currency } = fieldsOf(one);
    const known = trimmedText(id);
    if (!known) return [];
    return { id: known, name: trimmedText(name) ?? known, currency: trimmedText(currency) };
  });
}
