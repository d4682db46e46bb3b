/** What every executor of actions shares: its interface, its errors and the owner's stored credentials. */

import type { ExternalAction } from '#common/action-schemas.ts';
import type { DelegationRunState } from '#common/delegation-runs.ts';
import { errorMessage } from '#common/error-message.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { isPassingFailure, OUTCOME_UNKNOWN, ServiceError } from '#common/service-error.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

/**
 * Carries out actions through one outside service. Whatever it expects to fail is in the result; what
 * it raises counts as a failure too.
 */
export type ActionProvider = {
  /**
   * `credentials` are the integration's, with the `ownerEmail`; `providerConfig` is its configuration,
   * with the action's `appId` and its own id as `actionId`.
   */
  execute: (
    action: ExternalAction,
    credentials: LooseRecord,
    providerConfig: LooseRecord,
  ) => Promise<ActionExecutionResult>;
  /**
   * For what goes on after the action was carried out; `externalId` is that of its execution. It raises
   * when the service can't be asked.
   */
  getRunStatus?: (
    externalId: string,
    credentials: LooseRecord,
    providerConfig: LooseRecord,
  ) => Promise<RunStatusResult>;
};

export type RunStatusResult = {
  state: DelegationRunState;
  /** What the agent delivered. */
  output: string | null;
};

export type ActionExecutionResult =
  | {
      success: true;
      /** What was created or changed. */
      externalId?: string;
      /** The store's text before the change. */
      previousValue?: string | null;
      /** A sentence for the owner. */
      detail?: string;
      /** When Slack posted the message: its id there. */
      ts?: string;
    }
  | { success: false; error: string; errorKind?: ProviderErrorClass | undefined };

/** For one request that makes something; longer than any of them should take. */
export const WRITE_TIMEOUT_MS = 30_000;

export const refusal = (
  error: string,
  errorKind?: ProviderErrorClass,
): ActionExecutionResult & { success: false } => ({ success: false, error, errorKind });

/** With "auth" and "config" the owner must connect or configure the integration anew. */
type ProviderErrorClass = 'transient' | 'auth' | 'config' | 'product';

/** A status is a number of its own: ids contain the same digits. */
const TRANSIENT_PATTERNS =
  /rate.?limit|too many requests|time[d -]*out|temporar|service unavailable|unreachable|fetch failed|network error|\bECONN|\bENOTFOUND|try again|(?<!\d)(?:429|50[234])(?!\d)/i;
const AUTH_PATTERNS =
  /authentication failed|unauthori[sz]ed|forbidden|bad credentials|revoked|expired|no access token|invalid[_ ](?:auth|token|grant)\b|account_inactive|not_authed|missing_scope|(?<!\d)40[13](?!\d)/i;
const CONFIG_PATTERNS =
  /configuration is missing|not (?:connected|configured|installed)|missing (?:teamid|owner)|no repo configured|credentials|webhook ?url|no play package name|invalid package name|\bteam\b.* not found|database not found|channel_not_found|not_in_channel|is_archived/i;

/** The sign-in is good, and connecting anew with the same rights would change nothing. */
const NO_PERMISSION = 'the connected account lacks a permission for this';

export function classifyActionError(
  raw: string | null | undefined,
  explicitKind?: ProviderErrorClass,
): ProviderErrorClass {
  if (explicitKind) return explicitKind;
  const text = raw ?? '';
  if (text.includes(NO_PERMISSION)) return 'config';
  if (TRANSIENT_PATTERNS.test(text)) return 'transient';
  if (AUTH_PATTERNS.test(text)) return 'auth';
  return CONFIG_PATTERNS.test(text) ? 'config' : 'product';
}

/** What an executor raised. Only the words tell the kind of what no service said. */
export function raisedFailure(error: unknown): ActionExecutionResult & { success: false } {
  const message = errorMessage(error);
  if (!(error instanceof ServiceError)) return { success: false, error: message };
  if (error.kind === 'forbidden') return refusal(`${NO_PERMISSION}. (${message})`, 'config');
  if (isPassingFailure(error)) return refusal(message, 'transient');
  return refusal(message, error.kind === 'auth' ? 'auth' : 'product');
}

/** The error as it is stored and shown: it names the provider, and what the owner can do. */
export function formatProviderErrorMessage(
  providerId: string,
  raw: string | null | undefined,
  kind?: ProviderErrorClass,
): string {
  const text = raw || 'Unknown error';
  if (text.startsWith(OUTCOME_UNKNOWN)) return text;
  const label = providerLabel(providerId);
  if (classifyActionError(text, kind) === 'auth') {
    return `${label}: authentication failed — token may be expired or revoked. Reconnect from Co-founder → Integrations. (${text})`;
  }
  if (/missing teamid/i.test(text) || (/\bteam\b/i.test(text) && /not found/i.test(text))) {
    return `${label}: workspace/team configuration is missing — reconnect the integration. (${text})`;
  }
  if (/no repo configured for app/i.test(text) || text.startsWith(`${label}:`)) return text;
  return `${label}: ${text}`;
}

/** What is wrong with the owner's integration; null once it works again. Never fails. */
export async function persistIntegrationLastError(
  ownerEmail: string,
  providerId: string,
  message: string | null,
): Promise<void> {
  const change = supabase
    .from('cofounder_integrations')
    .update({ last_error: message })
    .eq('owner_email', ownerEmail)
    .eq('provider', providerId);
  await optional(`the state of ${providerId}`, null, change);
}
