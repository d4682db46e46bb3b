/** What an App Store Connect account holds, and the requests that read and change it. */

import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { addDays } from '#common/days.ts';
import { refuse } from './app-store-errors.ts';
import { commitScreenshot, reserveScreenshot } from './app-store-screenshots.ts';
import { addLiveVersion, addNextVersion, prepareVersion, refusalOf } from './app-store-versions.ts';
import { type Company, type CompanyApp, type Review, reviewsOf, searchTermsOf } from './company.ts';

export type Attributes = Record<string, unknown>;
export type Reference = { type: string; id: string };
export type Resource = Reference & {
  attributes: Attributes;
  relationships: Record<string, { data: Reference | null }>;
};

/** The body of a request that creates or changes a resource. */
type Written = { data: Partial<Resource> & { attributes: Attributes } };

export type ResourceStore = {
  add: (type: string, attributes: Attributes, parent?: Reference, id?: string) => Resource;
  get: (type: string, id: string) => Resource | undefined;
  /** In the order in which they were added. */
  childrenOf: (parent: Reference, type: string) => Resource[];
  all: (type: string) => Resource[];
  remove: (resource: Reference) => void;
};

/** Each resource belongs to at most one other, under that one's singular name. */
function createResourceStore(): ResourceStore {
  const byType = new Map<string, Map<string, Resource>>();
  const children = new Map<string, Set<Resource>>();
  const placeOf = (parent: Reference, type: string) => `${parent.type}/${parent.id}/${type}`;
  const parentOf = (resource: Resource) => Object.values(resource.relationships)[0]?.data;
  const get = (type: string, id: string) => byType.get(type)?.get(id);
  return {
    get,
    add(type, attributes, parent, id = randomUUID()) {
      const relationships = parent
        ? { [parent.type.replace(/s$/, '')]: { data: { type: parent.type, id: parent.id } } }
        : {};
      const resource: Resource = { type, id, attributes, relationships };
      byType.getOrInsertComputed(type, () => new Map()).set(id, resource);
      if (parent) {
        children.getOrInsertComputed(placeOf(parent, type), () => new Set()).add(resource);
      }
      return resource;
    },
    childrenOf: (parent, type) => [...(children.get(placeOf(parent, type)) ?? [])],
    all: (type) => [...(byType.get(type)?.values() ?? [])],
    remove({ type, id }) {
      const resource = get(type, id);
      const parent = resource && parentOf(resource);
      if (resource && parent) children.get(placeOf(parent, type))?.delete(resource);
      byType.get(type)?.delete(id);
    },
  };
}

/** The account as it is before anything was asked of it. */
export function createAccount(company: Company): ResourceStore {
  const resources = createResourceStore();
  for (const app of company.apps) addApp(resources, company, app);
  return resources;
}

function addApp(resources: ResourceStore, company: Company, app: CompanyApp): void {
  const { name, subtitle, bundleId, sku, appleId, version } = app;
  const locale = 'en-US';
  const website = 'https://lanternrow.example';
  const attributes = { name, bundleId, sku, primaryLocale: locale };
  const resource = resources.add('apps', attributes, undefined, appleId);
  const day = app.badFrom ?? company.firstDay;
  const released = { versionString: version, createdDate: `${day}T09:00:00-07:00` };
  addLiveVersion(resources, resource, released, {
    info: { locale, name, subtitle, privacyPolicyUrl: `${website}/privacy` },
    version: {
      locale,
      description: `${name}: ${subtitle.toLowerCase()}.`,
      keywords: searchTermsOf(app).slice(0, 4).join(','),
      promotionalText: null,
      whatsNew: 'Small improvements.',
      supportUrl: `${website}/support`,
    },
  });
  if (app.index % 3 === 1) addNextVersion(resources, resource, app);
  addProducts(resources, company, resource, app);
  for (const review of reviewsOf(company, app, 'apple')) addReview(resources, resource, review);
}

const PERIOD_CODES = { month: 'ONE_MONTH', year: 'ONE_YEAR' } as const;

