/** Slack with the company's workspace. Refusals come with status 200 and `ok: false`. */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { consentPage } from './consent-page.ts';
import { type DemoService, startService } from './service.ts';
import { workspacePage } from './slack-page.ts';

export type SlackMessage = {
  channel: string;
  text: string;
  blocks: LooseRecord[];
  ts: string;
  threadTs: string | null;
  /** Slack looks up what the addresses in it lead to. */
  opensLinks?: boolean;
  /** Who wrote it, when it wasn't the app. */
  user?: string;
};

export type SlackService = DemoService & {
  variables: Record<string, string>;
  botToken: string;
  /** What an authorized app trades for the bot's token. */
  oauth: { clientId: string; clientSecret: string; code: string };
  channels: { id: string; name: string; isMember: boolean }[];
  messages: SlackMessage[];
  /** As after the owner removed the app from the workspace. */
  revoke: () => void;
};

export async function startSlack(company: Company): Promise<SlackService> {
  const botToken = ['xoxb', '2222222222', 'lanternrow'].join('-');
  const oauth = { clientId: '2222.3333', clientSecret: 'slack-secret', code: 'slack-code' };
  const team = { id: 'T0LANTERN', name: company.name };
  const channels = [
    { id: 'C0GENERAL1', name: 'general', isMember: true },
    { id: 'C0LAUNCH01', name: 'launchmate', isMember: true },
    { id: 'C0FINANCE1', name: 'finance', isMember: false },
  ];
  const messages: SlackMessage[] = [];
  let isRevoked = false;

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/web/oauth/v2/authorize', (c) => consentPage(c, { service: 'Slack', ...oauth }));
  app.get('/web/messages', (c) => c.html(workspacePage(team.name, messages)));
  app.post('/oauth.v2.access', async (c) => {
    const asked = await argumentsOf(c);
    if (asked.client_id !== oauth.clientId) return refuse(c, 'invalid_client_id');
    if (asked.client_secret !== oauth.clientSecret) return refuse(c, 'bad_client_secret');
    if (asked.code !== oauth.code) return refuse(c, 'invalid_code');
    return c.json({
      ok: true,
      access_token: botToken,
      token_type: 'bot',
      scope: 'chat:write,chat:write.public',
      bot_user_id: 'U0LAUNCHBOT',
      team,
    });
  });
  app.use(async (c, next) => {
    const asked = await argumentsOf(c.req.raw.clone());
    const token = c.req.header('authorization')?.replace(/^Bearer /, '') ?? asked.token;
    if (!token) return refuse(c, 'not_authed');
    if (token !== botToken) return refuse(c, 'invalid_auth');
    return isRevoked ? refuse(c, 'token_revoked') : next();
  });
  app.post('/auth.test', (c) =>
    c.json({
      ok: true,
      url: 'https://lanternrow.slack.com/',
      team: team.name,
      team_id: team.id,
      user: 'launchmate',
      user_id: 'U0LAUNCHBOT',
      bot_id: 'B0LAUNCHBOT',
    }),
  );
  app.get('/conversations.history', (c) => {
    const channel = channels.find(({ id }) => id === c.req.query('channel'));
    if (!channel) return refuse(c, 'channel_not_found');
    if (!channel.isMember) return refuse(c, 'not_in_channel');
    const said = messages.filter((message) => message.channel === channel.id && !message.threadTs);
    const newest = said.toReversed().slice(0, Number(c.req.query('limit') ?? 100));
    const record = ({ text, ts, user }: SlackMessage) =>
      user
        ? { type: 'message', user, text, ts }
        : { type: 'message', bot_id: 'B0LAUNCHBOT', text, ts };
    return c.json({
      ok: true,
      messages: newest.map(record),
      has_more: newest.length < said.length,
    });
  });
  app.post('/chat.postMessage', async (c) => {
    const asked = await argumentsOf(c);
    const place = String(asked.channel ?? '').replace(/^#/, '');
    const channel = channels.find(({ id, name }) => id === place || name === place);
    if (!channel) return refuse(c, 'channel_not_found');
    if (!channel.isMember) return refuse(c, 'not_in_channel');
    const blocks = listOf(asked.blocks) as LooseRecord[];
    const text = String(asked.text ?? '');
    if (!text && blocks.length === 0) return refuse(c, 'no_text');
    if (text.length > 40_000) return refuse(c, 'msg_too_long');
    const faults =
      blocks.length > 50 ? ['no more than 50 items allowed'] : blocks.flatMap(faultsOf);
    if (faults.length > 0) {
      return refuse(c, 'invalid_blocks', {
        response_metadata: { messages: faults.map((fault) => `[ERROR] ${fault}`) },
      });
    }
    const ts = `${Math.floor(Date.now() / 1000)}.${String(messages.length + 1).padStart(6, '0')}`;
    const threadTs = asked.thread_ts ? String(asked.thread_ts) : null;
    // Links of pages are left alone where a bot says nothing about them, those of pictures are opened.
    const opensLinks = asked.unfurl_links === true || asked.unfurl_media !== false;
    messages.push({ channel: channel.id, text, blocks, ts, threadTs, opensLinks });
    const message = { type: 'message', text, blocks, ts, bot_id: 'B0LAUNCHBOT' };
    return c.json({ ok: true, channel: channel.id, ts, message });
  });
  app.notFound((c) => refuse(c, 'unknown_method'));

  const service = await startService(app, (status) => ({
    ok: false,
    error: status === 429 ? 'ratelimited' : 'internal_error',
  }));
  return {
    ...service,
    variables: addressVariables({
      slack: service.address,
      'slack-web': `${service.address}/web`,
    }),
    botToken,
    oauth,
    channels,
    messages,
    revoke: () => {
      isRevoked = true;
    },
  };
}

const refuse = (c: Context, error: string, more: LooseRecord = {}) =>
  c.json({ ok: false, error, ...more });

/** Methods take JSON or a form, whose lists are JSON texts. */
async function argumentsOf(source: Context | Request): Promise<LooseRecord> {
  const request = source instanceof Request ? source : source.req.raw;
  const body = await request.text();
  return request.headers.get('content-type')?.startsWith('application/json')
    ? (parseRecord(body) ?? {})
    : Object.fromEntries(new URLSearchParams(body));
}

function listOf(value: unknown): unknown[] {
  return typeof value === 'string' ? asArray(JSON.parse(value)) : asArray(value);
}

const BLOCK_TYPES = ['header', 'section', 'divider', 'actions', 'context', 'image'];

/** The limits that a long headline or briefing meets first. */
function faultsOf(block: LooseRecord): string[] {
  const text = String(fieldsOf(block.text).text ?? '');
  const most = { header: 150, section: 3000 }[String(block.type)];
  const buttons = asArray(block.elements).map(fieldsOf);
  return [
    ...(BLOCK_TYPES.includes(String(block.type)) ? [] : [`unsupported type: ${block.type}`]),
    ...(most && !text ? ['must be more than 0 characters [json-pointer:/text/text]'] : []),
    ...(most && text.length > most ? [`must be less than ${most + 1} characters`] : []),
    ...buttons.flatMap(({ type, text: label, url }) =>
      type === 'button' &&
      (String(fieldsOf(label).text ?? '').length > 75 || String(url ?? '').length > 3000)
        ? ['must be less than 76 characters']
        : [],
    ),
  ];
}
