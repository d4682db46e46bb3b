/** After the owner has connected a provider. */

import { ensureProviderInPreferences } from '#server/provider-preferences.ts';
import { clearStaleActionErrorsForProvider } from '#server/stale-action-errors.ts';
import { resolveIntegrationIssue } from './integration-health.ts';
import { reviveConnectionRejectedActions } from './revival.ts';

/** The co-founder may use it, and what failed for want of it may be tried again. */
export async function takeUpProvider(ownerEmail: string, provider: string): Promise<void> {
  await resolveIntegrationIssue(ownerEmail, provider);
  await ensureProviderInPreferences(ownerEmail, provider);
  await clearStaleActionErrorsForProvider(ownerEmail, provider);
  await reviveConnectionRejectedActions(ownerEmail, provider);
}
