/** Google Play's publisher interface: reviews with their replies, what is sold, and the store entry. */

import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { addDays } from '#common/days.ts';
import { type Company, type Country, localPrice, type Review, reviewsOf } from './company.ts';
import { type GoogleEnv, googleError, page } from './google-answers.ts';
import {
  type AndroidApp,
  androidApps,
  reviewTime,
  timeOn,
  versionCode,
} from './google-play-reports.ts';

type Listing = {
  language: string;
  title: string;
  shortDescription: string;
  fullDescription: string;
};
type Track = {
  track: string;
  releases: { name: string; versionCodes: string[]; status: string }[];
};
type StoreEntry = { listings: Listing[]; tracks: Track[] };

type PlayApp = {
  app: AndroidApp;
  countries: Country[];
  entry: StoreEntry;
  reviews: Review[];
  replies: Map<string, { text: string; time: number }>;
  /** Google has refused its last update: the owner sends the next changes for review by hand. */
  isRejected: boolean;
};

type PlayStore = {
  apps: Map<string, PlayApp>;
  /** Drafts of a store entry, by the edit's id. An app has one at a time: each new one ends it. */
  edits: Map<string, { app: PlayApp; entry: StoreEntry }>;
};

export function createPlayStore(company: Company): PlayStore {
  const languages = [...new Set(company.countries.map(languageTag))];
  const apps = androidApps(company).map((app): [string, PlayApp] => {
    const reviews = reviewsOf(company, app, 'google');
    const replied = reviews.flatMap(({ id, reply, day }) =>
      reply ? [[id, { text: reply, time: timeOn(addDays(day, 1)) }] as const] : [],
    );
    const listings = languages.map((language) => ({
      language,
      title: app.name,
      shortDescription: app.subtitle,
      fullDescription: `${app.name}: ${app.subtitle}. Made by ${company.name}.`,
    }));
    const release = {
      name: app.version,
      versionCodes: [String(versionCode(app.version))],
      status: 'completed',
    };
    const tracks = ['production', 'beta'].map((track) => ({ track, releases: [release] }));
    const entry = { listings, tracks };
    const { countries } = company;
    const replies = new Map(replied);
    return [app.packageName, { app, countries, entry, reviews, replies, isRejected: false }];
  });
  return { apps: new Map(apps), edits: new Map() };
}

const languageTag = (country: Country) => `${country.language}-${country.code}`;

/** Google gives no more of the live list; the monthly files have the rest. */
const LIVE_REVIEW_DAYS = 7;
const TEXT_LIMITS = { title: 30, shortDescription: 80, fullDescription: 4000 } as const;

const COMMIT_REFUSALS = {
  false:
    'Changes cannot be sent for review automatically. Please set the query parameter changesNotSentForReview to true. Once committed, the changes in this edit can be sent for review from the Google Play Console UI.',
  true: 'Changes are sent for review automatically. The query parameter changesNotSentForReview must not be set.',
};

