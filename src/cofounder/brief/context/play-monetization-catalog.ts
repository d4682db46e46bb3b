/** What an app sells on Google Play, as its owner's Play Console lists it. */

import { counted } from '#common/counted.ts';
import { errorMessage } from '#common/error-message.ts';
import {
  asArray,
  fieldsOf,
  type LooseRecord,
  parseNumber,
  trimmedText,
} from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import {
  listOneTimeProducts,
  listSubscriptionOffers,
  listSubscriptions,
} from '#integrations/google-play/client.ts';
import { getGooglePlayCredentialsFull } from '#integrations/google-play/credentials.ts';
import { GooglePlayConnectError } from '#integrations/google-play/errors.ts';
import { getOrFetchApp } from '#integrations/store-data/google-play.ts';
import { createLogger } from '#node/logger.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import type { CatalogAccess, CatalogProduct } from './collected-records.ts';
import { buildCatalog, type CatalogLoadResult } from './monetization-catalog.ts';
import { classifyIapName } from './product-names.ts';

const log = createLogger('monetization-model');

/** The apps of one owner are briefed one after the other. */
const CATALOG_MS = 30 * 60_000;
const MAX_PAGES = 20;

export async function loadPlayMonetizationCatalog(
  ownerEmail: string,
  packageName: string,
  country: string,
): Promise<CatalogLoadResult> {
  const key = `play-catalog:${ownerEmail}:${packageName}:${country.toLowerCase()}`;
  try {
    return await cache.get(key, CATALOG_MS, () => readCatalog(ownerEmail, packageName, country));
  } catch (error) {
    const isForbidden =
      error instanceof GooglePlayConnectError && [401, 403].includes(error.status ?? 0);
    const ascAccess = isForbidden ? 'forbidden' : 'error';
    log.warn(`Play catalog load failed (${ascAccess}): ${errorMessage(error)}`);
    return { catalog: null, ascAccess };
  }
}

async function readCatalog(
  ownerEmail: string,
  packageName: string,
  country: string,
): Promise<CatalogLoadResult> {
  const account = await getGooglePlayCredentialsFull(ownerEmail);
  if (!account) return { catalog: null, ascAccess: 'not_connected' };
  const [subscriptions, oneTime, listing] = await Promise.all([
    pageAll('subscriptions', (page) => listSubscriptions(account, packageName, page)),
    pageAll('oneTimeProducts', (page) => listOneTimeProducts(account, packageName, page)),
    optional('the price of the download', null, getOrFetchApp(packageName, country)),
  ]);
  const plans = await Promise.all(
    subscriptions
      .filter(({ archived }) => archived !== true)
      .map(async (subscription) => {
        const id = trimmedText(subscription.productId);
        const reading = pageAll('subscriptionOffers', (page) =>
          listSubscriptionOffers(account, packageName, id ?? '', '-', page),
        );
        const offers = id ? await optional<LooseRecord[] | null>('offers', null, reading) : null;
        return plansOf(subscription, offers, country);
      }),
  );
  const { price, free } = listing?.metadata ?? {};
  const appPrice = parseNumber(price) ?? (free === true ? 0 : null);
  const products = [...plans.flat(), ...oneTime.flatMap((product) => purchaseOf(product, country))];
  return { catalog: buildCatalog(appPrice, products, 'google_play', 'ok'), ascAccess: 'ok' };
}

async function pageAll(
  name: string,
  read: (page: { pageToken?: string }) => Promise<LooseRecord>,
): Promise<LooseRecord[]> {
  const found: LooseRecord[] = [];
  let pageToken: string | null = null;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const answer: LooseRecord = await read(pageToken ? { pageToken } : {});
    found.push(...asArray(answer[name]).map(fieldsOf));
    pageToken = trimmedText(answer.nextPageToken);
    if (!pageToken) break;
  }
  return found;
}

const isActive = ({ state }: LooseRecord) => !/INACTIVE|DRAFT/i.test(String(state ?? ''));
const recordsIn = (list: unknown) => asArray(list).map(fieldsOf);

const titleOf = ({ listings, productId }: LooseRecord, unnamed: string): string => {
  const all = recordsIn(listings);
  const english = all.find(({ languageCode }) => /^en/i.test(String(languageCode)));
  return trimmedText((english ?? all[0])?.title) ?? trimmedText(productId) ?? unnamed;
};

export function plansOf(
  subscription: LooseRecord,
  offers: readonly LooseRecord[] | null,
  country: string,
): CatalogProduct[] {
  const id = trimmedText(subscription.productId);
  const title = titleOf(subscription, 'Subscription');
  const plans = recordsIn(subscription.basePlans).filter(isActive);
  return plans.map((plan) => {
    const planId = trimmedText(plan.basePlanId);
    const isPrepaid = !plan.autoRenewingBasePlanType && Boolean(plan.prepaidBasePlanType);
    const type = fieldsOf(plan.autoRenewingBasePlanType ?? plan.prepaidBasePlanType);
    const usdElsewhere = fieldsOf(plan.otherRegionsConfig).usdPrice;
    const isKnown = isPrepaid || offers !== null;
    return {
      name: plans.length > 1 && planId ? `${title} (${planId})` : title,
      productId: [id, planId].filter(Boolean).join(':') || null,
      kind: isPrepaid ? 'non_renewing_subscription' : 'auto_renewable',
      period: billingPeriodLabel(trimmedText(type.billingPeriodDuration)),
      ...priceIn(recordsIn(plan.regionalConfigs), country, usdElsewhere),
      ...(isKnown && { introOffer: isPrepaid ? null : introOfferOf(offers ?? [], planId) }),
      state: trimmedText(plan.state),
    };
  });
}

