/** On the user's machine one token, new at every start, stands for the signed-in owner. */

import { isSameText } from '#node/same-text.ts';
import { error, type RequestUser, type ServerContext } from '../http.ts';

export type LocalIdentity = { user: RequestUser; token: string };

export const LOCAL_TOKEN_HEADER = 'x-orvanta-local-token';

let identity: LocalIdentity | null = null;

/** Null ends it: no request is a local one then. */
export function setLocalIdentity(next: LocalIdentity | null): void {
  identity = next;
}

/**
 * Binds a request with the current token to the owner and returns true; else the reply that refuses
 * it. False means that no local identity is set, and the hosted authentication decides.
 */
export function authenticateLocalRequest(c: ServerContext): boolean | Response {
  if (!identity) return false;
  // A repeated header comes joined: the first value counts, and no token holds a comma.
  const given = c.req.header(LOCAL_TOKEN_HEADER)?.split(',')[0]?.trim() ?? '';
  if (!isSameText(given, identity.token)) {
    return error(c, 'INVALID_LOCAL_TOKEN', 'Missing or invalid local token.', 401);
  }
  const { user } = identity;
  c.set('orvantaWebUser', user);
  c.set('actor', user);
  c.set('workspace', {
    workspaceId: null,
    ownerUserId: user.id,
    ownerEmail: user.email,
    actorUserId: user.id,
    actorEmail: user.email,
    role: 'owner',
    isDelegated: false,
    appScope: null,
    storeAppIds: null,
  });
  return true;
}