function addProducts(
  resources: ResourceStore,
  company: Company,
  app: Resource,
  { name, products }: CompanyApp,
): void {
  const group = resources.add('subscriptionGroups', { referenceName: name }, app);
  for (const product of products) {
    const attributes = { name: product.name, productId: product.id, state: 'APPROVED' };
    if (!product.period) {
      const purchase = { ...attributes, inAppPurchaseType: 'NON_CONSUMABLE' };
      resources.add('inAppPurchases', purchase, app, product.appleId);
      continue;
    }
    const subscriptionPeriod = PERIOD_CODES[product.period];
    const plan = resources.add(
      'subscriptions',
      { ...attributes, subscriptionPeriod },
      group,
      product.appleId,
    );
    for (const { alpha3: territory } of product.hasTrial ? company.countries : []) {
      const offer = {
        offerMode: 'FREE_TRIAL',
        duration: 'ONE_WEEK',
        numberOfPeriods: 1,
        territory,
      };
      resources.add('subscriptionIntroductoryOffers', { ...offer, endDate: null }, plan);
    }
    // It was a dollar cheaper until the company's first day.
    for (const startDate of [null, company.firstDay]) {
      const price = resources.add('subscriptionPrices', { startDate, territory: 'USA' }, plan);
      const customerPrice = String(product.usdPrice - (startDate ? 0 : 1));
      resources.add('subscriptionPricePoints', { customerPrice }, price);
    }
  }
}

function addReview(resources: ResourceStore, app: Resource, review: Review): void {
  const resource = resources.add(
    'customerReviews',
    {
      rating: review.rating,
      title: review.title,
      body: review.text,
      reviewerNickname: review.author,
      createdDate: review.writtenAt,
      territory: review.country.alpha3,
    },
    app,
    review.id,
  );
  if (review.reply !== null) {
    const lastModifiedDate = `${review.day}T17:40:00-07:00`;
    const attributes = { responseBody: review.reply, state: 'PUBLISHED', lastModifiedDate };
    resources.add('customerReviewResponses', attributes, resource);
  }
}

const ANALYTICS_REPORTS = [
  ['App Downloads Standard', 'COMMERCE'],
  ['App Store Discovery and Engagement Detailed', 'APP_STORE_ENGAGEMENT'],
  ['App Store Discovery and Engagement Standard', 'APP_STORE_ENGAGEMENT'],
  ['App Store Web Preview Engagement Standard', 'APP_STORE_ENGAGEMENT'],
] as const;

/** So long each day's file can be had. */
const DAYS_KEPT = 35;

/** A new request has its reports at once, where the real service takes a day or two. */
function addAnalyticsReports(
  resources: ResourceStore,
  company: Company,
  request: Resource,
  fileAddress: FileAddress,
): void {
  const appId = request.relationships.app?.data?.id ?? '';
  for (const [name, category] of ANALYTICS_REPORTS) {
    const report = resources.add('analyticsReports', { name, category }, request);
    if (name !== 'App Store Discovery and Engagement Standard') continue;
    for (const day of company.days.slice(-DAYS_KEPT)) {
      const processingDate = addDays(day, 1);
      const attributes = { granularity: 'DAILY', processingDate };
      const instance = resources.add('analyticsReportInstances', attributes, report);
      for (const part of [1, 2]) {
        const url = fileAddress(appId, processingDate, part);
        resources.add('analyticsReportSegments', { url }, instance);
      }
    }
  }
}

/** Where a relation's name isn't the type of its resources. */
const RELATION_TYPES: Record<string, string> = {
  reports: 'analyticsReports',
  instances: 'analyticsReportInstances',
  segments: 'analyticsReportSegments',
  inAppPurchasesV2: 'inAppPurchases',
  appStoreVersionExperimentsV2: 'appStoreVersionExperiments',
  introductoryOffers: 'subscriptionIntroductoryOffers',
  prices: 'subscriptionPrices',
};

/** Resources that name the one below them, which comes along when it is asked for. */
const COMPANIONS: Record<string, { relation: string; type: string }> = {
  customerReviews: { relation: 'response', type: 'customerReviewResponses' },
  subscriptionPrices: { relation: 'subscriptionPricePoint', type: 'subscriptionPricePoints' },
};

