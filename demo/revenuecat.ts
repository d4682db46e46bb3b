/** RevenueCat with one project for each of the company's apps, and a key for each project. */

import { randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { addDays, isoDay } from '#common/days.ts';
import { parseRecord } from '#common/parse-record.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { type Company, type CompanyApp, usdRate } from './company.ts';
import { consentPage } from './consent-page.ts';
import {
  entitlementsOf,
  experimentResults,
  experimentsOf,
  offeringsOf,
  sold,
} from './revenuecat-catalog.ts';
import {
  ATTRIBUTION_SEGMENTS,
  attributedRevenue,
  CHARTS,
  type Customer,
  chartDays,
  customersOf,
  projectIdOf,
  REVENUE_TYPES,
  valueIn,
} from './revenuecat-figures.ts';
import { type DemoService, startService } from './service.ts';

export type RevenueCatProject = {
  id: string;
  name: string;
  app: CompanyApp;
  secretKey: string;
  /** Its amounts are in this one, unless another is asked for. */
  currency: string;
  customers: Customer[];
};

export type RevenueCatService = DemoService & {
  /** Points the real clients here. */
  variables: Record<string, string>;
  projects: RevenueCatProject[];
  /** Reaches all projects, as a signed-in account does. */
  accountKey: string;
  /** Works with the old interface only. */
  v1Key: string;
  /** What is registered there for signing in, with the code that leads back. */
  app: { id: string; secret: string; code: string };
  /** What an owner's first sign-in gives. */
  accessToken: string;
};

type Env = { Bindings: HttpBindings; Variables: { reached: RevenueCatProject[] } };

type Options = {
  /** How long a minute of the limits lasts; without it there are none. */
  limitedMs?: number | undefined;
};

export async function startRevenueCat(
  company: Company,
  customersPerProject = 130,
  { limitedMs }: Options = {},
): Promise<RevenueCatService> {
  const projects = company.apps.map((app) => {
    const id = projectIdOf(app);
    const customers = customersOf(company, app, customersPerProject);
    const currency = app.index === 1 ? 'JPY' : 'USD';
    return { id, name: app.name, app, secretKey: `sk_lanternrow${id}`, currency, customers };
  });
  const accountKey = 'atk_lanternrowaccount';
  const v1Key = 'sk_oldlanternrow';
  const client = { id: 'launchmate', secret: 'launchmate-secret', code: randomUUID() };
  /** By its refresh token, which is good for one renewal. */
  const signedIn = new Map<string, string>();
  const keyOf = (c: Context) => c.req.header('authorization')?.replace(/^Bearer /, '');

  const app = new Hono<Env>();
  app.get('/v1/subscribers/:customer', (c) =>
    keyOf(c) === v1Key ? c.json({ subscriber: {} }) : refuse(c, 401, 'Invalid API key.'),
  );
  app.get('/oauth2/authorize', (c) =>
    consentPage(c, { service: 'RevenueCat', clientId: client.id, code: client.code }),
  );
  app.post('/oauth2/token', async (c) => {
    const proof = Buffer.from(`${client.id}:${client.secret}`).toString('base64');
    if (c.req.header('authorization') !== `Basic ${proof}`) {
      return c.json({ error: 'invalid_client' }, 401);
    }
    const { grant_type: grant, code, refresh_token: token = '' } = await c.req.parseBody();
    const isRenewal = grant === 'refresh_token';
    const isGood = isRenewal ? signedIn.delete(String(token)) : code === client.code;
    if (!isGood) return c.json({ error: 'invalid_grant' }, 400);
    const access_token = isRenewal ? `atk_${randomUUID()}` : accountKey;
    const refresh_token = `rtk_${randomUUID()}`;
    signedIn.set(refresh_token, access_token);
    return c.json({ access_token, refresh_token, token_type: 'Bearer', expires_in: 3600 });
  });
  app.use('/v2/*', async (c, next) => {
    const key = keyOf(c);
    const isAccount = key === accountKey || signedIn.values().some((token) => token === key);
    const reached = projects.filter((one) => isAccount || key === one.secretKey);
    if (reached.length === 0) return refuse(c, 401, 'Invalid API key.');
    c.set('reached', reached);
    return next();
  });
  app.get('/v2/projects', (c) =>
    list(
      c,
      c.var.reached.map((project) => ({
        object: 'project',
        id: project.id,
        name: project.name,
        icon_url: project.app.iconUrl,
        created_at: Date.parse(`${company.firstDay}T00:00:00Z`),
      })),
    ),
  );
  if (limitedMs) app.use('/v2/projects/:project/*', limits(limitedMs));
  app.route('/v2/projects/:project', projectRoutes(company));
  app.notFound((c) => refuse(c, 404, 'The resource does not exist.'));

  const service = await startService(app, (status) => errorBody(status, 'The request failed.'));
  return {
    ...service,
    variables: addressVariables({ revenuecat: service.address }),
    projects,
    accountKey,
    v1Key,
    app: client,
    accessToken: accountKey,
  };
}

/** Requests that a project may get in a minute. */
const LIMITS = [
  { of: /\/(?:charts|metrics)\//, requests: 25 },
  { of: /\/customers/, requests: 480 },
];

function limits(windowMs: number): MiddlewareHandler<Env> {
  const counts = new Map<string, number>();
  let end = 0;
  return async (c, next) => {
    if (Date.now() > end) {
      counts.clear();
      end = Date.now() + windowMs;
    }
    const limit = LIMITS.find(({ of }) => of.test(c.req.path));
    const key = `${c.req.param('project')} ${limit?.of}`;
    const count = (counts.get(key) ?? 0) + 1;
    counts.set(key, count);
    if (!limit || count <= limit.requests) return next();
    c.header('Retry-After', String(Math.ceil((end - Date.now()) / 1000)));
    return refuse(c, 429, 'The project is at its rate limit.');
  };
}

function projectRoutes(company: Company): Hono<Env> {
  const routes = new Hono<Env>();
  const projectOf = (c: Context<Env>) =>
    c.var.reached.find((project) => project.id === c.req.param('project'));
  const forProject =
    (answer: (c: Context<Env>, project: RevenueCatProject) => Response | Promise<Response>) =>
    (c: Context<Env>) => {
      const project = projectOf(c);
      return project ? answer(c, project) : refuse(c, 403, 'The key has no access to the project.');
    };

  routes.get(
    '/apps',
    forProject((c, { app, id }) => {
      const shared = { object: 'app', project_id: id };
      const apple = { id: `app${app.appleId}`, name: `${app.name} (App Store)`, type: 'app_store' };
      const google = { id: `app${app.index}g`, name: `${app.name} (Play)`, type: 'play_store' };
      return list(c, [
        { ...shared, ...apple, app_store: { bundle_id: app.bundleId } },
        ...(app.packageName
          ? [{ ...shared, ...google, play_store: { package_name: app.packageName } }]
          : []),
      ]);
    }),
  );
  routes.get(
    '/metrics/overview',
    forProject((c, project) => c.json(overview(company, project, c.req.query('currency')))),
  );
  routes.get(
    '/charts/:chart/options',
    forProject((c) =>
      c.json({
        object: 'chart_options',
        resolutions: Object.entries(RESOLUTIONS).map(([id, { name }]) => ({
          id,
          display_name: name,
        })),
        segments:
          c.req.param('chart') === 'revenue'
            ? Object.entries(ATTRIBUTION_SEGMENTS).map(([id, { name }]) => ({
                id,
                display_name: name,
              }))
            : [],
        filters: [],
      }),
    ),
  );
  routes.get(
    '/charts/:chart',
    forProject((c, project) => chart(c, company, project)),
  );
  const listOf = (name: string, items: (app: CompanyApp) => object[]) =>
    routes.get(
      name,
      forProject((c, { app }) => list(c, items(app))),
    );
  listOf('/products', sold);
  listOf('/offerings', offeringsOf);
  listOf('/entitlements', entitlementsOf);
  listOf('/experiments', experimentsOf);
  routes.get(
    '/experiments/:experiment/results',
    forProject((c) => c.json(experimentResults())),
  );
  routes.post(
    '/offerings/:offering',
    forProject(async (c, { app }) => {
      const change = await c.req.json<{ is_current?: boolean }>();
      const offering = offeringsOf(app).find(({ id }) => id === c.req.param('offering'));
      return offering
        ? c.json({ ...offering, ...change })
        : refuse(c, 404, 'The offering does not exist.');
    }),
  );
  routes.get(
    '/customers',
    forProject((c, { customers }) =>
      list(
        c,
        customers.map((customer) => customer.record),
      ),
    ),
  );
  for (const kind of ['subscriptions', 'purchases', 'attributes'] as const) {
    routes.get(
      `/customers/:customer/${kind}`,
      forProject((c, { customers }) => {
        const customer = customers.find((one) => one.id === c.req.param('customer'));
        return customer ? list(c, customer[kind]) : refuse(c, 404, 'The customer does not exist.');
      }),
    );
  }
  return routes;
}

const ERROR_TYPES: Record<number, string> = {
  400: 'parameter_error',
  401: 'authentication_error',
  403: 'authorization_error',
  404: 'resource_missing',
  429: 'rate_limit_error',
};

const errorBody = (status: number, message: string) => ({
  object: 'error',
  type: ERROR_TYPES[status] ?? 'server_error',
  message,
  retryable: status === 429 || status >= 500,
});

function refuse(c: Context, status: 400 | 401 | 403 | 404 | 429, message: string): Response {
  return c.json(errorBody(status, message), status);
}

/** A page of the list; the next one is named by an address without a host. */
function list(c: Context, items: object[]): Response {
  const limit = Number(c.req.query('limit')) || 20;
  const after = c.req.query('starting_after');
  const from = after ? items.findIndex((item) => 'id' in item && item.id === after) + 1 : 0;
  const page = items.slice(from, from + limit);
  const last = page.at(-1);
  const next =
    last && 'id' in last && from + limit < items.length
      ? `${c.req.path}?limit=${limit}&starting_after=${encodeURIComponent(String(last.id))}`
      : null;
  return c.json({ object: 'list', items: page, next_page: next, url: c.req.path });
}

function overview(company: Company, { app, currency: own }: RevenueCatProject, currency = own) {
  const day = company.lastDay;
  const lastMonth = company.days.slice(-28);
  const sum = (name: string) =>
    lastMonth.reduce((all, one) => all + (CHARTS[name]?.valueOn(company, app, one) ?? 0), 0);
  const now = (name: string) => CHARTS[name]?.valueOn(company, app, day) ?? 0;
  const rate = usdRate(currency, day) ?? 1;
  const metric = (id: string, name: string, unit: string, period: string, value: number) => ({
    object: 'overview_metric',
    id,
    name,
    description: `${name} of ${app.name}`,
    unit,
    period,
    value: unit === '$' ? Number((value * rate).toFixed(2)) : value,
    last_updated_at: Date.parse(`${day}T23:59:00Z`),
    last_updated_at_iso8601: `${day}T23:59:00Z`,
  });
  return {
    object: 'overview_metrics',
    metrics: [
      metric('active_trials', 'Active Trials', '#', 'P0D', now('trials')),
      metric('active_subscriptions', 'Active Subscriptions', '#', 'P0D', now('actives')),
      metric('mrr', 'MRR', '$', 'P28D', now('mrr')),
      metric('revenue', 'Revenue', '$', 'P28D', sum('revenue')),
      metric('new_customers', 'New Customers', '#', 'P28D', sum('customers_new')),
      // Whoever came within the month, and those who pay.
      metric('active_users', 'Active Users', '#', 'P28D', sum('customers_new') + now('actives')),
    ],
  };
}

type ChartValue = {
  cohort: number;
  measure: number;
  segment?: number;
  value: number;
  incomplete?: boolean;
};

/** So long a trial runs before anybody knows what comes of it. */
const TRIAL_DAYS = 7;

/** The part of its revenue that the day that has begun has brought so far. */
const SO_FAR = 0.3;

/** How a chart's days are put together, by the ids of its options: the first day of the period. */
const RESOLUTIONS: Readonly<Record<string, { name: string; startOf: (day: string) => string }>> = {
  0: { name: 'day', startOf: (day) => day },
  1: { name: 'week', startOf: (day) => addDays(day, -((new Date(day).getUTCDay() + 6) % 7)) },
  2: { name: 'month', startOf: (day) => `${day.slice(0, 7)}-01` },
};

/** The part of the revenue that is asked for; null for what the chart can't select. */
function revenueShare(chartName: string, selectors: string | undefined): number | null {
  if (selectors === undefined) return 1;
  const { revenue_type: type, ...others } = parseRecord(selectors) ?? { unknown: true };
  const isKnown = chartName === 'revenue' && Object.keys(others).length === 0;
  return (isKnown && REVENUE_TYPES[String(type)]) || null;
}

function chart(c: Context, company: Company, project: RevenueCatProject): Response {
  const { app } = project;
  const chartName = c.req.param('chart') ?? '';
  const known = CHARTS[chartName];
  if (!known) return refuse(c, 404, 'The chart does not exist.');
  const segment = c.req.query('segment');
  if (segment && !Object.hasOwn(ATTRIBUTION_SEGMENTS, segment)) {
    return refuse(c, 400, `The chart can't be segmented by ${segment}.`);
  }
  const resolution = RESOLUTIONS[c.req.query('resolution') ?? '0'];
  if (!resolution) return refuse(c, 400, 'The resolution is none of those in the chart options.');
  const share = revenueShare(chartName, c.req.query('selectors'));
  if (!share) return refuse(c, 400, 'The selectors are none of those in the chart options.');
  const currency = c.req.query('currency') ?? project.currency;
  if (!usdRate(currency, company.lastDay)) return refuse(c, 400, 'The currency is not supported.');

  const from = c.req.query('start_date') ?? company.firstDay;
  const to = c.req.query('end_date') ?? isoDay(Date.now());
  const days = chartDays(company).filter((day) => day >= from && day <= to);
  const periods = [...Map.groupBy(days, resolution.startOf)];
  const inCurrency = (amount: number, day: string) =>
    Number((amount * share * (usdRate(currency, day) ?? 1)).toFixed(2));
  const cohort = (day: string) => Date.parse(`${day}T00:00:00Z`) / 1000;
  const undecided = known === CHARTS.trial_conversion_rate ? company.days.slice(-TRIAL_DAYS) : [];
  const isIncomplete = (own: readonly string[]) =>
    own.some((day) => day > company.lastDay || undecided.includes(day));

  const measures = [known, ...(known.others ?? [])];
  const values: ChartValue[] = [];
  let segments: string[] = [];
  if (segment) {
    const byDay = new Map(days.map((day) => [day, attributedRevenue(company, app, day, segment)]));
    segments = largest([...byDay.values()], Number(c.req.query('limit_num_segments')) || 10);
    for (const [start, own] of periods) {
      segments.forEach((name, place) => {
        const earned = own.map((day) => inCurrency(byDay.get(day)?.get(name) ?? 0, day));
        const value = earned.reduce((sum, amount) => sum + amount, 0);
        const incomplete = isIncomplete(own);
        values.push({ cohort: cohort(start), measure: 0, segment: place, value, incomplete });
      });
    }
  } else {
    for (const [start, own] of periods) {
      const incomplete = isIncomplete(own);
      const soFar = incomplete && chartName === 'revenue' && own.length === 1 ? SO_FAR : 1;
      measures.forEach((one, measure) => {
        const amount = valueIn(one, company, app, own);
        const value = one.unit === '$' ? inCurrency(amount * soFar, own.at(-1) ?? start) : amount;
        values.push({ cohort: cohort(start), measure, value, incomplete });
      });
    }
  }
  const totals: Record<string, number> = {};
  for (const { measure, segment: place = 0, value } of values) {
    const name = segments[place] ?? known.name;
    if (measure === 0) totals[name] = (totals[name] ?? 0) + value;
  }
  return c.json({
    object: 'chart_data',
    display_name: known.name,
    description: `${known.name} of ${app.name}`,
    resolution: resolution.name,
    start_date: cohort(from),
    end_date: cohort(to),
    yaxis_currency: currency,
    // Values name their segment by its place in this list.
    segments: segments.map((name) => ({ id: name, display_name: name })),
    measures: (segment ? [known] : measures).map(({ name, unit }) => ({
      display_name: name,
      unit,
    })),
    summary: { total: totals },
    values,
  });
}

/** The names with most revenue over all days. */
function largest(byDay: readonly ReadonlyMap<string, number>[], count: number): string[] {
  const sums = new Map<string, number>();
  for (const revenue of byDay) {
    for (const [name, amount] of revenue) sums.set(name, (sums.get(name) ?? 0) + amount);
  }
  return [...sums]
    .sort(([, a], [, b]) => b - a)
    .slice(0, count)
    .map(([name]) => name);
}
