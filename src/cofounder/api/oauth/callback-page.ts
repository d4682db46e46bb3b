/** The page on which signing in at another service ends, in the owner's own browser. */

import { html, raw } from 'hono/html';
import { capitalized } from '#common/capitalized.ts';
import { config } from '#server/config/config.ts';
import type { Reply, ServerContext } from '#server/http.ts';

type CallbackPage = {
  kind: 'question' | 'success' | 'denied' | 'error';
  provider: string;
  /** At the provider; of a question whose account here gets access to it. */
  account?: string | null;
  /** Who approved it at GitHub, and the kind of account that it is for. */
  authorizedBy?: string | null;
  linkedAccountType?: string | null;
  /** Where the owner goes on. */
  returnTo?: string | null;
  errorCode?: string | null;
  errorDescription?: string | null;
};

type Provider = {
  name: string;
  emoji: string;
  accent: string;
  /** What the co-founder can do from now on. Like the steps it holds markup. */
  ability: string;
  nextSteps: readonly string[];
};

const PROVIDERS: Readonly<Record<string, Provider>> = {
  slack: {
    name: 'Slack',
    emoji: '💬',
    accent: '#611f69',
    ability: 'post briefings and respond in threads',
    nextSteps: [
      'Set a default channel from the Integrations page (e.g. <code>#launchmate</code>)',
      '<strong>/invite @Launchmate</strong> the bot in that channel',
      'Reply in any briefing thread or @mention the bot — it will answer',
    ],
  },
  github: {
    name: 'GitHub',
    emoji: '🐙',
    accent: '#1f2937',
    ability: 'open issues in your repo as <code>launchmate[bot]</code>',
    nextSteps: [
      'Tell the agent which repo to file issues in (<code>owner</code> + <code>repo</code>)',
      'Switch <code>agentMode: write</code> in preferences so issues fire automatically',
      'Issues are opened by <strong>launchmate[bot]</strong> — not your user',
    ],
  },
  linear: {
    name: 'Linear',
    emoji: '📋',
    accent: '#5e6ad2',
    ability: "create issues in your team's workspace",
    nextSteps: [
      "Pick the team that should receive the agent's issues",
      'Switch <code>agentMode: write</code> so the agent can create issues',
      'Issues land with the Launchmate author — close to dismiss',
    ],
  },
  notion: {
    name: 'Notion',
    emoji: '📝',
    accent: '#37352f',
    ability: 'sync decisions into your database',
    nextSteps: [
      'Pick the database the agent should sync decisions and the diary into',
      'Make sure the Launchmate integration has page-edit permissions there',
      'First sync runs on the next briefing',
    ],
  },
};

const otherProvider = (id: string): Provider => ({
  name: capitalized(id),
  emoji: '🔌',
  accent: '#0ea5e9',
  ability: '',
  nextSteps: [],
});

const TITLES = {
  question: 'asks for you',
  success: 'connected',
  denied: 'consent declined',
  error: 'connection failed',
} as const;

export function showCallbackPage(
  c: ServerContext,
  page: CallbackPage,
  status: 200 | 400 | 500 | 502,
): Reply<never> {
  // Its address holds the code.
  c.header('Referrer-Policy', 'no-referrer');
  c.header('Cache-Control', 'no-store');
  // Nobody is to press its button unseen.
  c.header('Content-Security-Policy', "frame-ancestors 'none'");
  const text = renderCallbackPage({ returnTo: config.oauth.defaultReturnTo, ...page });
  return c.html(text, status) as Response as Reply<never>;
}

