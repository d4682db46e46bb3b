/**
 * Connecting a service by signing in there: the owner's browser goes to the service with a state that
 * is good for one way back, and returns with a code, for which the service hands out its keys.
 */

import { createHash, randomBytes } from 'node:crypto';
import {
  isOAuthProvider,
  OAUTH_PROVIDERS,
  type oauthCallbackRoutes,
  type oauthRoutes,
} from '#common/api/oauth.ts';
import { errorMessage } from '#common/error-message.ts';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import type { Handler } from '#server/api/area.ts';
import { ownAddress, ownerOf, refuseBelow } from '#server/api/requests.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type Reply, type ServerContext } from '#server/http.ts';
import { decryptCredentials, encryptCredentials } from '#server/integration-credentials.ts';
import { runsJobsInProcess } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { listNotionDatabases } from '../../actions/executors/slack-webhook-notion/notion.ts';
import { withListedInstallations } from '../../actions/github-app/installations.ts';
import { GithubInstallRequiredError } from '../../actions/github-app/oauth-provider.ts';
import { takeUpProvider } from '../../actions/take-up.ts';
import { showCallbackPage } from './callback-page.ts';
import { type OAuthProvider, type OAuthTokenResult, PROVIDERS } from './providers.ts';
import { isReturnToAllowed } from './return-address.ts';

const log = createLogger('oauth');

const STATES = 'cofounder_oauth_states';
const STATE_MS = 10 * 60_000;

export const startOAuth: Handler<typeof oauthRoutes.startOAuth> = async (c, given) => {
  const { provider } = given;
  if (!isOAuthProvider(provider)) {
    const accepted = OAUTH_PROVIDERS.join(', ');
    return error(c, 'INVALID_PROVIDER', `provider must be one of: ${accepted}`, 400);
  }
  const { clientId, clientSecret } = config.oauth[provider];
  // A machine of the user's own has no address to which a service could send the browser back.
  if (runsJobsInProcess() || !clientId || !clientSecret) {
    const message = `${provider} OAuth client is not configured on the server.`;
    return error(c, 'OAUTH_NOT_CONFIGURED', message, 503);
  }
  const refusal = refuseBelow(c, 'admin');
  if (refusal) return refusal;
  void optional('old OAuth states', undefined, purgeExpiredOAuthStates());
  const returnTo = trimmedText(given.return_to);
  if (!isReturnToAllowed(returnTo, config.oauth.returnToAllowlist)) {
    return error(c, 'OAUTH_START_FAILED', 'return_to is not on the allowlist', 400);
  }
  const flow = {
    ownerEmail: ownerOf(c),
    provider: await PROVIDERS[provider](),
    redirectUri: `${ownAddress(c)}/v1/cofounder/oauth/${provider}/callback`,
    returnTo,
    isAnother: Boolean(given.another),
  };
  return ok(c, await startOAuthFlow(flow));
};

type Flow = {
  ownerEmail: string;
  provider: OAuthProvider;
  redirectUri: string;
  returnTo: string | null;
  isAnother: boolean;
};

async function startOAuthFlow(flow: Flow) {
  const { ownerEmail, provider, redirectUri, returnTo, isAnother } = flow;
  const state = randomBytes(24).toString('base64url');
  const codeVerifier = provider.usesPKCE ? randomBytes(32).toString('base64url') : null;
  const expiresAt = new Date(Date.now() + STATE_MS).toISOString();
  await supabase.from(STATES).insert({
    state,
    owner_email: ownerEmail,
    provider: provider.id,
    code_verifier: codeVerifier,
    redirect_uri: redirectUri,
    return_to: returnTo,
    expires_at: expiresAt,
  });
  const installUrl = isAnother && provider.buildInstallUrl?.(state);
  if (installUrl) return { authorizeUrl: installUrl, state, expiresAt };
  const authorizeUrl = provider.buildAuthorizeUrl({
    state,
    redirectUri,
    ...(codeVerifier && {
      codeChallenge: createHash('sha256').update(codeVerifier).digest('base64url'),
    }),
  });
  return { authorizeUrl, state, expiresAt };
}

