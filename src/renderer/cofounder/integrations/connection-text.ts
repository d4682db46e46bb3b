/** What a connection's page says of its key. */

import type { IntegrationRow } from '#common/api/integrations.ts';
import { formatDateLong } from '#renderer/ui/formatters.ts';

const APP_TOKEN = 'github_app_installation';

const METHODS: Readonly<Record<string, string>> = { oauth: 'OAuth', manual: 'Manual' };

export function formatAuthMethodLabel(row: IntegrationRow): string {
  const { auth_method: method } = row;
  if (row.oauth_token_type === APP_TOKEN) return 'GitHub App';
  return method ? (METHODS[method] ?? method) : '—';
}

export function formatTokenFreshness(row: IntegrationRow): string {
  const { last_used_at: usedAt, oauth_expires_at: expiresAt } = row;
  const lastUsed = usedAt && ` · last used ${formatDateLong(usedAt)}`;
  if (row.provider === 'github') return `Active${lastUsed ?? ''}`;
  const expiry = Date.parse(expiresAt ?? '');
  if (expiry > Date.now()) return `Token valid until ${formatDateLong(expiry)}`;
  if (expiry <= Date.now()) return `Token expired ${formatDateLong(expiry)} — reconnect`;
  if (row.auth_method === 'oauth') return `OAuth connected${lastUsed ?? ' · no expiry on file'}`;
  return `Updated ${formatDateLong(row.updated_at)}`;
}
