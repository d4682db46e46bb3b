/**
 * The partner platform, through which owners connect Meta without a token of their own. Its one key reaches
 * every customer's ads: here the company's dollar account, and that in yen as if it were somebody else's.
 */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { markerOf } from '#integrations/meta-ads/partner-route/marker.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { MetaGraphService } from './meta-graph.ts';
import { changeMetaObject, createMetaObject, minorUnits } from './meta-writes.ts';
import type { SocialAccount, SocialAd, SocialAdGroup, SocialCampaign } from './paid-social.ts';
import { type DemoService, startService } from './service.ts';

export type ZernioService = DemoService & {
  variables: Record<string, string>;
  apiKey: string;
  /** What the service keeps for the owner in place of a token. */
  marker: string;
};

type Row = {
  account: SocialAccount;
  campaign: SocialCampaign;
  group: SocialAdGroup;
  ad: SocialAd;
};

type Change = { status?: string; budget?: { amount: number; type: string } };
type NewCampaign = {
  name?: string;
  status?: string;
  goal?: string;
  budgetAmount?: number;
  adAccountId?: string;
};

class Refusal extends Error {
  readonly status: ContentfulStatusCode;
  constructor(status: ContentfulStatusCode, message: string) {
    super(message);
    this.status = status;
  }
}

const notFound = () => new Refusal(404, 'Not found');

const PROFILE = 'profile1';
const FACEBOOK = 'facebook1';

