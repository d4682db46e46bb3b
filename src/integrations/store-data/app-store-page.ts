/** What only an app's public product page shows. A page that has changed gives nothing, never a guess. */

import { errorMessage } from '#common/error-message.ts';
import { asArray, directRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { cache } from '#server/cache.ts';
import { type AppStoreLookupRecord, lookupApp } from './app-store-lookup.ts';
import { storeFetch } from './store-access.ts';

export type StoreVersion = {
  version: string;
  releaseNotes: string;
  releaseDate: string | null;
};

type StorePurchase = { name: string; formattedPrice: string };

type StorePage = {
  subtitle: string | null;
  versionHistory: StoreVersion[];
  inAppPurchases: StorePurchase[];
  screenshots: { iphone: string[]; ipad: string[] };
  similarAppIds: string[];
};

const PAGE_TTL_MS = HOUR_MS;

const log = createLogger('app-store-page');

/** Null when the page can't be had or isn't this app's. `force` passes by what is known. */
export async function readStorePage(
  appId: string,
  country = 'us',
  { force = false } = {},
): Promise<StorePage | null> {
  const storefront = normalizeStoreCountry(country, 'apple');
  const key = `app-store-page:${appId}:${storefront}`;
  if (force) cache.invalidate(key);
  try {
    return await cache.get(key, PAGE_TTL_MS, async () => {
      const address = `${serviceAddress('app-store-pages')}/${storefront}/app/id${appId}`;
      const { ok, status, text } = await storeFetch(address);
      if (!ok) throw new Error(`the store answered ${status}`);
      return parseStorePage(text, appId);
    });
  } catch (error) {
    log.warn(`the page of ${appId} in ${storefront} could not be read: ${errorMessage(error)}`);
    return null;
  }
}

const DATA = /<script[^>]+id="serialized-server-data"[^>]*>([\s\S]*?)<\/script>/;

function parseStorePage(html: string, appId: string): StorePage {
  const found = asArray(parseRecord(DATA.exec(html)?.[1] ?? '')?.data)[0];
  const intent = directRecord(fieldsOf(found), 'intent');
  const page = fieldsOf(fieldsOf(found).data);
  const shelves = fieldsOf(page.shelfMapping);
  // An app that has left the store leads to another page.
  if (String(intent?.id) !== appId) throw new Error('it holds no data of this app');
  const subtitle = textOf(fieldsOf(page.lockup).subtitle);
  return {
    subtitle: subtitle || null,
    versionHistory: versionsOf(fieldsOf(shelves.mostRecentVersion)),
    inAppPurchases: purchasesOf(itemsOf(shelves.information)),
    screenshots: {
      iphone: screenshotsOf(itemsOf(shelves.product_media_phone_)),
      ipad: screenshotsOf(itemsOf(shelves.product_media_pad_)),
    },
    similarAppIds: itemsOf(shelves.similarItems)
      .map(({ adamId }) => String(adamId ?? ''))
      .filter((id) => /^\d+$/.test(id) && id !== appId),
  };
}

const itemsOf = (shelf: unknown): LooseRecord[] => asArray(fieldsOf(shelf).items).map(fieldsOf);
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** The page itself shows the newest only; the others lie behind its link. */
function versionsOf(shelf: LooseRecord): StoreVersion[] {
  const { shelves } = fieldsOf(fieldsOf(shelf.seeAllAction).pageData);
  const listed = asArray(shelves).flatMap(itemsOf);
  return (listed.length > 0 ? listed : itemsOf(shelf)).flatMap((item) => {
    // "Version 2.1", in the storefront's language.
    const version = textOf(item.primarySubtitle).replace(/^\p{L}+\.?\s*(?=\d)/u, '');
    if (!version) return [];
    const time = Date.parse(textOf(item.secondarySubtitle));
    return {
      version,
      releaseNotes: textOf(item.text),
      releaseDate: Number.isNaN(time) ? null : new Date(time).toISOString(),
    };
  });
}

/** The row's title is translated, so it is known by its prices. */
function purchasesOf(information: LooseRecord[]): StorePurchase[] {
  for (const row of information) {
    const pairs = [row.items_V3, row.items]
      .flatMap(asArray)
      .map(fieldsOf)
      .filter((item) => item.$kind === 'textPair')
      .map((pair) => ({
        name: textOf(pair.leadingText),
        formattedPrice: textOf(pair.trailingText),
      }));
    const isPriced =
      pairs.length > 0 && pairs.every(({ formattedPrice }) => isPrice(formattedPrice));
    if (isPriced) return pairs.filter(({ name }) => name !== '');
  }
  return [];
}

/** A number with a currency before or behind it, and no version, size or age. */
function isPrice(text: string): boolean {
  const [, before = '', behind = ''] =
    /^(\D{0,6})\d[\d\s.,'’]*(\D{0,6})$/u.exec(westernDigits(text)) ?? [];
  const currency = `${before}${behind}`.trim();
  return currency !== '' && !/OS|[KMG]B|\+/.test(currency);
}

function screenshotsOf(items: LooseRecord[]): string[] {
  return items.flatMap(({ screenshot }) => {
    const { template, width, height } = fieldsOf(screenshot);
    if (typeof template !== 'string' || !width || !height) return [];
    const parts: Record<string, string> = { w: `${width}`, h: `${height}`, c: 'bb', f: 'jpg' };
    return template.replace(/\{(\w)\}/g, (whole, part: string) => parts[part] ?? whole);
  });
}

/** The page never shows the promotional text apart from the description. */
export async function scrapeAppAttributes(
  appId: string,
  country = 'us',
): Promise<Pick<StorePage, 'subtitle' | 'versionHistory'> & { promotionalText: null }> {
  const page = await readStorePage(appId, country);
  return {
    subtitle: page?.subtitle ?? null,
    promotionalText: null,
    versionHistory: page?.versionHistory ?? [],
  };
}

async function scrapeInAppPurchases(appId: string, country = 'us'): Promise<StorePurchase[]> {
  return (await readStorePage(appId, country))?.inAppPurchases ?? [];
}

export async function lookupAppWithIAPs(
  appId: string,
  country = 'us',
): Promise<{ app: AppStoreLookupRecord; inAppPurchases: StorePurchase[] } | null> {
  const [app, inAppPurchases] = await Promise.all([
    lookupApp(appId, country),
    scrapeInAppPurchases(appId, country),
  ]);
  return app && { app, inAppPurchases };
}

/** NaN for a text without a number. */
export function parseIAPPrice(text: string): number {
  const digits = /\d[\d\s.,'’]*/.exec(westernDigits(text))?.[0].replace(/[\s'’]/g, '') ?? '';
  const [, whole = '', decimals = ''] =
    /^(.*?)(?:[.,](\d{1,2}|(?<=^0[.,])\d+))?$/.exec(digits) ?? [];
  return digits ? Number(`${whole.replace(/[.,]/g, '')}.${decimals || 0}`) : Number.NaN;
}

/** Some storefronts write prices in the digits of their script. */
function westernDigits(text: string): string {
  return text
    .replace(/[٠-٩]/g, (digit) => String(digit.charCodeAt(0) - 0x660))
    .replaceAll('٫', '.')
    .replaceAll('٬', ',');
}
