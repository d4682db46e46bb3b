/**
 * Decisions by a link from a mail or a chat. It carries the owner and a signature, so no sign-in is
 * needed. Programs open links too, so it opens a page that asks once more, whose button decides.
 */

import { html, raw } from 'hono/html';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { ExternalAction } from '#common/action-schemas.ts';
import {
  getActionTitle,
  isDraftReference,
  proposedTextLines,
  proposedTextOf,
} from '#common/action-types.ts';
import type { DecisionLink, decisionLinkRoutes } from '#common/api/decision-links.ts';
import type { KnowledgePatch } from '#common/api/knowledge-patches.ts';
import { unlessRefused } from '#common/database.ts';
import { browserPageLook } from '#node/browser-pages.ts';
import { createLogger } from '#node/logger.ts';
import type { Handler } from '#server/api/area.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import type { Reply, ServerContext } from '#server/http.ts';
import { reviewAction } from '../actions/action-review.ts';
import {
  applyPatch,
  describePatchTarget,
  getPatch,
  OPEN_PATCHES,
  rejectPatch,
} from '../knowledge/patches.ts';
import { verifySlackActionSignature } from '../messaging/decision-links-and-slack.ts';

const log = createLogger('decision-links');

type Given = { readonly [Member in keyof DecisionLink]?: unknown };

type Page = {
  title: string;
  /** The title when left out. */
  heading?: string;
  /** A text, or a piece of the page. */
  body: unknown;
  tone?: keyof typeof COLOURS;
  status?: ContentfulStatusCode;
  /** Where the dashboard has the same. */
  dashboard?: { path: string; label: string };
};

const COLOURS = { success: '#4ade80', warning: '#fbbf24', error: '#ff6f6f' } as const;

const ACTIONS = { path: '/dashboard/co-founder/actions', label: 'Open dashboard →' };

const MISSING_SIGNATURE = {
  title: 'Bad request',
  body: 'Missing signature.',
  tone: 'error',
  status: 400,
} as const;

const WRONG_SIGNATURE = {
  title: 'Not authorised',
  body: 'Signature invalid or expired.',
  tone: 'error',
  status: 401,
} as const;

/** Null when the link is good. */
function faultOf(signedId: string, { sig, owner }: Given): Page | null {
  if (!sig || !owner) return MISSING_SIGNATURE;
  const link = { actionId: signedId, ownerEmail: String(owner), signature: String(sig) };
  return verifySlackActionSignature(link) ? null : WRONG_SIGNATURE;
}

const DECISIONS: ReadonlyMap<unknown, 'approved' | 'rejected'> = new Map([
  ['approve', 'approved'],
  ['reject', 'rejected'],
]);

function faultOfActionLink(actionId: string, given: Given): Page | null {
  if (!given.sig || !given.owner) return MISSING_SIGNATURE;
  if (DECISIONS.has(given.decision)) return faultOf(actionId, given);
  return { title: 'Bad request', body: 'Unknown decision.', tone: 'error', status: 400 };
}

export const showActionDecision: Handler<typeof decisionLinkRoutes.showActionDecision> = (
  c,
  given,
) =>
  answer(c, async () => {
    const actionId = String(given.actionId);
    const isApproval = given.decision === 'approve';
    return (
      faultOfActionLink(actionId, given) ??
      confirmDecisionPage(actionId, String(given.owner), isApproval)
    );
  });

async function confirmDecisionPage(
  actionId: string,
  ownerEmail: string,
  isApproval: boolean,
): Promise<Page> {
  const read = supabase
    .from('cofounder_actions')
    .select('payload, status')
    .eq('owner_email', ownerEmail)
    .eq('id', actionId)
    .overrideTypes<{ payload: ExternalAction }>()
    .maybeSingle();
  const action = (await unlessRefused('no such value', read))?.data;
  if (!action) {
    return { title: 'Not found', body: 'This action no longer exists.', tone: 'error' };
  }
  if (action.status !== 'proposed') {
    const body = `This action is already ${action.status.replaceAll('_', ' ')}.`;
    return { title: 'Already reviewed', body, tone: 'warning' };
  }
  const verb = isApproval ? 'Approve' : 'Reject';
  const change = proposedTextLines(proposedTextOf(action.payload), Number.POSITIVE_INFINITY);
  return {
    title: `${verb} action`,
    heading: `${verb} this action?`,
    body: html`${getActionTitle(action.payload)}${textOf(change)}${buttonOf(isApproval ? 'Approve & apply' : 'Reject', isApproval)}`,
    dashboard: { ...ACTIONS, label: 'Review in the dashboard instead →' },
  };
}

export const reviewActionFromSlack: Handler<typeof decisionLinkRoutes.reviewActionFromSlack> = (
  c,
  given,
) =>
  answer(c, async () => {
    const actionId = String(given.actionId);
    return faultOfActionLink(actionId, given) ?? decideAction(actionId, given);
  });

async function decideAction(actionId: string, { owner, decision }: Given): Promise<Page> {
  const outcome = await reviewAction({
    ownerEmail: String(owner),
    actionId,
    decision: DECISIONS.get(decision) ?? 'rejected',
  });
  if (!outcome.ok) {
    const { error, status } = outcome;
    return { title: "Couldn't process", body: error, tone: 'error', status };
  }
  const { status, externalId, detail, error } = outcome.result;
  if (status === 'rejected') {
    const body = 'The agent will not perform this action.';
    return { title: 'Rejected', body, tone: 'success' };
  }
  if (detail && isDraftReference(externalId)) {
    return { title: 'Saved as a draft', body: detail, tone: 'warning' };
  }
  if (status === 'applied') {
    const body = `External id: ${externalId ?? '—'}`;
    return { title: 'Approved & applied', body, tone: 'success' };
  }
  if (status === 'proposed') {
    return { title: 'Not done', body: error ?? '', tone: 'warning' };
  }
  const usual =
    'The action was approved but the provider returned an error. Open the dashboard to retry.';
  return { title: 'Approved (provider error)', body: error ?? usual, tone: 'warning' };
}

