/** What RevenueCat knows of the made-up company: money and subscribers by day, and some customers. */

import { addDays } from '#common/days.ts';
import {
  adRevenue,
  appStoreCharges,
  type Campaign,
  type Company,
  type CompanyApp,
  campaignsOf,
  playOrders,
  storeDay,
  subscriptionDay,
} from './company.ts';
import { between, noise } from './noise.ts';

export const projectIdOf = ({ index }: CompanyApp): string =>
  `proj${(0xa1b2c3 + index * 4099).toString(16)}`;

const cents = (amount: number) => Number(amount.toFixed(2));

/** Unlike the stores it tells of today too. */
export const chartDays = (company: Company): string[] => [
  ...company.days,
  addDays(company.lastDay, 1),
];

type SubscriptionFigure =
  'active' | 'activeTrials' | 'expired' | 'trialStarts' | 'trialConversions';

function subscriptions(
  company: Company,
  app: CompanyApp,
  day: string,
  figure: SubscriptionFigure,
): number {
  return app.products
    .flatMap((product) =>
      company.countries.map((country) => subscriptionDay(app, product, country, day)[figure]),
    )
    .reduce((sum, count) => sum + count, 0);
}

/** What customers paid in both stores, less what they got back, in US dollars. */
function revenue(company: Company, app: CompanyApp, day: string): number {
  let sum = 0;
  for (const product of app.products) {
    for (const country of company.countries) {
      const { charged, refunded } = appStoreCharges(app, product, country, day);
      const orders = app.packageName ? playOrders(app, product, country, day) : 0;
      sum += (charged - refunded + orders) * product.usdPrice;
    }
  }
  return cents(sum);
}

function monthlyRevenue(company: Company, app: CompanyApp, day: string): number {
  let sum = 0;
  for (const product of app.products) {
    if (!product.period) continue;
    const months = product.period === 'year' ? 12 : 1;
    for (const country of company.countries) {
      sum += (subscriptionDay(app, product, country, day).active * product.usdPrice) / months;
    }
  }
  return cents(sum);
}

const percent = (part: number, whole: number) => (whole > 0 ? cents((part / whole) * 100) : 0);

type Measure = {
  name: string;
  unit: '$' | '#' | '%';
  valueOn: (company: Company, app: CompanyApp, day: string) => number;
  /** How much there is, not what a day brought. */
  isLevel?: boolean;
  /** What a rate or a value for each is reckoned from. */
  of?: readonly [part: Measure, whole: Measure];
};

/** Over all days of a period. */
export function valueIn(
  measure: Measure,
  company: Company,
  app: CompanyApp,
  days: readonly string[],
): number {
  const { isLevel, of, valueOn, unit } = measure;
  if (of) {
    const [part = 0, whole = 0] = of.map((one) => valueIn(one, company, app, days));
    return percent(part, unit === '%' ? whole : whole * 100);
  }
  const counted = isLevel ? days.slice(-1) : days;
  return cents(counted.reduce((sum, day) => sum + valueOn(company, app, day), 0));
}

/** The first measure, and those beside it. */
export type Chart = Measure & { others?: readonly Measure[] };

const count = (name: string, figure: SubscriptionFigure): Measure => ({
  name,
  unit: '#',
  valueOn: (...asked) => subscriptions(...asked, figure),
});

const level = (name: string, figure: SubscriptionFigure): Measure => ({
  ...count(name, figure),
  isLevel: true,
});

const rate = (name: string, part: Measure, whole: Measure): Measure => ({
  name,
  unit: '%',
  valueOn: (...asked) => percent(part.valueOn(...asked), whole.valueOn(...asked)),
  of: [part, whole],
});

const forEach = (name: string, part: Measure, whole: Measure): Measure => ({
  ...rate(name, part, whole),
  unit: '$',
  valueOn: (...asked) => percent(part.valueOn(...asked), whole.valueOn(...asked) * 100),
});

