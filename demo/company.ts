/**
 * The made-up company behind all made-up outside services: its apps, sales, subscribers, listings,
 * reviews and campaigns.
 *
 * Every figure is a function of what it belongs to (app, day, country, …), so the same day has the
 * same figures at every run, in every service, and a test can add up what a sync must have stored.
 */

import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import { between, count, noise } from './noise.ts';
import { type Country, WORLD } from './world.ts';

export type { Country } from './world.ts';
export { usdRate } from './world.ts';

type CompanyOptions = {
  apps?: number;
  countries?: number;
  days?: number;
  /** How many write about an app where and when anybody does. */
  reviewers?: number;
  /** How often it has begun its campaigns on Meta and TikTok anew. */
  adRounds?: number;
  /** Written of each app, beside a few of the last days. */
  posts?: number;
  /** The first app's last update crashes: downloads halve, subscribers leave and reviews are angry. */
  hasBadWeek?: boolean;
};

export type Product = {
  id: string;
  sku: string;
  /** The id that the App Store gives it. */
  appleId: string;
  name: string;
  usdPrice: number;
  period: 'month' | 'year' | null;
  hasTrial: boolean;
};

export type CompanyApp = {
  /** Its place in the company, from 0. */
  index: number;
  name: string;
  subtitle: string;
  category: string;
  appleId: string;
  sku: string;
  bundleId: string;
  /** Null for an app that isn't on Google Play. */
  packageName: string | null;
  iconUrl: string;
  version: string;
  averageRating: number;
  ratingsCount: number;
  products: Product[];
  /** How large the app is beside the others. */
  size: number;
  /** The first day of its bad week. */
  badFrom: string | null;
};

export type Company = {
  name: string;
  owner: string;
  ownerEmail: string;
  vendorNumber: string;
  apps: CompanyApp[];
  countries: Country[];
  reviewers: number;
  adRounds: number;
  posts: number;
  firstDay: string;
  /** Yesterday: today's reports don't exist yet. */
  lastDay: string;
  days: string[];
};

export function createCompany(options: CompanyOptions = {}): Company {
  const { apps = 3, countries = 12, days = 730, reviewers = 1, adRounds = 1 } = options;
  const { posts = 0, hasBadWeek = false } = options;
  const firstDay = isoDaysAgo(days);
  const lastDay = isoDaysAgo(1);
  return {
    name: 'Lantern Row',
    owner: 'Maya Holm',
    ownerEmail: 'maya@lanternrow.example',
    vendorNumber: '85204417',
    apps: Array.from({ length: apps }, (_, index) => ({
      ...makeApp(index),
      badFrom: hasBadWeek && index === 0 ? isoDaysAgo(7) : null,
    })),
    countries: WORLD.slice(0, countries),
    reviewers,
    adRounds,
    posts,
    firstDay,
    lastDay,
    days: daysBetween(firstDay, lastDay),
  };
}

const NAMED_APPS = [
  { name: 'Tidewatch', subtitle: 'Tides, swell and wind', category: 'Weather', android: true },
  { name: 'Pocket Orchard', subtitle: 'Plant care made calm', category: 'Lifestyle' },
  { name: 'Lantern Notes', subtitle: 'Write it down, find it', category: 'Productivity' },
];
const FIRST_WORDS = [
  ...['Amber', 'Copper', 'Juniper', 'Marble', 'Nimble', 'Paper', 'Quiet', 'Velvet', 'Willow'],
];
const SECOND_WORDS = ['Compass', 'Ledger', 'Market', 'Metronome', 'Recipe', 'Runner', 'Studio'];