/** What the service itself adds to a new resource. */
const NEW_ATTRIBUTES: Record<string, () => Attributes> = {
  appStoreVersions: () => ({
    appStoreState: 'PREPARE_FOR_SUBMISSION',
    createdDate: new Date().toISOString(),
  }),
  appInfoLocalizations: () => ({}),
  appStoreVersionLocalizations: () => ({}),
  appStoreVersionExperiments: () => ({ state: 'PREPARE_FOR_SUBMISSION', reviewRequired: true }),
  appStoreVersionExperimentTreatments: () => ({}),
  appStoreVersionExperimentTreatmentLocalizations: () => ({}),
  appScreenshotSets: () => ({}),
  appScreenshots: () => ({}),
  analyticsReportRequests: () => ({ stoppedDueToInactivity: false }),
  customerReviewResponses: () => ({
    state: 'PENDING_PUBLISH',
    lastModifiedDate: new Date().toISOString(),
  }),
};

/** Where a resource of this type names its parent otherwise than by its singular name. */
const PARENT_RELATIONS: Record<string, string> = {
  appStoreVersionExperimentTreatments: 'appStoreVersionExperimentV2',
};

/** Lies in version 2 of the interface, and nothing else does. */
const OF_VERSION_2 = 'appStoreVersionExperiments';

type FileAddress = (appId: string, day: string, part: number) => string;

export function resourceRoutes(
  resources: ResourceStore,
  company: Company,
  fileAddress: FileAddress,
  address: () => string,
): Hono {
  const routes = new Hono();
  routes.use('/:type/*', (c, next) => {
    const isOfVersion2 = c.req.param('type') === OF_VERSION_2;
    return c.req.path.startsWith('/v2/') === isOfVersion2 ? next() : Promise.resolve(c.notFound());
  });
  routes.get('/apps', (c) => listDocument(c, resources, resources.all('apps')));
  routes.get('/:type/:id', (c) => {
    const resource = resources.get(c.req.param('type'), c.req.param('id'));
    return resource ? singleDocument(c, resources, resource) : refuse(c, 404, noResource(c));
  });
  routes.get('/:type/:id/:relation', (c) => {
    const { type, id, relation } = c.req.param();
    const parent = resources.get(type, id);
    if (!parent) return refuse(c, 404, noResource(c));
    const children = resources.childrenOf(parent, RELATION_TYPES[relation] ?? relation);
    return listDocument(c, resources, children);
  });
  routes.post('/:type', async (c) => {
    const type = c.req.param('type');
    const { data }: Written = await c.req.json();
    const [relation, related] = Object.entries(data.relationships ?? {})[0] ?? [];
    const parent = related?.data && resources.get(related.data.type, related.data.id);
    if (related?.data && !parent) {
      return refuse(c, 409, `${related.data.type} with id ${related.data.id} cannot be found`);
    }
    const added = NEW_ATTRIBUTES[type]?.();
    if (!added || data.type !== type || !parent) return refuse(c, 409, noResource(c));
    if (relation !== (PARENT_RELATIONS[type] ?? relation)) {
      return refuse(c, 409, `'${relation}' is not a relationship on the resource '${type}'`);
    }
    if (isTaken(resources, parent, type, data.attributes)) return refuse(c, 409);
    const refusal = refusalOf(resources, { type, attributes: data.attributes, parent });
    if (refusal) return refuse(c, 409, refusal);
    if (type === 'customerReviewResponses') {
      // A new one overwrites it.
      for (const earlier of resources.childrenOf(parent, type)) resources.remove(earlier);
    }
    const resource = resources.add(type, { ...data.attributes, ...added }, parent);
    if (type === 'appStoreVersions') prepareVersion(resources, parent, resource);
    if (type === 'appScreenshots') reserveScreenshot(address(), resource);
    if (type === 'analyticsReportRequests') {
      addAnalyticsReports(resources, company, resource, fileAddress);
    }
    return singleDocument(c, resources, resource, 201);
  });
  routes.patch('/:type/:id', async (c) => {
    const { type, id } = c.req.param();
    const { data }: Written = await c.req.json();
    const resource = resources.get(type, id);
    if (!resource) return refuse(c, 404, noResource(c));
    if (data.type !== type || data.id !== id) return refuse(c, 409, 'The ids do not match.');
    const above = Object.values(resource.relationships)[0]?.data;
    const parent = above ? resources.get(above.type, above.id) : undefined;
    const { attributes } = data;
    const refusal = refusalOf(resources, { type, attributes, parent, changed: resource });
    if (refusal) return refuse(c, 409, refusal);
    Object.assign(resource.attributes, attributes);
    if (type === 'appScreenshots') commitScreenshot(resource);
    return singleDocument(c, resources, resource);
  });
  routes.delete('/:type/:id', (c) => {
    const resource = resources.get(c.req.param('type'), c.req.param('id'));
    if (!resource) return refuse(c, 404, noResource(c));
    resources.remove(resource);
    return c.body(null, 204);
  });
  return routes;
}

