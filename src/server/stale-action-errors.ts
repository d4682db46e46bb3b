/**
 * What actions say of themselves, kept true. A proposed one keeps the error of an integration that was
 * missing or broken: once the integration works, that error says nothing any more. An approved one whose
 * execution was cut off says nothing at all.
 */

import { ACTION_TYPES_BY_PROVIDER, resolveProviderId } from '#common/action-types.ts';
import { providerLabel } from '#common/providers.ts';
import { OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from './database/client.ts';
import { optional } from './optional.ts';
import { atMostEvery } from './owner-throttle.ts';

const log = createLogger('action-errors');

/** After an integration was saved or connected: how many actions lost their error. */
export async function clearStaleActionErrorsForProvider(
  ownerEmail: string,
  providerId: string,
): Promise<number> {
  const types = ACTION_TYPES_BY_PROVIDER.get(providerId) ?? [];
  if (types.length === 0) return 0;
  // The integration stands saved whatever comes of this.
  const { count } = await optional(
    'clearing the errors of earlier actions',
    { data: null, count: 0 },
    clearErrors(ownerEmail, types),
  );
  return count ?? 0;
}

const clearErrors = (ownerEmail: string, types: readonly string[]) =>
  supabase
    .from('cofounder_actions')
    .update({ last_error: null }, { count: 'exact' })
    .eq('owner_email', ownerEmail)
    .eq('status', 'proposed')
    .in('action_type', types)
    .not('last_error', 'is', null);

const isDue = atMostEvery(60_000);

/** The same for every integration that works. Lists of actions start it and don't wait. */
export async function reconcileStaleActionErrors(ownerEmail: string): Promise<void> {
  if (!isDue(ownerEmail)) return;
  // Nobody waits for it, so a failure would end the process.
  await reconcile(ownerEmail).catch((error) => log.error('reconcile stale errors', error));
}

/** An execution renews its `reviewed_at` every minute; one that stopped doing so was cut off. */
export const CUT_OFF_MS = 3 * 60_000;

const cutOffTime = () => new Date(Date.now() - CUT_OFF_MS).toISOString();

/** An `or` filter for those that nobody is carrying out. */
export const notBeingExecuted = (): string =>
  `status.neq.approved,last_error.not.is.null,reviewed_at.is.null,reviewed_at.lt.${cutOffTime()}`;

/** The owner looks before trying again. */
export const cutOffError = (action: { type: string }): string =>
  `${OUTCOME_UNKNOWN} Look at ${providerLabel(resolveProviderId(action) ?? action.type)} before you approve it again.`;

/** Lists of actions wait for it: they would show the old state for as long as nobody asks again. */
export const markCutOffActions = (ownerEmail: string): Promise<void> =>
  optional('marking the actions that were cut off', undefined, markEachCutOff(ownerEmail));

/** When the process that works for the owner alone starts, nobody is carrying out any. */
export const endInterruptedActions = (ownerEmail: string): Promise<void> =>
  markEachCutOff(ownerEmail, 'infinity');

async function markEachCutOff(ownerEmail: string, before = cutOffTime()): Promise<void> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, payload')
    .eq('owner_email', ownerEmail)
    .eq('status', 'approved')
    .is('last_error', null)
    .lt('reviewed_at', before)
    .overrideTypes<{ payload: { type: string } }>();
  for (const { id, payload } of data) await markCutOff(id, payload, before);
}

/** Unless somebody has taken it up again just now. */
export async function markCutOff(
  id: string,
  action: { type: string },
  before = cutOffTime(),
): Promise<void> {
  await supabase
    .from('cofounder_actions')
    .update({ last_error: cutOffError(action), last_error_at: new Date().toISOString() })
    .eq('id', id)
    .eq('status', 'approved')
    .is('last_error', null)
    .lt('reviewed_at', before);
}

async function reconcile(ownerEmail: string): Promise<void> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('provider')
    .eq('owner_email', ownerEmail)
    .eq('enabled', true)
    .is('last_error', null);
  const types = data.flatMap(({ provider }) => ACTION_TYPES_BY_PROVIDER.get(provider) ?? []);
  if (types.length > 0) await clearErrors(ownerEmail, types);
}
