/**
 * Meta's Graph API with the company's ads: an account in dollars for all of its apps, and one in yen. It
 * gives only the fields that are asked for, a page at a time, and refuses what it doesn't know.
 */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company, CompanyApp } from './company.ts';
import { consentPage } from './consent-page.ts';
import { GraphError, graphErrorBody } from './meta-error.ts';
import { type InsightsQuery, insightRows } from './meta-insights.ts';
import { changeMetaObject, createMetaObject, minorUnits } from './meta-writes.ts';
import {
  makeCampaign,
  type SocialAccount,
  type SocialAd,
  type SocialAdGroup,
  type SocialCampaign,
} from './paid-social.ts';
import { type DemoService, startService } from './service.ts';

export type MetaGraphService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
  /** One that the owner made for themselves, without an end. */
  accessToken: string;
  /** What a server must be told to connect others. */
  app: { id: string; secret: string; code: string };
  /** As changes from outside have left them: the first is in dollars, the second in yen. */
  accounts: SocialAccount[];
  /** The next requests are refused as of a token whose time is over. */
  expireToken: () => void;
};

type Env = { Bindings: HttpBindings };
type GraphItem = Record<string, unknown> & { id: string };

/** What Meta answers to too many requests of one user, with the status 400. */
export const TOO_MANY_REQUESTS = JSON.stringify({
  error: { message: '(#17) User request limit reached', type: 'OAuthException', code: 17 },
});

const OBJECTIVE = 'OUTCOME_APP_PROMOTION';
/** Meta weighs what it answers, and finds less than its own limit too much. */
const MAX_PAGE = 80;

export async function startMetaGraph(company: Company): Promise<MetaGraphService> {
  const accessToken = 'EAAGlanternrow0123456789';
  const app = { id: '502417', secret: 'meta-secret', code: 'meta-code' };
  const accounts = accountsOf(company);
  let isExpired = false;

  const graph = new Hono<Env>();
  graph.get('/dialog/oauth', (c) =>
    consentPage(c, { service: 'Meta', clientId: app.id, code: app.code }),
  );
  graph.get('/oauth/access_token', (c) => {
    const { client_id, client_secret, code, grant_type, fb_exchange_token } = c.req.query();
    if (client_id !== app.id || client_secret !== app.secret) {
      throw new GraphError(101, 'Error validating application.');
    }
    const isLong = grant_type === 'fb_exchange_token';
    if (isLong ? fb_exchange_token !== `${accessToken}short` : code !== app.code) {
      throw new GraphError(100, 'This authorization code has been used.');
    }
    const given = isLong ? accessToken : `${accessToken}short`;
    return c.json({
      access_token: given,
      token_type: 'bearer',
      expires_in: isLong ? 5_184_000 : 3600,
    });
  });
  graph.use(async (c, next) => {
    const token = c.req.query('access_token') ?? /^Bearer (.+)$/.exec(header(c))?.[1];
    if (!token) throw new GraphError(104, 'An access token is required to request this resource.');
    const known = [accessToken, `${accessToken}short`];
    if (!known.includes(token)) throw new GraphError(190, 'Invalid OAuth access token.');
    if (isExpired) {
      const message = 'Error validating access token: Session has expired.';
      throw new GraphError(190, message, 463);
    }
    return next();
  });
  graph.get('/me', (c) => c.json({ id: '10158204417', name: company.owner }));
  graph.get('/me/adaccounts', (c) =>
    list(
      c,
      accounts.map((account) => ({
        id: `act_${account.id}`,
        account_id: account.id,
        name: account.name,
        account_status: 1,
        currency: account.currency,
        timezone_name: account.currency === 'JPY' ? 'Asia/Tokyo' : 'America/New_York',
        business: { id: '660204417', name: company.name },
        amount_spent: '1204050',
        balance: '0',
        spend_cap: '0',
      })),
    ),
  );
  graph.get('/me/accounts', (c) =>
    list(c, [
      {
        id: '770204417',
        name: company.name,
        category: 'App page',
        access_token: `${accessToken}page`,
        tasks: ['ADVERTISE'],
        instagram_business_account: { id: '880204417', name: company.name, username: 'lanternrow' },
      },
    ]),
  );
  graph.get('/:id', (c) => {
    const { account, object } = find(accounts, c.req.param('id'));
    const { id, name, status } = object ?? { ...account, status: undefined };
    const budgets = object && 'budget' in object ? budgetsOf(account, object) : {};
    return c.json(picked(c, { id, name, status, account_id: account.id, ...budgets }));
  });
  graph.get('/:id/insights', (c) => {
    const { account, campaigns } = find(accounts, c.req.param('id'));
    const asked: InsightsQuery = c.req.query();
    return page(c, insightRows(company, account, campaigns, asked));
  });
  graph.get('/:id/:edge', (c) => {
    const { account, campaigns } = find(accounts, c.req.param('id'));
    const edge = EDGES[c.req.param('edge')];
    if (!edge) throw new GraphError(100, `Unknown path components: /${c.req.param('edge')}`);
    const present = campaigns.filter(({ status }) => status !== 'DELETED');
    return list(c, edge({ company, account, campaigns: present }));
  });
  graph.post('/:id/:edge', async (c) => {
    const { account } = find(accounts, c.req.param('id'));
    return c.json(createMetaObject(account, c.req.param('edge'), await bodyOf(c)));
  });
  graph.post('/:id', async (c) => {
    const { account, object } = find(accounts, c.req.param('id'));
    if (!object) throw new GraphError(100, 'An ad account can not be changed.');
    changeMetaObject(account, object, await bodyOf(c));
    return c.json({ success: true });
  });

  const root = new Hono<Env>();
  root.route('/:version{v[0-9]+\\.[0-9]+}', graph);
  root.notFound((c) => c.json(graphErrorBody(new GraphError(2500, 'Unknown path.')), 404));
  root.onError((error, c) => {
    if (error instanceof GraphError)
      return c.json(graphErrorBody(error), error.code === 1 ? 500 : 400);
    throw error;
  });
  const service = await startService(root, () =>
    graphErrorBody(new GraphError(2, 'Service temporarily unavailable')),
  );
  return {
    ...service,
    variables: addressVariables({
      'meta-graph': service.address,
      'meta-web': service.address,
    }),
    accessToken,
    app,
    accounts,
    expireToken: () => {
      isExpired = true;
    },
  };
}

