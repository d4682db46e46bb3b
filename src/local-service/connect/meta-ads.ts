/** Connecting Meta with a token of the owner's own, and what the ads that it reaches cost. */

import type { MetaAdsConnection } from '#common/ad-connections.ts';
import type { MetaInsightsLevel, metaAdsRoutes } from '#common/api/ad-networks.ts';
import { asArray, trimmedText } from '#common/loose-values.ts';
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
import { metaUnitsPerDollar } from '#integrations/meta-ads/daily-spend.ts';
import {
  getMetaInsights,
  listMetaAdAccounts,
  listMetaAdSets,
  listMetaAds,
  listMetaCampaigns,
  readMetaUser,
} from '#integrations/meta-ads/graph-operations.ts';
import {
  type GraphPage,
  invalidInput,
  type PageOptions,
  readAllPages,
} from '#integrations/meta-ads/transport.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok, type ServerContext } from '#server/http.ts';

export const metaAds: Handlers<typeof metaAdsRoutes> = {
  getStatus: async (c) => ok(c, await getMetaAdsConnectionStatus(ownerOf(c))),
  saveToken: async (c, given) => {
    const ownerEmail = ownerOf(c);
    const accessToken = trimmedText(given.accessToken);
    if (!accessToken) throw invalidInput('META_TOKEN_REQUIRED', 'Paste an access token.');
    await connectMetaAds({ ownerEmail, accessToken });
    return ok(c, await getMetaAdsConnectionStatus(ownerEmail));
  },
  disconnect: async (c) => {
    await deleteMetaAdsConnection(ownerOf(c));
    return ok(c, null);
  },
  listAdAccounts: async (c) => {
    const connection = await requireMetaAds(ownerOf(c));
    const accounts = await readAllPages((page) => listMetaAdAccounts(connection, page));
    await upsertMetaAdAccounts(connection.ownerEmail, accounts);
    const data = accounts.map(({ id, name, currency }) => ({
      ...{ id: String(id), name: trimmedText(name), currency: trimmedText(currency) },
    }));
    return ok(c, { data });
  },
  listStoredAdAccounts: async (c) => ok(c, await getStoredMetaAdAccounts(ownerOf(c))),
  selectAdAccounts: async (c, { adAccountIds, preferredDefaultId }) => {
    const ids = asArray(adAccountIds).map(String);
    const preferred = { preferredDefaultId: trimmedText(preferredDefaultId) ?? undefined };
    return ok(c, await setSelectedMetaAdAccounts(ownerOf(c), ids, preferred));
  },
  listCampaigns: listOf(listMetaCampaigns),
  listAdSets: listOf(listMetaAdSets),
  listAds: listOf(listMetaAds),
  getInsights: async (c, { adAccountId, level, since, until, ...page }) => {
    const connection = await requireMetaAds(ownerOf(c));
    const account = accountOf(connection, adAccountId);
    const days = { since: String(since), until: String(until) };
    const insights = await getMetaInsights(connection, 'ad_account', account, {
      level: level as MetaInsightsLevel,
      ...days,
      ...pageOf(page),
    });
    if (page.after) return ok(c, insights);
    const stored = await getStoredMetaAdAccounts(ownerOf(c));
    const { id = account, currency = null } = stored.find((one) => one.id === account) ?? {};
    const units = await metaUnitsPerDollar(connection, { id, currency }, days);
    return ok(c, { ...insights, unitsPerDollar: units });
  },
};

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

type Place = { adAccountId?: unknown; limit?: unknown; after?: unknown };

const pageOf = ({ limit, after }: Place): PageOptions => ({
  limit: Number(limit ?? 0),
  after: trimmedText(after) ?? undefined,
});

function listOf(
  list: (token: MetaAdsConnection, account: string, page: PageOptions) => Promise<GraphPage>,
) {
  return async (c: ServerContext, { adAccountId, ...page }: Place) => {
    const connection = await requireMetaAds(ownerOf(c));
    return ok(c, await list(connection, accountOf(connection, adAccountId), pageOf(page)));
  };
}

function accountOf({ defaultAdAccountId }: MetaAdsConnection, asked: unknown): string {
  const id = trimmedText(asked) ?? defaultAdAccountId;
  if (id) return id;
  throw invalidInput('META_AD_ACCOUNT_REQUIRED', 'Select at least one Meta ad account.');
}
