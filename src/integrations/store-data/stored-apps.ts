/** The last listing of every app that was read, for when a store doesn't answer. */

import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { normalizeStoreCountry, type StorePlatform, storeDevice } from '#common/store-platform.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

export type StoreAppRecord = {
  /** The id that was asked for. */
  appId: string;
  title: string;
  developer: string;
  iconUrl: string | null;
  /** What the store says of the app. */
  metadata: LooseRecord;
};

const keyOf = (platform: StorePlatform, appId: string, country: string) => ({
  platform,
  app_id: appId,
  country: normalizeStoreCountry(country, platform),
  device: storeDevice(platform),
});

export async function readStoredApp(
  platform: StorePlatform,
  appId: string,
  country: string,
): Promise<StoreAppRecord | null> {
  const { data: row } = await supabase
    .from('app_store_apps')
    .select('title, developer, icon_url, metadata_json')
    .match(keyOf(platform, appId, country))
    .maybeSingle();
  return (
    row && {
      appId,
      title: row.title ?? '',
      developer: row.developer ?? '',
      iconUrl: row.icon_url,
      metadata: asRecord(row.metadata_json) ?? {},
    }
  );
}

/** Never raises, also where a process has no such database: the listing itself was read. */
export async function storeApp(
  platform: StorePlatform,
  country: string,
  record: StoreAppRecord,
): Promise<void> {
  const row = {
    ...keyOf(platform, record.appId, country),
    title: record.title,
    developer: record.developer,
    icon_url: record.iconUrl,
    metadata_json: record.metadata,
    updated_at: new Date().toISOString(),
  };
  const onConflict = 'platform,app_id,country,device';
  const write = async () => supabase.from('app_store_apps').upsert(row, { onConflict });
  await optional(`the stored listing of ${record.appId}`, null, write());
}