const active = level('Active Subscriptions', 'active');
const expired = count('Churned Actives', 'expired');
const trialStarts = count('Trial Starts', 'trialStarts');
const conversions = count('Conversions', 'trialConversions');

const earned: Measure = { name: 'Revenue', unit: '$', valueOn: revenue };

const newCustomers: Measure = {
  name: 'New Customers',
  unit: '#',
  valueOn: (company, app, day) =>
    company.countries.reduce((sum, country) => sum + storeDay(app, country, day).downloads, 0),
};

const transactions = (name: string, kind: 'charged' | 'refunded'): Measure => ({
  name,
  unit: '#',
  valueOn: (company, app, day) =>
    app.products
      .flatMap((product) =>
        company.countries.map((country) => appStoreCharges(app, product, country, day)[kind]),
      )
      .reduce((sum, count) => sum + count, 0),
});
const [charged, refunded] = [
  transactions('Transactions', 'charged'),
  transactions('Refunded Transactions', 'refunded'),
];

/** What RevenueCat counts as revenue, of what customers paid. */
export const REVENUE_TYPES: Readonly<Record<string, number>> = {
  revenue: 1,
  revenue_net_of_taxes: 1,
  proceeds: 0.85,
};

export const CHARTS: Readonly<Record<string, Chart>> = {
  revenue: {
    ...earned,
    others: [
      {
        name: 'Transactions',
        unit: '#',
        valueOn: (...asked) => Math.round(revenue(...asked) / 9),
      },
    ],
  },
  mrr: { name: 'Monthly Recurring Revenue', unit: '$', valueOn: monthlyRevenue, isLevel: true },
  arr: {
    name: 'Annual Recurring Revenue',
    unit: '$',
    valueOn: (...asked) => cents(monthlyRevenue(...asked) * 12),
    isLevel: true,
  },
  actives: active,
  trials: level('Active Trials', 'activeTrials'),
  trials_new: trialStarts,
  customers_new: newCustomers,
  customers_active: {
    name: 'Active Customers',
    unit: '#',
    valueOn: (...asked) => newCustomers.valueOn(...asked) + active.valueOn(...asked),
  },
  actives_new: { ...conversions, name: 'New Actives' },
  mrr_movement: {
    name: 'Movement',
    unit: '$',
    valueOn: (company, app, day) =>
      cents(monthlyRevenue(company, app, day) - monthlyRevenue(company, app, addDays(day, -1))),
  },
  refund_rate: { ...charged, others: [refunded, rate('Refund Rate', refunded, charged)] },
  conversion_to_paying: {
    ...newCustomers,
    others: [conversions, rate('Conversion Rate', conversions, newCustomers)],
  },
  ltv_per_customer: forEach('Realized LTV per Customer', earned, newCustomers),
  ltv_per_paying_customer: forEach('Realized LTV per Paying Customer', earned, conversions),
  churn: {
    ...active,
    name: 'Actives',
    others: [expired, rate('Churn Rate', expired, active)],
  },
  trial_conversion_rate: {
    ...trialStarts,
    others: [conversions, rate('Conversion Rate', conversions, trialStarts)],
  },
};

/** How the revenue chart can be split by what led a customer from Apple Ads to the app. */
export const ATTRIBUTION_SEGMENTS: Readonly<
  Record<
    string,
    { name: string; of: (campaign: Campaign, group: string, keyword: string) => string }
  >
> = {
  attribution_campaign: { name: 'Apple Search Ads Campaign', of: (campaign) => campaign.name },
  attribution_ad_group: { name: 'Apple Search Ads Group', of: (_, group) => group },
  attribution_keyword: { name: 'Apple Search Ads Keyword', of: (_campaign, _, keyword) => keyword },
};

