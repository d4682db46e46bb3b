/** What an app charges, and where that stands among the competitors that its owner watches. */

import { asArray, fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { iapsFromItunesApp } from '#integrations/store-data/app-store-lookup.ts';
import { lookupAppWithIAPs, parseIAPPrice } from '#integrations/store-data/app-store-page.ts';
import { readStoredApp } from '#integrations/store-data/stored-apps.ts';
import { findOwnerApp, loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { loadAscMonetizationCatalog } from './asc-monetization-catalog.ts';
import type {
  CatalogAccess,
  CatalogProduct,
  CompetitorPrice,
  InAppPrice,
  MonetizationCatalog,
  PricingSignal,
  PricingSource,
  SubscriptionMetricsSummary,
} from './collected-records.ts';
import { effectiveLowestPrice } from './lowest-price.ts';
import { buildCatalog, isSellable } from './monetization-catalog.ts';
import type { BriefedApp } from './owner-conversations.ts';
import { loadPlayMonetizationCatalog } from './play-monetization-catalog.ts';
import { classifyIapName, periodFromName } from './product-names.ts';

type PricedApp = BriefedApp & {
  platform: StorePlatform;
  storeAppId: string;
  country: string;
};

type Subscribers = Pick<SubscriptionMetricsSummary, 'payingSubscribers' | 'mrrUsd' | 'arpuUsd'>;

/** What one place says of the app's own prices. */
export type OwnPricing = {
  price: number | null;
  currency: string;
  iaps: InAppPrice[];
  source: PricingSource;
  /** Absent where the place doesn't tell. */
  isIncomplete?: boolean;
  catalog?: MonetizationCatalog | null;
};

type WatchedPrice = CompetitorPrice & { currency: string };

const MIN_MRR_USD = 0.01;
const SHOWN_COMPETITORS = 5;

/** Null where nobody knows what the app costs. */
export async function buildPricingSignal(
  app: PricedApp,
  subscribers: Subscribers | null,
): Promise<PricingSignal | null> {
  const listed = findOwnerApp(await loadOwnerApps(app.ownerEmail), app.appId);
  const [own, watched] = await Promise.all([
    app.platform === 'google'
      ? resolvePlayPricing(app)
      : resolveOwnPricing(app, listed, subscribers),
    listed ? loadWatchedPrices(listed, app.country) : [],
  ]);
  return own && signalOf(own, watched, subscribers);
}

const earns = (subscribers: Subscribers | null): subscribers is Subscribers =>
  subscribers !== null && (subscribers.payingSubscribers > 0 || subscribers.mrrUsd > MIN_MRR_USD);

/** Fewer say nothing of where a price stands. */
const MIN_PRICED_COMPETITORS = 3;

/**
 * Only downloads are compared: what competitors sell within their apps isn't known. Prices in another
 * currency can't be compared either.
 */
export function signalOf(
  own: OwnPricing,
  watched: readonly WatchedPrice[],
  subscribers: Subscribers | null,
): PricingSignal {
  const competitorPrices = watched
    .filter(({ currency }) => currency === own.currency)
    .map(({ currency: _, ...competitor }) => competitor);
  const others = competitorPrices
    .flatMap(({ price }) => price || [])
    .sort((one, other) => one - other);
  const mine = own.price ?? 0;
  const isComparable = mine > 0 && others.length >= MIN_PRICED_COMPETITORS;
  const cheaper = others.filter((price) => price < mine).length;
  const hasActiveSubscriptions = earns(subscribers);
  return {
    myPrice: own.price,
    myCurrency: own.currency,
    myIaps: own.iaps,
    competitorPrices,
    pricePercentile: isComparable ? Math.round((100 * cheaper) / others.length) : null,
    competitorMedian: isComparable ? (others[Math.floor(others.length / 2)] ?? null) : null,
    hasActiveSubscriptions,
    mrrUsd: subscribers?.mrrUsd ?? null,
    payingSubscribers: subscribers?.payingSubscribers ?? null,
    storefrontDataIncomplete: own.isIncomplete ?? (hasActiveSubscriptions && own.iaps.length === 0),
    pricingSource: own.source,
    catalog: own.catalog ?? null,
  };
}

async function resolveOwnPricing(
  app: PricedApp,
  listed: OwnerApp | null,
  subscribers: Subscribers | null,
): Promise<OwnPricing | null> {
  const [found, { catalog, ascAccess }] = await Promise.all([
    readStorefront(app, listed),
    loadAscMonetizationCatalog(app.ownerEmail, app.storeAppId, app.country),
  ]);
  const shown = found && {
    ...found,
    iaps: found.iaps.map((iap) => ({ ...iap, kind: iap.kind ?? classifyIapName(iap.name) })),
  };
  const currency = shown?.currency ?? 'USD';
  if (catalog && catalog.products.length > 0) {
    const products = withStorefrontPrices(catalog.products, shown);
    const price = catalog.appPrice ?? shown?.price ?? null;
    const iaps = pricesOf(products);
    const isIncomplete = iaps.length === 0;
    const merged = buildCatalog(price, products, 'asc', ascAccess);
    // Apple's own prices are read in dollars; the store's only fill what they lack.
    const known = products.find((product) => product.price !== null);
    const priced = { price, currency: known?.currency ?? currency, iaps };
    return { ...priced, source: 'asc', isIncomplete, catalog: merged };
  }
  const inferred = shown && inferCatalog(shown, ascAccess);
  if (!earns(subscribers)) return shown && { ...shown, catalog: inferred };
  const isIncomplete = !shown?.iaps.length;
  const average: InAppPrice[] =
    subscribers.arpuUsd > 0
      ? [{ name: 'Subscription (ASC)', price: subscribers.arpuUsd, kind: 'auto_renewable' }]
      : [];
  return {
    price: shown?.price ?? null,
    currency,
    iaps: shown && !isIncomplete ? shown.iaps : average,
    source: 'asc',
    isIncomplete,
    catalog: inferred,
  };
}

/** Without a catalog it still tells why there is none. */
async function resolvePlayPricing(app: PricedApp): Promise<OwnPricing> {
  const { ownerEmail, storeAppId, country } = app;
  const { catalog, ascAccess } = await loadPlayMonetizationCatalog(ownerEmail, storeAppId, country);
  const products = catalog?.products ?? [];
  const price = catalog?.appPrice ?? null;
  const iaps = pricesOf(products);
  return {
    price,
    currency: products.find((product) => product.price !== null)?.currency ?? 'USD',
    iaps,
    source: 'google_play',
    isIncomplete: iaps.length === 0 && !price,
    catalog: catalog ?? buildCatalog(null, [], 'google_play', ascAccess),
  };
}

/** From the nearest place that has a price. */
async function readStorefront(app: PricedApp, listed: OwnerApp | null): Promise<OwnPricing | null> {
  const saved = listed && (await readSavedListing(listed.id, app.country));
  return saved ?? (await readWarehouse(app)) ?? (await askStore(app));
}

const namedPrices = (purchases: unknown): InAppPrice[] =>
  asArray(purchases)
    .map(fieldsOf)
    .map(({ name, price, formattedPrice, priceFormatted }) => ({
      name: trimmedText(name) ?? 'IAP',
      price:
        parseNumber(price) ??
        parseIAPPrice(trimmedText(formattedPrice) ?? trimmedText(priceFormatted) ?? ''),
    }))
    .filter(({ price }) => Number.isFinite(price));

/** Null for a listing without prices, as this computer keeps them. */
async function readSavedListing(userAppId: string, country: string): Promise<OwnPricing | null> {
  const web = tryGetWebSupabase();
  if (!web) return null;
  const { data } = await web
    .from('app_store_listings')
    .select('listing')
    .match({ user_app_id: userAppId, country: country.toLowerCase(), device: 'iphone' })
    .order('synced_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!data?.listing) return null;
  const { isFree, formattedPrice, inAppPurchases } = fieldsOf(data.listing);
  const iaps = namedPrices(inAppPurchases);
  const asked = isFree === false ? parseIAPPrice(trimmedText(formattedPrice) ?? '') : Number.NaN;
  const free = isFree === true || iaps.length > 0 ? 0 : null;
  const price = Number.isFinite(asked) ? asked : free;
  return price === null ? null : { price, currency: 'USD', iaps, source: 'store_listing' };
}

async function readWarehouse({ storeAppId, country }: PricedApp): Promise<OwnPricing | null> {
  const { metadata } = (await readStoredApp('apple', storeAppId, country)) ?? {};
  const price = parseNumber(metadata?.price);
  const iaps = namedPrices(metadata?.inAppPurchases);
  if (price === null && iaps.length === 0) return null;
  const currency = trimmedText(metadata?.currency) ?? 'USD';
  return { price, currency, iaps, source: 'app_store_apps' };
}

async function askStore({ storeAppId, country }: PricedApp): Promise<OwnPricing | null> {
  const found = await lookupAppWithIAPs(storeAppId, country);
  if (!found) return null;
  const onPage = namedPrices(found.inAppPurchases);
  const iaps = onPage.length > 0 ? onPage : iapsFromItunesApp(found.app);
  const { price = null, currency = 'USD' } = found.app;
  return { price, currency, iaps, source: 'itunes_cache', isIncomplete: !iaps.length && !price };
}

const pricesOf = (products: readonly CatalogProduct[]): InAppPrice[] =>
  products
    .filter(isSellable)
    .flatMap(({ name, price, kind }) => (price === null ? [] : [{ name, price, kind }]));

const plain = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();

/** The account names each product, the store page prices them. */
export function withStorefrontPrices(
  products: readonly CatalogProduct[],
  shown: Pick<OwnPricing, 'iaps' | 'currency'> | null,
): CatalogProduct[] {
  const iaps = shown?.iaps ?? [];
  return products.map((product) => {
    if (product.price !== null || !shown) return product;
    const { kind, period } = product;
    const match =
      iaps.find(({ name }) => plain(name) === plain(product.name)) ??
      (kind === 'auto_renewable' && period
        ? iaps.find(({ name }) => periodFromName(name) === period)
        : undefined);
    return match ? { ...product, price: match.price, currency: shown.currency } : product;
  });
}

function inferCatalog(
  { price, currency, iaps, source }: OwnPricing,
  ascAccess: CatalogAccess,
): MonetizationCatalog | null {
  if (price === null && iaps.length === 0) return null;
  const products = iaps.map((iap) => ({
    name: iap.name,
    productId: null,
    kind: iap.kind ?? classifyIapName(iap.name),
    period: periodFromName(iap.name),
    price: iap.price,
    currency,
    state: null,
  }));
  return buildCatalog(price, products, source, ascAccess);
}

/** From the newest record of each. */
async function loadWatchedPrices({ id }: OwnerApp, country: string): Promise<WatchedPrice[]> {
  const web = tryGetWebSupabase();
  if (!web) return [];
  const { data: watched } = await web
    .from('user_app_competitors')
    .select('id, competitor_app_id, competitor_store_app_id, competitor_name')
    .eq('user_app_id', id)
    .order('created_at');
  const found = await Promise.all(
    watched.map(async (row) => {
      const { data } = await web
        .from('competitor_track_snapshots')
        .select('price_cents, currency')
        .match({ user_app_competitor_id: row.id, country: country.toLowerCase() })
        .order('capture_date', { ascending: false })
        .limit(1)
        .maybeSingle();
      if (!data) return [];
      const competitorId = row.competitor_store_app_id ?? String(row.competitor_app_id);
      return [
        {
          competitorId,
          name: row.competitor_name ?? `App ${competitorId}`,
          price: data.price_cents === null ? null : data.price_cents / 100,
          iaps: [],
          currency: data.currency ?? 'USD',
        },
      ];
    }),
  );
  return found.flat();
}

const POSITIONS = [
  [10, '🔥 cheapest in cohort'],
  [40, 'below median'],
  [60, 'near median'],
  [90, 'above median'],
  [100, 'premium-priced'],
] as const;

export function formatPricingSignal(signal: PricingSignal | null): string {
  if (!signal) return '';
  const { myCurrency: currency, competitorMedian, pricePercentile, competitorPrices } = signal;
  const position = POSITIONS.find(([most]) => (pricePercentile ?? 0) <= most)?.[1];
  const shown = competitorPrices.slice(0, SHOWN_COMPETITORS).map(({ name, price, iaps }) => {
    const lowest = effectiveLowestPrice(price, iaps);
    return `  • ${name}: ${lowest === null ? 'free / n/a' : `${currency} ${lowest}`}`;
  });
  return [
    '## 💸 Pricing Intelligence',
    ...(signal.hasActiveSubscriptions
      ? [
          `${signal.pricingSource === 'google_play' ? 'Subscription metrics confirm' : 'ASC confirms'} active monetization: ${signal.payingSubscribers ?? '?'} paying subs, MRR ~$${(signal.mrrUsd ?? 0).toFixed(2)}.`,
        ]
      : []),
    entryPriceLine(signal),
    ...(competitorMedian === null ? [] : [`Competitor median: ${currency} ${competitorMedian}`]),
    ...(pricePercentile === null ? [] : [`Position: P${pricePercentile} (${position})`]),
    ...(shown.length > 0 ? ['', 'Competitor breakdown:', ...shown] : []),
  ].join('\n');
}

function entryPriceLine(signal: PricingSignal): string {
  const { myPrice, myCurrency, myIaps, catalog, storefrontDataIncomplete } = signal;
  const lowest = effectiveLowestPrice(myPrice, myIaps);
  if (lowest === null) {
    return storefrontDataIncomplete
      ? 'Storefront price unknown/incomplete — do not claim the app is free.'
      : 'Your effective entry price: free / unknown';
  }
  const note = !catalog
    ? 'product type unknown — do not call it an upfront/one-time price'
    : myPrice !== null && myPrice > 0
      ? 'paid download price'
      : 'cheapest in-app product — the app itself is free to download; see Monetization section for product types';
  return `Your effective entry price: ${myCurrency} ${lowest} (${note})`;
}