export function publisher({ apps, edits }: PlayStore): Hono<GoogleEnv> {
  const routes = new Hono<GoogleEnv>();
  const appOf = (c: Context) => apps.get(c.req.param('package') ?? '');
  const noPackage = (c: Context) =>
    googleError(c, 404, `Package not found: ${c.req.param('package')}.`);
  const draftOf = (c: Context) => edits.get(c.req.param('edit') ?? '')?.entry;
  const endedEdit = (c: Context) => googleError(c, 400, 'This Edit has been deleted.');
  const endEdits = (app: PlayApp) => {
    for (const [id, edit] of edits) if (edit.app === app) edits.delete(id);
  };

  routes.get('/:package/reviews', (c) => {
    const app = appOf(c);
    if (!app) return noPackage(c);
    const since = Date.now() - LIVE_REVIEW_DAYS * 86_400_000;
    const live = app.reviews.filter((review) => reviewTime(review) >= since);
    const { items, nextPageToken } = page(live, c.req.query('maxResults'), c.req.query('token'));
    return c.json({
      reviews: items.map((review) => reviewBody(app, review)),
      ...(nextPageToken ? { tokenPagination: { nextPageToken } } : {}),
    });
  });

  routes.get('/:package/reviews/:review', (c) => {
    const app = appOf(c);
    const review = app?.reviews.find((one) => one.id === c.req.param('review'));
    if (!app || !review) return googleError(c, 404, 'Review not found.');
    return c.json(reviewBody(app, review));
  });

  routes.post('/:package/reviews/:call', async (c) => {
    const app = appOf(c);
    const id = c.req.param('call').replace(/:reply$/, '');
    if (!app?.reviews.some((one) => one.id === id)) return googleError(c, 404, 'Review not found.');
    const { replyText } = await c.req.json<{ replyText?: string }>();
    if (!replyText || replyText.length > 350) {
      return googleError(c, 400, 'The reply must have 1 to 350 characters.');
    }
    const time = Date.now();
    app.replies.set(id, { text: replyText, time });
    return c.json({ result: { replyText, lastEdited: timestamp(time) } });
  });

  routes.get('/:package/subscriptions', (c) => {
    const app = appOf(c);
    if (!app) return noPackage(c);
    const sold = app.app.products.filter((product) => product.period);
    const found = page(sold, c.req.query('pageSize'), c.req.query('pageToken'));
    const subscriptions = found.items.map((product) => ({
      packageName: app.app.packageName,
      productId: product.sku,
      listings: [{ languageCode: 'en-US', title: product.name }],
      basePlans: [
        {
          basePlanId: product.period,
          state: 'ACTIVE',
          autoRenewingBasePlanType: {
            billingPeriodDuration: product.period === 'year' ? 'P1Y' : 'P1M',
          },
          regionalConfigs: app.countries.map((country) => ({
            regionCode: country.code,
            newSubscriberAvailability: true,
            price: moneyBody(localPrice(product, country).price, country.currency),
          })),
        },
      ],
    }));
    return c.json({ subscriptions, nextPageToken: found.nextPageToken });
  });

  routes.get('/:package/subscriptions/:product/basePlans/:plan/offers', (c) => {
    const app = appOf(c);
    if (!app) return noPackage(c);
    const offered = app.app.products.filter(
      (product) => product.sku === c.req.param('product') && product.hasTrial,
    );
    return c.json({
      subscriptionOffers: offered.map((product) => ({
        packageName: app.app.packageName,
        productId: product.sku,
        basePlanId: product.period,
        offerId: 'free-week',
        state: 'ACTIVE',
        phases: [
          {
            recurrenceCount: 1,
            duration: 'P7D',
            regionalConfigs: app.countries.map(({ code }) => ({ regionCode: code, free: {} })),
          },
        ],
      })),
    });
  });

  routes.get('/:package/oneTimeProducts', (c) => {
    const app = appOf(c);
    if (!app) return noPackage(c);
    const sold = app.app.products.filter((product) => !product.period);
    const found = page(sold, c.req.query('pageSize'), c.req.query('pageToken'));
    const oneTimeProducts = found.items.map((product) => ({
      packageName: app.app.packageName,
      productId: product.sku,
      listings: [{ languageCode: 'en-US', title: product.name }],
      purchaseOptions: [
        {
          purchaseOptionId: 'buy',
          state: 'ACTIVE',
          buyOption: { legacyCompatible: true },
          regionalPricingAndAvailabilityConfigs: app.countries.map((country) => ({
            regionCode: country.code,
            availability: 'AVAILABLE',
            price: moneyBody(localPrice(product, country).price, country.currency),
          })),
        },
      ],
    }));
    return c.json({ oneTimeProducts, nextPageToken: found.nextPageToken });
  });

  routes.get('/:package/tracks/:track/releases', (c) => {
    const track = appOf(c)?.entry.tracks.find((one) => one.track === c.req.param('track'));
    if (!track) return googleError(c, 404, 'Track not found.');
    return c.json({ releases: track.releases });
  });

  routes.post('/:package/edits', (c) => {
    const app = appOf(c);
    if (!app) return noPackage(c);
    const id = randomUUID();
    endEdits(app);
    edits.set(id, { app, entry: structuredClone(app.entry) });
    return c.json(editBody(id));
  });

  routes.post('/:package/edits/:call', (c) => {
    const [id = '', verb] = c.req.param('call').split(':');
    const app = appOf(c);
    const draft = edits.get(id);
    if (!app || !draft) return endedEdit(c);
    if (verb === 'commit') {
      const isHeldBack = c.req.query('changesNotSentForReview') === 'true';
      if (app.isRejected !== isHeldBack)
        return googleError(c, 400, COMMIT_REFUSALS[`${isHeldBack}`]);
      app.entry = draft.entry;
      endEdits(app);
    }
    return c.json(editBody(id));
  });

  routes.delete('/:package/edits/:edit', (c) =>
    edits.delete(c.req.param('edit')) ? c.body(null, 204) : endedEdit(c),
  );

  routes.get('/:package/edits/:edit/:kind{listings|tracks}', (c) => {
    const draft = draftOf(c);
    const kind = c.req.param('kind') as keyof StoreEntry;
    return draft
      ? c.json({ kind: `androidpublisher#${kind}ListResponse`, [kind]: draft[kind] })
      : endedEdit(c);
  });

  routes.on(
    ['GET', 'PUT', 'PATCH', 'DELETE'],
    '/:package/edits/:edit/:kind{listings|tracks}/:name',
    async (c) => {
      const draft = draftOf(c);
      const name = c.req.param('name');
      const kind = c.req.param('kind') as keyof StoreEntry;
      if (!draft) return endedEdit(c);
      const members: (Listing | Track)[] = draft[kind];
      const at = members.findIndex(
        (one) => ('language' in one ? one.language : one.track) === name,
      );
      if (c.req.method === 'GET') {
        return at >= 0 ? c.json(members[at]) : googleError(c, 404, `Not found: ${name}.`);
      }
      if (c.req.method === 'DELETE') {
        if (at >= 0) members.splice(at, 1);
        return c.body(null, 204);
      }
      const change = await c.req.json<Record<string, unknown>>();
      const tooLong = Object.entries(TEXT_LIMITS).find(
        ([field, limit]) => String(change[field] ?? '').length > limit,
      );
      if (tooLong)
        return googleError(c, 400, `${tooLong[0]} has more than ${tooLong[1]} characters.`);
      const key = kind === 'listings' ? 'language' : 'track';
      const changed = { ...members[at], ...change, [key]: name } as Listing & Track;
      members.splice(at >= 0 ? at : members.length, 1, changed);
      return c.json(changed);
    },
  );
  return routes;
}

function reviewBody({ replies }: PlayApp, review: Review) {
  const reply = replies.get(review.id);
  const userComment = {
    text: `\t${review.text}`,
    lastModified: timestamp(reviewTime(review)),
    starRating: review.rating,
    reviewerLanguage: review.country.language,
    device: 'pixel9',
    appVersionCode: versionCode(review.version),
    appVersionName: review.version,
  };
  const developerComment = reply && { text: reply.text, lastModified: timestamp(reply.time) };
  return {
    reviewId: review.id,
    authorName: review.author,
    comments: [{ userComment }, ...(developerComment ? [{ developerComment }] : [])],
  };
}

const timestamp = (time: number) => ({ seconds: String(Math.floor(time / 1000)), nanos: 0 });

const editBody = (id: string) => ({
  id,
  expiryTimeSeconds: String(Math.floor(Date.now() / 1000) + 3600),
});

const moneyBody = (amount: number, currencyCode: string) => ({
  currencyCode,
  units: String(Math.trunc(amount)),
  nanos: Math.round((amount % 1) * 1e9),
});
