/**
 * Agent gateways that owners run themselves, and how to reach them. Whoever shows a failure names the
 * agent before it.
 */

import { isIP } from 'node:net';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { providerLabel } from '#common/providers.ts';
import { ServiceError } from '#common/service-error.ts';
import { lostChange } from '#node/request.ts';
import { assertPublicGatewayUrl, isBlockedHostname } from '#server/public-address.ts';
import { safePublicFetch, UnsafeFetchError } from '#server/safe-public-fetch.ts';

type GatewayAgent = 'hermes' | 'openclaw';

/** Without a key only what everybody may read is asked. */
export type Gateway = { agent: GatewayAgent; baseUrl: string; key: string | null };

/** Where each serves on its own machine. */
const SERVICE_PORTS: Readonly<Record<GatewayAgent, string>> = { hermes: '8642', openclaw: '18789' };

/** They serve on the standard port, whatever the port behind them is. */
const TUNNEL_HOST_SUFFIXES = [
  '.trycloudflare.com',
  '.cfargotunnel.com',
  '.ngrok.io',
  '.ngrok.app',
  '.ngrok.dev',
  '.ngrok-free.app',
  '.ngrok-free.dev',
  '.ts.net',
  '.loca.lt',
];

const isTunnel = (host: string) => TUNNEL_HOST_SUFFIXES.some((suffix) => host.endsWith(suffix));

/** As it is stored and called, without a slash at its end; null for what is no address. */
export function normalizeGatewayBaseUrl(raw: unknown, agent: GatewayAgent): string | null {
  const text = trimmedText(raw);
  if (!text) return null;
  const url = URL.parse(text.includes('://') ? text : `https://${text}`);
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  url.search = '';
  url.hash = '';
  const host = url.hostname.replace(/^\[|\]$/g, '');
  // A name with the service's own port is taken for a tunnel or a proxy in front of it.
  const isBehindProxy =
    url.port === SERVICE_PORTS[agent] && isIP(host) === 0 && !isBlockedHostname(host);
  if (isTunnel(host) || isBehindProxy) url.port = '';
  return url.href.replace(/\/+$/, '');
}

/** Throws what the owner can mend. */
export function gatewayUrlOf(agent: GatewayAgent, { baseUrl }: LooseRecord): string {
  const url = normalizeGatewayBaseUrl(baseUrl, agent);
  if (url) return url;
  throw new Error(
    `its configuration is missing a valid baseUrl (expected https://agent.example.com:${SERVICE_PORTS[agent]}) — reconnect from Integrations`,
  );
}

type GatewayRequest = {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  body?: object;
  timeoutMs: number;
};

/** The record that a gateway answers. The key goes to the address that was checked, and nowhere else. */
export async function askGateway(
  { agent, baseUrl, key }: Gateway,
  path: string,
  { method = 'GET', headers, body, timeoutMs }: GatewayRequest,
): Promise<LooseRecord> {
  const name = providerLabel(agent);
  const check = await assertPublicGatewayUrl(baseUrl);
  if (!check.ok) throw refusedAddress(name, check.error);
  const request = {
    method,
    headers: {
      ...(key && { Authorization: `Bearer ${key}` }),
      ...(body && { 'Content-Type': 'application/json' }),
      ...headers,
    },
    ...(body && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(timeoutMs),
  };
  const { status, ok, text } = await sent(agent, baseUrl, path, request);
  const answer = parseRecord(text) ?? {};
  if (ok) return answer;
  const { error, message } = answer;
  const told = trimmedText(error) ?? trimmedText(fieldsOf(error).message) ?? trimmedText(message);
  const code = `HTTP ${status}`;
  throw new ServiceError(name, status, code, told ? `${told} (${code})` : code);
}

const refusedAddress = (name: string, error: string) =>
  new ServiceError(name, null, 'REJECTED', error, { kind: 'rejected' });

async function sent(agent: GatewayAgent, baseUrl: string, path: string, request: RequestInit) {
  const name = providerLabel(agent);
  try {
    const response = await safePublicFetch(baseUrl + path, request, { maxRedirects: 0 });
    const { status, ok } = response;
    return { status, ok, text: await response.text() };
  } catch (error) {
    if (error instanceof UnsafeFetchError) throw refusedAddress(name, error.message);
    const lost = lostChange(name, error);
    if (request.method !== 'GET' && lost.isOutcomeUnknown) throw lost;
    const isLate = request.signal?.aborted;
    const message = isLate
      ? 'gateway timed out — is it reachable from Orvanta?'
      : formatGatewayConnectError(agent, baseUrl, error);
    const kind = isLate ? 'timeout' : 'unreachable';
    throw new ServiceError(name, null, kind.toUpperCase(), message, { kind, cause: error });
  }
}

function formatGatewayConnectError(agent: GatewayAgent, baseUrl: string, error: unknown): string {
  const { cause, message } = error instanceof Error ? error : new Error(String(error));
  const reason = cause instanceof Error && cause.message ? cause.message : message;
  const { port = '', hostname = '' } = URL.parse(baseUrl) ?? {};
  const hint =
    port === SERVICE_PORTS[agent] || isTunnel(hostname)
      ? ` — if you use a Cloudflare Tunnel or reverse proxy, use https://agent.example.com without :${SERVICE_PORTS[agent]} (the tunnel serves HTTPS on port 443).`
      : '';
  return `gateway unreachable: ${reason}${hint}`;
}