async function purgeExpiredOAuthStates(): Promise<void> {
  await supabase.from(STATES).delete().lt('expires_at', new Date().toISOString());
}

/** Nothing is exchanged before the button is pressed. */
export const oauthCallback: Handler<typeof oauthCallbackRoutes.oauthCallback> = (c, given) =>
  answerCallback(c, given.provider, async (callback) => {
    // GitHub may send the browser back only to have it sign in.
    if (!callback.code) return completeOAuthFlow(callback);
    const found = await findFlow(callback);
    if ('error' in found) return found;
    return { kind: 'question', account: found.pending.owner_email };
  });

export const confirmOAuth: Handler<typeof oauthCallbackRoutes.confirmOAuth> = (c, given) =>
  answerCallback(c, given.provider, completeOAuthFlow);

async function answerCallback(
  c: ServerContext,
  named: unknown,
  outcomeOf: (callback: Callback) => Promise<Outcome>,
): Promise<Reply<never>> {
  const provider = String(named);
  const {
    code = '',
    state = '',
    error: refused,
    error_description,
    ...extraParams
  } = c.req.query();
  const failed = (errorCode: string, status: 400 | 500 | 502 = 400) =>
    showCallbackPage(c, { kind: 'error', provider, errorCode }, status);
  if (refused) {
    const errorDescription = error_description ?? null;
    return showCallbackPage(
      c,
      { kind: 'denied', provider, errorCode: refused, errorDescription },
      400,
    );
  }
  if (!isOAuthProvider(provider) || !state) return failed('invalid_request');
  try {
    const outcome = await outcomeOf({ code, state, extraParams });
    if ('redirectTo' in outcome) return c.redirect(outcome.redirectTo) as Response as Reply<never>;
    if ('error' in outcome) return failed(outcome.error, outcome.status);
    return showCallbackPage(c, { provider, ...outcome }, 200);
  } catch (failure) {
    log.error(`connecting ${provider} failed`, failure);
    return failed(errorMessage(failure) || 'callback_failed', 500);
  }
}

type Callback = Pick<
  Parameters<OAuthProvider['exchangeCode']>[0],
  'code' | 'state' | 'extraParams'
>;

type Connected = {
  kind: 'success';
  returnTo: string;
  account: string | null;
  authorizedBy: string | null;
  linkedAccountType: string | null;
};

type Question = { kind: 'question'; account: string };

type Refusal = { error: string; status: 400 | 502 };

type Outcome = { redirectTo: string } | Refusal | Question | Connected;

/** What was started under the state that the browser comes back with. */
async function findFlow({ code, state }: Callback) {
  const refuse = (reason: string) => ({ error: reason, status: 400 }) as const;
  const { data: pending } = await supabase.from(STATES).select().eq('state', state).maybeSingle();
  if (!pending) return refuse('Unknown or expired state');
  if (Date.parse(pending.expires_at) < Date.now()) {
    await forget(state);
    return refuse('OAuth state expired — please retry');
  }
  // The table also holds the codes that pair a chat.
  if (!isOAuthProvider(pending.provider)) return refuse(`Unknown provider: ${pending.provider}`);
  const provider = await PROVIDERS[pending.provider]();
  if (!code && !provider.codeOptional) return refuse('Missing authorization code');
  return { pending, provider };
}

