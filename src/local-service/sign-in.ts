/**
 * Sign-in as the hosted service does it: the browser shows a page, leads back to the application with
 * a code, and the application changes the code for a session, proving that it was the one who asked.
 */

import { createHash, randomBytes } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { html, raw } from 'hono/html';
import { browserPageLook } from '#node/browser-pages.ts';
import { isSameText } from '#node/same-text.ts';
import type { Accounts, ServiceUser } from './accounts.ts';

/** How long somebody may think over the page, and how long the way back may take. */
const PAGE_MS = 10 * 60_000;
const CODE_MS = 5 * 60_000;

type Expiring<Value> = Value & { expiresAt: number };

type SignInOptions = {
  accounts: () => Promise<Accounts>;
  callbackUrl: string;
  clientKey: string;
};

export function signInRoutes({ accounts, callbackUrl, clientKey }: SignInOptions): Hono {
  const pages = new Map<string, Expiring<{ challenge: string }>>();
  const codes = new Map<string, Expiring<{ challenge: string; user: ServiceUser }>>();
  const app = new Hono();

  app.get('/authorize', (c) => {
    const challenge = c.req.query('code_challenge');
    const isHashed = c.req.query('code_challenge_method')?.toLowerCase() === 's256';
    if (c.req.query('redirect_to') !== callbackUrl || !challenge || !isHashed) {
      return refuse(c, 400, 'Only Orvanta Desktop can start a sign-in here.');
    }
    // The application names who was here last: another address would open another, empty account.
    const { login_hint: email, name } = c.req.query();
    return signInPage(c, callbackUrl, put(pages, { challenge }, PAGE_MS), { name, email });
  });

  app.post('/authorize', async (c) => {
    const form = await c.req.parseBody();
    const [flow = '', name = '', email = ''] = [form.flow, form.name, form.email].map(String);
    const page = take(pages, flow);
    if (!page)
      return refuse(c, 400, 'This page is too old. Please sign in again in the application.');
    if (!name.trim() || !/^[^\s@]+@[^\s@]+\.[^\s@.]+$/.test(email.trim())) {
      const again = put(pages, { challenge: page.challenge }, PAGE_MS);
      const problem = 'Please enter your name and your whole email address.';
      return signInPage(c, callbackUrl, again, { name, email, problem });
    }
    const user = await (await accounts()).enter(name, email);
    const address = new URL(callbackUrl);
    const code = put(codes, { challenge: page.challenge, user }, CODE_MS);
    address.searchParams.set('code', code);
    return c.redirect(address.href, 303);
  });

  app.post('/token', async (c) => {
    // Anybody on the machine can fill in the page, so the page alone proves nothing.
    if (!isSameText(c.req.header('apikey') ?? '', clientKey)) {
      return refuse(c, 401, 'Only Orvanta Desktop can sign in here.', 'no_authorization');
    }
    const body = await c.req.json<Record<string, unknown>>().catch(() => ({}) as never);
    const text = (name: string) => (typeof body[name] === 'string' ? body[name] : '');
    if (c.req.query('grant_type') === 'refresh_token') {
      const session = await (await accounts()).refresh(text('refresh_token'));
      return session
        ? c.json(session)
        : refuse(c, 400, 'Please sign in again.', 'refresh_token_not_found');
    }
    const code = take(codes, text('auth_code'));
    const proof = createHash('sha256').update(text('code_verifier')).digest('base64url');
    if (!code || proof !== code.challenge) {
      return refuse(c, 400, 'This sign-in has ended. Please try again.', 'bad_code_verifier');
    }
    return c.json(await (await accounts()).openSession(code.user));
  });

  const answerUser = (c: Context, user: ServiceUser | null) =>
    user ? c.json(user) : refuseSession(c);
  app.get('/user', async (c) => answerUser(c, await (await accounts()).findUser(c.get('userId'))));
  app.put('/user', async (c) => {
    const { data } = await c.req.json<{ data?: object }>();
    return answerUser(c, await (await accounts()).updateMetadata(c.get('userId'), data ?? {}));
  });
  app.post('/logout', async (c) => {
    await (await accounts()).endSessions(c.get('userId'));
    return c.body(null, 204);
  });
  return app;
}

declare module 'hono' {
  interface ContextVariableMap {
    /** Whom the request's token names. */
    userId: string;
  }
}

function put<Value extends object>(
  to: Map<string, Expiring<Value>>,
  value: Value,
  lifeMs: number,
): string {
  const now = Date.now();
  for (const [key, { expiresAt }] of to) if (expiresAt < now) to.delete(key);
  const key = randomBytes(24).toString('base64url');
  to.set(key, { ...value, expiresAt: now + lifeMs });
  return key;
}

/** Each works once. */
function take<Value>(from: Map<string, Expiring<Value>>, key: string): Value | null {
  const value = from.get(key);
  from.delete(key);
  return value && value.expiresAt > Date.now() ? value : null;
}

/** By this code the auth client ends the session that it has saved. */
export const refuseSession = (c: Context) =>
  refuse(c, 401, 'Please sign in again.', 'session_not_found');

/** The auth client shows `msg` and tells errors apart by `error_code`. */
function refuse(c: Context, status: 400 | 401, message: string, code = 'validation_failed') {
  return c.json({ code: status, error_code: code, msg: message }, status);
}

type Filled = { name?: string; email?: string; problem?: string };

async function signInPage(
  c: Context,
  callbackUrl: string,
  flow: string,
  { name = '', email = '', problem }: Filled,
) {
  // A browser also holds the way that a sent form is led on to the policy.
  const policy = `default-src 'none'; style-src 'unsafe-inline'; font-src data:; img-src data:; frame-ancestors 'none'; base-uri 'none'; form-action 'self' ${new URL(callbackUrl).origin}`;
  c.header('Content-Security-Policy', policy);
  c.header('Cache-Control', 'no-store');
  const { style, logo } = await browserPageLook();
  return c.html(html`<!doctype html>
<html lang="en">
  <head><meta charset="utf-8"><title>Sign in to Orvanta</title>
  <meta name="viewport" content="width=device-width"><style>${raw(style)}</style></head>
  <body>
    <main>
      <img src="${logo}" alt="Orvanta">
      <h1>Sign in to Orvanta</h1>
      <p>Your account stays on this computer.</p>
      ${problem ? html`<p role="alert">${problem}</p>` : ''}
      <form method="post" action="authorize">
        <input type="hidden" name="flow" value="${flow}">
        <label>Name<input name="name" value="${name}" autocomplete="name" required ${email ? '' : 'autofocus'}></label>
        <label>Email<input name="email" type="email" value="${email}" autocomplete="email" required ${problem ? 'autofocus' : ''}></label>
        <button ${email && !problem ? 'autofocus' : ''}>Continue</button>
      </form>
    </main>
  </body>
</html>`);
}
