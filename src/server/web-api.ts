/** The product's web API, called for an owner by services that must go on without its answer. */

import { requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { requestJson } from '#node/request.ts';
import { config } from './config/config.ts';

export type OrvantaApiTransport = {
  baseUrl: string;
  /** The signed-in user's credential at this moment, or null when there is none. */
  headers: () => Record<string, string> | null | Promise<Record<string, string> | null>;
  /** The application's own service on this machine, which answers less than the hosted one. */
  isLocal?: boolean;
};

const log = createLogger('web-api');

let transport: OrvantaApiTransport | null = null;

/** On the user's machine the calls carry the user's own credential; null returns to the server's key. */
export function setOrvantaApiTransport(next: OrvantaApiTransport | null): void {
  transport = next;
}

export const isWebApiHosted = (): boolean => !transport?.isLocal;

/**
 * For a co-founder on the user's machine beside a hosted service: that one measures the stores' search, and
 * the tables here stay empty.
 */
export const isWebApiElsewhere = (): boolean => transport !== null && !transport.isLocal;

/** The reply's payload, or null when the call was impossible or failed; never raises. */
export async function orvantaApiFetch<Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
  ownerEmail: string,
): Promise<Reply | null> {
  const { baseUrl, headers } = transport ?? ownKey(ownerEmail);
  const { method, path, body } = requestOf(route, input);
  try {
    const reply = await requestJson<LooseRecord>({ name: 'Orvanta', address: baseUrl }, path, {
      method,
      ...(body && { body }),
      headers: async () => {
        const credential = await headers();
        if (!credential) throw new Error('Nobody is signed in to Orvanta here.');
        return credential;
      },
    });
    return ('data' in reply ? reply.data : reply) as Reply;
  } catch (error) {
    log.warn(`no answer to ${path}`, error);
    return null;
  }
}

function ownKey(ownerEmail: string): OrvantaApiTransport {
  const { apiKey, baseUrl } = config.orvanta;
  const headers = { 'X-API-Key': apiKey, 'X-Act-As-Email': ownerEmail };
  return { baseUrl, headers: () => (apiKey && ownerEmail ? headers : null) };
}
