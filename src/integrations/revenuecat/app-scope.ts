/** Which apps of a RevenueCat project are one of the owner's products, and how a chart is narrowed to them. */

import type { LooseRecord } from '#common/loose-values.ts';
import type { OwnerAppListing } from '#server/product-groups.ts';
import type { RcApp } from './client.ts';

type Listing = Pick<
  OwnerAppListing,
  'appId' | 'storeAppId' | 'bundleId' | 'appName' | 'revenuecatAppIds'
>;

/** Words with which the names of many apps begin. */
const GENERIC_NAME_TOKENS: ReadonlySet<string> = new Set([
  ...['app', 'audio', 'camera', 'chat', 'focus', 'free', 'game', 'menu', 'music', 'note', 'notes'],
  ...['photo', 'pro', 'video', 'voice'],
]);

const MIN_NAME_LENGTH = 4;

/**
 * Those that the owner has attached, when there are any; else those that look like the listings. The apps of
 * one maker often begin alike, so a name says nothing about an app that is one of the `others`.
 */
export function resolveRevenueCatAppsForProduct(
  rcApps: readonly RcApp[],
  listings: readonly Listing[],
  others: readonly Listing[] = [],
): RcApp[] {
  const attached = new Set(listings.flatMap(({ revenuecatAppIds }) => revenuecatAppIds));
  const isWanted = (app: RcApp) =>
    attached.size > 0
      ? attached.has(app.id)
      : isRevenueCatAppOf(app, listings) ||
        (!isRevenueCatAppOf(app, others) &&
          listings.some(({ appName }) => namesMatch(app.name, appName)));
  const apps = new Map(rcApps.filter(isWanted).map((app) => [app.id, app]));
  return [...apps.values()];
}

/** By the ids that the stores gave it. */
export function isRevenueCatAppOf(app: RcApp, listings: readonly Listing[]): boolean {
  const keysOf = (ids: readonly (string | null)[]) => ids.map(keyOf).filter((key) => key !== '');
  const known = keysOf(listings.flatMap((one) => [one.appId, one.storeAppId, one.bundleId]));
  const keys = keysOf([app.bundleId, app.packageName, app.storeAppId, app.id]);
  return keys.some((key) => known.includes(key));
}

const keyOf = (value: string | null) => (value ?? '').trim().toLowerCase();

/** A name may go on with a subtitle, on either side. */
function namesMatch(rcName: string, listingName: string | null): boolean {
  const [own, listed] = [keyOf(rcName), keyOf(listingName)];
  if (own.length < MIN_NAME_LENGTH || !listed) return false;
  const goesOn = (name: string, start: string, signs: string) =>
    name.startsWith(start) && signs.includes(name.charAt(start.length));
  if (own === listed || goesOn(listed, own, ' :-—') || goesOn(own, listed, ' :-')) return true;
  const first = firstToken(own);
  return (
    first.length >= MIN_NAME_LENGTH &&
    first === firstToken(listed) &&
    !GENERIC_NAME_TOKENS.has(first)
  );
}

const firstToken = (name: string) => name.split(/[\s:_/–—-]+/).find((token) => token) ?? '';

/** As a chart takes it. */
export const encodeRevenueCatAppFilter = (filterName: string, rcAppIds: readonly string[]) =>
  JSON.stringify([{ name: filterName, values: rcAppIds }]);

/** Which of a chart's filters selects apps. */
export function findRevenueCatAppFilterName(filters: readonly LooseRecord[]): string | null {
  const textOf = (value: unknown) => String(value ?? '').toLowerCase();
  const filter =
    filters.find(({ id }) => ['app_id', 'app'].includes(textOf(id))) ??
    filters.find(({ display_name }) => textOf(display_name).includes('app'));
  return typeof filter?.id === 'string' ? filter.id : null;
}