/** A day's revenue by campaign, ad group or keyword; the same keyword of two campaigns is one. */
export function attributedRevenue(
  company: Company,
  app: CompanyApp,
  day: string,
  segment: string,
): Map<string, number> {
  const sums = new Map<string, number>();
  for (const campaign of campaignsOf(company).filter((one) => one.app.index === app.index)) {
    for (const group of campaign.adGroups) {
      for (const keyword of group.keywords) {
        const name = ATTRIBUTION_SEGMENTS[segment]?.of(campaign, group.name, keyword.text) ?? '';
        sums.set(name, cents((sums.get(name) ?? 0) + adRevenue(campaign, keyword, day)));
      }
    }
  }
  return sums;
}

export type Customer = {
  id: string;
  record: object;
  subscriptions: object[];
  purchases: object[];
  attributes: object[];
};

/** Everybody has a subscription, every fifth bought something for good, every tenth only tests the app. */
export function customersOf(company: Company, app: CompanyApp, count: number): Customer[] {
  const campaign = campaignsOf(company).find((one) => one.app.index === app.index);
  return Array.from({ length: count }, (_, place) => {
    const id = `customer-${app.index}-${String(place).padStart(4, '0')}`;
    const chance = noise(id);
    const country = company.countries[place % company.countries.length]?.code ?? 'US';
    const store = app.packageName && place % 3 === 0 ? 'play_store' : 'app_store';
    const environment = place % 10 === 9 ? 'sandbox' : 'production';
    const sold = app.products.filter((product) => product.period);
    const product = sold[place % sold.length] ?? app.products[0];
    const forGood = app.products.find((one) => !one.period);
    const price = product?.usdPrice ?? 0;
    const periodDays = product?.period === 'year' ? 365 : 30;
    const since = addDays(company.lastDay, -Math.floor(between(1, 400, `${id}|since`)));
    const time = (day: string) => Date.parse(`${day}T12:00:00Z`);
    const periods = Math.floor((time(company.lastDay) - time(since)) / 86_400_000 / periodDays);
    const periodStart = addDays(since, periods * periodDays);
    const status = periods === 0 && product?.hasTrial && chance < 0.3 ? 'trialing' : 'active';
    const shared = { customer_id: id, country, store, environment };
    return {
      id,
      record: {
        object: 'customer',
        id,
        first_seen_at: time(since),
        last_seen_at: time(company.lastDay),
        last_seen_country: country,
        last_seen_platform: store === 'play_store' ? 'android' : 'iOS',
        last_seen_platform_version: store === 'play_store' ? '16' : '26.1',
        last_seen_app_version: app.version,
      },
      subscriptions: [
        {
          object: 'subscription',
          id: `sub-${id}`,
          ...shared,
          product_id: product?.sku,
          starts_at: time(since),
          current_period_starts_at: time(periodStart),
          current_period_ends_at: time(addDays(periodStart, periodDays)),
          status,
          total_revenue_in_usd: money(status === 'trialing' ? 0 : price * (periods + 1)),
          entitlements: {
            object: 'list',
            items: [{ id: 'pro', products: { items: [{ display_name: product?.name }] } }],
          },
        },
      ],
      attributes: attributesOf(id, place, campaign),
      purchases:
        forGood && place % 5 === 0
          ? [
              {
                object: 'purchase',
                id: `purchase-${id}`,
                ...shared,
                product_id: forGood.sku,
                purchased_at: time(since),
                status: 'owned',
                revenue_in_usd: money(forGood.usdPrice),
              },
            ]
          : [],
    };
  });
}

/** Every fourth came by an ad. */
function attributesOf(id: string, place: number, campaign: Campaign | undefined): object[] {
  const keywords = campaign?.adGroups[0]?.keywords ?? [];
  const ad = {
    $mediaSource: 'Apple Search Ads',
    $campaign: campaign?.name,
    $keyword: keywords[(place / 4) % keywords.length]?.text,
  };
  const told = { $email: `${id}@example.com`, ...(place % 4 === 0 && ad) };
  return Object.entries(told).map(([name, value]) => ({
    object: 'customer.attribute',
    name,
    value,
  }));
}

const money = (gross: number) => ({
  currency: 'USD',
  gross: cents(gross),
  commission: cents(gross * 0.15),
  tax: 0,
  proceeds: cents(gross * 0.85),
});