async function completeOAuthFlow(callback: Callback): Promise<Outcome> {
  const found = await findFlow(callback);
  if ('error' in found) return found;
  const { pending, provider } = found;
  const { code, state, extraParams } = callback;
  let grant: OAuthTokenResult;
  try {
    grant = await provider.exchangeCode({
      code,
      state,
      extraParams,
      redirectUri: pending.redirect_uri ?? '',
      ...(pending.code_verifier && { codeVerifier: pending.code_verifier }),
    });
  } catch (failure) {
    // The browser comes back from there with the same state.
    if (failure instanceof GithubInstallRequiredError) return { redirectTo: failure.installUrl };
    return { error: `OAuth exchange failed: ${errorMessage(failure)}`, status: 502 };
  }
  await forget(state);
  await saveConnection(pending.owner_email, provider.id, grant);
  await takeUpProvider(pending.owner_email, provider.id);
  const { authorizedByLogin, installationAccountType } = grant.extraConfig ?? {};
  return {
    kind: 'success',
    returnTo: pending.return_to || config.oauth.defaultReturnTo,
    account: grant.accountLabel ?? null,
    authorizedBy: trimmedText(authorizedByLogin),
    linkedAccountType: trimmedText(installationAccountType),
  };
}

async function forget(state: string): Promise<void> {
  await supabase.from(STATES).delete().eq('state', state);
}

/** What the owner has chosen or saved before stays, unless the service says otherwise now. */
async function saveConnection(
  ownerEmail: string,
  provider: OAuthProvider['id'],
  grant: OAuthTokenResult,
): Promise<void> {
  const { data: stored } = await supabase
    .from('cofounder_integrations')
    .select('encrypted_credentials, config, oauth_external_id')
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .maybeSingle();
  const known = {
    credentials: decryptCredentials(stored?.encrypted_credentials),
    config: fieldsOf(stored?.config),
    externalId: stored?.oauth_external_id,
  };
  const { expiresIn } = grant;
  await supabase.from('cofounder_integrations').upsert(
    {
      owner_email: ownerEmail,
      provider,
      encrypted_credentials: encryptCredentials(credentialsAfter(provider, known, grant)),
      config: await configAfter(provider, known, grant),
      enabled: true,
      last_error: null,
      auth_method: 'oauth',
      oauth_scope: grant.scope || null,
      oauth_token_type: grant.tokenType ?? 'bearer',
      oauth_expires_at: expiresIn ? new Date(Date.now() + expiresIn * 1000).toISOString() : null,
      oauth_external_id: grant.externalId || null,
      oauth_account_label: grant.accountLabel ?? null,
    },
    { onConflict: 'owner_email,provider' },
  );
}

type Known = {
  credentials: LooseRecord;
  config: LooseRecord;
  externalId: string | null | undefined;
};

/** Under which name each service's executor looks for the token. */
const TOKEN_MEMBER = { slack: 'botToken', linear: 'token', notion: 'token', github: null } as const;

function credentialsAfter(
  provider: OAuthProvider['id'],
  { credentials }: Known,
  { accessToken, refreshToken, extraCredentials }: OAuthTokenResult,
): LooseRecord {
  const { token, ...others } = credentials;
  const member = TOKEN_MEMBER[provider];
  return {
    // A pasted token would come before the App's own.
    ...(member ? credentials : others),
    accessToken,
    ...(refreshToken && { refreshToken }),
    ...extraCredentials,
    ...(member && { [member]: accessToken }),
  };
}

async function configAfter(
  provider: OAuthProvider['id'],
  known: Known,
  { accessToken, externalId, extraConfig, githubInstallations = [] }: OAuthTokenResult,
): Promise<LooseRecord> {
  const settings: LooseRecord = { ...known.config, ...extraConfig };
  // Linear's first team is only a proposal; another workspace has other teams.
  const hasChosenTeam = known.config.teamId && known.externalId === externalId;
  if (provider === 'linear' && hasChosenTeam) settings.teamId = known.config.teamId;
  if (provider === 'github') {
    const { credentials } = known;
    return {
      ...settings,
      githubInstallations: withListedInstallations(credentials, known.config, githubInstallations),
    };
  }
  if (provider !== 'notion' || settings.databaseId) return settings;
  const listed = optional(
    'databases in Notion',
    [],
    listNotionDatabases(accessToken, { limit: 2 }),
  );
  const [only, another] = await listed;
  return only && !another ? { ...settings, databaseId: only.id } : settings;
}
