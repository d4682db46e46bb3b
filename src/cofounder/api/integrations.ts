/** The owner's connections to outside services: their keys come in here, and never go out again. */

import type { IntegrationRow, integrationRoutes } from '#common/api/integrations.ts';
import { DatabaseError, type RowChanges } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import { getProvider, INTEGRATIONS } from '#common/integrations.ts';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import type { Handler } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { expandGithubAppReposForProductGroups } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok } from '#server/http.ts';
import { decryptCredentials, encryptCredentials } from '#server/integration-credentials.ts';
import { optional } from '#server/optional.ts';
import { dropProviderFromPreferences } from '#server/provider-preferences.ts';
import { testIntegrationCredentials } from '../actions/connection-tests.ts';
import { persistIntegrationLastError } from '../actions/executor-interface.ts';
import { listNotionDatabases as readNotionDatabases } from '../actions/executors/slack-webhook-notion/notion.ts';
import { listGithubInstallationRepos as readGithubRepos } from '../actions/github-app/repositories.ts';
import { resolveIntegrationIssue } from '../actions/integration-health.ts';
import {
  comesByItself,
  ensureStoreIntegrations,
  isStoreIntegration,
} from '../actions/store-integrations.ts';
import { takeUpProvider } from '../actions/take-up.ts';
import { notionToken } from '../knowledge/notion-pages.ts';
import { botOf } from '../messaging/telegram-bot.ts';
import { createLinkCode } from '../messaging/telegram-pairing.ts';

const TABLE = 'cofounder_integrations';

const COLUMNS =
  'id, provider, enabled, config, last_used_at, last_error, created_at, updated_at, auth_method, oauth_scope, oauth_expires_at, oauth_external_id, oauth_account_label, oauth_token_type';

type StoredRow = Omit<IntegrationRow, 'config'> & { config: unknown };

function shown(row: StoredRow): IntegrationRow {
  // Earlier versions kept a webhook's secret with its settings, and every member reads these.
  const { secret, ...config } = fieldsOf(row.config);
  return { ...row, config };
}

export const listIntegrations: Handler<typeof integrationRoutes.listIntegrations> = async (c) => {
  const ownerEmail = ownerOf(c);
  await optional('the accounts of stores', undefined, ensureStoreIntegrations(ownerEmail));
  const { data } = await supabase
    .from(TABLE)
    .select(`${COLUMNS}, encrypted_credentials`)
    .eq('owner_email', ownerEmail)
    .order('provider');
  const integrations = data.map(({ encrypted_credentials: sealed, ...row }) =>
    shown(isSealedForGood(sealed) ? { ...row, last_error: NO_KEYS } : row),
  );
  return ok(c, { integrations });
};

const NO_KEYS = 'Its keys are gone. Connect it again.';

/** The secret that opens them lies in the keychain: a backup may have come back without it. */
const isSealedForGood = (sealed: unknown): boolean =>
  Object.keys(fieldsOf(sealed)).length > 0 && Object.keys(decryptCredentials(sealed)).length === 0;

