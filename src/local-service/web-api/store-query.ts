/** Which store a request asks about, where, and for which term. */

import { normalizeKeyword } from '#common/keyword.ts';
import {
  isGooglePackageAppId,
  normalizeStoreCountry,
  parseStorePlatform,
  type StorePlatform,
} from '#common/store-platform.ts';
import { error, type Reply, type ServerContext } from '#server/http.ts';

export type StoreQuery = { platform: StorePlatform; country: string };

/** How far back ranks are read. */
export const KNOWN_DAYS = 30;

/** An app's id tells its store where the request doesn't. */
export function storeOf(c: ServerContext, appId?: string): StoreQuery {
  const { platform: named, device, country } = c.req.query();
  const isGoogle = appId !== undefined && isGooglePackageAppId(appId);
  const platform = parseStorePlatform(named ?? (isGoogle ? 'google' : device));
  return { platform, country: normalizeStoreCountry(country, platform) };
}

export function daysOf(c: ServerContext): number {
  const days = Math.trunc(Number(c.req.query('days')));
  return days > 0 ? Math.min(days, 365) : KNOWN_DAYS;
}

export const keywordOf = (c: ServerContext): string =>
  normalizeKeyword(c.req.query('keyword') ?? '');

export const keywordMissing = (c: ServerContext): Reply<never> =>
  error(c, 'MISSING_PARAM', 'Name the keyword that you want to know about.', 400);
