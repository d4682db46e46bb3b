/** The connector's loopback server, through which the web app and coding agents read local data. */

import type { Server } from 'node:http';
import { text as readText } from 'node:stream/consumers';
import { createAdaptorServer, type HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import {
  CONNECTOR_SERVICE,
  CONNECTOR_VERSION,
  CONTRACT_VERSION,
  connectorPort,
  credentialBackend,
  HOST,
  LOCAL_CAPABILITIES,
} from '#main/databases/connector-store.ts';
import { createLogger } from '#node/logger.ts';
import { error, jsonBody, ok, type ServerEnv } from '#server/http.ts';
import type { DataReply, DataRequest } from './data-answers.ts';
import { corsAndPrivateNetwork, hostGuard, requireToken } from './http-access.ts';
import {
  consumePairingCode,
  generatePairingCode,
  getCurrentPairingCode,
  hasAnyToken,
  refreshPairingCode,
} from './pairing.ts';

const log = createLogger('connector');

const MAX_BODY_BYTES = 100 * 1024;

/** What a paired program asks for beside the pairing itself. */
export type AnswerData = (request: DataRequest) => Promise<DataReply>;

/** Listens on the port of the settings; the caller hears of it, or of a failure, by the server's events. */
export function startServer(answer: AnswerData): Server {
  if (!getCurrentPairingCode()) generatePairingCode();
  const port = connectorPort();
  const server = createAdaptorServer({ fetch: createServer(answer).fetch }) as Server;
  server.once('listening', () => log.info(`Orvanta connector listening on http://${HOST}:${port}`));
  // Also later ones, such as too many open files, which would end the process unheard.
  server.on('error', (failure) => log.warn('the server failed', failure));
  return server.listen(port, HOST);
}

function createServer(answer: AnswerData): Hono<ServerEnv> {
  const app = new Hono<ServerEnv>();
  app.onError((failure, c) => {
    const { status } = failure as { status?: unknown };
    if (status === 400 || status === 413) return c.text(failure.message, status);
    log.error(`${c.req.method} ${c.req.path} failed`, failure);
    return c.text('Internal Server Error', 500);
  });
  app.use(jsonBody(MAX_BODY_BYTES), hostGuard, corsAndPrivateNetwork, requireToken);
  app.get('/health', async (c) =>
    c.json({
      status: 'ok',
      service: CONNECTOR_SERVICE,
      version: CONNECTOR_VERSION,
      contractVersion: CONTRACT_VERSION,
      paired: hasAnyToken(),
      credentials: await credentialBackend(),
      capabilities: LOCAL_CAPABILITIES,
    }),
  );
  addPairingRoutes(app);
  app.all('/v1/*', async (c) => {
    const { method, url } = c.req;
    const { pathname, search } = new URL(url);
    const { incoming } = c.env as HttpBindings;
    const body = method === 'GET' ? await readText(incoming) : JSON.stringify(c.var.body);
    const { status, type, text } = await answer({ method, path: pathname + search, body });
    return c.body(text, status as ContentfulStatusCode, { 'Content-Type': type });
  });
  return app;
}

function addPairingRoutes(app: Hono<ServerEnv>): void {
  app.post('/v1/pair', (c) => {
    const { code } = c.var.body;
    if (typeof code !== 'string' || code === '') {
      return error(c, 'CODE_REQUIRED', 'Pairing code is required.', 400);
    }
    const result = consumePairingCode(code);
    if (result.ok) return ok(c, { token: result.token });
    return result.reason === 'rate_limited'
      ? error(c, 'RATE_LIMITED', 'Too many pairing attempts. Try again in a minute.', 429)
      : error(c, 'CODE_INVALID', 'Pairing code is invalid or expired.', 401);
  });
  // Open to everybody: whatever else is asked there must not count as a paired program's question.
  app.all('/v1/pair', (c) => c.notFound());
  app.get('/v1/pairing/code', (c) => {
    const code = getCurrentPairingCode();
    return code
      ? ok(c, { code })
      : error(c, 'NO_CODE', 'No active pairing code. Refresh to mint one.', 404);
  });
  app.post('/v1/pairing/refresh', (c) => ok(c, { code: refreshPairingCode() }));
}
