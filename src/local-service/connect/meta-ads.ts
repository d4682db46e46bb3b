/** Connecting Meta with a token of the owner's own, and what the ads that it reaches cost. */

import { Hono } from 'hono';
import type { MetaAdsConnection } from '#common/ad-connections.ts';
import { isoDaysAgo } from '#common/days.ts';
import { asArray, trimmedText } from '#common/loose-values.ts';
import { getUsdRatesForSync } from '#integrations/exchange-rates.ts';
import {
  deleteMetaAdsConnection,
  getMetaAdsConnectionStatus,
  getStoredMetaAdAccounts,
  type MetaConnectionToSave,
  requireMetaAds,
  saveMetaAdsConnection,
  setSelectedMetaAdAccounts,
  upsertMetaAdAccounts,
} from '#integrations/meta-ads/connection-store.ts';
import {
  getMetaInsights,
  listMetaAdAccounts,
  listMetaAdSets,
  listMetaAds,
  listMetaCampaigns,
  type MetaTargetType,
  readMetaUser,
} from '#integrations/meta-ads/graph-operations.ts';
import { type GraphPage, invalidInput, readAllPages } from '#integrations/meta-ads/transport.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok, type ServerContext, type ServerEnv } from '#server/http.ts';

export const metaAdsRoutes = new Hono<ServerEnv>()
  .get('/credentials/status', async (c) => ok(c, await getMetaAdsConnectionStatus(ownerOf(c))))
  .post('/credentials', async (c) => {
    const ownerEmail = ownerOf(c);
    const accessToken = trimmedText(c.get('body').accessToken);
    if (!accessToken) throw invalidInput('META_TOKEN_REQUIRED', 'Paste an access token.');
    await connectMetaAds({ ownerEmail, accessToken });
    return ok(c, await getMetaAdsConnectionStatus(ownerEmail));
  })
  .delete('/credentials', async (c) => {
    await deleteMetaAdsConnection(ownerOf(c));
    return ok(c, null);
  })
  .get('/ad-accounts', async (c) => {
    const connection = await requireMetaAds(ownerOf(c));
    const data = await readAllPages((page) => listMetaAdAccounts(connection, page));
    await upsertMetaAdAccounts(connection.ownerEmail, data);
    return ok(c, { data });
  })
  .get('/ad-accounts/stored', async (c) => {
    const accounts = await getStoredMetaAdAccounts(ownerOf(c));
    const isForeign = accounts.some(({ currency }) => currency && currency !== 'USD');
    const rates = isForeign ? await getUsdRatesForSync(isoDaysAgo(1)) : { USD: 1 };
    const rateOf = (currency: string | null) => rates[currency?.toUpperCase() ?? ''] ?? null;
    return ok(
      c,
      accounts.map((account) => ({ ...account, unitsPerDollar: rateOf(account.currency) })),
    );
  })
  .put('/ad-accounts/selection', async (c) => {
    const { adAccountIds, preferredDefaultId } = c.get('body');
    const preferred = trimmedText(preferredDefaultId) ?? undefined;
    const ids = asArray(adAccountIds).map(String);
    return ok(
      c,
      await setSelectedMetaAdAccounts(ownerOf(c), ids, { preferredDefaultId: preferred }),
    );
  })
  .get('/campaigns', listOf(listMetaCampaigns))
  .get('/adsets', listOf(listMetaAdSets))
  .get('/ads', listOf(listMetaAds))
  .get('/insights', async (c) => {
    const connection = await requireMetaAds(ownerOf(c));
    const { targetType = 'ad_account', targetId, ...options } = c.req.query();
    const target = targetId || accountOf(c, connection);
    const answer = await getMetaInsights(connection, targetType as MetaTargetType, target, {
      ...options,
      limit: Number(options.limit ?? 0),
    });
    return ok(c, answer);
  });

/** Keeps a token that reaches an ad account. */
export async function connectMetaAds(
  grant: Pick<MetaConnectionToSave, 'ownerEmail' | 'accessToken' | 'tokenType' | 'expiresAt'>,
): Promise<void> {
  const { ownerEmail, accessToken } = grant;
  const [user, accounts, known] = await Promise.all([
    readMetaUser({ accessToken }),
    readAllPages((page) => listMetaAdAccounts({ accessToken }, page)),
    getMetaAdsConnectionStatus(ownerEmail),
  ]);
  const knownDefault = known.connected ? known.defaultAdAccountId : null;
  const first = accounts.find(({ id }) => id === knownDefault) ?? accounts[0];
  if (!first) {
    throw invalidInput(
      'META_NO_AD_ACCOUNTS',
      'This token reaches no ad account. Make one with the permission ads_read for your ad account.',
    );
  }
  await saveMetaAdsConnection({
    ...grant,
    metaUserId: user.id,
    metaUserName: user.name,
    defaultAdAccountId: String(first.id),
    defaultAdAccountName: trimmedText(first.name),
  });
  await upsertMetaAdAccounts(ownerEmail, accounts);
}

type List = (
  token: MetaAdsConnection,
  adAccountId: string,
  page: { limit: number; after?: string | undefined },
) => Promise<GraphPage>;

function listOf(list: List) {
  return async (c: ServerContext) => {
    const connection = await requireMetaAds(ownerOf(c));
    const { limit, after } = c.req.query();
    const page = { limit: Number(limit ?? 0), after };
    return ok(c, await list(connection, accountOf(c, connection), page));
  };
}

function accountOf(c: ServerContext, { defaultAdAccountId }: MetaAdsConnection): string {
  const id = c.req.query('adAccountId') || defaultAdAccountId;
  if (id) return id;
  throw invalidInput('META_AD_ACCOUNT_REQUIRED', 'Select at least one Meta ad account.');
}
