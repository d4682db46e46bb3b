/** What a project sells: every product with its offering, entitlement, store, duration and price. */

import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  parseNumber,
} from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { optional } from '#server/optional.ts';
import { listProjectApps, projectPath, type RcApp, readPages } from './client.ts';

export type PlanRow = {
  id: string;
  plan: string;
  productId: string | null;
  storeIdentifier: string | null;
  /** In RevenueCat's words, such as `app_store`. */
  store: string | null;
  appName: string | null;
  duration: string | null;
  price: string | null;
  offering: string | null;
  isCurrentOffering: boolean;
  entitlement: string | null;
};

type PlanCatalog = { plans: PlanRow[]; offeringCount: number };

const OFFERINGS_AT_A_TIME = 4;

/** The products must be there; what else can't be read leaves its columns empty. */
export async function getPlanCatalog(
  credential: string,
  projectId: string,
  { appIds = [] }: { appIds?: readonly string[] } = {},
): Promise<PlanCatalog> {
  const list = async (path: string, limit: number, ...expand: string[]) => {
    const params = { limit, expand };
    return (await readPages(credential, `${projectPath(projectId)}/${path}`, { params })).items;
  };
  const [products, offerings, entitlements, apps] = await Promise.all([
    list('products', 100, 'items.app', 'items.indicative_price').catch(() => list('products', 100)),
    optional(
      'the offerings of RevenueCat',
      [],
      list('offerings', 50, 'items.package', 'items.package.product').catch(() =>
        list('offerings', 50, 'items.package'),
      ),
    ),
    optional('the entitlements of RevenueCat', [], list('entitlements', 100, 'items.product')),
    optional('the apps of RevenueCat', [], listProjectApps(credential, projectId)),
  ]);
  const withPackages = await pMap(offerings, OFFERINGS_AT_A_TIME, async (offering) => {
    const embedded = embeddedPackages(offering) ?? [];
    if (embedded.length > 0) return { offering, packages: embedded };
    const path = `offerings/${encodeURIComponent(String(offering.id))}/packages`;
    const packages = list(path, 50, 'items.product');
    return { offering, packages: await optional('the packages of an offering', [], packages) };
  });
  return assemblePlanCatalog({ products, offerings: withPackages, entitlements, apps, appIds });
}

/** Null when the offering was read without its packages. */
export function embeddedPackages(offering: LooseRecord): LooseRecord[] | null {
  const list = asRecord(offering.packages) ?? asRecord(offering.package);
  return list && asArray(list.items).map(fieldsOf);
}

type Listed = {
  products: readonly LooseRecord[];
  offerings: readonly { offering: LooseRecord; packages: readonly LooseRecord[] }[];
  entitlements: readonly LooseRecord[];
  apps: readonly Pick<RcApp, 'id' | 'name' | 'type'>[];
  /** Whose products are wanted; all when empty. */
  appIds: readonly string[];
};

/** One way to buy something; a package without a product can't be bought, but shows that it is there. */
type Plan = Pick<PlanRow, 'id' | 'plan' | 'offering' | 'isCurrentOffering'> & {
  product: LooseRecord | null;
};

export function assemblePlanCatalog(listed: Listed): PlanCatalog {
  const { products, offerings, entitlements, apps } = listed;
  const byId = new Map(products.map((product) => [product.id, product]));
  const offered = offerings.flatMap(({ offering, packages }) =>
    packages.flatMap((pack) => plansOfPackage(pack, offering, byId)),
  );
  const seen = new Set(offered.map(({ product }) => product?.id));
  const others = products
    .filter(({ id }) => !seen.has(id))
    .map((product): Plan => {
      const plan = firstText(product.display_name, product.store_identifier, product.id) ?? 'Plan';
      return { id: String(product.id), plan, product, offering: null, isCurrentOffering: false };
    });

  const appIds = new Set(listed.appIds.filter((id) => id));
  const isWanted = ({ product }: Plan) => {
    const appId = product && appIdOf(product);
    return appIds.size === 0 || !appId || appIds.has(appId);
  };
  const unlocked = entitlementsByProduct(entitlements);
  const plans = [...offered, ...others].filter(isWanted).map(({ product, ...plan }) => {
    const known = apps.find(({ id }) => id === (product && appIdOf(product)));
    return toPlanRow(plan, product ?? {}, { known, entitlement: unlocked.get(product?.id) });
  });
  return { plans, offeringCount: offerings.length };
}