function renderCallbackPage(page: CallbackPage): string {
  const provider = Object.hasOwn(PROVIDERS, page.provider) ? PROVIDERS[page.provider] : undefined;
  const shown = provider ?? otherProvider(page.provider);
  return String(html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <meta name="robots" content="noindex">
    <title>${shown.name} ${TITLES[page.kind]} · Launchmate</title>
    <style>:root { --accent: ${shown.accent}; }${raw(STYLE)}</style>
  </head>
  <body>
    <main class="${page.kind}">
      <header><span class="mark" aria-hidden="true">O</span><span>Orvanta · <em>Launchmate</em></span></header>
      ${BODIES[page.kind](page, shown)}
      ${page.kind === 'question' ? '' : html`<footer>You can safely close this tab.</footer>`}
    </main>
  </body>
</html>`);
}

function questionBody({ account }: CallbackPage, { name }: Provider) {
  return html`<h1>Connect ${name} to ${account}?</h1>
      <p>Whoever uses Orvanta as <code>${account}</code> can then see and use what you have just allowed at ${name}. If that isn't you or your team, close this page.</p>
      <form method="post"><nav>
        <button class="primary">Connect ${name}</button>
        <button type="button" onclick="window.close()">Close this tab</button>
      </nav></form>`;
}

function successBody(page: CallbackPage, { name, emoji, ability, nextSteps }: Provider) {
  const address = continueAddress(page);
  return html`<h1><span class="sign" aria-hidden="true">✓</span>${name} connected ${emoji}</h1>
      <p>${leadOf(page)}${ability && html` Your Launchmate can now ${raw(ability)} on your behalf.`}</p>
      ${nextSteps.length > 0 ? html`<h2>Next steps</h2><ol>${nextSteps.map(itemOf)}</ol>` : ''}
      <nav>
        ${address ? html`<a class="primary" href="${address}">Continue to dashboard</a>` : ''}
        <button type="button" onclick="window.close()">Close this tab</button>
      </nav>`;
}

function leadOf({ provider, account, authorizedBy, linkedAccountType }: CallbackPage) {
  if (!account) return 'Authorization complete.';
  const isApprovedByOther =
    provider === 'github' && authorizedBy && authorizedBy.toLowerCase() !== account.toLowerCase();
  if (!isApprovedByOther) return html`Linked as <code>${account}</code>.`;
  const kind = linkedAccountType === 'Organization' ? 'organization' : 'account';
  return html`Linked <code>${account}</code> ${kind}. Approved by <code>${authorizedBy}</code>.`;
}

const WHAT_TO_TRY = [
  'Start the OAuth flow again from your client (the API call that returned the authorize URL).',
  'If you blocked the consent screen, retry and click <strong>Allow</strong>.',
  'If this keeps happening, ping support and include the error code above.',
];

function failureBody(page: CallbackPage, { name }: Provider) {
  const { kind, errorCode, errorDescription } = page;
  const address = continueAddress(page);
  const [heading, usual] =
    kind === 'denied'
      ? ['declined', 'You declined the consent prompt at the provider.']
      : ["didn't connect", 'Something went wrong while completing the OAuth flow.'];
  return html`<h1><span class="sign" aria-hidden="true">✕</span>${name} ${heading}</h1>
      <p>${errorDescription || errorCode || usual}</p>
      ${errorCode ? html`<p class="muted">code: <code>${errorCode}</code></p>` : ''}
      <h2>What to try</h2>
      <ul>${WHAT_TO_TRY.map(itemOf)}</ul>
      <nav>${
        address
          ? html`<a class="primary" href="${address}">Back to dashboard</a>`
          : html`<button class="primary" type="button" onclick="window.close()">Close this tab</button>`
      }</nav>`;
}

const BODIES = {
  question: questionBody,
  success: successBody,
  denied: failureBody,
  error: failureBody,
};

const itemOf = (markup: string) => html`<li>${raw(markup)}</li>`;

function continueAddress({ returnTo }: CallbackPage): string | null {
  const address = URL.parse(returnTo ?? '');
  return address && /^https?:$/.test(address.protocol) ? address.href : null;
}

const STYLE = `
  :root { color-scheme: light dark; --page: #f6f6f8; --card: #fff; --text: #18181b; --muted: #63636e;
    --border: #e4e4e7; --good: #15803d; --bad: #b91c1c;
    font: 15px/1.5 system-ui, -apple-system, 'Segoe UI', sans-serif; }
  @media (prefers-color-scheme: dark) { :root { --page: #0b0b0e; --card: #141418; --text: #ececf0;
    --muted: #a1a1ac; --border: #2a2a31; --good: #4ade80; --bad: #ff6f6f; } }
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; color: var(--text);
    background: radial-gradient(70% 320px at 50% 0, color-mix(in srgb, var(--accent) 22%, transparent), transparent) var(--page); }
  main { box-sizing: border-box; width: calc(100vw - 32px); max-width: 520px; margin: 24px 0; padding: 32px;
    border: 1px solid var(--border); border-radius: 16px; background: var(--card); }
  header { display: flex; align-items: center; gap: 8px; color: var(--muted); }
  em { color: var(--text); font-style: normal; font-weight: 600; }
  .mark { display: grid; place-items: center; width: 28px; height: 28px; border-radius: 8px;
    background: var(--accent); color: #fff; font-weight: 700; }
  h1 { display: flex; align-items: center; gap: 10px; margin: 24px 0 8px; font-size: 22px; line-height: 1.3; }
  .sign { color: var(--bad); }
  .success .sign { color: var(--good); }
  h2 { margin: 24px 0 4px; font-size: 14px; }
  p { margin: 0 0 8px; overflow-wrap: anywhere; }
  ol, ul { margin: 0; padding-left: 20px; }
  li { margin: 4px 0; }
  code { padding: 1px 5px; border-radius: 5px; background: color-mix(in srgb, var(--text) 9%, transparent); font-size: 0.9em; }
  .muted, footer { color: var(--muted); font-size: 13px; }
  nav { display: flex; flex-wrap: wrap; gap: 8px; margin: 24px 0; }
  nav > * { padding: 8px 14px; border: 1px solid var(--border); border-radius: 8px; background: none;
    color: var(--text); font: inherit; font-weight: 500; text-decoration: none; cursor: pointer; }
  nav > .primary { border-color: transparent; background: var(--accent); color: #fff; }
  :focus-visible { outline: 2px solid #5aa9ff; outline-offset: 2px; }`;
