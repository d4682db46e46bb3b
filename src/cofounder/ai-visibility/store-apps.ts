/** Which store apps the assistants mean. The store is asked once for each name in a country. */

import { asRecord } from '#common/loose-values.ts';
import {
  type AppStoreLookupRecord,
  searchAppStore,
} from '#integrations/store-data/app-store-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { isSameApp } from './app-names.ts';

/** It answers twenty searches a minute, and others need some too. */
const NEW_NAMES = 20;
const HITS = 5;

/** The ids by name in lower case, null for one that the store doesn't have. The most mentioned names come first. */
export async function resolveApps(
  names: readonly string[],
  country: string,
): Promise<ReadonlyMap<string, string | null>> {
  const wanted = [...new Set(names.map((name) => name.toLowerCase()))];
  if (wanted.length === 0) return new Map();
  const { data } = await supabase
    .from('ai_visibility_app_resolutions')
    .select('app_name, resolved_track_id')
    .eq('country', country)
    .in('app_name', wanted);
  const resolved = new Map(data.map((row) => [row.app_name ?? '', row.resolved_track_id]));
  for (const name of wanted.filter((one) => !resolved.has(one)).slice(0, NEW_NAMES)) {
    const search = searchAppStore(name, country, HITS);
    const found = await optional(`the app "${name}" in the store`, null, search);
    if (!found) break;
    const app = found.results.find(({ trackName }) => isSameApp(trackName, [name])) ?? null;
    await keepApp(name, country, app);
    resolved.set(name, app && String(app.trackId));
  }
  return resolved;
}

async function keepApp(
  name: string,
  country: string,
  app: AppStoreLookupRecord | null,
): Promise<void> {
  const iconUrl = app?.artworkUrl512 ?? app?.artworkUrl100;
  await supabase.from('ai_visibility_app_resolutions').upsert(
    {
      app_name: name,
      country,
      resolved_track_id: app && String(app.trackId),
      resolution_meta: asRecord(iconUrl ? { iconUrl } : {}),
    },
    { onConflict: 'country,app_name' },
  );
}
