/** The calls about one app that the owner's server and the hosted service have in common. */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import {
  ANALYTICS_RANGES,
  type AnalyticsRange,
  FILTER_DIMENSIONS,
  type FilterDimension,
  type ServerApp,
  type SmartLink,
  type SmartLinkInput,
  type SmartLinkStats,
} from '#common/analytics.ts';
import { smartLinkRoutes as links, analyticsViewRoutes as views } from '#common/api/analytics.ts';
import type { Route, SomeRoute } from '#common/api/route.ts';
import { sumOf } from '#common/figures.ts';
import { type Company, campaignsOf } from '../company.ts';
import { count } from '../noise.ts';
import { type Install, installsOf, LINK_CAMPAIGNS, PEOPLE_EACH } from './installs.ts';
import { isWithin, periodsOf } from './periods.ts';
import { liveSnapshot, skanRows, userDetail, usersPage } from './users.ts';
import {
  anomalies,
  breakdown,
  dashboard,
  funnel,
  keyOf,
  ltv,
  retention,
  revenueIn,
} from './views.ts';

export type MeasuredApp = ServerApp & {
  links: SmartLink[];
  /** An app that was only just added has sent nothing yet. */
  isNew: boolean;
};

export type Bindings = { Bindings: HttpBindings };

type Options = {
  company: Company;
  find: (c: Context) => MeasuredApp | undefined;
  reply: (data: unknown) => unknown;
};

export const errorBody = (status: number, message = 'The analytics service failed.') => ({
  error: { code: status === 404 ? 'NOT_FOUND' : `HTTP_${status}`, message },
});

const refuse = (c: Context, status: 400 | 404, message: string) =>
  c.json(errorBody(status, message), status);

export function measuredApp(
  company: Company,
  app: Pick<ServerApp, 'id' | 'name' | 'platform' | 'storeAppId'>,
  { isNew = false } = {},
): MeasuredApp {
  return {
    ...app,
    notifySales: false,
    timeZone: 'Europe/Copenhagen',
    funnel: ['first_open', 'screen:Paywall', 'trial_started', 'trial_converted'],
    publishableKey: `pk_${app.id.replaceAll(/\W/g, '')}_4f1c`,
    links: isNew ? [] : firstLinks(company, app.storeAppId),
    isNew,
  };
}

function firstLinks(company: Company, storeAppId: string | null): SmartLink[] {
  const app = company.apps.find(({ appleId }) => appleId === storeAppId) ?? company.apps[0];
  const iosUrl = `https://apps.apple.com/app/id${app?.appleId}`;
  const [tiktok, instagram, newsletter] = LINK_CAMPAIGNS;
  const link = (slug: string, name: string, campaign: string, rest: Partial<SmartLink>) => ({
    id: `lnk_${slug}`,
    slug,
    name,
    campaign,
    channel: null,
    externalId: null,
    iosUrl,
    androidUrl: null,
    deepLink: null,
    webUrl: null,
    ...rest,
  });
  const ad = campaignsOf(company).find((campaign) => campaign.app === app);
  return [
    link('t8k2f', 'Spring TikTok', tiktok, { channel: 'tiktok_ads', externalId: `18${ad?.id}` }),
    link('bio01', 'Instagram bio', instagram, {
      channel: 'instagram',
      externalId: 'https://www.instagram.com/p/C9tidewatch/',
    }),
    link('news7', 'Newsletter', newsletter, {}),
  ];
}

const isFilter = (dimension: string): dimension is FilterDimension =>
  (FILTER_DIMENSIONS as readonly string[]).includes(dimension);

function matches(install: Install, filter: string): boolean {
  const at = filter.indexOf(':');
  const dimension = filter.slice(0, at);
  return !isFilter(dimension) || (keyOf(install, dimension) ?? '') === filter.slice(at + 1);
}

/** Oldest first. */
function installsOfApp(company: Company, { isNew, platform, storeAppId }: MeasuredApp): Install[] {
  const known = company.apps.find(({ appleId, packageName }) =>
    [appleId, packageName].includes(storeAppId),
  );
  return known && !isNew ? installsOf(company, known, platform) : [];
}

