/** The reports of the App Store about the made-up company, as tab-separated text. */

import {
  appStoreCharges,
  type Company,
  type CompanyApp,
  type Country,
  localPrice,
  type Product,
  storeDay,
  subscriptionDay,
  visitsBySource,
} from './company.ts';

type Row = Record<string, string | number>;

/** What a vendor's daily report must be asked for by, with the function that writes it. */
export const VENDOR_REPORTS: Readonly<
  Record<string, { version: string; rows: (company: Company, day: string) => Row[] }>
> = {
  SALES: { version: '1_0', rows: salesRows },
  SUBSCRIPTION: { version: '1_3', rows: subscriptionRows },
  SUBSCRIPTION_EVENT: { version: '1_3', rows: subscriptionEventRows },
};

export function tabSeparated(rows: Row[]): string {
  const columns = Object.keys(rows[0] ?? {});
  const lines = rows.map((row) => columns.map((column) => row[column] ?? ' ').join('\t'));
  return `${[columns.join('\t'), ...lines].join('\n')}\n`;
}

const RESTORED_ONE_IN = 4;

function salesRows(company: Company, day: string): Row[] {
  return everywhere(company, (app, country) => {
    const { downloads, redownloads, updates } = storeDay(app, country, day);
    const appRow = (type: string, units: number) =>
      saleRow(company, app, country, day, {
        SKU: app.sku,
        Title: app.name,
        Version: app.version,
        'Product Type Identifier': type,
        Units: units,
        'Apple Identifier': app.appleId,
      });
    const productRows = app.products.flatMap((product) => {
      const { charged, refunded } = appStoreCharges(app, product, country, day);
      const { price, proceeds } = localPrice(product, country);
      const productRow = (type: string, units: number, values: Row = {}) =>
        saleRow(company, app, country, day, {
          SKU: product.sku,
          Title: product.name,
          'Product Type Identifier': type,
          Units: units,
          'Apple Identifier': product.appleId,
          'Parent Identifier': app.sku,
          Period: product.period ? PERIODS[product.period] : ' ',
          ...values,
        });
      const sold = [charged, -refunded].map((units) =>
        productRow(product.period ? 'IAY' : 'IA1', units, {
          'Developer Proceeds': proceeds,
          'Customer Price': units < 0 ? -price : price,
        }),
      );
      // Whoever installs the app again gets back for nothing what they bought for good.
      const restored = product.period ? 0 : Math.round(redownloads / RESTORED_ONE_IN);
      return [...sold, productRow('IA3', restored)];
    });
    const rows = [appRow('1F', downloads), appRow('3F', redownloads), appRow('7F', updates)];
    return [...rows, ...productRows].filter((row) => row.Units !== 0);
  });
}

function saleRow(
  company: Company,
  app: CompanyApp,
  country: Country,
  day: string,
  values: Row,
): Row {
  return {
    Provider: 'APPLE',
    'Provider Country': 'US',
    SKU: '',
    Developer: company.name,
    Title: '',
    Version: ' ',
    'Product Type Identifier': '',
    Units: 0,
    'Developer Proceeds': 0,
    'Begin Date': americanDay(day),
    'End Date': americanDay(day),
    'Customer Currency': country.currency,
    'Country Code': country.code,
    'Currency of Proceeds': country.currency,
    'Apple Identifier': '',
    'Customer Price': 0,
    'Promo Code': ' ',
    'Parent Identifier': ' ',
    Subscription: ' ',
    Period: ' ',
    Category: app.category,
    ...values,
  };
}

const PERIODS = { month: '1 Month', year: '1 Year' } as const;

type SubscriptionProduct = Product & { period: 'month' | 'year' };

function subscriptionsEverywhere(
  company: Company,
  rowsOf: (app: CompanyApp, product: SubscriptionProduct, country: Country) => Row[],
): Row[] {
  return everywhere(company, (app, country) =>
    app.products
      .filter((product): product is SubscriptionProduct => product.period !== null)
      .flatMap((product) => rowsOf(app, product, country)),
  );
}

function productCells(app: CompanyApp, product: SubscriptionProduct, country: Country): Row {
  const { price, proceeds } = localPrice(product, country);
  return {
    'App Name': app.name,
    'App Apple ID': app.appleId,
    'Subscription Name': product.name,
    'Subscription Apple ID': product.appleId,
    'Standard Subscription Duration': PERIODS[product.period],
    'Customer Price': price,
    'Customer Currency': country.currency,
    'Developer Proceeds': proceeds,
    'Proceeds Currency': country.currency,
    Country: country.code,
  };
}

function subscriptionRows(company: Company, day: string): Row[] {
  return subscriptionsEverywhere(company, (app, product, country) => {
    const { active, activeTrials, billingRetry } = subscriptionDay(app, product, country, day);
    return [
      {
        ...productCells(app, product, country),
        'Active Standard Price Subscriptions': active,
        'Active Free Trial Introductory Offer Subscriptions': activeTrials,
        'Active Pay Up Front Introductory Offer Subscriptions': 0,
        'Billing Retry': billingRetry,
      },
    ];
  });
}

function subscriptionEventRows(company: Company, day: string): Row[] {
  return subscriptionsEverywhere(company, (app, product, country) => {
    const moves = subscriptionDay(app, product, country, day);
    const events: [event: string, quantity: number, offer?: string][] = [
      ['Subscribe', moves.started - moves.trialConversions],
      ['Start Introductory Offer', moves.trialStarts, 'Free Trial'],
      ['Paid Subscription from Introductory Offer', moves.trialConversions, 'Free Trial'],
      ['Renew', moves.renewals],
      ['Reactivate', moves.reactivated],
      ['Cancel', moves.canceled],
      ['Refund', moves.refunded],
      ['Subscription Expired', moves.expired],
      ['Billing Retry from Paid Subscription', moves.expired - moves.canceled],
    ];
    return events
      .filter(([, quantity]) => quantity > 0)
      .map(([event, quantity, offer = ' ']) => ({
        'Event Date': day,
        Event: event,
        ...productCells(app, product, country),
        'Subscription Offer Type': offer,
        Quantity: quantity,
      }));
  });
}

/** One app's impressions and page views of a day, by country and source; `share` is what is counted so far. */
export function engagementRows(company: Company, app: CompanyApp, day: string, share = 1): Row[] {
  if (!company.days.includes(day)) return [];
  return company.countries.flatMap((country) =>
    visitsBySource(storeDay(app, country, day)).flatMap((visits) => {
      const row = (event: string, counts: number, uniqueCounts: number): Row => ({
        Date: day,
        'App Name': app.name,
        'App Apple Identifier': app.appleId,
        Event: event,
        'Page Type': event === 'Impression' ? 'No page' : 'Product page',
        'Source Type': visits.source,
        Device: 'iPhone',
        Territory: country.code,
        Counts: Math.round(counts * share),
        'Unique Counts': Math.round(uniqueCounts * share),
      });
      return [
        row('Impression', visits.impressions, visits.impressionsUnique),
        row('Page view', visits.pageViews, visits.pageViewsUnique),
      ];
    }),
  );
}

function everywhere(company: Company, rowsOf: (app: CompanyApp, country: Country) => Row[]): Row[] {
  return company.apps.flatMap((app) =>
    company.countries.flatMap((country) => rowsOf(app, country)),
  );
}

function americanDay(day: string): string {
  const [year, month, date] = day.split('-');
  return `${month}/${date}/${year}`;
}
