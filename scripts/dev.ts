/**
 * The application with pages that follow their sources: an edited page reloads by itself. `/kit` shows
 * the UI kit, and every other HTML file of the renderer is a page under its name.
 */

import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { createServer } from 'vite';
import { startApplication } from '#main/app/application.ts';
import type { PageServer, PageSource } from '#shell/page-server.ts';
import { FOR_OWNER, installPrograms } from './programs.ts';

const renderer = path.resolve(import.meta.dirname, '..', 'src', 'renderer');

async function sourcePages({ http }: PageServer): Promise<PageSource> {
  const nonce = randomBytes(16).toString('base64');
  const vite = await createServer({
    configFile: path.resolve(import.meta.dirname, '..', 'vite.config.ts'),
    appType: 'custom',
    html: { cspNonce: nonce },
    server: { middlewareMode: true, allowedHosts: true, ws: { server: http } },
  });
  // The connection of a page that is open elsewhere would hold up the end of the application.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => vite.close());
  return {
    nonce,
    html: async (place) => {
      const named = path.join(renderer, `${place.slice(1)}.html`);
      const file = place !== '/' && existsSync(named) ? named : path.join(renderer, 'index.html');
      return vite.transformIndexHtml(place, await readFile(file, 'utf8'));
    },
    files: async (c) => {
      const { incoming, outgoing } = c.env as HttpBindings;
      // A socket: the development server takes its own by itself.
      if (!outgoing) return c.notFound();
      vite.middlewares(incoming, outgoing, () => {
        outgoing.statusCode = 404;
        outgoing.end();
      });
      return RESPONSE_ALREADY_SENT;
    },
  };
}

installPrograms(FOR_OWNER);
await startApplication({ pages: sourcePages });
