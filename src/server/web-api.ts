/** The product's web API, called for an owner by services that must go on without its answer. */

import { config } from './config/config.ts';

export type OrvantaApiTransport = {
  baseUrl: string;
  /** The signed-in user's credential at this moment, or null when there is none. */
  headers: () => Record<string, string> | null | Promise<Record<string, string> | null>;
};

export type OrvantaApiOptions = { method?: string; body?: Record<string, unknown> };

const METHODS_WITH_BODY = new Set(['POST', 'PUT', 'PATCH']);

let transport: OrvantaApiTransport | null = null;

/** On the user's machine the calls carry the user's own credential; null returns to the server's key. */
export function setOrvantaApiTransport(next: OrvantaApiTransport | null): void {
  transport = next;
}

/** The reply's payload, or null when the call was impossible or failed; never raises. */
export async function orvantaApiFetch<Payload = unknown>(
  path: string,
  ownerEmail: string,
  { method = 'GET', body }: OrvantaApiOptions = {},
): Promise<Payload | null> {
  try {
    const target = await resolveTarget(ownerEmail);
    if (!target) return null;
    const reply = await fetch(target.baseUrl + path, {
      method,
      headers: { ...target.headers, 'Content-Type': 'application/json' },
      body: body && METHODS_WITH_BODY.has(method) ? JSON.stringify(body) : null,
    });
    if (!reply.ok) {
      console.warn(`[orvantaApiFetch] ${reply.status} ${reply.statusText} → ${path}`);
      return null;
    }
    return payloadOf(await reply.json()) as Payload;
  } catch (error) {
    console.warn(`[orvantaApiFetch] error fetching ${path}:`, error);
    return null;
  }
}

async function resolveTarget(
  ownerEmail: string,
): Promise<{ baseUrl: string; headers: Record<string, string> } | null> {
  if (transport) {
    const { baseUrl } = transport;
    const headers = await transport.headers();
    if (headers) return { baseUrl, headers };
    console.warn('[orvantaApiFetch] no Orvanta credential available in local mode');
    return null;
  }
  const { apiKey, baseUrl } = config.orvanta;
  if (apiKey) return { baseUrl, headers: { 'X-API-Key': apiKey, 'X-Act-As-Email': ownerEmail } };
  console.warn('[orvantaApiFetch] ORVANTA_INTERNAL_API_KEY not set');
  return null;
}

function payloadOf(reply: unknown): unknown {
  const isWrapped = typeof reply === 'object' && reply !== null && 'data' in reply;
  return isWrapped ? reply.data : reply;
}
