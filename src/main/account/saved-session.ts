/**
 * The session that the auth client of the pages keeps, for whatever works without a page: a token lasts
 * an hour, and at night no page renews it.
 */

import { type HostedService, sessionStorageKey } from '#bridge/hosted-service.ts';
import { parseRecord } from '#common/parse-record.ts';
import type { AuthStorage } from './auth-storage.ts';
import { loadDatabaseClient } from './database-client.ts';
import { identityFromToken } from './hosted-api.ts';

/** Pages renew theirs well before; two that renew at once could end the session. */
const RENEWED_WITHIN_MS = 30_000;

type Place = {
  authStorage: AuthStorage;
  hostedService: Pick<HostedService, 'databaseUrl' | 'databaseKey'>;
};

/** Null while nobody is signed in. A session that has run out still says whose it is. */
export async function signedInEmail({ authStorage, hostedService }: Place): Promise<string | null> {
  const session = await authStorage.authStorageGet(sessionStorageKey(hostedService));
  const token = parseRecord(session ?? '')?.access_token;
  return typeof token === 'string' ? identityFromToken(token).email : null;
}

/** Gives the token of the signed-in owner, and of nobody else who is named. */
export function createTokenSource({ authStorage, hostedService }: Place) {
  const storageKey = sessionStorageKey(hostedService);
  let renewing: Promise<unknown> | null = null;

  async function savedToken(): Promise<{ token: string; isOld: boolean }> {
    const session = parseRecord((await authStorage.authStorageGet(storageKey)) ?? '');
    const token = session?.access_token;
    if (typeof token !== 'string') throw new Error('Sign in to Orvanta again.');
    const endsAt = Number(session?.expires_at ?? Number.POSITIVE_INFINITY) * 1000;
    return { token, isOld: endsAt < Date.now() + RENEWED_WITHIN_MS };
  }

  /** Leaves the new session where the pages find it. */
  async function renew(): Promise<void> {
    const { createClient } = await loadDatabaseClient();
    const { auth } = createClient(hostedService.databaseUrl, hostedService.databaseKey, {
      auth: {
        autoRefreshToken: false,
        detectSessionInUrl: false,
        storageKey,
        storage: {
          getItem: authStorage.authStorageGet,
          setItem: authStorage.authStorageSet,
          // A refused session is left to the pages: their own client ends it, and tells the user.
          removeItem: async () => undefined,
        },
      },
    });
    const { error } = await auth.getSession();
    if (error) throw new Error("Your sign-in couldn't be renewed.", { cause: error });
  }

  return async ({ ownerEmail }: { ownerEmail?: string } = {}): Promise<string> => {
    let saved = await savedToken();
    if (saved.isOld) {
      renewing ??= renew().finally(() => {
        renewing = null;
      });
      await renewing;
      saved = await savedToken();
    }
    const { email } = identityFromToken(saved.token);
    if (ownerEmail === undefined || ownerEmail === email) return saved.token;
    throw new Error(`Sign in as ${ownerEmail} again.`);
  };
}
