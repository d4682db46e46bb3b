import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import type { KnowledgePatch } from '#common/api/knowledge-patches.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { createCompany } from '../../../../../demo/company.ts';
import { startExpoPush } from '../../../../../demo/expo-push.ts';
import { startNotion } from '../../../../../demo/notion.ts';
import { startResend } from '../../../../../demo/resend.ts';
import { startSlack } from '../../../../../demo/slack.ts';
import { startTelegram } from '../../../../../demo/telegram.ts';
import { startWebhookReceiver } from '../../../../../demo/webhook-receiver.ts';
import { computeActionFingerprint } from '../../../actions/action-model/fingerprint.ts';
import type { RunMarks } from '../../../automation/runs-of-today.ts';
import { listUnsurfacedPatches, proposePatch } from '../../../knowledge/patches.ts';
import { loadIntegrations } from '../actor/integrations.ts';
import { RunLogger } from '../run-event-log.ts';
import { DELIVERING } from '../task/hand-over.ts';
import { withActionsThisRun } from './actions-this-run.ts';
import { deliverBriefing } from './deliver.ts';
import { sendEmailDigest, sendPhoneDigest, sendSlackDigest, sendTelegramDigest } from './digest.ts';
import { finishDelivery } from './finish-delivery.ts';

vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
const company = createCompany({ days: 1 });
const { ownerEmail } = company;
const appId = '1600204000';
const [{ client, clear }, resend, telegram, slack, notion, webhooks, phones] = await Promise.all([
  testDatabase('hosted'),
  startResend(company),
  startTelegram(company),
  startSlack(company),
  startNotion(company),
  startWebhookReceiver(),
  startExpoPush(),
]);
const services = [resend, telegram, slack, notion, webhooks, phones];
for (const service of services) {
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
}
afterAll(() => Promise.all(services.map((service) => service.close())));

const connections = {
  telegram: [{ botToken: telegram.botToken }, { chatId: String(telegram.chatId) }],
  email: [{ apiKey: resend.apiKey }, {}],
  slack: [{ botToken: slack.botToken }, {}],
  notion: [{ token: notion.token }, { databaseId: notion.databases[0]?.id }],
  webhook: [{ url: webhooks.url, secret: webhooks.secret }, {}],
} as const;

beforeEach(async () => {
  await clear();
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  for (const list of [resend.emails, telegram.messages, slack.messages, phones.notices]) {
    list.length = 0;
  }
  await client
    .from('device_push_tokens')
    .insert({ owner_email: ownerEmail, expo_push_token: 'ExponentPushToken[1]' });
  await client.from('cofounder_integrations').insert(
    Object.entries(connections).map(([provider, [credentials, config]]) => ({
      owner_email: ownerEmail,
      provider,
      config,
      encrypted_credentials: encryptCredentials(credentials),
    })),
  );
  const talk = { owner_email: ownerEmail, channel_id: 'C0LAUNCH01' };
  await client.from('cofounder_slack_threads').insert(talk);
});

const issue = (title: string) => ({
  id: crypto.randomUUID(),
  action: { type: 'linear_issue' as const, title, description: 'It rings twice.' },
});

async function deliver(
  actions = [issue('Fix it')],
  suggestions: KnowledgePatch[] = [],
  headline = 'Downloads are up',
) {
  const { data: run } = await client
    .from('cofounder_runs')
    .insert({ owner_email: ownerEmail, app_id: appId, status: 'running' })
    .select('id')
    .single();
  const outcomes = actions.map(({ action: { type, title } }) => ({
    type,
    title,
    status: 'awaiting_approval' as const,
  }));
  const report = {
    headline,
    alerts: [{ title: '12 of 13 reviews gave one star', detail: '“It crashes”', isUrgent: true }],
    health: {},
    highlights: [{ title: 'Downloads', detail: 'up by 4%', impact: 'positive' }],
    prioritizedActions: [],
    proposedExternalActions: actions.map(({ action }) => action),
    briefingMarkdown: withActionsThisRun('Good morning!', outcomes),
  } as unknown as DailyReport;
  return deliverBriefing(
    {
      ownerEmail,
      appId,
      appName: 'Tidewatch',
      runId: run.id,
      reportId: crypto.randomUUID(),
      report,
      agentMode: 'read',
      actions,
      suggestions,
    },
    await loadIntegrations(ownerEmail, Object.keys(connections)),
    new RunLogger(run.id, ownerEmail),
  );
}

const errors = async () => {
  const { data } = await client.from('cofounder_integrations').select('provider, last_error');
  return Object.fromEntries(data.map(({ provider, last_error }) => [provider, last_error]));
};

