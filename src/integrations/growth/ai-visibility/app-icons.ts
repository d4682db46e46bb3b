import { asRecord, asText } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

/** By track id. Figures are shown without them too. */
export const getIconUrlsForTrackIds = (
  trackIds: readonly (string | null)[],
): Promise<ReadonlyMap<string, string>> =>
  optional('the icons of apps', new Map<string, string>(), readIconUrls(trackIds));

/** Several names may stand for one app, and some of them were found without a picture. */
async function readIconUrls(trackIds: readonly (string | null)[]): Promise<Map<string, string>> {
  const wanted = [...new Set(trackIds)].filter((id) => id !== null);
  if (wanted.length === 0) return new Map();
  const { data } = await supabase
    .from('ai_visibility_app_resolutions')
    .select('resolved_track_id, resolution_meta')
    .in('resolved_track_id', wanted);
  return new Map(
    data.flatMap(({ resolved_track_id: id, resolution_meta: meta }): [string, string][] => {
      const icon = asText(asRecord(meta)?.iconUrl);
      return id && icon ? [[id, icon]] : [];
    }),
  );
}
