/**
 * The TikTok API for Business with one advertiser of the company, whose 1,200 campaigns are mostly trials
 * of one video each. Every answer has the status 200: what went wrong stands in its `code`.
 */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { daysBetween } from '#common/days.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { consentPage } from './consent-page.ts';
import { noise } from './noise.ts';
import {
  deliveryOf,
  makeCampaign,
  type SocialAccount,
  type SocialAd,
  type SocialAdGroup,
  type SocialCampaign,
  type SocialDay,
} from './paid-social.ts';
import { type DemoService, startService } from './service.ts';

export type TikTokBusinessService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
  /** One that the owner made for themselves, without an end. */
  accessToken: string;
  /** What a server must be told to connect others. */
  app: { id: string; secret: string; code: string };
  /** As changes from outside have left it. */
  advertiser: SocialAccount;
  /** Another of the company's, which has never advertised. */
  idleAdvertiser: SocialAccount;
  /** The next requests are refused as of a token whose time is over. */
  expireToken: () => void;
};

type Env = { Bindings: HttpBindings };
type Wanted = Record<string, unknown>;

class Refusal extends Error {
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

/** What TikTok answers to too many requests, with the status 200. */
export const TOO_FREQUENT = JSON.stringify({
  code: 40100,
  message: 'Too many requests. Please retry in some time.',
  request_id: '20251230',
  data: {},
});

const VERSION = '/open_api/v1.3';
const MAX_PAGE = 1000;
const MAX_DAYS = 365;
/** For reports by day. */
const MAX_DAILY = 30;

export async function startTikTokBusiness(
  company: Company,
  campaigns = 1200,
): Promise<TikTokBusinessService> {
  const accessToken = 'tiktok0123456789lanternrow';
  const refreshToken = 'tiktok0123456789refresh';
  const app = { id: '7204417', secret: 'tiktok-secret', code: 'tiktok-code' };
  const advertiser = advertiserOf(company, campaigns);
  const idleAdvertiser = {
    ...advertiserOf(company, 0),
    id: '7104204417999',
    name: 'Trial account',
  };
  const advertisers = [advertiser, idleAdvertiser];
  const askedIn = (c: Context) =>
    advertisers.find(({ id }) => id === c.req.query('advertiser_id')) ?? advertiser;
  let isExpired = false;

  const api = new Hono<Env>();
  const tokens = {
    access_token: accessToken,
    refresh_token: refreshToken,
    scope: [4, 100],
    advertiser_ids: advertisers.map(({ id }) => id),
    core_user_id: '7001204417',
    expires_in: 86_400,
    refresh_expires_in: 31_536_000,
  };
  const assertApp = ({ app_id, secret }: Wanted) => {
    if (app_id !== app.id || secret !== app.secret) throw new Refusal(40101, 'Illegal partner.');
  };
  api.post('/oauth2/access_token/', async (c) => {
    const body: Wanted = await c.req.json();
    assertApp(body);
    if (body.auth_code !== app.code) throw new Refusal(40110, 'The auth_code is invalid.');
    return answer(c, tokens);
  });
  api.post('/oauth2/refresh_token/', async (c) => {
    const body: Wanted = await c.req.json();
    assertApp(body);
    if (body.refresh_token !== refreshToken) throw new Refusal(40105, 'The token is incorrect.');
    isExpired = false;
    return answer(c, tokens);
  });
  api.get('/oauth2/advertiser/get/', (c) => {
    assertApp(c.req.query());
    return answer(c, {
      list: advertisers.map(({ id, name }) => ({ advertiser_id: id, advertiser_name: name })),
    });
  });
  api.use(async (c, next) => {
    if (c.req.header('access-token') !== accessToken) {
      throw new Refusal(40105, 'Access token is incorrect or has been revoked.');
    }
    if (isExpired) throw new Refusal(40102, 'Access token has expired.');
    const named = c.req.query('advertiser_id');
    if (named && !advertisers.some(({ id }) => id === named)) {
      throw new Refusal(40001, `No permission to operate advertiser ${named}.`);
    }
    return next();
  });
  api.get('/advertiser/info/', (c) => {
    const ids: string[] = JSON.parse(c.req.query('advertiser_ids') ?? '[]');
    const named = advertisers.filter(({ id }) => ids.includes(id));
    if (named.length < ids.length) {
      throw new Refusal(40001, 'No permission to operate these advertisers.');
    }
    const alike = {
      timezone: 'America/New_York',
      status: 'STATUS_ENABLE',
      company: company.name,
      role: 'ROLE_ADVERTISER',
    };
    return answer(c, {
      list: named.map(({ id, name, currency }) => ({
        advertiser_id: id,
        name,
        currency,
        ...alike,
      })),
    });
  });
  for (const [path, list] of Object.entries(LISTS)) {
    api.get(`/${path}/get/`, (c) => {
      const { filtering = '{}' } = c.req.query();
      const filters = Object.entries(JSON.parse(filtering) as Record<string, string[]>);
      const present = askedIn(c).campaigns.filter(({ status }) => status !== 'DELETED');
      const items = list(present).filter((item) =>
        filters.every(([name, ids]) => ids.includes(String(item[name.replace(/s$/, '')]))),
      );
      return answer(c, page(c, items));
    });
  }
  api.get('/report/integrated/get/', (c) =>
    answer(c, page(c, reportRows(company, askedIn(c), c.req.query()))),
  );
  api.post('/campaign/status/update/', async (c) => {
    const { campaign_ids, operation_status }: Wanted = await c.req.json();
    const status = operation_status === 'ENABLE' ? 'ACTIVE' : 'PAUSED';
    for (const id of campaign_ids as string[]) campaignOf(advertiser, id).status = status;
    return answer(c, { campaign_ids, status: operation_status });
  });
  api.post('/campaign/update/', async (c) => {
    const { campaign_id, budget, campaign_name }: Wanted = await c.req.json();
    const campaign = campaignOf(advertiser, campaign_id);
    if (budget !== undefined) {
      if (campaign.budget === 0) {
        throw new Refusal(40002, 'The budget of an unlimited campaign can not be changed.');
      }
      if (!(Number(budget) >= MIN_BUDGET)) {
        throw new Refusal(40002, `The minimum budget is ${MIN_BUDGET}.`);
      }
      campaign.budget = Number(budget);
    }
    if (typeof campaign_name === 'string') campaign.name = campaign_name;
    return answer(c, { campaign_id });
  });
  api.post('/campaign/create/', async (c) => {
    const { campaign_name, budget }: Wanted = await c.req.json();
    const id = `18200${advertiser.campaigns.length + 10_000}`;
    const campaign = makeCampaign({ id, name: String(campaign_name), app: null, groups: [] });
    advertiser.campaigns.push({ ...campaign, budget: Number(budget ?? campaign.budget) });
    return answer(c, { campaign_id: id });
  });

  const root = new Hono<Env>();
  root.route(VERSION, api);
  root.get('/portal/auth', (c) =>
    consentPage(c, { service: 'TikTok', clientId: app.id, code: app.code }),
  );
  root.notFound((c) => c.json({ code: 40000, message: 'Unknown path.', data: {} }));
  root.onError((error, c) => {
    if (!(error instanceof Refusal)) throw error;
    return c.json({ code: error.code, message: error.message, request_id: '20251230', data: {} });
  });
  const service = await startService(root, () => ({ code: 50000, message: 'System error' }));
  return {
    ...service,
    variables: addressVariables({ 'tiktok-business': service.address }),
    accessToken,
    app,
    advertiser,
    idleAdvertiser,
    expireToken: () => {
      isExpired = true;
    },
  };
}

const MIN_BUDGET = 50;

const answer = (c: Context, data: object) =>
  c.json({ code: 0, message: 'OK', request_id: '20251230', data });

function page(c: Context, items: readonly object[]) {
  const { page: asked = '1', page_size: size = '10' } = c.req.query();
  const [place, length] = [Number(asked), Number(size)];
  if (!(length >= 1 && length <= MAX_PAGE)) {
    throw new Refusal(40002, `page_size: the value must lie between 1 and ${MAX_PAGE}.`);
  }
  return {
    list: items.slice((place - 1) * length, place * length),
    page_info: {
      page: place,
      page_size: length,
      total_number: items.length,
      total_page: Math.ceil(items.length / length),
    },
  };
}

function campaignOf({ campaigns }: SocialAccount, id: unknown): SocialCampaign {
  const campaign = campaigns.find((one) => one.id === id);
  if (!campaign) throw new Refusal(40002, `Campaign ${id} does not exist.`);
  return campaign;
}

const HOOKS = ['Sunrise', 'Before work', 'Storm', 'First try', 'Question', 'Two phones'];

function advertiserOf(company: Company, campaigns: number): SocialAccount {
  return {
    id: '7104204417000',
    name: `${company.name} TikTok`,
    currency: 'USD',
    campaigns: Array.from({ length: campaigns }, (_, place) => {
      const app = company.apps[place % company.apps.length] ?? null;
      const hook = HOOKS[place % HOOKS.length] ?? '';
      return makeCampaign({
        id: `18100${place + 10_000}`,
        name: `${app?.name ?? company.name} · ${hook} ${Math.floor(place / HOOKS.length) + 1}`,
        app,
        size: 0.02 + 0.5 * noise(`tiktok|${place}`) ** 8,
        groups: ['Broad'],
        adsPerGroup: 1,
      });
    }),
  };
}

// Lists

const statusOf = ({ status }: SocialAd, entity: string) => ({
  operation_status: status === 'ACTIVE' ? 'ENABLE' : 'DISABLE',
  secondary_status: status === 'ACTIVE' ? `${entity}_STATUS_ENABLE` : `${entity}_STATUS_DISABLE`,
});

type Placed = { campaign: SocialCampaign; group: SocialAdGroup };

const groupsOf = (campaigns: readonly SocialCampaign[]): Placed[] =>
  campaigns.flatMap((campaign) => campaign.groups.map((group) => ({ campaign, group })));

const LISTS: Readonly<Record<string, (campaigns: readonly SocialCampaign[]) => Wanted[]>> = {
  campaign: (campaigns) =>
    campaigns.map((campaign) => ({
      campaign_id: campaign.id,
      campaign_name: campaign.name,
      objective_type: 'APP_PROMOTION',
      budget_mode: campaign.budget ? 'BUDGET_MODE_DAY' : 'BUDGET_MODE_INFINITE',
      budget: campaign.budget,
      ...statusOf(campaign, 'CAMPAIGN'),
    })),
  adgroup: (campaigns) =>
    groupsOf(campaigns).map(({ campaign, group }) => ({
      adgroup_id: group.id,
      adgroup_name: group.name,
      campaign_id: campaign.id,
      campaign_name: campaign.name,
      budget: 0,
      bid_price: 2.5,
      ...statusOf(group, 'ADGROUP'),
    })),
  ad: (campaigns) =>
    groupsOf(campaigns).flatMap(({ campaign, group }) =>
      group.ads.map((ad) => ({
        ad_id: ad.id,
        ad_name: ad.name,
        adgroup_id: group.id,
        adgroup_name: group.name,
        campaign_id: campaign.id,
        campaign_name: campaign.name,
        ...statusOf(ad, 'AD'),
      })),
    ),
};

// Reports

type Entity = {
  id: string;
  names?: Wanted;
  parts: { campaign: SocialCampaign; ads: SocialAd[] }[];
};

const adsOf = (campaign: SocialCampaign) => campaign.groups.flatMap(({ ads }) => ads);

const namesOf = ({ campaign, group }: Placed) => ({
  campaign_id: campaign.id,
  campaign_name: campaign.name,
  adgroup_name: group.name,
});

const ENTITIES: Readonly<
  Record<string, { dimension: string; of: (advertiser: SocialAccount) => Entity[] }>
> = {
  AUCTION_ADVERTISER: {
    dimension: 'advertiser_id',
    of: ({ id, campaigns }) => [
      { id, parts: campaigns.map((campaign) => ({ campaign, ads: adsOf(campaign) })) },
    ],
  },
  AUCTION_CAMPAIGN: {
    dimension: 'campaign_id',
    of: ({ campaigns }) =>
      campaigns.map((campaign) => ({
        id: campaign.id,
        names: { campaign_name: campaign.name },
        parts: [{ campaign, ads: adsOf(campaign) }],
      })),
  },
  AUCTION_ADGROUP: {
    dimension: 'adgroup_id',
    of: ({ campaigns }) =>
      groupsOf(campaigns).map(({ campaign, group }) => ({
        id: group.id,
        names: namesOf({ campaign, group }),
        parts: [{ campaign, ads: group.ads }],
      })),
  },
  AUCTION_AD: {
    dimension: 'ad_id',
    of: ({ campaigns }) =>
      groupsOf(campaigns).flatMap(({ campaign, group }) =>
        group.ads.map((ad) => ({
          id: ad.id,
          names: { ...namesOf({ campaign, group }), adgroup_id: group.id, ad_name: ad.name },
          parts: [{ campaign, ads: [ad] }],
        })),
      ),
  },
};

function reportRows(
  company: Company,
  advertiser: SocialAccount,
  asked: Readonly<Record<string, string | undefined>>,
): Wanted[] {
  const { start_date: from = '', end_date: to = '', data_level = '', report_type } = asked;
  const level = ENTITIES[data_level];
  if (report_type !== 'BASIC' || !level) throw new Refusal(40002, 'Unknown report.');
  const dimensions: string[] = JSON.parse(asked.dimensions ?? '[]');
  const metrics: string[] = JSON.parse(asked.metrics ?? '[]');
  if (!dimensions.includes(level.dimension)) {
    throw new Refusal(40002, `dimensions: ${level.dimension} is required.`);
  }
  const isDaily = dimensions.includes('stat_time_day');
  const days = daysBetween(from, to);
  const most = isDaily ? MAX_DAILY : MAX_DAYS;
  if (days.length > most) throw new Refusal(40002, `The time span can not exceed ${most} days.`);

  const periods = isDaily ? days.map((day) => [day, day] as const) : [[from, to] as const];
  const hasDeleted = data_level === 'AUCTION_ADVERTISER' || asked.filtering?.includes('STATUS_ALL');
  const campaigns = advertiser.campaigns.filter(({ status }) => hasDeleted || status !== 'DELETED');
  return level.of({ ...advertiser, campaigns }).flatMap(({ id, names, parts }) =>
    periods.flatMap((period) => {
      const found = parts.map(({ campaign, ads }) =>
        deliveryOf(company, advertiser, campaign, ads, period),
      );
      const sum = (member: keyof SocialDay) => found.reduce((all, day) => all + day[member], 0);
      if (sum('impressions') === 0) return [];
      const figures: Wanted = { ...metricsOf(sum), ...names };
      const unknown = metrics.find((metric) => !Object.hasOwn(figures, metric));
      if (unknown) throw new Refusal(40002, `Invalid metric fields: ['${unknown}']`);
      return {
        dimensions: {
          [level.dimension]: id,
          ...(isDaily && { stat_time_day: `${period[0]} 00:00:00` }),
        },
        metrics: Object.fromEntries(metrics.map((metric) => [metric, figures[metric]])),
      };
    }),
  );
}

/** All of them texts, and rates percentages. */
function metricsOf(sum: (member: keyof SocialDay) => number): Record<string, string> {
  const [impressions, clicks, installs] = [sum('impressions'), sum('clicks'), sum('installs')];
  const spend = sum('spend');
  const per = (amount: number, count: number) => (count > 0 ? amount / count : 0).toFixed(2);
  return {
    spend: spend.toFixed(2),
    impressions: String(impressions),
    clicks: String(clicks),
    ctr: per(clicks * 100, impressions),
    cpc: per(spend, clicks),
    cpm: per(spend * 1000, impressions),
    conversion: String(installs),
    cost_per_conversion: per(spend, installs),
    conversion_rate: per(installs * 100, clicks),
    real_time_conversion: String(installs),
    real_time_cost_per_conversion: per(spend, installs),
  };
}
