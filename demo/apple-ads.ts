/**
 * Apple Ads with the made-up company's campaigns: the sign-in of API keys, and the platform's lists and
 * reports, which refuse what they don't understand.
 */

import { createPublicKey, randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { jwtVerify } from 'jose';
import { isoDaysAgo } from '#common/days.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { accountKey } from './account-keys.ts';
import { type AdsReportQuery, adsReport, BadQuery, MAX_DAILY_RANGE } from './apple-ads-reports.ts';
import { type AdsNegativeKeyword, appleAdsWrites } from './apple-ads-writes.ts';
import { type Campaign, type Company, campaignsOf, searchTermsOf } from './company.ts';
import { noise } from './noise.ts';
import { type DemoService, startService } from './service.ts';

type Env = { Bindings: HttpBindings };

type AdAccount = { id: string; name: string; parentOrgId: string };

export type AppleAdsService = DemoService & {
  /** Points the real clients here. */
  variables: Record<string, string>;
  /** An API key of the company's account, as its owner would paste it. */
  credentials: {
    clientId: string;
    teamId: string;
    keyId: string;
    orgId: string;
    privateKey: string;
  };
  /** What the key may reach. Changes to it are seen by the next request. */
  accounts: AdAccount[];
  /** As changes from outside have left them. */
  campaigns: readonly Campaign[];
  negativeKeywords: AdsNegativeKeyword[];
  /** Ids of campaigns in the Search tab, which have no keywords and no reports about them. */
  searchTabCampaigns: Set<string>;
  /** Forgets every token that was granted: the next request is answered 401. */
  revokeTokens: () => void;
};

export type AppleAdsOptions = {
  currency?: string;
  keywordsPerGroup?: number;
  /** The first day that reports by day may begin with; Apple's own limit when left out. */
  oldestDay?: string;
};

const TOKEN_SECONDS = 3600;

export async function startAppleAds(
  company: Company,
  {
    currency = 'USD',
    keywordsPerGroup,
    oldestDay = isoDaysAgo(MAX_DAILY_RANGE - 1),
  }: AppleAdsOptions = {},
): Promise<AppleAdsService> {
  const { privateKey, keyId, ...key } = accountKey('apple-ads');
  const clientId = `SEARCHADS.${key.clientId}`;
  const publicKey = createPublicKey(privateKey);
  const account = { id: '8100421', name: company.name, parentOrgId: '5200410' };
  const accounts = [account];
  const searchTabCampaigns = new Set<string>();
  const campaigns = campaignsOf(company, keywordsPerGroup);
  const tokens = new Map<string, number>();

  const app = new Hono<Env>();
  app.post('/auth/oauth2/token', async (c) => {
    const form = await c.req.parseBody();
    const isValid = await jwtVerify(String(form.client_secret), publicKey, {
      algorithms: ['ES256'],
      issuer: clientId,
      subject: clientId,
      audience: `https://${c.req.header('host')}`,
      requiredClaims: ['iat', 'exp'],
    }).then(
      ({ protectedHeader }) => protectedHeader.kid === keyId,
      () => false,
    );
    if (!isValid || form.client_id !== clientId) return c.json({ error: 'invalid_client' }, 400);
    if (form.grant_type !== 'client_credentials') {
      return c.json({ error: 'unsupported_grant_type' }, 400);
    }
    if (form.scope !== 'searchadsorg') return c.json({ error: 'invalid_scope' }, 400);
    const token = randomUUID();
    tokens.set(token, Date.now() + TOKEN_SECONDS * 1000);
    return c.json({
      access_token: token,
      token_type: 'Bearer',
      expires_in: TOKEN_SECONDS,
      scope: 'searchadsorg',
    });
  });

  app.use('/v1/*', async (c, next) => {
    const token = c.req.header('authorization')?.replace(/^Bearer /, '') ?? '';
    if ((tokens.get(token) ?? 0) <= Date.now()) return refuse(c, 401);
    if (c.req.path === '/v1/acls') return next();
    const chosen = /^adAccountId=(.+)$/.exec(c.req.header('x-ap-context') ?? '')?.[1];
    return accounts.some((one) => one.id === chosen) ? next() : refuse(c, 403);
  });

  app.get('/v1/acls', (c) =>
    c.json({
      result: {
        acls: accounts.map((adAccount) => ({ adAccount, roles: ['API Account Manager'] })),
      },
    }),
  );

  const negativeKeywords = campaigns.map(({ id }) => ({
    id: Number(`${id}99`),
    campaignId: Number(id),
    adGroupId: null,
    text: 'wallpaper',
    matchType: 'EXACT',
    status: 'ENABLED',
  }));
  const lists = listsOf(campaigns, account.id, currency, searchTabCampaigns, negativeKeywords);
  app.route('/v1', appleAdsWrites({ campaigns, negativeKeywords, currency, lists }));
  for (const [path, items] of Object.entries(lists)) {
    app.post(`/v1/${path}/query`, async (c) => {
      const asked: ListQuery = await c.req.json();
      checkFilters(path, asked);
      return c.json(query(items(), asked));
    });
  }
  app.post('/v1/reports/apps/:entity/query', async (c) => {
    const asked: AdsReportQuery = await c.req.json();
    const { granularity, start } = asked.timeRange;
    if (granularity === 'DAILY' && start < oldestDay) {
      throw new BadQuery('The start lies too far in the past for days.', 'timeRange.start');
    }
    const source = { company, campaigns, currency, searchTabCampaigns, describe: lists.campaigns };
    return c.json(adsReport(c.req.param('entity'), asked, source));
  });
  app.onError((error, c) => {
    if (error instanceof BadQuery) return refuse(c, 400, error.message, error.field);
    throw error;
  });
  app.notFound((c) => refuse(c, 404));

  const service = await startService(app, errorBody);
  return {
    ...service,
    variables: addressVariables({ 'apple-ads': service.address, 'apple-id': service.address }),
    credentials: {
      clientId,
      teamId: clientId,
      keyId,
      orgId: account.id,
      privateKey: privateKey.export({ type: 'sec1', format: 'pem' }).toString(),
    },
    accounts,
    campaigns,
    negativeKeywords,
    searchTabCampaigns,
    revokeTokens: () => tokens.clear(),
  };
}

// Errors

const ERRORS: Record<number, { code: string; message: string }> = {
  400: { code: 'INVALID_REQUEST', message: 'The request is invalid.' },
  401: { code: 'UNAUTHORIZED', message: 'The access token is invalid or has expired.' },
  403: { code: 'FORBIDDEN', message: 'The API key has no access to this ad account.' },
  404: { code: 'NOT_FOUND', message: 'The resource does not exist.' },
  429: { code: 'RATE_LIMIT_EXCEEDED', message: 'Too many requests.' },
};

function errorBody(status: number, message?: string, field?: string) {
  const error = ERRORS[status] ?? { code: 'INTERNAL_ERROR', message: 'Something went wrong.' };
  const details = message
    ? [{ code: 'INVALID_VALUE', message, ...(field && { info: { field } }) }]
    : [];
  return { error: { ...error, details } };
}

const refuse = (c: Context, status: 400 | 401 | 403 | 404, message?: string, field?: string) =>
  c.json(errorBody(status, message, field), status);

// Lists

type Item = Record<string, unknown>;

function listsOf(
  campaigns: Campaign[],
  adAccountId: string,
  currency: string,
  searchTabCampaigns: ReadonlySet<string>,
  negativeKeywords: readonly AdsNegativeKeyword[],
): { campaigns: () => Item[] } & Record<string, () => Item[]> {
  const money = (amount: number) => ({ amount: String(amount), currency });
  const groups = () =>
    campaigns.flatMap((campaign) => campaign.adGroups.map((group) => ({ campaign, group })));
  const bidStrategy = { bidStrategyType: 'MANUAL_CPT', bidStrategyGoal: 'TAP' };
  return {
    campaigns: () =>
      campaigns.map((campaign) => ({
        id: Number(campaign.id),
        adAccountId: Number(adAccountId),
        name: campaign.name,
        promotedObjectType: 'APPSTORE_APP',
        promotedObjectId: campaign.app.appleId,
        promotedObject: { id: campaign.app.appleId, name: campaign.app.name },
        status: campaign.status,
        systemStatus: campaign.status === 'PAUSED' ? 'NOT_RUNNING' : 'RUNNING',
        systemStatusReasons: campaign.status === 'PAUSED' ? ['PAUSED_BY_USER'] : [],
        billingEvent: 'TAPS',
        bidStrategy,
        dailyBudget: { value: money(campaign.dailyBudget) },
        startTime: `${campaign.startDay}T08:00:00.000`,
        targeting: {
          countryOrRegion: { include: campaign.countries.map((country) => country.code) },
          supplyPlacement: {
            include: [`APPSTORE_SEARCH_${searchTabCampaigns.has(campaign.id) ? 'TAB' : 'RESULTS'}`],
          },
        },
      })),
    adgroups: () =>
      groups().map(({ campaign, group }) => ({
        id: Number(group.id),
        adAccountId: Number(adAccountId),
        campaignId: Number(campaign.id),
        name: group.name,
        pricingModel: 'CPT',
        status: campaign.status,
        systemStatus: campaign.status === 'PAUSED' ? 'NOT_RUNNING' : 'RUNNING',
        systemStatusReasons: [],
        bidStrategy: { ...bidStrategy, bid: money(1.5) },
      })),
    keywords: () =>
      groups().flatMap(({ campaign, group }) =>
        group.keywords.map((keyword) => ({
          id: Number(keyword.id),
          campaignId: Number(campaign.id),
          adGroupId: Number(group.id),
          adGroup: { id: Number(group.id), name: group.name, deleted: false },
          text: keyword.text,
          matchType: keyword.matchType,
          status: 'ENABLED',
          bid: money(keyword.bid),
        })),
      ),
    'negative-keywords': () => negativeKeywords.map((keyword) => ({ ...keyword })),
    'change-history': () =>
      campaigns.map((campaign, place) => ({
        id: `Campaign.${campaign.id}.${1000 + place}`,
        entityType: 'Campaign',
        eventType: 'UPDATE',
        eventTime: isoDaysAgo(place * 9),
        campaignId: Number(campaign.id),
      })),
    'suggestions/keywords': () =>
      campaigns.flatMap(({ app, countries }) =>
        searchTermsOf(app).map((text) => ({
          text,
          popularity: Math.ceil(noise(`popularity|${text}`) * 100),
          promotedObjectId: app.appleId,
          promotedObjectType: 'APPSTORE_APP',
          countriesOrRegions: countries[0]?.code,
        })),
      ),
  };
}

type ListQuery = {
  filters?: { field: string; operator: string; value?: unknown }[];
  sorting?: { field: string; order: 'ASC' | 'DESC' }[];
  pagination?: { offset: number; pageSize: number; fetchTotalCount?: boolean };
};

const ONE_OR_SOME = ['EQUALS', 'IN'];

/** What some lists want and take; the others take every field. */
const FILTERS: Record<string, { oneOf: string[]; operators: Record<string, string[]> }> = {
  keywords: {
    oneOf: ['id', 'adGroupId', 'campaignId'],
    operators: {
      id: ONE_OR_SOME,
      adGroupId: ONE_OR_SOME,
      campaignId: ['EQUALS'],
      text: ['EQUALS', 'STARTS_WITH'],
      matchType: ONE_OR_SOME,
      status: ONE_OR_SOME,
      deleted: ['EQUALS'],
    },
  },
  'negative-keywords': {
    oneOf: ['id', 'adGroupId'],
    operators: {
      id: ONE_OR_SOME,
      adGroupId: [...ONE_OR_SOME, 'NOT_EQUALS', 'IS_NULL', 'IS_NOT_NULL'],
      campaignId: ['EQUALS'],
      text: ['EQUALS', 'STARTS_WITH'],
      matchType: ONE_OR_SOME,
      status: ONE_OR_SOME,
    },
  },
  'change-history': {
    oneOf: ['eventTime'],
    operators: {
      eventTime: ['BETWEEN'],
      entityType: ['IN'],
      eventType: ['IN'],
      campaignId: ONE_OR_SOME,
      adGroupId: ONE_OR_SOME,
    },
  },
  'suggestions/keywords': {
    oneOf: ['promotedObjectId'],
    operators: {
      promotedObjectId: ['EQUALS'],
      promotedObjectType: ['EQUALS'],
      countriesOrRegions: ['IN'],
      terms: ['IN'],
    },
  },
};

function checkFilters(path: string, { filters = [] }: ListQuery): void {
  const rules = FILTERS[path];
  if (!rules) return;
  const [wanted = ''] = rules.oneOf;
  if (!filters.some(({ field }) => rules.oneOf.includes(field))) {
    throw new BadQuery(`A condition on ${rules.oneOf.join(' or ')} is required.`, wanted);
  }
  for (const { field, operator, value } of filters) {
    if (!rules.operators[field]?.includes(operator)) {
      throw new BadQuery(`The condition ${field} ${operator} is not supported.`, field);
    }
    if (path.startsWith('suggestions/') && !Array.isArray(value)) {
      throw new BadQuery('The value must be a list.', field);
    }
  }
}

const OPERATORS: Record<string, (value: string, wanted: string[]) => boolean> = {
  EQUALS: (value, wanted) => wanted.includes(value),
  NOT_EQUALS: (value, wanted) => !wanted.includes(value),
  IN: (value, wanted) => wanted.includes(value),
  NOT_IN: (value, wanted) => !wanted.includes(value),
  BETWEEN: (value, [from = '', to = '']) => from <= value && value <= to,
  STARTS_WITH: (value, [start = '']) => value.startsWith(start),
  ENDS_WITH: (value, [end = '']) => value.endsWith(end),
  IS_NULL: (value) => value === '',
  IS_NOT_NULL: (value) => value !== '',
};

function query(items: Item[], { filters = [], sorting = [], pagination }: ListQuery) {
  const { offset = 0, pageSize = 20, fetchTotalCount } = pagination ?? {};
  if (pageSize < 1 || pageSize > 1000) {
    throw new BadQuery('The page size must lie between 1 and 1000.', 'pagination.pageSize');
  }
  const found = items.filter((item) =>
    filters.every(({ field, operator, value }) => {
      const passes = OPERATORS[operator];
      if (!passes) throw new BadQuery(`Unknown operator ${operator}.`, field);
      return passes(String(item[field] ?? ''), [value].flat().map(String));
    }),
  );
  for (const { field, order } of sorting.toReversed()) {
    const sign = order === 'DESC' ? -1 : 1;
    found.sort((one, other) => sign * String(one[field]).localeCompare(String(other[field])));
  }
  return {
    result: found.slice(offset, offset + pageSize),
    pagination: { offset, pageSize, ...(fetchTotalCount && { totalCount: found.length }) },
  };
}