test('a briefing arrives on every channel, with what waits for the owner', async () => {
  const suggest = (targetField: string, proposedValue: string) =>
    proposePatch(ownerEmail, {
      targetType: 'company_profile',
      targetField,
      proposedValue,
      rationale: 'You said so.',
      origin: 'run',
    });
  await suggest('icp', 'Sailors.');
  await suggest('mission', 'Tides for everybody.');
  const suggestions = await listUnsurfacedPatches(ownerEmail, appId);
  const actions = ['A', 'B', 'C', 'D'].map(issue);
  const { delivered } = await deliver(actions, suggestions);
  expect(delivered).toEqual(['telegram', 'email', 'slack', 'notion', 'webhook']);

  const [message, ...cards] = telegram.messages;
  expect(message?.text).toContain(
    'Good morning!\n\n🚨 First of all\n• 12 of 13 reviews gave one star. “It crashes”\n\n⏳ 6 decisions are waiting on you, cards below.',
  );
  expect(message?.text).not.toContain('Awaiting your approval');
  expect(cards.map(({ buttons }) => buttons[0]?.[0]?.text)).toEqual([
    ...actions.map(() => '✅ Approve'),
    ...suggestions.map(() => '✅ Apply'),
  ]);
  // Four actions leave room for one suggestion.
  const mail = resend.emails[0]?.text ?? '';
  expect(mail.match(/^• Update Company profile/gm)).toHaveLength(1);
  expect(mail).not.toContain('Awaiting your approval');
  expect(mail).toContain('12 of 13 reviews gave one star. “It crashes”');
  const [summary, ...approvals] = slack.messages;
  expect(summary).toMatchObject({ text: 'Tidewatch: Downloads are up', threadTs: null });
  expect(JSON.stringify(summary)).toContain('🚨 *12 of 13 reviews gave one star.* “It crashes”');
  expect(approvals.map(({ threadTs }) => threadTs)).toEqual(actions.map(() => summary?.ts));
  expect(notion.pages).toMatchObject([
    { properties: { App: { rich_text: [{ text: { content: appId } }] } } },
  ]);
  expect(webhooks.events).toMatchObject([
    { event: 'report.created', appId, report: { headline: 'Downloads are up' } },
  ]);
  expect(await listUnsurfacedPatches(ownerEmail, appId)).toEqual([]);

  await deliver([], [], '12 of 13 reviews gave one star');
  expect(slack.messages.at(-1)?.threadTs).toBe(summary?.ts);
  // The headline tells it already.
  expect(telegram.messages.at(-1)?.text).toContain('🚨 First of all\n• “It crashes”');
});

const owner = { owner_email: ownerEmail, app_id: appId };

async function cutOff(proposedExternalActions: ExternalAction[] = [], metrics: RunMarks = {}) {
  const texts = { headline: 'Up', briefingMarkdown: 'I filed the Linear issue.', country: 'us' };
  const lists = { highlights: [], prioritizedActions: [], proposedExternalActions };
  const report = { ...texts, health: {}, ...lists };
  await client.from('cofounder_preferences').insert({
    owner_email: ownerEmail,
    enabled_integrations: [...Object.keys(connections), 'linear'],
  });
  const [{ data: run }, { data: written }] = await Promise.all([
    client
      .from('cofounder_runs')
      .insert({ ...owner, status: 'completed', metrics })
      .select('id')
      .single(),
    client
      .from('cofounder_reports')
      .insert({ ...owner, report })
      .select('id')
      .single(),
  ]);
  return { run, written };
}

test('a delivery that its process cut off goes on where it hadn’t been', async () => {
  const { run, written } = await cutOff([issue('Never filed').action]);
  const { action } = issue('Fix the alarm');
  const proposal = { ...owner, report_id: written.id, action_type: action.type, payload: action };
  await client.from('cofounder_actions').insert([
    { ...proposal, fingerprint: 'a', status: 'proposed' },
    { ...proposal, fingerprint: 'b', status: 'rejected' },
  ]);
  const logger = new RunLogger(run.id, ownerEmail);
  const metadata = { channel: 'telegram' };
  await logger.phase(DELIVERING, () => logger.info('Sending…', { metadata }));
  webhooks.fail({ status: 500 });

  const unfinished = { runId: run.id, reportId: written.id };
  await finishDelivery(unfinished);
  expect(telegram.messages).toEqual([]);
  expect(resend.emails).toHaveLength(1);
  expect(resend.emails[0]?.text.match(/Fix the alarm/g)).toHaveLength(1);
  expect(slack.messages).toHaveLength(2);
  expect(phones.notices.map(({ title }) => title)).toEqual([
    'Your App 1600204000 briefing is ready',
    'Approval needed · App 1600204000',
  ]);
  const { data: stored } = await client.from('cofounder_reports').select('report').single();
  expect(stored.report).toMatchObject({
    briefingMarkdown: expect.stringContaining('returned 500'),
  });

  await finishDelivery(unfinished);
  expect([resend.emails, slack.messages, phones.notices].map((list) => list.length)).toEqual([
    1, 2, 2,
  ]);
});