export async function startZernio(meta: MetaGraphService): Promise<ZernioService> {
  const apiKey = 'sk_lanternrow_0123456789';
  const [own, others] = meta.accounts;
  if (!own || !others) throw new Error('The company has no ad accounts.');
  const holders = new Map([
    ['metaads1', own],
    ['metaads2', others],
  ]);
  const profiles: Record<string, LooseRecord[]> = {
    [PROFILE]: [
      { _id: FACEBOOK, platform: 'facebook', profileId: PROFILE, isActive: true },
      {
        _id: 'metaads1',
        platform: 'metaads',
        profileId: { _id: PROFILE, name: own.name },
        parentAccountId: FACEBOOK,
        isActive: true,
        metadata: { scopedAdAccountIds: [`act_${own.id}`] },
      },
    ],
    profile2: [{ _id: 'metaads2', platform: 'metaads', profileId: 'profile2', isActive: true }],
  };
  const made = new Map<string, unknown>();

  /** The ad account that a question is about. */
  const holderOf = (c: Context): SocialAccount => {
    const account = holders.get(c.req.query('accountId') ?? '');
    if (!account) throw notFound();
    return account;
  };

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use((c, next) => {
    if (c.req.header('authorization') !== `Bearer ${apiKey}`)
      throw new Refusal(401, 'Unauthorized');
    return next();
  });
  app.get('/accounts', (c) => c.json({ accounts: profiles[c.req.query('profileId') ?? ''] ?? [] }));
  app.get('/ads/accounts', (c) => {
    const { id, name, currency } = holderOf(c);
    return c.json({ accounts: [{ id: `act_${id}`, name, currency, selectable: true }] });
  });

  app.get('/ads/campaigns', (c) => {
    const account = holderOf(c);
    const campaigns = account.campaigns.filter(
      ({ groups }) => groups.length > 0 || c.req.query('includeEmpty') === 'true',
    );
    return page(c, 'campaigns', campaigns, ({ id, name, status, budget }) => ({
      platformCampaignId: id,
      platform: 'facebook',
      campaignName: name,
      status: status.toLowerCase(),
      platformCampaignStatus: status,
      platformObjective: 'OUTCOME_APP_PROMOTION',
      budget: { amount: budget, type: 'daily' },
      platformAdAccountId: `act_${account.id}`,
      platformAdAccountName: account.name,
    }));
  });
  app.get('/ads', (c) => {
    const { campaignId, adSetId, platformAdId } = c.req.query();
    const rows = adsOf(holderOf(c)).filter(
      ({ campaign, group, ad }) =>
        (!campaignId || campaign.id === campaignId) &&
        (!adSetId || group.id === adSetId) &&
        (!platformAdId || ad.id === platformAdId),
    );
    return page(c, 'ads', rows, ({ account, campaign, group, ad }) => ({
      _id: `ad${ad.id}`,
      platformAdId: ad.id,
      name: ad.name,
      status: ad.status.toLowerCase(),
      platformCampaignId: campaign.id,
      platformAdSetId: group.id,
      adSetName: group.name,
      platformAdAccountId: `act_${account.id}`,
    }));
  });
  app.get('/ads/insights', async (c) => {
    const { accountId, objectId = '', fromDate, toDate, ...asked } = c.req.query();
    const account = holders.get(accountId ?? '');
    if (!account || !isIn(account, objectId)) throw notFound();
    const { datePreset, timeIncrement, ...others } = asked;
    const address = new URL(`${meta.address}/v24.0/${objectId}/insights`);
    address.search = new URLSearchParams({
      access_token: meta.accessToken,
      ...others,
      ...(datePreset && { date_preset: datePreset }),
      ...(timeIncrement && { time_increment: timeIncrement }),
      ...(fromDate && { time_range: JSON.stringify({ since: fromDate, until: toDate }) }),
    }).toString();
    const reply = await fetch(address);
    const answer = await reply.json();
    if (!reply.ok) throw new Refusal(400, String(fieldsOf(answer.error).message));
    const { next, cursors } = fieldsOf(answer.paging);
    const after = next ? fieldsOf(cursors).after : null;
    return c.json({ objectId, data: answer.data, paging: { after } });
  });

  app.get('/ads/campaigns/:id', (c) => {
    const account = holderOf(c);
    const campaign = account.campaigns.find(({ id }) => id === c.req.param('id'));
    if (!campaign) throw notFound();
    return c.json({ campaign: { id: campaign.id, account_id: account.id } });
  });
  app.get('/ads/ad-sets/:id', (c) => {
    const account = holderOf(c);
    const groups = account.campaigns.flatMap((campaign) => campaign.groups);
    const group = groups.find(({ id }) => id === c.req.param('id'));
    if (!group) throw notFound();
    return c.json({ adSet: { id: group.id, account_id: account.id } });
  });

  /** Whoever has the key may change whatever has an id. */
  const change = async (c: Context) => {
    const id = c.req.param('id') ?? '';
    const account = meta.accounts.find((one) => isIn(one, id));
    const object = account && objectsOf(account).find((one) => one.id === id);
    if (!object) throw notFound();
    const { status, budget } = await c.req.json<Change>();
    changeMetaObject(account, object, {
      status: status?.toUpperCase(),
      daily_budget: budget && budget.amount * minorUnits(account),
    });
    return c.json({ status, budget });
  };
  for (const place of ['/ads/campaigns/:id', '/ads/ad-sets/:id', '/ads/:id']) {
    app.put(place, change);
    app.put(`${place}/status`, change);
  }

  app.post('/ads/campaigns', async (c) => {
    const key = c.req.header('idempotency-key') ?? '';
    const {
      name,
      status = 'PAUSED',
      goal,
      budgetAmount = 0,
      adAccountId,
    } = await c.req.json<NewCampaign>();
    if (!name || !goal) throw new Refusal(400, 'name and goal are required');
    const known = made.get(key);
    if (known) return c.json(known);
    const account = meta.accounts.find(({ id }) => adAccountId === `act_${id}`);
    if (!account) throw notFound();
    const { id } = createMetaObject(account, 'campaigns', {
      name,
      status,
      objective: goal,
      special_ad_categories: [],
      daily_budget: budgetAmount && budgetAmount * minorUnits(account),
    });
    const answer = { adAccountId, campaignId: id, status };
    if (key) made.set(key, answer);
    return c.json(answer, 201);
  });

  app.notFound((c) => c.json({ error: 'Not found' }, 404));
  app.onError((error, c) => {
    if (error instanceof Refusal) return c.json({ error: error.message }, error.status);
    throw error;
  });
  const service = await startService(app, () => ({ error: 'Internal error', code: 'internal' }));
  return {
    ...service,
    variables: addressVariables({ zernio: service.address }),
    apiKey,
    marker: markerOf({ profileId: PROFILE, accountId: FACEBOOK }),
  };
}

const adsOf = (account: SocialAccount): Row[] =>
  account.campaigns.flatMap((campaign) =>
    campaign.groups.flatMap((group) => group.ads.map((ad) => ({ account, campaign, group, ad }))),
  );

const objectsOf = ({ campaigns }: SocialAccount): (SocialCampaign | SocialAd)[] =>
  campaigns.flatMap((campaign) => [
    campaign,
    ...campaign.groups.flatMap((group) => [group, ...group.ads]),
  ]);

const isIn = (account: SocialAccount, id: string): boolean =>
  id === `act_${account.id}` || objectsOf(account).some((object) => object.id === id);

function page<Item>(
  c: Context,
  member: string,
  items: readonly Item[],
  record: (item: Item) => LooseRecord,
) {
  const limit = Math.min(Number(c.req.query('limit') ?? 50), 100);
  const asked = Number(c.req.query('page') ?? 1);
  const rows = items.slice((asked - 1) * limit, asked * limit).map(record);
  const pages = Math.ceil(items.length / limit);
  return c.json({ [member]: rows, pagination: { page: asked, limit, total: items.length, pages } });
}
