/** What an app sells, as its owner's App Store Connect account lists it. */

import { isoDay } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { fieldsOf, parseNumber, pickString } from '#common/loose-values.ts';
import { classifyAscAccessError } from '#integrations/app-store-connect/client/access.ts';
import type { AscResource } from '#integrations/app-store-connect/client/request.ts';
import {
  type AscList,
  listIaps,
  listSubscriptionGroups,
  listSubscriptionIntroductoryOffers,
  listSubscriptionPrices,
  listSubscriptions,
} from '#integrations/app-store-connect/client/resources.ts';
import { ASC_CAPABILITY_FIX } from '#integrations/app-store-connect/client/sync-errors.ts';
import type { AscCredentials } from '#integrations/app-store-connect/client/token.ts';
import { getAscCredentialsFull } from '#integrations/app-store-connect/credentials.ts';
import { lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import { createLogger } from '#node/logger.ts';
import { optional } from '#server/optional.ts';
import type { CatalogAccess, CatalogProduct, ProductKind } from './collected-records.ts';
import { buildCatalog, type CatalogLoadResult } from './monetization-catalog.ts';

/** Where the prices of subscriptions are read, in US dollars. */
const TERRITORY = 'USA';

const IAP_KINDS: Readonly<Record<string, ProductKind>> = {
  CONSUMABLE: 'consumable',
  NON_CONSUMABLE: 'non_consumable',
  NON_RENEWING_SUBSCRIPTION: 'non_renewing_subscription',
};

const OFFER_MODES = {
  FREE_TRIAL: 'free_trial',
  PAY_AS_YOU_GO: 'pay_as_you_go',
  PAY_UP_FRONT: 'pay_up_front',
} as const;

const PERIOD_LABEL: Readonly<Record<string, string>> = {
  ONE_WEEK: 'weekly',
  ONE_MONTH: 'monthly',
  TWO_MONTHS: 'every 2 months',
  THREE_MONTHS: 'quarterly',
  SIX_MONTHS: 'every 6 months',
  ONE_YEAR: 'yearly',
};

const DURATION_LABEL: Readonly<Record<string, string>> = {
  THREE_DAYS: '3 days',
  ONE_WEEK: '1 week',
  TWO_WEEKS: '2 weeks',
  ONE_MONTH: '1 month',
  TWO_MONTHS: '2 months',
  THREE_MONTHS: '3 months',
  SIX_MONTHS: '6 months',
  ONE_YEAR: '1 year',
};

const log = createLogger('monetization-model');

export async function loadAscMonetizationCatalog(
  ownerEmail: string,
  appId: string,
  country: string,
): Promise<CatalogLoadResult> {
  try {
    const credentials = await getAscCredentialsFull(ownerEmail);
    if (!credentials) return { catalog: null, ascAccess: 'not_connected' };
    const [groups, iaps, appPrice] = await Promise.all([
      listSubscriptionGroups(credentials, appId),
      listIaps(credentials, appId),
      readDownloadPrice(appId, country),
    ]);
    const subscriptions = await Promise.all(
      (groups.data ?? []).map(({ id }) =>
        readable('a subscription group', listSubscriptions(credentials, id)),
      ),
    );
    const plans = subscriptions.flatMap((list) => list?.data ?? []);
    const products = [
      ...(iaps.data ?? []).map(purchaseOf),
      ...(await Promise.all(plans.map((plan) => planOf(credentials, plan)))),
    ];
    return { catalog: buildCatalog(appPrice, products, 'asc', 'ok'), ascAccess: 'ok' };
  } catch (error) {
    const ascAccess = classifyAscAccessError(error);
    log.warn(`ASC catalog load failed (${ascAccess}): ${errorMessage(error)}`);
    return { catalog: null, ascAccess };
  }
}

/** As the store shows it there, else in the United States. */
async function readDownloadPrice(appId: string, country: string): Promise<number | null> {
  const shown = (await lookupApp(appId, country)) ?? (await lookupApp(appId));
  return shown?.price ?? null;
}

/** Null for a list that can't be read; what is left of the catalog is worth having. */
const readable = (what: string, list: Promise<AscList>) =>
  optional<AscList | null>(what, null, list);

function productOf(resource: AscResource, unnamed: string) {
  const { name, productId, state } = fieldsOf(resource.attributes);
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  return {
    name: text(name) ?? text(productId) ?? unnamed,
    productId: text(productId),
    currency: 'USD',
    state: text(state),
  };
}

function purchaseOf(iap: AscResource): CatalogProduct {
  return {
    ...productOf(iap, 'IAP'),
    kind: IAP_KINDS[String(iap.attributes?.inAppPurchaseType)] ?? 'unknown',
    period: null,
    price: null,
    introOffer: null,
  };
}

async function planOf(credentials: AscCredentials, plan: AscResource): Promise<CatalogProduct> {
  const [offers, prices] = await Promise.all([
    readable('introductory offers', listSubscriptionIntroductoryOffers(credentials, plan.id)),
    readable('prices', listSubscriptionPrices(credentials, plan.id, TERRITORY)),
  ]);
  const period = pickString([plan.attributes], ['subscriptionPeriod']);
  return {
    ...productOf(plan, 'Subscription'),
    kind: 'auto_renewable',
    period: period ? (PERIOD_LABEL[period] ?? period) : null,
    price: prices && pickCurrentPrice(prices),
    ...(offers && { introOffer: introOfferOf(offers) }),
  };
}

/** A free trial counts before any other offer; one that has ended is none. */
function introOfferOf({ data = [] }: AscList): CatalogProduct['introOffer'] {
  const today = isoDay(Date.now());
  const offers = data
    .map(({ attributes }) => fieldsOf(attributes))
    .filter(({ endDate }) => typeof endDate !== 'string' || endDate >= today);
  const offer = offers.find(({ offerMode }) => offerMode === 'FREE_TRIAL') ?? offers[0];
  const mode = OFFER_MODES[offer?.offerMode as keyof typeof OFFER_MODES];
  return mode ? { mode, duration: durationOf(fieldsOf(offer)) } : null;
}

function durationOf({
  duration,
  numberOfPeriods: periods,
}: Record<string, unknown>): string | null {
  if (typeof duration !== 'string' || !duration) return null;
  const label = DURATION_LABEL[duration] ?? duration.toLowerCase().replaceAll('_', ' ');
  return typeof periods === 'number' && periods > 1 ? `${periods}× ${label}` : label;
}

/** The price that began last; announced ones don't count yet. */
export function pickCurrentPrice({ data = [], included = [] }: AscList): number | null {
  const amounts = new Map(
    included.map((point) => [point.id, parseNumber(point.attributes?.customerPrice)]),
  );
  const today = isoDay(Date.now());
  let current: { start: string; price: number } | null = null;
  for (const { attributes, relationships } of data) {
    const point = fieldsOf(relationships?.subscriptionPricePoint?.data);
    const price = amounts.get(String(point.id)) ?? null;
    const start = pickString([attributes], ['startDate']) ?? '';
    if (price === null || start > today) continue;
    if (!current || start > current.start) current = { start, price };
  }
  return current?.price ?? null;
}

/** Why nobody can tell whether there is a free trial. */
export function describeAscAccess(access: CatalogAccess, rcConnected: boolean): string {
  switch (access) {
    case 'ok':
      return 'no introductory offers found on the subscriptions';
    case 'not_connected':
      return 'App Store Connect not connected';
    case 'forbidden': {
      const alternative = rcConnected
        ? 'RevenueCat is already connected and will cover this once it syncs'
        : 'alternatively connect RevenueCat';
      return `App Store Connect IS connected, but the API key's role cannot read in-app purchases — ${ASC_CAPABILITY_FIX.catalog}; ${alternative}`;
    }
    default:
      return 'App Store Connect product lookup failed this run';
  }
}