test('what a digest tells isn’t told again by a delivery that goes on', async () => {
  const digests = ['telegram', 'email', 'slack', 'phone'];
  const { run, written } = await cutOff([], { digests, undelivered: 'a' });
  await finishDelivery({ runId: run.id, reportId: written.id });
  const told = [telegram.messages, resend.emails, slack.messages, phones.notices];
  expect(told).toEqual([[], [], [], []]);
  const { data } = await client.from('cofounder_runs').select('metrics').single();
  expect(data).toEqual({ metrics: { digests } });
});

test('one message tells of many apps, what is urgent first', async () => {
  await client.from('cofounder_preferences').insert({
    owner_email: ownerEmail,
    enabled_integrations: ['email', 'telegram', 'slack'],
  });
  const runIds: string[] = [];
  const digests = ['email', 'telegram', 'slack', 'phone'];
  for (const [app_id, headline, alerts] of [
    ['2', 'Downloads fell by 8%', []],
    ['1', 'A new version', [{ title: 'It crashes', detail: 'One in nine.', isUrgent: true }]],
  ] as const) {
    const of = { owner_email: ownerEmail, app_id };
    const run = { ...of, status: 'completed', metrics: { digests } };
    const { data } = await client.from('cofounder_runs').insert(run).select('id').single();
    runIds.push(data.id);
    const { data: written } = await client
      .from('cofounder_reports')
      .insert({ ...of, report: { headline, alerts } })
      .select('id')
      .single();
    const { action } = issue('Fix the alarm');
    await client.from('cofounder_actions').insert({
      ...of,
      report_id: written.id,
      action_type: action.type,
      payload: action,
      fingerprint: app_id,
    });
  }
  await sendEmailDigest({ ownerEmail, runIds });
  await sendTelegramDigest({ ownerEmail, runIds });
  await sendSlackDigest({ ownerEmail, runIds });
  await sendPhoneDigest({ ownerEmail, runIds });
  expect(resend.emails).toHaveLength(1);
  expect(resend.emails[0]?.subject).toBe('All apps — 1 urgent matter in 2 briefings');
  expect(telegram.messages).toHaveLength(1);
  expect(slack.messages).toMatchObject([{ text: 'All apps: 1 urgent matter in 2 briefings' }]);
  expect(phones.notices.map(({ title, body }) => `${title}: ${body}`)).toEqual([
    'Your 2 briefings are ready: 1 urgent matter in 2 briefings',
    '2 actions need your approval · All apps: Fix the alarm · Fix the alarm',
  ]);
  const posted = JSON.stringify(slack.messages[0]?.blocks).replaceAll('*', '');
  for (const text of [resend.emails[0]?.text ?? '', telegram.messages[0]?.text ?? '', posted]) {
    expect(text).toMatch(
      /2 changes wait for you.*App 1: It crashes\. One in nine\..*App 1: A new version.*App 2: Downloads fell/s,
    );
  }
  const { data } = await client.from('cofounder_runs').select('metrics');
  const metrics = { digests, told: digests };
  expect(data).toEqual([{ metrics }, { metrics }]);
});

test('proposals that were cut off before the delivery are filed with it, each once', async () => {
  await client
    .from('cofounder_integrations')
    .insert({ owner_email: ownerEmail, provider: 'linear' });
  const [filed, missing] = [issue('Fix the alarm').action, issue('Write to the harbour').action];
  const { run, written } = await cutOff([filed, missing]);
  await client.from('cofounder_actions').insert({
    ...owner,
    report_id: written.id,
    action_type: filed.type,
    payload: filed,
    fingerprint: computeActionFingerprint(ownerEmail, appId, filed),
    status: 'proposed',
  });

  await finishDelivery({ runId: run.id, reportId: written.id });
  const { data: actions } = await client
    .from('cofounder_actions')
    .select('payload, status')
    .order('created_at');
  expect(actions).toEqual([filed, missing].map((payload) => ({ payload, status: 'proposed' })));
  const mail = resend.emails[0]?.text ?? '';
  expect(mail.match(/Fix the alarm|Write to the harbour/g)).toHaveLength(2);
  expect(mail).not.toContain('I filed');
});

test('what could not be delivered is told, until it can', async () => {
  const change = (config: object) =>
    client.from('cofounder_integrations').update({ config }).eq('provider', 'telegram');
  await change({});
  slack.revoke();
  await client.from('cofounder_integrations').update({ config: {} }).eq('provider', 'notion');
  webhooks.fail({ status: 500 });
  const failed = await deliver();
  expect(failed.delivered).toEqual(['email']);
  expect(failed.failures).toEqual([
    '**Telegram briefing** — No chat is linked to the bot yet.',
    '**Slack briefing** — Slack API error: token_revoked',
    '**Webhook briefing** — webhook returned 500',
  ]);
  expect(await errors()).toEqual({
    telegram: 'No chat is linked to the bot yet.',
    email: null,
    slack: 'Slack API error: token_revoked',
    notion: null,
    webhook: 'webhook returned 500',
  });

  await change(connections.telegram[1]);
  await deliver();
  expect(await errors()).toMatchObject({ telegram: null });
});