function makeApp(index: number): Omit<CompanyApp, 'badFrom'> {
  const named = NAMED_APPS[index] ?? {
    name: `${FIRST_WORDS[index % FIRST_WORDS.length]} ${SECOND_WORDS[index % SECOND_WORDS.length]}`,
    subtitle: 'A small tool that does one thing',
    category: 'Utilities',
    android: index % 3 === 0,
  };
  const slug = named.name.toLowerCase().replaceAll(' ', '');
  const appleId = String(1_600_204_000 + index * 7_919);
  const product = (
    place: number,
    name: string,
    usdPrice: number,
    period: Product['period'],
  ): Product => ({
    id: `${slug}.${name.toLowerCase()}`,
    sku: `${slug}.${name.toLowerCase()}`,
    appleId: String(Number(appleId) + place),
    name: `${named.name} ${name}`,
    usdPrice,
    period,
    hasTrial: period === 'year',
  });
  return {
    index,
    name: named.name,
    subtitle: named.subtitle,
    category: named.category,
    appleId,
    sku: `LR-${index + 1}`,
    bundleId: `com.lanternrow.${slug}`,
    packageName: named.android ? `com.lanternrow.${slug}` : null,
    iconUrl: iconOf(named.name, index),
    version: `${2 + (index % 3)}.${index + 1}.0`,
    averageRating: Number((4.2 + 0.1 * (index % 7)).toFixed(1)),
    ratingsCount: 18_400 - (index % 12) * 1_350,
    products: [
      product(1, 'Monthly', 4.99, 'month'),
      product(2, 'Yearly', 29.99, 'year'),
      product(3, 'Lifetime', 59.99, null),
    ],
    size: 1 / (1 + index * 0.6),
  };
}

