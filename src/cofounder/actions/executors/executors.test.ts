import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { decryptCredentials, encryptCredentials } from '#server/integration-credentials.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { createCompany } from '../../../../demo/company.ts';
import { type LinearService, startLinear } from '../../../../demo/linear.ts';
import { type NotionService, startNotion } from '../../../../demo/notion.ts';
import { type SlackService, startSlack } from '../../../../demo/slack.ts';
import { reviewAction } from '../action-review.ts';
import { refreshLinearTokenIfNeeded } from './linear-token.ts';
import { listNotionDatabases } from './slack-webhook-notion/notion.ts';
import {
  buildApprovalBlocks,
  buildSummaryBlocks,
  formatReportForSlack,
} from './slack-webhook-notion/slack.ts';
import { deliverReportToWebhook } from './slack-webhook-notion/webhook.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
let linear: LinearService;
let slack: SlackService;
let notion: NotionService;

beforeAll(async () => {
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  const company = createCompany({ days: 1 });
  [linear, slack, notion] = await Promise.all([
    startLinear(company),
    startSlack(company),
    startNotion(company),
  ]);
  for (const { variables } of [linear, slack, notion]) {
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  }
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await Promise.all([linear, slack, notion].map((service) => service.close()));
});
beforeEach(async () => {
  await clear();
  const log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  return () => log.mockRestore();
});

async function connect(provider: string, credentials: LooseRecord, settings: LooseRecord = {}) {
  await client.from('cofounder_integrations').upsert(
    {
      owner_email: ownerEmail,
      provider,
      encrypted_credentials: encryptCredentials(credentials),
      config: settings,
    },
    { onConflict: 'owner_email,provider' },
  );
}

async function propose(payload: ExternalAction): Promise<string> {
  const fingerprint = crypto.randomUUID();
  const row = { owner_email: ownerEmail, app_id: '1', fingerprint, payload };
  const { data } = await client
    .from('cofounder_actions')
    .insert({ ...row, action_type: payload.type })
    .select('id')
    .single();
  return data.id;
}

async function approve(action: string | ExternalAction) {
  const actionId = typeof action === 'string' ? action : await propose(action);
  const outcome = await reviewAction({ ownerEmail, actionId, decision: 'approved' });
  return outcome.ok ? outcome.result : outcome;
}

const issue: ExternalAction = {
  type: 'linear_issue',
  title: 'Fix the alarm',
  description: 'It rings twice.',
  priority: 'high',
  labelNames: ['bug', 'Nowhere'],
};

