/**
 * A proposed action keeps the error of an integration that was missing or broken. Once the integration
 * works, that error says nothing any more.
 */

import { ACTION_TYPES_BY_PROVIDER } from '#common/action-providers.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from './database/client.ts';

const log = createLogger('action-errors');

/** After an integration was saved or connected: how many actions lost their error. */
export async function clearStaleActionErrorsForProvider(
  ownerEmail: string,
  providerId: string,
): Promise<number> {
  const types = ACTION_TYPES_BY_PROVIDER.get(providerId) ?? [];
  if (types.length === 0) return 0;
  const { count, error } = await clearErrors(ownerEmail, types);
  if (error) log.error(`clear stale action errors for ${providerId}: ${error.message}`);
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

const RECONCILE_THROTTLE_MS = 60_000;
const MAX_REMEMBERED_OWNERS = 5000;

const lastReconcileAt = new Map<string, number>();

/** The same for every integration that works. Lists of actions start it and don't wait. */
export async function reconcileStaleActionErrors(ownerEmail: string): Promise<void> {
  const now = Date.now();
  if (now - (lastReconcileAt.get(ownerEmail) ?? 0) < RECONCILE_THROTTLE_MS) return;
  lastReconcileAt.set(ownerEmail, now);
  if (lastReconcileAt.size > MAX_REMEMBERED_OWNERS) lastReconcileAt.clear();
  // Nobody waits for it, so a failure would end the process.
  await reconcile(ownerEmail).catch((error) => log.error('reconcile stale errors', error));
}

async function reconcile(ownerEmail: string): Promise<void> {
  const { data, error } = await supabase
    .from('cofounder_integrations')
    .select('provider')
    .eq('owner_email', ownerEmail)
    .eq('enabled', true)
    .is('last_error', null);
  if (error) return log.error(`reconcile stale errors: ${error.message}`);
  const types = data.flatMap(({ provider }) => ACTION_TYPES_BY_PROVIDER.get(provider) ?? []);
  if (types.length === 0) return;
  const cleared = await clearErrors(ownerEmail, types);
  if (cleared.error) log.error(`reconcile stale errors update: ${cleared.error.message}`);
}