export function linkStats(
  company: Company,
  app: MeasuredApp,
  range: AnalyticsRange,
): SmartLinkStats[] {
  const { period } = periodsOf(range, app.timeZone);
  const installs = installsOfApp(company, app).filter(({ source }) => source === 'smart_link');
  return app.links.map((link) => {
    const brought = installs.filter(({ campaign }) => campaign === link.campaign);
    const fresh = brought.filter(({ firstSeenAt }) => isWithin(period, firstSeenAt));
    const people = fresh.length * PEOPLE_EACH;
    const ios = count(people * 5, `clicks|${link.id}|${range}`);
    const android = Math.round(ios * 0.4);
    const revenue = sumOf(brought.map((install) => revenueIn(period, install)));
    return {
      link,
      clicks: { total: ios + android + Math.round(ios * 0.1), ios, android },
      installs: people,
      revenueUsd: Number((revenue * PEOPLE_EACH).toFixed(2)),
    };
  });
}

const CAMPAIGN = /^[\w.:-]+$/;

/** The place of a route below that of its app. */
export const placeOf = ({ path }: SomeRoute): string => path.replace('/apps/:appId', '');

export function appRoutes({ company, find, reply }: Options): Hono<Bindings> {
  const api = new Hono<Bindings>();

  const view = <Reply>(
    route: Route<{ appId: string }, Reply>,
    answer: (of: {
      app: MeasuredApp;
      installs: Install[];
      settings: MeasuredApp;
      range: AnalyticsRange;
      c: Context;
    }) => Reply | undefined,
  ) =>
    api.get(placeOf(route), (c: Context) => {
      const app = find(c);
      if (!app) return refuse(c, 404, 'There is no such app.');
      const range = (c.req.query('range') ?? '30d') as AnalyticsRange;
      if (!ANALYTICS_RANGES.includes(range)) return refuse(c, 400, `Unknown range ${range}.`);
      const filters = c.req.queries('filter') ?? [];
      const unknown = filters.find((filter) => !isFilter(filter.split(':')[0] ?? ''));
      if (unknown) return refuse(c, 400, `Unknown filter ${unknown}.`);
      const installs = installsOfApp(company, app).filter((install) =>
        filters.every((filter) => matches(install, filter)),
      );
      const answered = answer({ app, installs, settings: app, range, c });
      return answered === undefined
        ? refuse(c, 404, 'There is no such record.')
        : c.json(reply(answered) as object);
    });
  const dimensionOf = (c: Context) => (c.req.query('dim') ?? 'source') as FilterDimension;

  view(views.getDashboard, dashboard);
  view(views.getBreakdown, ({ c, ...query }) => ({ rows: breakdown(query, dimensionOf(c)) }));
  view(views.getLtv, ({ c, ...query }) => ltv(query, dimensionOf(c)));
  view(views.getFunnel, funnel);
  view(views.getRetention, (query) => ({ retention: retention(query) }));
  view(views.listAnomalies, (query) => ({ alerts: anomalies(query) }));
  view(views.getLive, ({ installs }) => liveSnapshot(installs));
  view(views.getSkan, ({ app, range }) => ({ rows: app.isNew ? [] : skanRows(range) }));
  view(views.listUsers, ({ c, ...query }) => {
    const { status = 'all', limit = '25', cursor } = c.req.query();
    return usersPage({ ...query, status, limit: Number(limit), cursor });
  });
  view(views.getUser, ({ app, installs, c }) => {
    const install = installs.find(({ id }) => id === c.req.param('id'));
    return install && userDetail(install, app.links);
  });
  view(links.listLinks, ({ app, range }) => ({ links: linkStats(company, app, range) }));

  const answerAs = <Reply>(_: Route<object, Reply>, c: Context, data: NoInfer<Reply>) =>
    c.json(reply(data) as object);

  const saveLink = async (c: Context) => {
    const app = find(c);
    const id = c.req.param('id');
    const known = app?.links.find((link) => link.id === id);
    if (!app || (id && !known)) return refuse(c, 404, 'There is no such link.');
    const input = await c.req.json<SmartLinkInput>();
    if (!CAMPAIGN.test(input.campaign)) {
      return refuse(c, 400, 'A campaign has only letters, digits, _ . : and -');
    }
    const slug = known?.slug ?? Math.random().toString(36).slice(2, 7);
    const link = { ...known, ...input, id: known?.id ?? `lnk_${slug}`, slug };
    if (known) Object.assign(known, link);
    else app.links.unshift(link);
    return answerAs(links.createLink, c, { link });
  };
  api.post(placeOf(links.createLink), saveLink);
  api.patch(placeOf(links.updateLink), saveLink);
  api.delete(placeOf(links.deleteLink), (c) => {
    const app = find(c);
    if (!app) return refuse(c, 404, 'There is no such link.');
    app.links = app.links.filter(({ id }) => id !== c.req.param('id'));
    return answerAs(links.deleteLink, c, { deleted: true });
  });
  return api;
}