const noResource = (c: Context) => `There is no resource of type and id '${c.req.path.slice(4)}'`;

/** One running analytics request of each kind an app, one text a locale. */
function isTaken(
  resources: ResourceStore,
  parent: Resource,
  type: string,
  attributes: Attributes,
): boolean {
  return resources.childrenOf(parent, type).some(({ attributes: existing }) => {
    if (type === 'analyticsReportRequests') {
      return existing.accessType === attributes.accessType && !existing.stoppedDueToInactivity;
    }
    const key = type === 'appStoreVersions' ? 'versionString' : 'locale';
    return attributes[key] !== undefined && existing[key] === attributes[key];
  });
}

function listDocument(c: Context, resources: ResourceStore, all: Resource[]): Response {
  const query = new URL(c.req.url).searchParams;
  const limit = Number(query.get('limit') ?? 50);
  if (!Number.isInteger(limit) || limit < 1 || limit > 200) {
    return refuse(c, 400, `'${query.get('limit')}' is not a valid value for 'limit'.`);
  }
  const filters = [...query].flatMap(([name, value]) => {
    const attribute = /^filter\[(\w+)\]$/.exec(name)?.[1];
    return attribute ? [{ attribute, values: value.split(',') }] : [];
  });
  const found = all.filter((resource) =>
    filters.every(({ attribute, values }) =>
      values.includes(String(resource.attributes[attribute])),
    ),
  );
  const sort = query.get('sort');
  if (sort) {
    const key = sort.replace(/^-/, '');
    const order = sort.startsWith('-') ? -1 : 1;
    found.sort(
      (a, b) => order * String(a.attributes[key]).localeCompare(String(b.attributes[key])),
    );
  }
  const from = Number(Buffer.from(query.get('cursor') ?? '', 'base64url').toString() || 0);
  const page = found.slice(from, from + limit);
  const next = new URL(c.req.url);
  next.searchParams.set('cursor', Buffer.from(String(from + limit)).toString('base64url'));
  return c.json({
    data: page.map((resource) => shown(c, resources, resource)),
    ...included(c, resources, page),
    links: { self: c.req.url, ...(from + limit < found.length && { next: next.href }) },
    meta: { paging: { total: found.length, limit } },
  });
}

function singleDocument(
  c: Context,
  resources: ResourceStore,
  resource: Resource,
  status: 200 | 201 = 200,
): Response {
  const data = shown(c, resources, resource);
  const document = { data, ...included(c, resources, [resource]), links: { self: c.req.url } };
  return c.json(document, status);
}

/** Only the fields that were asked for. */
function shown(c: Context, resources: ResourceStore, resource: Resource): Resource {
  const fields = c.req.query(`fields[${resource.type}]`)?.split(',');
  const entries = Object.entries(resource.attributes);
  const attributes = Object.fromEntries(
    fields ? entries.filter(([name]) => fields.includes(name)) : entries,
  );
  const companion = COMPANIONS[resource.type];
  if (!companion) return { ...resource, attributes };
  const found = resources.childrenOf(resource, companion.type)[0];
  const data = found ? { type: found.type, id: found.id } : null;
  return { ...resource, attributes, relationships: { [companion.relation]: { data } } };
}

function included(c: Context, resources: ResourceStore, of: Resource[]) {
  const companion = COMPANIONS[of[0]?.type ?? ''];
  if (!companion || c.req.query('include') !== companion.relation) return {};
  const found = of.flatMap((one) => resources.childrenOf(one, companion.type));
  return { included: found.map((one) => shown(c, resources, one)) };
}