function purchaseOf(product: LooseRecord, country: string): CatalogProduct[] {
  const options = recordsIn(product.purchaseOptions);
  const option = options.find(isActive);
  if (options.length > 0 && !option) return [];
  const name = titleOf(product, 'In-app product');
  const kind = classifyIapName(name);
  return [
    {
      name,
      productId: trimmedText(product.productId),
      // It is bought once, whatever its name says.
      kind: kind === 'auto_renewable' ? 'unknown' : kind,
      period: null,
      ...priceIn(recordsIn(option?.regionalPricingAndAvailabilityConfigs), country),
      introOffer: null,
      state: trimmedText(option?.state),
    },
  ];
}

/** The country's own, else the one in dollars, else any. */
function priceIn(configs: readonly LooseRecord[], country: string, usdElsewhere?: unknown) {
  const priced = configs.filter(({ price }) => price);
  const currencyOf = (money: unknown) =>
    trimmedText(fieldsOf(money).currencyCode)?.toUpperCase() ?? 'USD';
  const chosen =
    priced.find(({ regionCode }) => String(regionCode).toUpperCase() === country.toUpperCase()) ??
    priced.find(({ price }) => currencyOf(price) === 'USD');
  const money = chosen?.price ?? usdElsewhere ?? priced[0]?.price;
  return { price: amountOf(money), currency: currencyOf(money) };
}

function amountOf(money: unknown): number | null {
  const { units, nanos } = fieldsOf(money);
  if (units === undefined && nanos === undefined) return null;
  return rounded(Number(units ?? 0) + Number(nanos ?? 0) / 1e9, 2);
}

function introOfferOf(
  offers: readonly LooseRecord[],
  planId: string | null,
): CatalogProduct['introOffer'] {
  const live = offers.filter((offer) => (offer.basePlanId ?? planId) === planId && isActive(offer));
  const phases = live.map(({ phases: all }) => recordsIn(all));
  const isFree = ({ regionalConfigs, otherRegionsConfig }: LooseRecord) =>
    [...recordsIn(regionalConfigs), fieldsOf(otherRegionsConfig)].some(({ free }) => free);
  const trial = phases.flat().find(isFree);
  const phase = trial ?? phases.find((all) => all.length > 0)?.[0];
  if (!phase) return null;
  const count = parseNumber(phase.recurrenceCount) ?? 1;
  const label = durationLabel(trimmedText(phase.duration));
  return {
    mode: trial ? 'free_trial' : count > 1 ? 'pay_as_you_go' : 'pay_up_front',
    duration: label && `${count > 1 ? `${count}× ` : ''}${label}`,
  };
}

const DURATION = /^P(?:(\d+)Y)?(?:(\d+)M)?(?:(\d+)W)?(?:(\d+)D)?$/;
const UNITS = ['year', 'month', 'week', 'day'] as const;

const partsOf = (duration: string | null) => {
  const counts = DURATION.exec(duration ?? '')?.slice(1) ?? [];
  return UNITS.flatMap((unit, place) => {
    const count = Number(counts[place] ?? 0);
    return count > 0 ? [{ unit, count }] : [];
  });
};

const durationLabel = (duration: string | null): string | null =>
  partsOf(duration)
    .map(({ unit, count }) => counted(count, unit))
    .join(' ') || duration;

const PERIOD_NAMES: Readonly<Record<string, string>> = {
  '1 year': 'yearly',
  '1 month': 'monthly',
  '3 months': 'quarterly',
  '1 week': 'weekly',
  '7 days': 'weekly',
};

export function billingPeriodLabel(duration: string | null): string | null {
  const label = durationLabel(duration);
  if (!label || partsOf(duration).length !== 1) return duration;
  return PERIOD_NAMES[label] ?? `every ${label}`;
}

/** Why nobody can tell whether there is a free trial. */
export function describePlayAccess(access: CatalogAccess, rcConnected: boolean): string {
  switch (access) {
    case 'ok':
      return 'no free-trial offers found on the subscriptions';
    case 'forbidden': {
      const alternative = rcConnected
        ? 'RevenueCat is already connected and will cover this once it syncs'
        : 'alternatively connect RevenueCat';
      return `Google Play IS connected, but the service account cannot read in-app products — in Play Console → Users and permissions grant it "View financial data" and "Manage orders and subscriptions" for this app; ${alternative}`;
    }
    case 'error':
      return 'Google Play product lookup failed this run';
    default:
      return 'Google Play not connected';
  }
}