const header = (c: Context) => c.req.header('authorization') ?? '';

/** Forms as the Graph API takes them, or JSON. */
async function bodyOf(c: Context): Promise<Record<string, unknown>> {
  const text = await c.req.text();
  if (text.startsWith('{')) return JSON.parse(text);
  return Object.fromEntries(new URLSearchParams(text));
}

// What there is

const applicationId = (app: CompanyApp) => String(900_204_000 + app.index);

function storeUrls({ appleId, packageName }: CompanyApp): Record<string, string> {
  return {
    itunes: `http://itunes.apple.com/app/id${appleId}`,
    ...(packageName && {
      google_play: `http://play.google.com/store/apps/details?id=${packageName}`,
    }),
  };
}

function accountsOf(company: Company): SocialAccount[] {
  const [first] = company.apps;
  const rounds = Array.from({ length: company.adRounds }, (_, round) => round);
  const campaigns = company.apps.flatMap((app) =>
    rounds.flatMap((round) =>
      ['Installs', 'Website'].map((kind, place) =>
        makeCampaign({
          id: `12021${String(round).padStart(2, '0')}${app.index + 10}${place + 1}`,
          // What sends people to a web page is known by the end of its name.
          name: `${app.name} · ${round > 0 ? `Round ${round + 1} · ` : ''}${kind}`,
          app,
          size: (place === 0 ? 1.4 : 0.6) * app.size,
        }),
      ),
    ),
  );
  const newsletter = makeCampaign({
    id: '1202100901',
    name: 'Newsletter sign-ups',
    app: null,
    size: 0.2,
    groups: ['Readers'],
  });
  return [
    {
      id: '1010204417',
      name: company.name,
      currency: 'USD',
      campaigns: [...campaigns, newsletter],
    },
    {
      id: '1010204418',
      name: `${company.name} Japan`,
      currency: 'JPY',
      campaigns: first
        ? [
            makeCampaign({
              id: '1202200101',
              name: `${first.name} · Japan`,
              app: first,
              currency: 'JPY',
            }),
          ]
        : [],
    },
  ];
}

type Found = {
  account: SocialAccount;
  /** Those that belong to the object, with what of each does. */
  campaigns: SocialCampaign[];
  /** Null for the account itself. */
  object: SocialCampaign | SocialAd | null;
};

function find(accounts: readonly SocialAccount[], id: string): Found {
  for (const account of accounts) {
    if (id === `act_${account.id}`) return { account, campaigns: account.campaigns, object: null };
    for (const campaign of account.campaigns) {
      if (campaign.id === id) return { account, campaigns: [campaign], object: campaign };
      for (const group of campaign.groups) {
        const only = (ads: SocialAd[]) => [{ ...campaign, groups: [{ ...group, ads }] }];
        if (group.id === id) return { account, campaigns: only(group.ads), object: group };
        const ad = group.ads.find((one) => one.id === id);
        if (ad) return { account, campaigns: only([ad]), object: ad };
      }
    }
  }
  const message = `Unsupported request. Object with ID '${id}' does not exist or can not be loaded due to missing permissions.`;
  throw new GraphError(100, message, 33);
}

// Lists

type Place = { company: Company; account: SocialAccount; campaigns: SocialCampaign[] };

