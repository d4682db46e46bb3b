/**
 * What the hosted sync has to know of an account before it reads reports: its apps by SKU, and which
 * reports there are. Kept for a day, so that most runs needn't ask.
 */

import { createHash } from 'node:crypto';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { isPassingFailure } from '#common/service-error.ts';
import { DAY_MS } from '#common/times.ts';
import { optional } from '#server/optional.ts';
import { AppStoreConnectError } from '../../app-store-connect/client/error.ts';
import {
  canAccessSubscriptionReports,
  type VendorNumberCheck,
  verifyVendorNumber,
} from '../../app-store-connect/client/reports.ts';
import { listAllAscApps } from '../../app-store-connect/client/resources.ts';
import type { AscCredentials } from '../../app-store-connect/client/token.ts';
import { skuCatalogFrom } from '../../app-store-connect/sales-books.ts';
import type { AscSkuCatalog } from '../../app-store-connect/sales-reports.ts';
import { getProbeCache, setProbeCache } from '../../sync-health/cloud-syncs.ts';
import { readIndexedCatalog, reconcileAppNames, upsertAppIndex } from './cloud-rows.ts';

export type AscAccount = AscCredentials & { ownerEmail: string; userId: string };

export type AscProbes = {
  catalog: AscSkuCatalog;
  vendorNumber: VendorNumberCheck;
  hasSubscriptionReports: boolean;
  /** Of an earlier run: apps may have come since. */
  isKept: boolean;
};

const PROBE_CACHE_TTL_MS = DAY_MS;

export async function probeAccount(account: AscAccount): Promise<AscProbes> {
  const { vendorNumber: number = null } = account;
  const vendorNumber = await verifyVendorNumber(account, number);
  const probes = {
    catalog: await readCatalog(account),
    vendorNumber,
    hasSubscriptionReports: await canAccessSubscriptionReports(account, number),
    isKept: false,
  };
  if (vendorNumber.valid) await keepProbes(account, probes);
  return probes;
}

/** Null when there are none of these keys, or they are too old. */
export async function readKeptProbes(account: AscAccount): Promise<AscProbes | null> {
  const reading = getProbeCache(account.ownerEmail, 'asc', 'metrics');
  const kept = fieldsOf(await optional('what is known of an account', null, reading));
  if (kept.v !== 1 || kept.fingerprint !== fingerprintOf(account)) return null;
  return {
    catalog: new Map(asArray(kept.catalog) as [string, { id: string; name: string }][]),
    vendorNumber: { valid: true },
    hasSubscriptionReports: kept.subscriptionReportsOk === true,
    isKept: true,
  };
}

export async function keepProbes(
  account: AscAccount,
  { catalog, hasSubscriptionReports }: AscProbes,
): Promise<void> {
  const value = {
    v: 1,
    fingerprint: fingerprintOf(account),
    catalog: [...catalog],
    subscriptionReportsOk: hasSubscriptionReports,
  };
  const keeping = setProbeCache(account.ownerEmail, 'asc', 'metrics', value, PROBE_CACHE_TTL_MS);
  await optional('the note of what is known of an account', undefined, keeping);
}

/** Another key may see other apps. */
function fingerprintOf({ issuerId, keyId, vendorNumber }: AscCredentials): string {
  const parts = [issuerId, keyId, vendorNumber ?? ''].join('|');
  return createHash('sha256').update(parts).digest('hex').slice(0, 16);
}

/**
 * A key for reports alone may not list apps: the reports then tell what they can. While Apple doesn't
 * answer, the apps that it named last serve; without any, purchases would be filed under wrong apps.
 */
export async function readCatalog(account: AscAccount): Promise<AscSkuCatalog> {
  try {
    const apps = await listAllAscApps(account);
    const catalog = skuCatalogFrom(apps);
    await upsertAppIndex(account.ownerEmail, apps);
    await reconcileAppNames(account.userId, catalog);
    return catalog;
  } catch (error) {
    if (error instanceof AppStoreConnectError && error.statusCode === 403) return new Map();
    const known = isPassingFailure(error) ? await readIndexedCatalog(account.ownerEmail) : null;
    if (!known?.size) throw error;
    return known;
  }
}