function plansOfPackage(
  pack: LooseRecord,
  offering: LooseRecord,
  listed: ReadonlyMap<unknown, LooseRecord>,
): Plan[] {
  const place = {
    offering: firstText(offering.lookup_key, offering.display_name, offering.id),
    isCurrentOffering: offering.is_current === true,
  };
  const name = firstText(pack.display_name, pack.lookup_key);
  const products = asArray(fieldsOf(pack.products).items)
    .map(unwrapPackageProduct)
    .filter((product) => product !== null);
  if (products.length === 0) {
    return [{ id: `${pack.id}:none`, plan: name ?? 'Plan', product: null, ...place }];
  }
  return products.map((item) => {
    const product = { ...listed.get(item.id), ...withoutEmpty(item) };
    const own = firstText(product.store_identifier, product.id);
    const plan = firstText(product.display_name) ?? name ?? own ?? 'Plan';
    return { id: `${pack.id}:${item.id}`, plan, product, ...place };
  });
}

/** A package's products may lie one level deeper. */
export function unwrapPackageProduct(item: unknown): LooseRecord | null {
  const inner = fieldsOf(fieldsOf(item).product);
  return [inner, fieldsOf(item)].find(({ id }) => typeof id === 'string' && id !== '') ?? null;
}

/** What the package leaves empty, the list of products may have. */
const withoutEmpty = (record: LooseRecord) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));

/** Of several entitlements that a product unlocks, the first. */
function entitlementsByProduct(entitlements: readonly LooseRecord[]): Map<unknown, string | null> {
  const labels = new Map<unknown, string | null>();
  for (const entitlement of entitlements.toReversed()) {
    const { lookup_key, display_name, id, products } = entitlement;
    for (const product of asArray(fieldsOf(products).items)) {
      labels.set(fieldsOf(product).id, firstText(lookup_key, display_name, id));
    }
  }
  return labels;
}

const appIdOf = ({ app, app_id }: LooseRecord) => firstText(fieldsOf(app).id, app_id);

const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? null;

function toPlanRow(
  plan: Omit<Plan, 'product'>,
  product: LooseRecord,
  {
    known,
    entitlement,
  }: { known: Listed['apps'][number] | undefined; entitlement: string | null | undefined },
): PlanRow {
  const app = fieldsOf(product.app);
  const storeIdentifier = firstText(product.store_identifier);
  return {
    ...plan,
    productId: firstText(product.id),
    storeIdentifier,
    store: firstText(app.type, known?.type),
    appName: firstText(app.name, known?.name),
    duration:
      formatIsoDuration(firstText(fieldsOf(product.subscription).duration)) ??
      inferDurationFromIdentifier(storeIdentifier) ??
      inferDurationFromIdentifier(plan.plan),
    price: formatIndicativePrice(product.indicative_price),
    entitlement: entitlement ?? null,
  };
}

// As people write them

const NAMED_PERIODS = new Map([
  ['P1D', 'Daily'],
  ['P1W', 'Weekly'],
  ['P1M', 'Monthly'],
  ['P3M', 'Quarterly'],
  ['P1Y', 'Yearly'],
]);

/** A period of another form stays as it is. */
export function formatIsoDuration(period: string | null): string | null {
  if (!period) return null;
  const [, ...counts] = /^P(?:(\d+)Y)?(?:(\d+)M)?(?:(\d+)W)?(?:(\d+)D)?$/.exec(period) ?? [];
  const parts = ['year', 'month', 'week', 'day'].flatMap((unit, place) => {
    const count = counts[place];
    return count ? `${count} ${unit}${count === '1' ? '' : 's'}` : [];
  });
  return NAMED_PERIODS.get(period) ?? (parts.join(' ') || period);
}

const IDENTIFIER_ENDINGS = [
  ['weekly', 'Weekly'],
  ['monthly', 'Monthly'],
  ['yearly', 'Yearly'],
  ['annual', 'Yearly'],
] as const;

export function inferDurationFromIdentifier(identifier: string | null): string | null {
  const text = identifier?.toLowerCase() ?? '';
  const tokens = text.split(/[:_-]/);
  const [, duration] =
    IDENTIFIER_ENDINGS.find(([word]) => tokens.includes(word) || text.endsWith(word)) ?? [];
  return duration ?? (tokens.includes('lifetime') ? 'Lifetime' : null);
}

/** Prices come in millionths, small ones also as they are. */
export function formatIndicativePrice(price: unknown): string | null {
  const { amount_micros, amount, currency } = fieldsOf(price);
  const given = amount_micros ?? amount;
  const number = given === '' ? null : parseNumber(given);
  if (number === null) return null;
  const value = Math.abs(number) >= 1000 ? number / 1_000_000 : number;
  const code = firstText(currency) ?? 'USD';
  try {
    return value.toLocaleString('en-US', { style: 'currency', currency: code });
  } catch {
    // Not a code that a formatter knows.
    return `${value.toFixed(2)} ${code}`;
  }
}