const statusOf = ({ status }: SocialAd, parent?: SocialAd) => ({
  status,
  configured_status: status,
  effective_status: parent?.status === 'PAUSED' ? 'CAMPAIGN_PAUSED' : status,
});
const TIMES = {
  start_time: '2025-01-08T00:00:00+0000',
  created_time: '2025-01-08T00:00:00+0000',
  updated_time: '2025-11-08T00:00:00+0000',
};

/** A campaign without one leaves budgets to its ad sets. */
const budgetsOf = (account: SocialAccount, { budget }: SocialCampaign) => ({
  daily_budget: budget ? String(budget * minorUnits(account)) : undefined,
  lifetime_budget: undefined,
});

const groupsOf = (campaigns: readonly SocialCampaign[]) =>
  campaigns.flatMap((campaign) => campaign.groups.map((group) => ({ campaign, group })));

const EDGES: Readonly<Record<string, (place: Place) => GraphItem[]>> = {
  campaigns: ({ account, campaigns }) =>
    campaigns.map((campaign) => ({
      id: campaign.id,
      name: campaign.name,
      ...statusOf(campaign),
      objective: OBJECTIVE,
      buying_type: 'AUCTION',
      ...budgetsOf(account, campaign),
      stop_time: undefined,
      ...TIMES,
    })),
  adsets: ({ campaigns }) =>
    groupsOf(campaigns).map(({ campaign, group }) => ({
      id: group.id,
      name: group.name,
      campaign_id: campaign.id,
      ...statusOf(group, campaign),
      daily_budget: undefined,
      lifetime_budget: undefined,
      bid_strategy: 'LOWEST_COST_WITHOUT_CAP',
      billing_event: 'IMPRESSIONS',
      optimization_goal: campaign.app ? 'APP_INSTALLS' : 'LINK_CLICKS',
      targeting: { geo_locations: { countries: ['US'] } },
      promoted_object: promotedBy(campaign, group),
      end_time: undefined,
      ...TIMES,
    })),
  ads: ({ campaigns }) =>
    groupsOf(campaigns).flatMap(({ campaign, group }) =>
      group.ads.map((ad) => ({
        id: ad.id,
        name: ad.name,
        campaign_id: campaign.id,
        adset_id: group.id,
        ...statusOf(ad, campaign),
        creative: { id: `33${ad.id}`, name: ad.name },
        preview_shareable_link: `https://fb.me/${ad.id}`,
        ...TIMES,
      })),
    ),
  adcreatives: ({ campaigns }) =>
    groupsOf(campaigns).flatMap(({ group }) =>
      group.ads.map((ad) => ({
        id: `33${ad.id}`,
        name: ad.name,
        title: ad.name,
        body: 'Know the tide before you go.',
        call_to_action_type: 'INSTALL_MOBILE_APP',
      })),
    ),
  advertisable_applications: ({ company }) =>
    company.apps.map((app) => ({
      id: applicationId(app),
      name: app.name,
      object_store_urls: storeUrls(app),
      supported_platforms: Object.keys(storeUrls(app)),
    })),
};

/** Some campaigns send people to a web page, so that only their names tell of the app. */
function promotedBy({ app, name }: SocialCampaign, group: SocialAdGroup) {
  if (!app || name.endsWith('Website')) return undefined;
  const urls = storeUrls(app);
  const url = group.name.endsWith('Broad') ? (urls.google_play ?? urls.itunes) : urls.itunes;
  return { application_id: applicationId(app), object_store_url: url };
}

/** Names at the top of `id,name,business{id,name}`. */
const fieldNames = (fields: string): string[] =>
  fields
    .replaceAll(/\{[^{}]*\}/g, '')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);

/** The fields that were asked for. */
function picked(c: Context, item: GraphItem) {
  const wanted = ['id', ...fieldNames(c.req.query('fields') ?? '')];
  const unknown = wanted.find((name) => !Object.hasOwn(item, name));
  if (unknown) throw new GraphError(100, `Tried accessing nonexisting field (${unknown})`);
  return Object.fromEntries(wanted.map((name) => [name, item[name]]));
}

const list = (c: Context, items: readonly GraphItem[]) =>
  page(
    c,
    items.map((item) => picked(c, item)),
  );

/** Only the last page says that it is one: by a missing `next`. */
function page(c: Context, items: readonly object[]) {
  const { limit = '25', after } = c.req.query();
  if (Number(limit) > MAX_PAGE) {
    throw new GraphError(1, "Please reduce the amount of data you're asking for, then retry");
  }
  const from = after ? Number(Buffer.from(after, 'base64url').toString()) : 0;
  const to = Math.min(from + Number(limit), items.length);
  const data = items.slice(from, to);
  if (data.length === 0) return c.json({ data });
  const cursor = (place: number) => Buffer.from(String(place)).toString('base64url');
  const next = new URL(c.req.url);
  next.searchParams.set('after', cursor(to));
  return c.json({
    data,
    paging: {
      cursors: { before: cursor(from), after: cursor(to) },
      ...(to < items.length && { next: next.href }),
    },
  });
}
