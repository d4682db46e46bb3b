/** What every executor of actions shares: its interface, its errors and the owner's stored credentials. */

import type { ActionProviderId } from '#common/action-providers.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { providerLabel } from '#common/providers.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { decryptApiKey, encryptApiKey } from '../models/api-key-cipher.ts';
import type { ExternalAction } from './action-model/external-action.ts';

/** The last two deliver messages and data, and carry out nothing. */
export type IntegrationProviderId = ActionProviderId | 'telegram' | 'superwall';

/**
 * Carries out actions through one outside service. Whatever it expects to fail is in the result; what
 * it raises counts as a failure too.
 */
export type ActionProvider = {
  id: IntegrationProviderId;
  /**
   * `credentials` are the integration's, with the `ownerEmail`; `providerConfig` is its configuration,
   * with the action's `appId`.
   */
  execute: (
    action: ExternalAction,
    credentials: LooseRecord,
    providerConfig: LooseRecord,
  ) => Promise<ActionExecutionResult>;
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
  | { success: false; error: string; errorKind?: 'config' | 'product' | 'transient' };

/** With "auth" and "config" the owner must connect or configure the integration anew. */
type ProviderErrorClass = 'transient' | 'auth' | 'config' | 'product';

const TRANSIENT_PATTERNS =
  /rate.?limit|too many requests|time[d -]*out|temporar|service unavailable|unreachable|fetch failed|network error|\bECONN|\bENOTFOUND|try again|(?<!\d)(?:429|50[234])(?!\d)/i;
const AUTH_PATTERNS =
  /authentication failed|unauthori[sz]ed|forbidden|bad credentials|revoked|expired|no access token|invalid[_ ](?:auth|token|grant)\b|(?<!\d)40[13](?!\d)/i;
const CONFIG_PATTERNS =
  /configuration is missing|not (?:connected|configured|installed)|missing (?:teamid|owner)|no repo configured|credentials|webhook ?url|no play package name|invalid package name|\bteam\b.* not found|database not found|channel_not_found/i;

export function classifyProviderError(
  raw: string | null | undefined,
  explicitKind?: ProviderErrorClass,
): ProviderErrorClass {
  if (explicitKind) return explicitKind;
  const text = raw ?? '';
  if (TRANSIENT_PATTERNS.test(text)) return 'transient';
  if (AUTH_PATTERNS.test(text)) return 'auth';
  return CONFIG_PATTERNS.test(text) ? 'config' : 'product';
}

/** The error as it is stored and shown: it names the provider, and what the owner can do. */
export function formatProviderErrorMessage(
  providerId: string,
  raw: string | null | undefined,
): string {
  const text = raw || 'Unknown error';
  const label = providerLabel(providerId);
  // An id or a name may contain such a number or word.
  if (/(?<!\d)401(?!\d)|unauthorized|bad credentials|revoked|expired|no access token/i.test(text)) {
    return `${label}: authentication failed — token may be expired or revoked. Reconnect from Co-founder → Integrations. (${text})`;
  }
  if (/missing teamid/i.test(text) || (/\bteam\b/i.test(text) && /not found/i.test(text))) {
    return `${label}: workspace/team configuration is missing — reconnect the integration. (${text})`;
  }
  if (/no repo configured for app/i.test(text) || text.startsWith(`${label}:`)) return text;
  return `${label}: ${text}`;
}

const log = createLogger('action-errors');

/** What is wrong with the owner's integration; null once it works again. Never fails. */
export async function persistIntegrationLastError(
  ownerEmail: string,
  providerId: string,
  message: string | null,
): Promise<void> {
  const { error } = await supabase
    .from('cofounder_integrations')
    .update({ last_error: message })
    .eq('owner_email', ownerEmail)
    .eq('provider', providerId);
  if (error) log.error(`last error of ${providerId}: ${error.message}`);
}

/** The one member of stored credentials. */
const ENC_KEY = 'encrypted';

/** Raises rather than have them stored in the clear. */
export function encryptCredentials(creds: LooseRecord | null | undefined): LooseRecord {
  if (!creds || Object.keys(creds).length === 0) return {};
  if (!process.env.COFOUNDER_CREDENTIALS_SECRET) {
    const place = process.env.NODE_ENV === 'production' ? ' in production' : '';
    throw new Error(
      `COFOUNDER_CREDENTIALS_SECRET is required to store integration credentials${place}`,
    );
  }
  const sealed = encryptApiKey(JSON.stringify(creds));
  if (!sealed) throw new Error('Failed to encrypt integration credentials');
  return { [ENC_KEY]: sealed };
}

/** Empty for what can't be opened: the executor then misses its credentials and says so. */
export function decryptCredentials(stored: unknown): LooseRecord {
  const record = asRecord(stored) ?? {};
  const sealed = record[ENC_KEY];
  if (typeof sealed === 'string') return parseRecord(decryptApiKey(sealed) ?? '') ?? {};
  // Earlier versions stored them as they were.
  return Object.fromEntries(
    Object.entries(record).filter(([, value]) => typeof value === 'string'),
  );
}
