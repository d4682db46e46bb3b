/** The owner's login at DataForSEO, in the system's keychain. It is shown masked, and its password never. */

import { errorMessage } from '#common/error-message.ts';
import type { SeoProviderStatus } from '#common/seo.ts';
import {
  type DataForSeoAuth,
  fetchAccountBalance,
  ProviderUnavailableError,
} from '#integrations/dataforseo.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import {
  deleteSecret,
  primarySecretKind,
  readSecret,
  saveSecret,
} from '../secrets/provider-secrets.ts';
import { badRequest } from './errors.ts';

const PROVIDER = 'dataforseo';
const LOGIN_KIND = primarySecretKind(PROVIDER);
const PASSWORD_KIND = 'password';

export async function readLocalAuth(): Promise<DataForSeoAuth | null> {
  const login = (await readSecret(PROVIDER, LOGIN_KIND))?.trim();
  const password = login && (await readSecret(PROVIDER, PASSWORD_KIND))?.trim();
  return login && password ? { login, password } : null;
}

export async function requireLocalAuth(): Promise<DataForSeoAuth> {
  const auth = await readLocalAuth();
  if (auth) return auth;
  throw new ProviderUnavailableError(
    'No DataForSEO credentials — add your key in Settings → Connections.',
  );
}

export async function getLocalProviderStatus(): Promise<SeoProviderStatus> {
  const auth = await readLocalAuth();
  const status: SeoProviderStatus = {
    provider: PROVIDER,
    configured: auth !== null,
    usingPlatformKey: false,
    login: auth && maskedLogin(auth.login),
    lastVerifiedAt: null,
    verifyError: null,
    balanceUsd: null,
  };
  if (!auth) return status;
  try {
    const balanceUsd = await fetchAccountBalance(auth);
    return { ...status, balanceUsd, lastVerifiedAt: new Date().toISOString() };
  } catch (error) {
    return { ...status, verifyError: errorMessage(error) };
  }
}

/** Saves nothing that the provider doesn't accept. */
export async function setLocalProviderKey(
  database: DesktopDatabase,
  typed: DataForSeoAuth,
): Promise<SeoProviderStatus> {
  const auth = { login: typed.login.trim(), password: typed.password.trim() };
  if (!auth.login || !auth.password) throw badRequest('Both login and password are required.');
  const balanceUsd = await fetchAccountBalance(auth);
  const { service, account } = await saveSecret(PROVIDER, LOGIN_KIND, auth.login);
  await saveSecret(PROVIDER, PASSWORD_KIND, auth.password);
  const login = maskedLogin(auth.login);
  const savedAt = new Date().toISOString();
  const metadata = { keyPreview: login, savedAt };
  database.markSecretSaved(
    { provider: PROVIDER, secretKind: LOGIN_KIND, metadata },
    service,
    account,
  );
  return {
    provider: PROVIDER,
    configured: true,
    usingPlatformKey: false,
    login,
    lastVerifiedAt: savedAt,
    verifyError: null,
    balanceUsd,
  };
}

export async function removeLocalProviderKey(database: DesktopDatabase): Promise<void> {
  await deleteSecret(PROVIDER, LOGIN_KIND);
  await deleteSecret(PROVIDER, PASSWORD_KIND);
  database.clearSecretConnection(PROVIDER);
}

/** "maker@example.com" reads "ma•••@example.com". */
function maskedLogin(login: string): string {
  const [name = '', domain] = login.split('@');
  return `${name.slice(0, 2)}•••${domain ? `@${domain}` : ''}`;
}
