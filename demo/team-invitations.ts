/** How somebody hears of an invitation to a workspace, and the page on which they accept it. */

import { type Context, Hono } from 'hono';
import { html, raw } from 'hono/html';
import { Fragment, createElement as h } from 'react';
import type { InviteResult } from '#common/workspace-team.ts';
import { createAccounts } from '#local-service/accounts.ts';
import { browserPageLook } from '#node/browser-pages.ts';
import type { LocalDb } from '#server/database/connection.ts';
import {
  EmailLayout,
  NewsletterButton,
  NewsletterParagraph,
  renderEmail,
} from '#server/email/layout.ts';
import { isSent } from '#server/email/message.ts';
import { sendEmail } from '#server/email/sending.ts';

type Invitation = { to: string; from: string; workspace: string; inviteUrl: string };

export async function sendInvitation(invitation: Invitation): Promise<InviteResult> {
  const { to, from, workspace, inviteUrl } = invitation;
  const subject = `Join ${workspace} on Orvanta`;
  const body = h(
    Fragment,
    null,
    h(NewsletterParagraph, null, `${from} invites you to the workspace ${workspace}.`),
    h(NewsletterButton, { href: inviteUrl, label: 'Accept invitation' }),
  );
  const result = await sendEmail({
    to: { address: to },
    ownerEmail: from,
    subject,
    ...(await renderEmail(h(EmailLayout, { title: subject }, body))),
  });
  return { emailed: isSent(result), emailError: result.error };
}

type Invite = { workspace_id: string; name: string; email: string; role: string };

/** Whoever has the link is the one who was invited. */
export function invitationPages(database: Promise<LocalDb>): Hono {
  const app = new Hono();

  app.get('/:invite', async (c) => {
    const { rows } = await (await database).query<Invite>(
      `select i.workspace_id, w.name, i.email, i.role
       from workspace_invites i join workspaces w on w.id = i.workspace_id
       where i.id::text = $1 and i.expires_at > now()`,
      [c.req.param('invite')],
    );
    const [invite] = rows;
    if (!invite) return page(c, 'This invitation has ended', 'Ask for a new one.');
    const form = html`<form method="post">
      <label>Name<input name="name" autocomplete="name" required autofocus></label>
      <button>Join</button>
    </form>`;
    return page(c, `Join ${invite.name}`, `As ${invite.email}, ${invite.role}.`, form);
  });

  app.post('/:invite', async (c) => {
    const db = await database;
    const { rows } = await db.query<Invite & { app_scope: string[] | null }>(
      `delete from workspace_invites where id::text = $1 and expires_at > now()
       returning workspace_id, email, role, app_scope`,
      [c.req.param('invite')],
    );
    const [invite] = rows;
    if (!invite) return page(c, 'This invitation has ended', 'Ask for a new one.');
    const { name } = await c.req.parseBody();
    const { workspace_id: workspace, email, role, app_scope: scope } = invite;
    const accounts = createAccounts(db, new Uint8Array(), () => undefined);
    const user = await accounts.enter(String(name ?? ''), email);
    await db.query(
      `insert into workspace_members (workspace_id, user_id, role, app_scope)
       values ($1, $2, $3, $4) on conflict do nothing`,
      [workspace, user.id, role, scope],
    );
    await db.query(
      `insert into workspace_audit_log (workspace_id, action, actor_email, target)
       values ($1, 'member.joined', $2, $3)`,
      [workspace, email, { role }],
    );
    return page(c, 'You are in', `Sign in to Orvanta Desktop as ${email}.`);
  });
  return app;
}

async function page(c: Context, title: string, text: string, form: unknown = '') {
  const { style, logo } = await browserPageLook();
  return c.html(html`<!doctype html>
<html lang="en">
  <head><meta charset="utf-8"><title>${title}</title><style>${raw(style)}</style></head>
  <body><main><img src="${logo}" alt="Orvanta"><h1>${title}</h1><p>${text}</p>${form}</main></body>
</html>`);
}
