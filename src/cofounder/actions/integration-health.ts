/**
 * Which integrations need the owner's attention: a sign-in that was revoked or has expired, a missing
 * piece of configuration. One issue a provider, which resolves itself once the integration works again.
 */

import type { IntegrationIssue as ShownIssue } from '#common/api/integrations.ts';
import { cutText } from '#common/short-text.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { classifyActionError } from './executor-interface.ts';

export type IntegrationIssue = Omit<ShownIssue, 'providerLabel'>;

type IssueType = IntegrationIssue['issueType'];

const MAX_MESSAGE_CHARS = 1000;
const SNOOZE_DAYS = 30;

/** What stored errors say, in whatever service's words. */
const AUTH_PATTERNS =
  /authentication failed|unauthorized|bad credentials|revoked|expired|no access token|401/i;
const CONFIG_PATTERNS =
  /configuration is missing|no repo configured|missing teamid|team not found|not configured|reconnect the integration|no play package name|invalid package name/i;

/** Whether mending the integration would help. */
export function isConnectionError(message: string | null | undefined): boolean {
  if (!message) return false;
  const kind = classifyActionError(message);
  if (kind === 'transient') return false;
  return kind !== 'product' || AUTH_PATTERNS.test(message) || CONFIG_PATTERNS.test(message);
}

export function classifyIssueType(message: string | null | undefined): IssueType {
  if (!message) return 'error';
  const kind = classifyActionError(message);
  if (kind === 'auth') return 'auth_revoked';
  if (kind === 'config') return 'config_missing';
  if (AUTH_PATTERNS.test(message)) return 'auth_revoked';
  return CONFIG_PATTERNS.test(message) ? 'config_missing' : 'error';
}

/** What it reports on stands or fails without it. */
export async function recordIntegrationIssue(issue: {
  ownerEmail: string;
  provider: string;
  message: string;
  issueType?: IssueType;
}): Promise<void> {
  await optional(`the issue of ${issue.provider}`, undefined, record(issue));
}

async function record({
  ownerEmail,
  provider,
  message: text,
  issueType,
}: Parameters<typeof recordIntegrationIssue>[0]): Promise<void> {
  const message = cutText(text, MAX_MESSAGE_CHARS);
  const { data: row } = await supabase
    .from('cofounder_integration_health')
    .select('status, snoozed_until')
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .maybeSingle();
  const isSnoozed = row?.status === 'snoozed' && Date.parse(row.snoozed_until ?? '') > Date.now();
  const now = new Date().toISOString();
  await supabase.from('cofounder_integration_health').upsert(
    {
      owner_email: ownerEmail,
      provider,
      issue_type: issueType ?? classifyIssueType(message),
      message,
      status: isSnoozed ? 'snoozed' : 'open',
      last_seen: now,
      resolved_at: null,
      updated_at: now,
    },
    { onConflict: 'owner_email,provider' },
  );
}

/** Also when the owner dismisses it. */
export async function resolveIntegrationIssue(ownerEmail: string, provider: string): Promise<void> {
  const now = new Date().toISOString();
  await supabase
    .from('cofounder_integration_health')
    .update({ status: 'resolved', resolved_at: now, updated_at: now })
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .neq('status', 'resolved');
}

/** False when the provider never had an issue. */
export async function snoozeIntegrationIssue(
  ownerEmail: string,
  provider: string,
  days = SNOOZE_DAYS,
): Promise<boolean> {
  const now = Date.now();
  const { data } = await supabase
    .from('cofounder_integration_health')
    .update({
      status: 'snoozed',
      snoozed_until: new Date(now + days * DAY_MS).toISOString(),
      updated_at: new Date(now).toISOString(),
    })
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .select('provider');
  return data.length > 0;
}

/** Newest first. An issue whose snooze has run out shows again. */
export async function listOpenIntegrationHealth(ownerEmail: string): Promise<IntegrationIssue[]> {
  const { data } = await supabase
    .from('cofounder_integration_health')
    .select('provider, issue_type, message, status, first_seen, last_seen, snoozed_until')
    .eq('owner_email', ownerEmail)
    .neq('status', 'resolved')
    .order('last_seen', { ascending: false })
    .overrideTypes<{ issue_type: IssueType | null; status: IntegrationIssue['status'] }>();
  return data
    .filter((row) => row.status === 'open' || !(Date.parse(row.snoozed_until ?? '') > Date.now()))
    .map((row) => ({
      provider: row.provider,
      issueType: row.issue_type ?? 'error',
      message: row.message,
      status: row.status,
      firstSeen: row.first_seen,
      lastSeen: row.last_seen,
      snoozedUntil: row.snoozed_until,
    }));
}

/** Before the issues are listed: what the integrations say of themselves decides. */
export async function reconcileIntegrationHealth(ownerEmail: string): Promise<void> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('provider, enabled, last_error')
    .eq('owner_email', ownerEmail);
  for (const { provider, enabled, last_error: message } of data) {
    if (!message) await resolveIntegrationIssue(ownerEmail, provider);
    else if (enabled && isConnectionError(message)) {
      await recordIntegrationIssue({ ownerEmail, provider, message });
    }
  }
}
