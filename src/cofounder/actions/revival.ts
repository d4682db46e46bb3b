/** What the owner skipped because a connection was broken waits for them again once it is mended. */

import { ACTION_TYPES_BY_PROVIDER, resolveProviderId } from '#common/action-types.ts';
import { allRows } from '#common/all-rows.ts';
import { mapChunks } from '#common/chunks.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { isConnectionError } from './integration-health.ts';

const WITHIN_DAYS = 14;
/** They stand in the request's address, which can be only so long. */
const IDS_AT_ONCE = 100;

/** After the provider was connected anew: how many actions came back. */
export async function reviveConnectionRejectedActions(
  ownerEmail: string,
  providerId: string,
): Promise<number> {
  const types = ACTION_TYPES_BY_PROVIDER.get(providerId) ?? [];
  if (types.length === 0) return 0;
  const rejected = await allRows((from, to) =>
    supabase
      .from('cofounder_actions')
      .select('id, fingerprint, last_error, payload')
      .eq('owner_email', ownerEmail)
      .eq('status', 'rejected')
      .in('action_type', types)
      .not('last_error', 'is', null)
      .gte('created_at', timeDaysAgo(WITHIN_DAYS))
      .order('created_at', { ascending: false })
      .order('id')
      .range(from, to)
      .overrideTypes<{ payload: { type: string } }>(),
  );
  const failed = rejected.filter(
    ({ id, fingerprint, last_error, payload }) =>
      // It was proposed anew since, and filed away.
      !fingerprint.endsWith(`:${id}`) &&
      // Several agents share a type.
      resolveProviderId(payload) === providerId &&
      (isConnectionError(last_error) || /paused auto-execution/i.test(last_error ?? '')),
  );
  const latest = Map.groupBy(failed, ({ id, fingerprint }) => fingerprint || id);
  const ids = [...latest.values()].flatMap(([row]) => row?.id ?? []);
  const revived = await mapChunks(ids, IDS_AT_ONCE, async (some) => {
    const { data } = await supabase
      .from('cofounder_actions')
      .update({ status: 'proposed', last_error: null, last_error_at: null })
      .in('id', some)
      .eq('status', 'rejected')
      .select('id');
    return data;
  });
  return revived.length;
}