const COMPANY = {
  path: '/dashboard/co-founder/company',
  label: 'Review on the Company page instead →',
};

/** The suggestion that the link is about, while it waits for a decision; else what there is to say. */
async function suggestionOf(patchId: string, given: Given): Promise<KnowledgePatch | Page> {
  const { decision, owner } = given;
  if (decision !== 'apply' && decision !== 'reject') return MISSING_SIGNATURE;
  const fault = faultOf(`patch:${patchId}`, given);
  if (fault) return fault;
  const patch = await getPatch(String(owner), patchId);
  if (!patch) {
    const body = 'This suggestion no longer exists.';
    return { title: 'Not found', body, tone: 'error', status: 404 };
  }
  if (OPEN_PATCHES.includes(patch.status)) return patch;
  const body = `This suggestion is already ${patch.status}.`;
  return { title: 'Already decided', body, tone: 'warning' };
}

export const showSuggestionDecision: Handler<typeof decisionLinkRoutes.showSuggestionDecision> = (
  c,
  given,
) =>
  answer(c, async () => {
    const found = await suggestionOf(String(given.patchId), given);
    if ('title' in found) return found;
    const isApplied = given.decision === 'apply';
    const verb = isApplied ? 'Apply' : 'Dismiss';
    const target = html`<strong>${describePatchTarget(found)}</strong>`;
    return {
      title: `${verb} suggestion`,
      heading: `${verb} this suggestion?`,
      body: html`${target}${textOf(found.proposedValue)}${buttonOf(verb, isApplied)}`,
      dashboard: COMPANY,
    };
  });

export const reviewSuggestionFromLink: Handler<
  typeof decisionLinkRoutes.reviewSuggestionFromLink
> = (c, given) =>
  answer(c, async () => {
    const found = await suggestionOf(String(given.patchId), given);
    if ('title' in found) return found;
    const { id, ownerEmail } = found;
    return given.decision === 'apply'
      ? applySuggestion(ownerEmail, id)
      : dismissSuggestion(ownerEmail, id);
  });

async function dismissSuggestion(ownerEmail: string, id: string): Promise<Page> {
  await rejectPatch(ownerEmail, id);
  const body = 'Your co-founder will keep using what you have written.';
  return { title: 'Dismissed', body, tone: 'success' };
}

async function applySuggestion(ownerEmail: string, id: string): Promise<Page> {
  const outcome = await applyPatch(ownerEmail, id);
  switch (outcome.status) {
    case 'applied': {
      const body = 'Your co-founder uses the updated version from the next brief on.';
      return { title: 'Applied', body, tone: 'success' };
    }
    case 'stale': {
      const body =
        'The field was edited after the suggestion was made. Review both versions on the Company page.';
      return { title: 'You changed this since', body, tone: 'warning', dashboard: COMPANY };
    }
    default:
      return { title: "Couldn't apply", body: outcome.reason, tone: 'error', status: 500 };
  }
}

/** All of it: nobody should agree to the rest unseen. */
const textOf = (text: string) => html`<p class="text">${text}</p>`;

/** Posts to the address of the page. */
const buttonOf = (label: string, isGood: boolean) =>
  html`<form method="post"><button class="${isGood ? 'good' : 'bad'}">${label}</button></form>`;

const OWN_STYLE = `
  .text { margin-top: 8px; white-space: pre-wrap; overflow-wrap: anywhere; }
  .good { background: #4ade80; }
  .bad { background: #ff6f6f; }
  a { display: inline-block; margin-top: 24px; color: #5aa9ff; }`;

/** Whoever follows a link sees a page, whatever happens. */
async function answer(c: ServerContext, decide: () => Promise<Page>): Promise<Reply<never>> {
  try {
    return await htmlPage(c, await decide());
  } catch (failure) {
    log.error('a decision by link failed', failure);
    const body = 'Something went wrong here. Please try again in a moment.';
    return htmlPage(c, { title: "Couldn't process", body, tone: 'error', status: 500 });
  }
}

async function htmlPage(
  c: ServerContext,
  { title, heading = title, body, tone, status = 200, dashboard = ACTIONS }: Page,
): Promise<Reply<never>> {
  const { style, logo } = await browserPageLook();
  const address = URL.parse(dashboard.path, config.emailLinks.dashboardUrl);
  // The address of the page decides, so nobody else may learn it.
  c.header('Referrer-Policy', 'no-referrer');
  c.header('Cache-Control', 'no-store');
  const page = html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="robots" content="noindex">
    <title>${title}</title>
    <style>${raw(style + OWN_STYLE)}</style>
  </head>
  <body>
    <main>
      <img src="${logo}" alt="Orvanta">
      <h1 style="color: ${tone ? COLOURS[tone] : 'inherit'}">${heading}</h1>
      <div>${body}</div>
      ${address ? html`<a href="${address.href}">${dashboard.label}</a>` : ''}
    </main>
  </body>
</html>`;
  return c.html(page, status) as Response as Reply<never>;
}
