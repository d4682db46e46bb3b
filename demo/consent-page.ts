/** Where the owner allows an app to use an account: each service that signs its users in has such a page. */

import type { Context } from 'hono';
import { html } from 'hono/html';

type Consent = {
  service: string;
  clientId: string;
  /** What the app gets for its keys. */
  code: string;
  /** For services where it is a setting of the app; others find it in the address. */
  callbackUrl?: string;
};

export function consentPage(c: Context, { service, clientId, code, callbackUrl }: Consent) {
  const { client_id, app_id, state = '', redirect_uri = callbackUrl ?? '' } = c.req.query();
  if ((client_id ?? app_id) !== clientId || !URL.canParse(redirect_uri)) {
    return c.text(`${service} doesn't know this app, or not where it leads back.`, 400);
  }
  const backWith = (answer: Record<string, string>) => {
    const address = new URL(redirect_uri);
    for (const [name, value] of Object.entries({ ...answer, state })) {
      address.searchParams.set(name, value);
    }
    return address.href;
  };
  const refusal = { error: 'access_denied', error_description: 'The user denied the request.' };
  return c.html(html`<!doctype html>
    <meta charset="utf-8" />
    <title>${service}</title>
    <style>
      body { max-width: 420px; margin: 80px auto; font: 16px/1.5 system-ui; }
      a { display: inline-block; margin-right: 8px; padding: 8px 16px; border-radius: 8px; background: #e4e4e7; color: #18181b; text-decoration: none; }
    </style>
    <h1>${service}</h1>
    <p>Launchmate wants to use your account.</p>
    <a href="${backWith(app_id ? { auth_code: code } : { code })}">Allow</a>
    <a href="${backWith(refusal)}">Cancel</a>`);
}
