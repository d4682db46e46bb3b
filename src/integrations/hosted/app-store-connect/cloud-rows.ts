/** App Store figures in the hosted database, under the owner's id there. */

import { allRows } from '#common/all-rows.ts';
import { inChunks } from '#common/chunks.ts';
import { pMap } from '#common/p-map.ts';
import { cache } from '#server/cache.ts';
import { supabase } from '#server/database/client.ts';
import type { AscResource } from '../../app-store-connect/client/request.ts';
import { skuCatalogFrom } from '../../app-store-connect/sales-books.ts';
import type {
  AscCountryDailyRow,
  AscSalesDailyRow,
  AscSkuCatalog,
} from '../../app-store-connect/sales-reports.ts';

const BULK_UPSERT_CHUNK = 1500;
const DAYS_PER_DELETE = 200;
const CALLS_AT_A_TIME = 5;

/** Puts these rows in the place of all that the days held for single countries. */
export async function replaceAscRows(
  userId: string,
  days: readonly string[],
  daily: readonly AscSalesDailyRow[],
  countries: readonly AscCountryDailyRow[],
): Promise<void> {
  const owned = <Row extends object>(rows: readonly Row[]) =>
    inChunks(
      rows.map((row) => ({ user_id: userId, ...row })),
      BULK_UPSERT_CHUNK,
    );
  for (const some of inChunks(days, DAYS_PER_DELETE)) {
    await supabase
      .from('asc_country_metrics')
      .delete()
      .eq('user_id', userId)
      .in('metric_date', some);
  }
  await pMap(owned(daily), CALLS_AT_A_TIME, async (payload) =>
    supabase.rpc('bulk_upsert_asc_daily_metrics', { payload }),
  );
  await pMap(owned(countries), CALLS_AT_A_TIME, async (payload) =>
    supabase.rpc('bulk_upsert_asc_country_metrics', { payload }),
  );
  if (daily.length > 0) cache.invalidatePrefix(`asc-metrics:${userId}:`);
}

export async function readStoredSubscriptions(userId: string, days: readonly string[]) {
  const rows = await allRows((from, to) =>
    supabase
      .from('asc_daily_metrics')
      .select('app_apple_id, app_name, metric_date, subscriptions, trials')
      .eq('user_id', userId)
      .in('metric_date', days)
      .order('metric_date')
      .order('app_apple_id')
      .range(from, to),
  );
  return rows.map(({ app_name, subscriptions, trials, ...row }) => ({
    ...row,
    app_name: app_name ?? '',
    subscriptions: subscriptions ?? 0,
    trials: trials ?? 0,
  }));
}

export async function upsertAppIndex(
  ownerEmail: string,
  apps: readonly AscResource[],
): Promise<void> {
  const seenAt = new Date().toISOString();
  const textOf = (value: unknown) => (typeof value === 'string' && value) || null;
  const rows = apps.map(({ id, attributes }) => ({
    owner_email: ownerEmail,
    apple_app_id: id,
    bundle_id: textOf(attributes?.bundleId),
    app_name: textOf(attributes?.name),
    sku: textOf(attributes?.sku),
    last_seen_at: seenAt,
  }));
  if (rows.length === 0) return;
  await supabase.from('asc_app_index').upsert(rows, { onConflict: 'owner_email,apple_app_id' });
}

/** What Apple told last, for while it doesn't answer. */
export async function readIndexedCatalog(ownerEmail: string): Promise<AscSkuCatalog> {
  const apps = await allRows((from, to) =>
    supabase
      .from('asc_app_index')
      .select('apple_app_id, app_name, sku')
      .eq('owner_email', ownerEmail)
      .order('id')
      .range(from, to),
  );
  return skuCatalogFrom(
    apps.map(({ apple_app_id: id, app_name: name, sku }) => ({
      id: id ?? '',
      attributes: { name, sku },
    })),
  );
}

/** Apps that were renamed keep their figures under the new name. */
export async function reconcileAppNames(userId: string, catalog: AscSkuCatalog): Promise<void> {
  await pMap([...catalog.values()], CALLS_AT_A_TIME, async ({ id, name }) =>
    supabase
      .from('asc_daily_metrics')
      .update({ app_name: name })
      .eq('user_id', userId)
      .eq('app_apple_id', id)
      .neq('app_name', name),
  );
}