export function iconOf(name: string, index: number): string {
  const hue = (205 + index * 67) % 360;
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="512" height="512">' +
    `<defs><linearGradient id="g" x2="1" y2="1"><stop stop-color="hsl(${hue} 70% 55%)"/>` +
    `<stop offset="1" stop-color="hsl(${(hue + 40) % 360} 65% 35%)"/></linearGradient></defs>` +
    '<rect width="512" height="512" fill="url(#g)"/><text x="256" y="345" font-size="260" ' +
    `font-family="sans-serif" font-weight="700" fill="#fff" text-anchor="middle">${name[0]}</text></svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

/** What is left of an app's usual day. */
export const moodOf = ({ badFrom }: CompanyApp, day: string): number =>
  badFrom && day >= badFrom ? 0.45 : 1;

/** Weekends are better, the year has a summer, and the company grows slowly. */
function demand(app: CompanyApp, day: string): number {
  const time = Date.parse(`${day}T00:00:00Z`) / 86_400_000;
  const week = [1.16, 0.92, 0.9, 0.93, 0.96, 1.05, 1.22][(time + 4) % 7] ?? 1;
  const year = 1 + 0.18 * Math.sin(((time - 110) / 365.25) * 2 * Math.PI);
  const growth = 1 + (time - 19_700) * 0.0006;
  return app.size * week * year * moodOf(app, day) * Math.max(growth, 0.2);
}

type StoreDay = {
  impressions: number;
  impressionsUnique: number;
  pageViews: number;
  pageViewsUnique: number;
  downloads: number;
  redownloads: number;
  updates: number;
  /** Buyers of each one-time product, by its place in `app.products`. */
  oneTimePurchases: number[];
};

/** One app in one country's App Store on one day. */
export function storeDay(app: CompanyApp, country: Country, day: string): StoreDay {
  const level = demand(app, day) * country.weight;
  const key = `${app.index}|${country.code}|${day}`;
  const impressions = count(level * 24_000, `${key}|impressions`);
  const pageViews = Math.round(impressions * between(0.11, 0.16, `${key}|views`));
  const downloads = Math.round(pageViews * between(0.24, 0.34, `${key}|downloads`));
  return {
    impressions,
    impressionsUnique: Math.round(impressions * 0.71),
    pageViews,
    pageViewsUnique: Math.round(pageViews * 0.83),
    downloads,
    redownloads: Math.round(downloads * 0.22),
    updates: count(level * 3_000, `${key}|updates`),
    oneTimePurchases: app.products.map((product) =>
      product.period ? 0 : Math.round(downloads * between(0.002, 0.011, `${key}|${product.id}`)),
    ),
  };
}

/** Where App Store visits come from, as shares that add up to 1. */
const VISIT_SOURCES = [
  { source: 'App Store search', share: 0.62 },
  { source: 'App Store browse', share: 0.21 },
  { source: 'Web referrer', share: 0.11 },
  { source: 'App referrer', share: 0.06 },
] as const;

type Visits = Pick<StoreDay, 'impressions' | 'impressionsUnique' | 'pageViews' | 'pageViewsUnique'>;

/** The day's visits by their source; they add up to the day's. */
export function visitsBySource(day: StoreDay): (Visits & { source: string })[] {
  const rest = { ...day };
  return VISIT_SOURCES.map(({ source, share }, place) => {
    const isLast = place === VISIT_SOURCES.length - 1;
    const take = (key: keyof Visits) => {
      const part = isLast ? rest[key] : Math.round(day[key] * share);
      rest[key] -= part;
      return part;
    };
    return {
      source,
      impressions: take('impressions'),
      impressionsUnique: take('impressionsUnique'),
      pageViews: take('pageViews'),
      pageViewsUnique: take('pageViewsUnique'),
    };
  });
}

type SubscriptionDay = {
  /** Paying at the day's end. */
  active: number;
  activeTrials: number;
  started: number;
  trialStarts: number;
  trialConversions: number;
  renewals: number;
  reactivated: number;
  canceled: number;
  refunded: number;
  expired: number;
  billingRetry: number;
};

/** The day's movements add up: active = yesterday's active + started + reactivated - expired. */
export function subscriptionDay(
  app: CompanyApp,
  product: Product,
  country: Country,
  day: string,
): SubscriptionDay {
  const key = `${app.index}|${product.id}|${country.code}|${day}`;
  const active = activeSubscribers(app, product, country, day);
  const growth = active - activeSubscribers(app, product, country, addDays(day, -1));
  const churned = Math.round(active * between(0.001, 0.006, `${key}|churn`));
  const gained = Math.max(growth + churned, 0);
  const reactivated = Math.round(gained * 0.12);
  const trialConversions = product.hasTrial ? Math.round((gained - reactivated) * 0.7) : 0;
  const trialStarts = product.hasTrial
    ? Math.round(trialConversions / between(0.34, 0.48, `${key}|trials`))
    : 0;
  return {
    active,
    activeTrials: trialStarts * 6,
    started: gained - reactivated,
    trialStarts,
    trialConversions,
    renewals: Math.round(active / (product.period === 'year' ? 365 : 30)),
    reactivated,
    // Counted when their period ends; the others' payment failed.
    canceled: Math.round((gained - growth) * 0.8),
    // Seldom for the smallest apps of an agency, which sell less than one a day.
    refunded: noise(`${key}|refund`) > 1 - 0.07 * Math.min(app.size * 2.5, 1) ? 1 : 0,
    expired: gained - growth,
    billingRetry: Math.round(active * 0.012),
  };
}

function activeSubscribers(
  app: CompanyApp,
  product: Product,
  country: Country,
  day: string,
): number {
  if (!product.period) return 0;
  const time = Date.parse(`${day}T00:00:00Z`) / 86_400_000;
  const share = product.period === 'year' ? 900 : 520;
  const wave = 1 + 0.05 * Math.sin(time / 23 + app.index);
  const usual = app.size * country.weight * share * (1 + (time - 19_700) * 0.0009) * wave;
  return Math.round(usual * 0.97 ** daysOfLeaving(app, day));
}

/** They wait for a better update until the week is nearly over. */
const daysOfLeaving = ({ badFrom }: CompanyApp, day: string): number =>
  badFrom ? daysBetween(addDays(badFrom, 5), day).length : 0;

/** How often the App Store charged for a product that day, renewals included, and gave money back. */
export function appStoreCharges(
  app: CompanyApp,
  product: Product,
  country: Country,
  day: string,
): { charged: number; refunded: number } {
  if (!product.period) {
    const place = app.products.indexOf(product);
    return { charged: storeDay(app, country, day).oneTimePurchases[place] ?? 0, refunded: 0 };
  }
  const { started, reactivated, renewals, refunded } = subscriptionDay(app, product, country, day);
  return { charged: started + reactivated + renewals, refunded };
}

/** What a customer pays there, and what the store passes on, in the country's currency. */
export function localPrice(
  product: Product,
  country: Country,
): { price: number; proceeds: number } {
  const step = country.unitsPerUsd > 50 ? 10 : 1;
  const price =
    country.unitsPerUsd === 1
      ? product.usdPrice
      : Math.max(Math.round((product.usdPrice * country.unitsPerUsd) / step) * step, 1) -
        (step === 1 ? 0.01 : 0);
  return { price: Number(price.toFixed(2)), proceeds: Number((price * 0.85).toFixed(2)) };
}

export type PlayDay = {
  listingVisitors: number;
  listingAcquisitions: number;
  installs: number;
  uninstalls: number;
  installBase: number;
  activeUsers: number;
  crashes: number;
  anrs: number;
  ratingsCount: number;
  averageRating: number;
};

/** One app in one country on Google Play on one day. */
export function playDay(app: CompanyApp, country: Country, day: string): PlayDay {
  const key = `play|${app.index}|${country.code}|${day}`;
  const level = demand(app, day) * country.weight;
  const listingVisitors = count(level * 2_600, `${key}|visitors`);
  const listingAcquisitions = Math.round(listingVisitors * between(0.21, 0.33, `${key}|bought`));
  const installs = Math.round(listingAcquisitions * 1.08);
  const installBase = Math.round(level * 61_000);
  const activeUsers = Math.round(installBase * 0.18);
  return {
    listingVisitors,
    listingAcquisitions,
    installs,
    uninstalls: Math.round(installs * between(0.4, 0.7, `${key}|left`)),
    installBase,
    activeUsers,
    crashes: Math.round(activeUsers * between(0.002, 0.006, `${key}|crash`)),
    anrs: Math.round(activeUsers * between(0.0006, 0.002, `${key}|anr`)),
    ratingsCount: Math.round(installs * 0.02),
    averageRating: Number(between(3.9, 4.8, `${key}|rating`).toFixed(2)),
  };
}

/** Orders of one product on Google Play: purchases, new subscriptions and renewals alike. */
export function playOrders(
  app: CompanyApp,
  product: Product,
  country: Country,
  day: string,
): number {
  const share = between(0.004, 0.03, `orders|${app.index}|${product.id}|${country.code}|${day}`);
  return Math.round(playDay(app, country, day).installs * share);
}

export const PLAY_TRAFFIC_SOURCES = [
  { source: 'Google Play search', share: 0.58 },
  { source: 'Google Play explore', share: 0.27 },
  { source: 'Third-party referrals', share: 0.15 },
] as const;

/** What people search for around an app, by its category. */
export const SEARCHES: Readonly<Record<string, readonly string[]>> = {
  Weather: [
    'tide chart',
    'tide times',
    'high tide',
    'low tide',
    'surf forecast',
    'swell map',
    'wind map',
    'moon phases',
    'marine weather',
    'tide table',
  ],
  Lifestyle: [
    'plant care',
    'water reminder',
    'garden planner',
    'plant identifier',
    'houseplants',
    'repotting',
    'succulent care',
    'monstera care',
    'plant journal',
    'indoor garden',
  ],
  Productivity: [
    'notes',
    'simple notes',
    'journal',
    'note taking',
    'markdown editor',
    'daily planner',
    'to do list',
    'meeting notes',
    'second brain',
    'writing tool',
  ],
};

/** Of every field. */
export const SEARCH_TERMS = [
  'tide chart',
  'surf forecast',
  'plant care',
  'water reminder',
  'notes',
  'simple notes',
  'wind map',
  'garden planner',
] as const;

/** What people who look for an app of its kind type into a store's search. */
export const searchTermsOf = ({ category }: Pick<CompanyApp, 'category'>): readonly string[] =>
  SEARCHES[category] ?? SEARCH_TERMS;

export type Review = {
  id: string;
  day: string;
  /** In the App Store. */
  writtenAt: string;
  country: Country;
  rating: number;
  author: string;
  title: string;
  text: string;
  version: string;
  reply: string | null;
};

const REVIEW_TEXTS: Record<string, { title: string; text: string; rating: number }[]> = {
  en: [
    {
      title: 'Every morning',
      text: 'First thing I open before coffee. Fast and clear.',
      rating: 5,
    },
    { title: 'Widget stopped', text: 'The widget shows yesterday since the update.', rating: 2 },
    { title: 'Worth paying for', text: 'Does one thing and does it well.', rating: 5 },
    { title: 'Good, but', text: 'Please add an export. Otherwise lovely.', rating: 4 },
    { title: 'Charged twice', text: 'I cancelled and was charged again. Support?', rating: 1 },
  ],
  de: [
    { title: 'Sehr gut', text: 'Übersichtlich, schnell, keine Werbung.', rating: 5 },
    { title: 'Zu teuer', text: 'Schöne App, aber das Jahresabo ist mir zu viel.', rating: 3 },
  ],
  fr: [
    { title: 'Très pratique', text: "Simple et efficace, je l'utilise tous les jours.", rating: 5 },
  ],
  ja: [{ title: '便利です', text: '毎朝使っています。見やすいです。', rating: 5 }],
  es: [{ title: 'Muy útil', text: 'Funciona bien, aunque a veces tarda en cargar.', rating: 4 }],
  pt: [{ title: 'Ótimo', text: 'Muito bom, mas falta o modo offline.', rating: 4 }],
};
const AUTHORS = ['kaya_r', 'northpier', 'J. Holm', 'mikan88', 'lou.t', 'Sana V', 'otto', 'fernweh'];

const playReviewId = (share: number) => `gp${Math.floor(share * 1e12)}`;

/** The store's public pages have a number for the same review. */
function appleReviewId(share: number): string {
  const digits = Math.floor(share * 16 ** 12)
    .toString(16)
    .padStart(12, '0');
  return `00000028-${digits.slice(0, 4)}-${digits.slice(4, 8)}-${digits.slice(8)}-000000000000`;
}

const ANGRY_REVIEWS = 12;

/** Of the last hours. */
function angryReviews({ countries: [country] }: Company, app: CompanyApp): Review[] {
  if (!country) return [];
  return Array.from({ length: ANGRY_REVIEWS }, (_, place) => {
    const writtenAt = new Date(Date.now() - (place + 1) * 60 * 60_000).toISOString();
    return {
      id: appleReviewId(place / ANGRY_REVIEWS),
      day: writtenAt.slice(0, 10),
      writtenAt,
      country,
      rating: 1,
      title: 'Crashes on start',
      text: 'Since the update it closes as soon as I open it.',
      author: AUTHORS[place % AUTHORS.length] ?? 'anna',
      version: app.version,
      reply: null,
    };
  });
}

/** Newest first. Some days have none. */
export function reviewsOf(company: Company, app: CompanyApp, store: 'apple' | 'google'): Review[] {
  const reviews: Review[] = app.badFrom && store === 'apple' ? angryReviews(company, app) : [];
  for (const day of company.days.toReversed()) {
    for (const country of company.countries) {
      const dayKey = `review|${store}|${app.index}|${country.code}|${day}`;
      if (noise(dayKey) > 0.12 * Math.min(country.weight * 6, 1)) continue;
      const texts = REVIEW_TEXTS[country.language] ?? REVIEW_TEXTS.en ?? [];
      for (let reviewer = 0; reviewer < company.reviewers; reviewer += 1) {
        const key = reviewer === 0 ? dayKey : `${dayKey}|${reviewer}`;
        const text = texts[Math.floor(noise(`${key}|text`) * texts.length)];
        if (!text) continue;
        reviews.push({
          id: (store === 'apple' ? appleReviewId : playReviewId)(noise(`${key}|id`)),
          day,
          writtenAt: `${day}T08:15:00-07:00`,
          country,
          ...text,
          author: AUTHORS[Math.floor(noise(`${key}|author`) * AUTHORS.length)] ?? 'anna',
          version: app.version,
          reply: noise(`${key}|reply`) > 0.7 ? 'Thank you for writing to us!' : null,
        });
      }
    }
  }
  return reviews;
}

export type AdKeyword = { id: string; text: string; matchType: 'EXACT' | 'BROAD'; bid: number };
export type AdGroup = { id: string; name: string; keywords: AdKeyword[] };
export type Campaign = {
  id: string;
  name: string;
  app: CompanyApp;
  countries: Country[];
  status: 'ENABLED' | 'PAUSED';
  dailyBudget: number;
  startDay: string;
  adGroups: AdGroup[];
};

/** Two campaigns an app: its own name, and what people search for in its field. */
export function campaignsOf(company: Company, keywordsPerGroup = 8): Campaign[] {
  return company.apps.flatMap((app) =>
    ['Brand', 'Discovery'].map((kind, place): Campaign => {
      const id = String(540_100_000 + app.index * 100 + place);
      const terms = searchTermsOf(app);
      const texts = Array.from({ length: keywordsPerGroup }, (_, n) => {
        const term = terms[n % terms.length] ?? 'tools';
        const extra = n >= terms.length ? ` ${Math.floor(n / terms.length) + 1}` : '';
        return (place === 0 && n === 0 ? app.name.toLowerCase() : term) + extra;
      });
      return {
        id,
        name: `${app.name} · ${kind}`,
        app,
        countries: company.countries.slice(0, place === 0 ? 6 : 3),
        status: app.index === 2 && place === 1 ? 'PAUSED' : 'ENABLED',
        dailyBudget: place === 0 ? 200 : 160,
        startDay: company.firstDay,
        adGroups: [
          {
            id: `${id}1`,
            name: kind === 'Brand' ? 'Exact' : 'Broad',
            keywords: texts.map((text, n) => ({
              id: `${id}${String(n + 10)}`,
              text,
              matchType: kind === 'Brand' ? 'EXACT' : 'BROAD',
              bid: Number(between(0.6, 3.4, `bid|${id}|${n}`).toFixed(2)),
            })),
          },
        ],
      };
    }),
  );
}

export type AdDay = { impressions: number; taps: number; installs: number; spend: number };

/** One keyword in one country on one day; the campaign's figures are the sums of its keywords'. */
export function adDay(
  campaign: Campaign,
  keyword: AdKeyword,
  country: Country,
  day: string,
): AdDay {
  const key = `ad|${campaign.id}|${keyword.id}|${country.code}|${day}`;
  if (campaign.status === 'PAUSED') return { impressions: 0, taps: 0, installs: 0, spend: 0 };
  const impressions = count(demand(campaign.app, day) * country.weight * 45, key);
  const taps = Math.round(impressions * between(0.04, 0.11, `${key}|taps`));
  const installs = Math.round(taps * between(0.35, 0.65, `${key}|installs`));
  const spend = Number((taps * keyword.bid * between(0.6, 0.95, `${key}|cpt`)).toFixed(2));
  return { impressions, taps, installs, spend };
}

type SearchTermDay = AdDay & {
  /** Null for terms that too few people searched for. */
  term: string | null;
};

/** What people had searched for when they saw the keyword's ad; the terms add up to its day. */
export function searchTermDays(
  campaign: Campaign,
  keyword: AdKeyword,
  country: Country,
  day: string,
): SearchTermDay[] {
  const whole = adDay(campaign, keyword, country, day);
  if (keyword.matchType === 'EXACT') return [{ term: keyword.text, ...whole }];
  const rest = { ...whole };
  const take = (share: number): AdDay => {
    const taps = Math.floor(whole.taps * share);
    const part = {
      impressions: Math.floor(whole.impressions * share),
      taps,
      installs: Math.min(Math.floor(whole.installs * share), taps),
      // Only taps cost anything.
      spend: taps > 0 ? Math.floor((whole.spend * taps * 100) / whole.taps) / 100 : 0,
    };
    rest.impressions -= part.impressions;
    rest.taps -= part.taps;
    rest.installs -= part.installs;
    rest.spend = Number((rest.spend - part.spend).toFixed(2));
    return part;
  };
  return [
    { term: `best ${keyword.text}`, ...take(0.24) },
    // Found through several keywords of the campaign.
    { term: 'free apps', ...take(0.13) },
    { term: null, ...take(0.05) },
    { term: keyword.text, ...rest },
  ];
}

/** What customers who came through the keyword's ads paid that day, in US dollars. */
export function adRevenue(campaign: Campaign, keyword: AdKeyword, day: string): number {
  const installs = campaign.countries.reduce(
    (sum, country) => sum + adDay(campaign, keyword, country, day).installs,
    0,
  );
  const perInstall = between(0.2, 7, `revenue|${campaign.id}|${keyword.id}`);
  return Number((installs * perInstall).toFixed(2));
}