/** Everything is tried out before the one write, so a refused change leaves what was there. */
export const upsertIntegration: Handler<typeof integrationRoutes.upsertIntegration> = async (
  c,
  given,
) => {
  const provider = String(given.provider);
  const integration = getProvider(provider);
  if (!integration && !isStoreIntegration(provider)) {
    const accepted = INTEGRATIONS.map(({ id }) => id).join(', ');
    return error(c, 'INVALID_PROVIDER', `provider must be one of: ${accepted}`, 400);
  }
  const ownerEmail = ownerOf(c);
  const { data: stored } = await supabase
    .from(TABLE)
    .select('encrypted_credentials, config, last_error, auth_method')
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .maybeSingle();

  // Which installations are the owner's is for GitHub to say.
  const { secret, githubInstallations, ...settings } = fieldsOf(given.integrationConfig);
  const { installationId, installation_id, ...brought } = fieldsOf(given.credentials);
  if (secret) brought.secret = secret;
  const bringsCredentials = Object.keys(brought).length > 0;
  if (!stored && !bringsCredentials) {
    const message = `credentials are required when creating a ${provider} integration`;
    return error(c, 'MISSING_CREDENTIAL', message, 400);
  }
  const config = { ...fieldsOf(stored?.config), ...settings };
  if (settings.appRepos) {
    config.appRepos = await expandGithubAppReposForProductGroups(
      ownerEmail,
      fieldsOf(fieldsOf(stored?.config).appRepos),
      fieldsOf(settings.appRepos),
    );
  }
  const change: RowChanges<typeof TABLE> = {};
  // The key goes to another host from then on, or the messages to another channel.
  const before = fieldsOf(stored?.config);
  const isMoved =
    config.baseUrl !== before.baseUrl || config.defaultChannel !== before.defaultChannel;
  // Saving clears its error, so it has to work again; a broken one can still be switched off.
  const mustWorkAgain = Boolean(stored?.last_error) && given.enabled !== false;
  if (bringsCredentials || isMoved || mustWorkAgain) {
    const credentials = { ...decryptCredentials(stored?.encrypted_credentials), ...brought };
    // Who signed in there has no key to paste.
    const isPasted = bringsCredentials || stored?.auth_method !== 'oauth';
    const missing = integration?.connectFields.find(
      ({ key, kind, isRequired }) =>
        isPasted && kind === 'credential' && isRequired && !trimmedText(credentials[key]),
    );
    if (missing) {
      const message = `credentials.${missing.key} is required for ${provider}`;
      return error(c, 'MISSING_CREDENTIAL', message, 400);
    }
    const test = await testIntegrationCredentials(provider, { ownerEmail, credentials, config });
    if (!test.ok) return error(c, 'INTEGRATION_TEST_FAILED', test.error, 422);
    // A chat is paired with one bot, which alone may write there.
    if (integration?.isPaired && !isSameBot(config, test.config)) change.enabled = false;
    Object.assign(config, test.config);
    try {
      if (bringsCredentials) change.encrypted_credentials = encryptCredentials(credentials);
    } catch (failure) {
      return error(c, 'ENCRYPTION_UNAVAILABLE', errorMessage(failure), 500);
    }
  }
  if (given.enabled !== undefined) change.enabled = Boolean(given.enabled);

  const { data: saved } = await supabase
    .from(TABLE)
    .upsert(
      { ...change, owner_email: ownerEmail, provider, config, last_error: null },
      { onConflict: 'owner_email,provider' },
    )
    .select(COLUMNS)
    .single();
  if (saved.enabled) await takeUpProvider(ownerEmail, provider);
  else await dropProviderFromPreferences(ownerEmail, provider);
  return ok(c, shown(saved));
};

const isSameBot = (stored: LooseRecord, told: LooseRecord = {}) =>
  stored.botUsername === told.botUsername;

export const deleteIntegration: Handler<typeof integrationRoutes.deleteIntegration> = async (
  c,
  given,
) => {
  const provider = String(given.provider);
  const ownerEmail = ownerOf(c);
  const table = supabase.from(TABLE);
  const off = { enabled: false, encrypted_credentials: {}, last_error: null };
  const change = comesByItself(provider) ? table.update(off) : table.delete();
  await change.eq('owner_email', ownerEmail).eq('provider', provider);
  await dropProviderFromPreferences(ownerEmail, provider);
  await resolveIntegrationIssue(ownerEmail, provider);
  return ok(c, { deleted: true, provider });
};

export const listNotionDatabases: Handler<typeof integrationRoutes.listNotionDatabases> = async (
  c,
  given,
) => {
  try {
    const token = await notionToken(ownerOf(c));
    const query = trimmedText(given.query) ?? '';
    return ok(c, { databases: await readNotionDatabases(token, { query }) });
  } catch (failure) {
    if (failure instanceof DatabaseError) throw failure;
    return error(c, 'NOTION_ERROR', errorMessage(failure), 400);
  }
};

export const listGithubInstallationRepos: Handler<
  typeof integrationRoutes.listGithubInstallationRepos
> = async (c) => {
  const ownerEmail = ownerOf(c);
  const { data: row } = await supabase
    .from(TABLE)
    .select('encrypted_credentials, config, oauth_account_label, last_error')
    .eq('owner_email', ownerEmail)
    .eq('provider', 'github')
    .eq('enabled', true)
    .maybeSingle();
  if (!row) return error(c, 'NOT_CONNECTED', 'Connect GitHub before listing repositories.', 404);
  const credentials = decryptCredentials(row.encrypted_credentials);
  const owner = { ownerEmail, fallbackAccountLabel: row.oauth_account_label };
  try {
    const repos = await readGithubRepos(credentials, fieldsOf(row.config), owner);
    if (row.last_error) await persistIntegrationLastError(ownerEmail, 'github', null);
    return ok(c, { repos });
  } catch (failure) {
    if (failure instanceof DatabaseError) throw failure;
    return error(c, 'GITHUB_LIST_FAILED', errorMessage(failure), 502);
  }
};

export const startTelegramLink: Handler<typeof integrationRoutes.startTelegramLink> = async (c) => {
  const ownerEmail = ownerOf(c);
  if (!(await botOf(ownerEmail))) {
    return error(c, 'NOT_CONFIGURED', 'Telegram bot is not configured on the server.', 503);
  }
  const { url, botUsername, expiresAt } = await createLinkCode(ownerEmail);
  return ok(c, { url, botUsername, expiresAt });
};
