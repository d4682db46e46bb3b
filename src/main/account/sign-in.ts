/**
 * Sign-in in the system's browser: the sign-in service sends the browser back to a loopback address,
 * where a server that lives for this one sign-in takes the code.
 */

import type { Server } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { createAdaptorServer } from '@hono/node-server';
import { Hono } from 'hono';
import type { HostedService } from '#bridge/hosted-service.ts';
import { errorMessage } from '#common/error-message.ts';
import { browserPageLook } from '#node/browser-pages.ts';

type LoginResult = { code?: string; error?: string };

type SignInOptions = {
  hostedService: Pick<HostedService, 'signIn' | 'callbackUrl'>;
  openLink: (url: string) => Promise<void>;
  timeoutMs?: number;
};

const TIMEOUT_MS = 5 * 60_000;

/** The browser must get the page before its server closes. */
const CLOSE_AFTER_MS = 400;

type Flow = { cancel: () => void; closed: Promise<void> };

/** The returned function never rejects: whatever goes wrong is in its result. */
export function createSignIn({ hostedService, openLink, timeoutMs = TIMEOUT_MS }: SignInOptions) {
  const callback = new URL(hostedService.callbackUrl);
  let active: Flow | null = null;

  return async function runOAuthLogin(authorizeUrl: string): Promise<LoginResult> {
    const address = URL.parse(authorizeUrl);
    if (!address) return { error: 'Invalid authorize URL' };
    if (!isSignInAddress(address, hostedService.signIn)) {
      return { error: 'Refusing to open a non-Supabase URL' };
    }
    while (active) {
      active.cancel();
      await Promise.all([active.closed, wait(250)]);
    }

    const { promise: result, resolve } = Promise.withResolvers<LoginResult>();
    const { promise: closed, resolve: setClosed } = Promise.withResolvers<void>();
    const server = callbackServer(callback.pathname, (received) => end(received));
    const flow: Flow = { cancel: () => end({ error: 'cancelled' }), closed };
    const timer = setTimeout(() => end({ error: 'Login timed out' }), timeoutMs);

    let hasEnded = false;
    function end(received: LoginResult): void {
      if (hasEnded) return;
      hasEnded = true;
      clearTimeout(timer);
      resolve(received);
      setTimeout(() => {
        if (active === flow) active = null;
        server.close(() => setClosed());
        server.closeAllConnections();
      }, CLOSE_AFTER_MS);
    }

    active = flow;
    server.once('error', (error: NodeJS.ErrnoException) => {
      const inUse = `Auth port ${callback.port} is in use. Close the other window and retry.`;
      end({ error: error.code === 'EADDRINUSE' ? inUse : error.message });
    });
    server.listen(Number(callback.port), '127.0.0.1', () => {
      openLink(authorizeUrl).catch((error) => end({ error: errorMessage(error) }));
    });
    return result;
  };
}

/** Only the configured sign-in service, over https or on this machine. */
function isSignInAddress(address: URL, signIn: string): boolean {
  const isLocal = ['127.0.0.1', 'localhost', '[::1]'].includes(address.hostname);
  return (
    address.origin === new URL(signIn).origin &&
    (address.protocol === 'https:' || (isLocal && address.protocol === 'http:'))
  );
}

function callbackServer(callbackPath: string, onResult: (result: LoginResult) => void): Server {
  const app = new Hono();
  app.get(callbackPath, async (c) => {
    const code = c.req.query('code');
    const error = c.req.query('error_description') || c.req.query('error');
    const page = await callbackPage(Boolean(code) && !error);
    onResult({ ...(code && { code }), ...(error && { error }) });
    return c.html(page);
  });
  app.notFound((c) => c.text('Not found', 404, { 'Content-Type': 'text/plain' }));
  return createAdaptorServer({ fetch: app.fetch }) as Server;
}

async function callbackPage(isSignedIn: boolean): Promise<string> {
  const heading = isSignedIn ? 'Signed in' : 'Sign-in failed';
  const text = isSignedIn
    ? "You're signed in to Orvanta Desktop. You can close this tab and return to the app."
    : 'Something went wrong during sign-in. Please return to Orvanta Desktop and try again.';
  const { style, logo } = await browserPageLook();
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Orvanta · ${heading}</title>
<style>${style}</style>
</head>
<body>
<main><img src="${logo}" alt="Orvanta"><h1>${heading}</h1><p>${text}</p></main>
<script>setTimeout(() => window.close(), 1200)</script>
</body>
</html>`;
}