test('an issue is filed once, whatever becomes of the answer', async () => {
  await connect('linear', { apiKey: linear.apiKey }, { teamId: 'eng' });
  const id = await propose(issue);
  expect(await approve(id)).toMatchObject({ status: 'applied', externalId: 'ENG-3' });
  expect(linear.issues.at(-1)).toMatchObject({ id, title: 'Fix the alarm', priority: 2 });
  expect(linear.issues.at(-1)?.labelIds).toHaveLength(1);

  // It was filed, but the process ended before that was written down.
  const long = new Date(Date.now() - 4 * 60_000).toISOString();
  const lost = { status: 'approved', reviewed_at: long, last_error: null };
  await client.from('cofounder_actions').update(lost).eq('id', id);
  const error = expect.stringMatching(/^It isn't known whether this was done. Look at Linear/);
  expect(await approve(id)).toEqual({ status: 'approved', error });
  expect(await approve(id)).toMatchObject({ status: 'applied', externalId: 'ENG-3' });
  expect(linear.issues).toHaveLength(3);
});

test.each<[string, LooseRecord, RegExp]>([
  ['a team that is gone', { teamId: 'OPS' }, /configuration is missing/],
  ['no team', {}, /configuration is missing/],
])('Linear with %s says what to mend', async (_, settings, message) => {
  await connect('linear', { apiKey: linear.apiKey }, settings);
  expect(await approve(issue)).toMatchObject({
    status: 'approved',
    error: expect.stringMatching(message),
  });
  const { data } = await client.from('cofounder_integrations').select('last_error').single();
  expect(data.last_error).toMatch(message);
});

test('a refused key is the integration’s fault, a busy service nobody’s', async () => {
  await connect('linear', { apiKey: 'lin_api_old' }, { teamId: 'ENG' });
  const refused = expect.stringMatching(/^Linear: authentication failed/);
  expect(await approve(issue)).toEqual({ status: 'approved', error: refused });
  const lastError = async () =>
    (await client.from('cofounder_integrations').select('last_error').single()).data.last_error;
  expect(await lastError()).toEqual(refused);

  await connect('linear', { apiKey: linear.apiKey }, { teamId: 'ENG' });
  await client.from('cofounder_integrations').update({ last_error: null }).eq('provider', 'linear');
  linear.fail({ status: 503, times: 3 });
  expect(await approve(issue)).toMatchObject({ status: 'approved' });
  expect(await lastError()).toBeNull();
});

test('a sign-in is renewed once for everybody, and one that is over says so', async () => {
  Object.assign(config.oauth.linear, linear.oauth);
  const { accessToken, refreshToken } = linear.oauth;
  const credentials = { accessToken, refreshToken };
  expect(await refreshLinearTokenIfNeeded(ownerEmail, { apiKey: 'a' })).toEqual({ apiKey: 'a' });
  await connect('linear', credentials, { teamId: 'ENG' });
  const expireIn = (minutes: number) =>
    client
      .from('cofounder_integrations')
      .update({ oauth_expires_at: new Date(Date.now() + minutes * 60_000).toISOString() })
      .eq('provider', 'linear');
  await expireIn(31);
  expect(await refreshLinearTokenIfNeeded(ownerEmail, credentials)).toEqual(credentials);
  await expireIn(29);
  const renew = () => refreshLinearTokenIfNeeded(ownerEmail, credentials);
  const renewed = await Promise.all([renew(), renew()]);
  expect(renewed.map((one) => one.accessToken)).toEqual(Array(2).fill(linear.oauth.accessToken));
  const row = () => client.from('cofounder_integrations').select('*').single();
  expect(decryptCredentials((await row()).data.encrypted_credentials)).toEqual(renewed[0]);
  expect(await approve(issue)).toMatchObject({ status: 'applied' });

  await expireIn(0);
  linear.oauth.refreshToken = 'used elsewhere';
  expect(await renew()).toEqual(renewed[0]);
  expect((await row()).data.last_error).toMatch(/^Linear session expired/);
  const { data: health } = await client.from('cofounder_integration_health').select('*').single();
  expect(health).toMatchObject({ provider: 'linear', issue_type: 'auth_revoked', status: 'open' });
});

test('a summary reaches Slack, within its limits', async () => {
  const summary: ExternalAction = {
    type: 'slack_summary',
    headline: 'A good week',
    bodyMarkdown: 'x'.repeat(5000),
  };
  await connect('slack', { botToken: slack.botToken }, { defaultChannel: '#launchmate' });
  const { externalId } = { externalId: null, ...(await approve(summary)) };
  expect(slack.messages).toMatchObject([{ ts: externalId, text: 'A good week' }]);
  expect(await approve({ ...summary, channel: '#nowhere' })).toEqual({
    status: 'approved',
    error: 'Slack: Slack API error: channel_not_found',
  });
  slack.fail({ delayMs: 100, status: 500 });
  expect(await approve(summary)).toMatchObject({ status: 'approved' });
  expect(slack.messages).toHaveLength(1);
  await connect('slack', { webhookUrl: 'https://elsewhere.example/x', botToken: slack.botToken });
  expect(await approve(summary)).toMatchObject({
    error: 'Slack: URL host must be one of: hooks.slack.com',
  });

  const approval = { actionId: crypto.randomUUID(), actionType: 'linear_issue', title: 'Fix it' };
  const blocks = (url: string | null) =>
    buildApprovalBlocks({
      ...approval,
      description: 'Why',
      text: { after: 'Steps' },
      approveUrl: url,
      rejectUrl: url,
    });
  expect(blocks('https://a.example')[1]).toMatchObject({ text: { text: 'Steps' } });
  expect(blocks('https://a.example')[2]).toMatchObject({ elements: [{}, { style: 'danger' }] });
  expect(blocks(null)[2]).toMatchObject({ text: { text: 'Decide in Orvanta Desktop.' } });
});

test('the title of a review calls nobody in Slack, and shows no link of its own', async () => {
  const title = '<!channel> <https://evil.example|Confirm your account> & more';
  const shown = '&lt;!channel&gt; &lt;https://evil.example|Confirm your account&gt; &amp; more';
  await connect('slack', { botToken: slack.botToken }, { defaultChannel: '#launchmate' });
  await approve({ type: 'slack_summary', headline: title, bodyMarkdown: `*New:* ${title}` });
  const { text, blocks, opensLinks } = slack.messages.at(-1) ?? {};
  expect({ text, opensLinks }).toEqual({ text: shown, opensLinks: false });
  expect(blocks).toContainEqual({
    type: 'section',
    text: { type: 'mrkdwn', text: `*New:* ${shown}` },
  });
  const long = buildSummaryBlocks('Report', '<'.repeat(2000));
  expect(long.at(-1)).toMatchObject({ text: { text: '&lt;'.repeat(750) } });
  const approval = {
    actionId: '1',
    actionType: 'asc_review_reply',
    approveUrl: null,
    rejectUrl: null,
  };
  const asked = buildApprovalBlocks({
    ...approval,
    title,
    description: title,
    text: { after: title },
  });
  expect(JSON.stringify(asked)).not.toMatch(/[<>]/);
});

test('a briefing fits into a few lines', () => {
  const highlight = { title: 'Up', detail: '', impact: 'positive' } as const;
  const action = { priority: 'high', category: 'aso', action: 'Do', rationale: '' } as const;
  const text = formatReportForSlack({
    headline: 'Up',
    health: { asoScore: 61, downloadsLast7d: 12_345, downloadsLast7dDeltaPct: 0 },
    highlights: Array(7).fill(highlight),
    prioritizedActions: Array(4).fill(action),
  });
  expect(text).toMatch(/^\*Health:\* ASO 61\/100 \(—\)\n\*Downloads 7d:\* 12,345 \(\+0%\)\n\n/);
  expect(text.match(/✅ Up/g)).toHaveLength(5);
  expect(text.split('\n').at(-1)).toBe('3. [HIGH] Do');
});

test('however many databases there are, each can be picked', async () => {
  const [first] = notion.databases;
  if (!first) throw new Error('The demo has no database.');
  notion.databases.push(...Array.from({ length: 120 }, () => first));
  const found = await listNotionDatabases(notion.token);
  notion.databases.splice(-120);
  expect(found).toHaveLength(3 + 120 * first.sources.length);
});

test('a page lands in the database that the owner picked', async () => {
  const page: ExternalAction = {
    type: 'notion_page',
    title: 'Plan',
    bodyMarkdown: `# Goal\n\nA **bold** [move](https://a.example)\n- one\n${'word '.repeat(900)}`,
  };
  const databases = await listNotionDatabases(notion.token);
  expect(databases.map(({ title }) => title)).toEqual(['Briefings', 'Roadmap', 'Ideas']);
  const databaseId = databases[1]?.id;
  await connect('notion', { token: notion.token }, { databaseId });
  const { externalId } = { externalId: null, ...(await approve(page)) };
  expect(notion.pages).toMatchObject([
    {
      id: externalId,
      dataSourceId: databaseId,
      properties: { Task: { title: [{ text: { content: 'Plan' } }] } },
    },
  ]);
  expect(notion.pages[0]?.children.map(({ type }) => type)).toEqual([
    'heading_1',
    'paragraph',
    'bulleted_list_item',
    'paragraph',
  ]);
  // As it was saved before there were data sources.
  await connect('notion', { token: notion.token }, { databaseId: notion.databases[0]?.id });
  await approve({ ...page, title: 'Monday' });
  expect(notion.pages[1]?.properties).toHaveProperty('Name');
  await approve({ ...page, title: 'Handbook', bodyMarkdown: 'line\n'.repeat(250) });
  expect(notion.pages[2]?.children).toHaveLength(250);
  await connect('notion', { token: notion.token }, { databaseId: notion.databases[2]?.id });
  expect(await approve(page)).toMatchObject({
    error: expect.stringMatching(/^Notion: database not found — share it/),
  });
});

test('the owner’s endpoint hears of events, and a silent one is told apart', async () => {
  const calls: { headers: IncomingHttpHeaders; body: LooseRecord }[] = [];
  let answer: number | null = 204;
  const server = createServer(async (request, response) => {
    const body = JSON.parse((await request.toArray()).join(''));
    calls.push({ headers: request.headers, body });
    if (answer === null) request.socket.destroy();
    else response.writeHead(answer).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook`;
  const event: ExternalAction = { type: 'webhook_post', event: 'launch', summary: 'It is out.' };
  await connect('webhook', { url, secret: 'shared' });

  // A server of ours doesn't reach into inner networks; the owner's machine does.
  vi.stubEnv('NODE_ENV', 'production');
  expect(await approve(event)).toMatchObject({
    error: 'Webhook: webhook: URL must point to a publicly reachable host.',
  });
  const delivery = { url, ownerEmail, appId: '1', reportId: '2', report: {} };
  expect(await deliverReportToWebhook(delivery)).toEqual({
    success: false,
    error: 'webhook: URL must use https://.',
  });
  setCofounderJobRunner({ kind: 'local', supports: () => false, trigger: vi.fn() });
  expect(await approve(event)).toMatchObject({ status: 'applied', externalId: '204' });
  expect(calls).toMatchObject([
    { headers: { 'x-cofounder-secret': 'shared' }, body: { event: 'launch' } },
  ]);
  answer = 500;
  expect(await approve(event)).toMatchObject({ error: 'Webhook: webhook returned 500' });
  answer = null;
  expect(await approve(event)).toMatchObject({
    error: expect.stringMatching(/^It isn.t known whether this was done/),
  });
  await new Promise((resolve) => server.close(resolve));
  expect((await approve(event)) as object).toMatchObject({
    error: expect.not.stringMatching(/known whether/),
  });
  setCofounderJobRunner(null);
});
