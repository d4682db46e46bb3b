import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ExternalActionSchema } from '#common/action-schemas.ts';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { createCompany } from '../../../demo/company.ts';
import { startTelegram, type TelegramService } from '../../../demo/telegram.ts';
import { renewedChange } from '../actions/outdated-changes.ts';
import { PROVIDER_MAP } from '../actions/providers.ts';
import { proposeMission } from '../agents/missions.ts';
import { testApi } from '../api/test-api.ts';
import { queueChatProposal } from '../chat/ask-tools-proposals.ts';
import { keepWebhook } from '../hosted/telegram-webhook.ts';
import { proposePatch } from '../knowledge/patches.ts';
import { getCompanyProfile } from '../knowledge/profiles.ts';
import { notifyMissionFinished, notifyMissionProposed } from '../messaging/mission-notices.ts';
import {
  callBot,
  parseTelegramCallbackData,
  probeTelegramBot,
  sendMessage,
  signTelegramCallback,
} from '../messaging/telegram-bot.ts';
import {
  deliverCofounderActionApproval,
  deliverCofounderBriefing,
} from '../messaging/telegram-delivery.ts';
import { createLinkCode } from '../messaging/telegram-pairing.ts';
import { startTelegramPolling } from './telegram-polling.ts';

vi.mock('../actions/outdated-changes.ts', () => ({ renewedChange: vi.fn(async () => null) }));

const company = createCompany({ days: 1 });
const { ownerEmail } = company;
const { client, clear } = await testDatabase();
let telegram: TelegramService;
let stopPolling: () => Promise<void>;

beforeAll(() => {
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
});
beforeEach(async () => {
  await clear();
  telegram = await startTelegram(company);
  for (const [name, value] of Object.entries(telegram.variables)) vi.stubEnv(name, value);
  const probe = await probeTelegramBot(telegram.botToken);
  const username = probe.ok ? probe.bot.username : '';
  await client.from('cofounder_integrations').insert({
    owner_email: ownerEmail,
    provider: 'telegram',
    enabled: false,
    encrypted_credentials: encryptCredentials({ botToken: telegram.botToken }),
    config: { botUsername: username },
  });
  stopPolling = startTelegramPolling(ownerEmail);
});
afterEach(async () => {
  await stopPolling();
  await telegram.close();
});

const bot = () => ({ token: telegram.botToken, username: telegram.botUsername });
const answers = () =>
  telegram.messages.filter(({ from }) => from === 'bot').map(({ text }) => text);
const heard = async (text: string | RegExp) =>
  vi.waitFor(() => expect(answers().at(-1)).toMatch(text), { timeout: 20_000, interval: 50 });

/** As the owner presses Start behind the link. */
async function pair(): Promise<string> {
  const { url, code } = await createLinkCode(ownerEmail);
  await fetch(url, { redirect: 'manual' });
  await heard(`✅ Connected to ${ownerEmail}.`);
  return code;
}

async function queueIssue(): Promise<string> {
  const action = ExternalActionSchema.parse({
    type: 'linear_issue',
    title: 'Crash <on> start',
    description: 'x'.repeat(700),
  });
  const queued = await queueChatProposal({ ownerEmail, appId: '1', action });
  return queued.ok ? queued.actionId : '';
}

test('a chat is paired once by a link, and unpaired by its owner', async () => {
  telegram.say('/pending');
  await heard("This chat isn't paired. Send /start.");
  const code = await pair();
  telegram.say(`/start ${code}`);
  await heard('That link is invalid or already used.');
  telegram.say('/remember Brand Voice = calm');
  await heard('✅ Saved as brand_voice.');
  telegram.say('/memory voice');
  await heard('No app context yet');
  telegram.say('/disconnect');
  await heard('Disconnected.');
  telegram.say('How was yesterday?');
  await heard("This chat isn't paired with any account.");
});

test('a bot that another program had called listens here, also after a first attempt that failed', async () => {
  await stopPolling();
  await callBot(bot(), 'setWebhook', { url: 'https://elsewhere.invalid/bot' });
  telegram.fail({ on: '/deleteWebhook', status: 502 });
  stopPolling = startTelegramPolling(ownerEmail);
  telegram.say('/pending');
  await heard("This chat isn't paired. Send /start.");
});

test('what was written while the machine was off approves nothing', async () => {
  await pair();
  const isOff = 'I was switched off when you wrote.';
  telegram.say('How was yesterday?', Date.now() - 11 * 60_000);
  await heard(isOff);
  telegram.say('How was yesterday?', Date.now() - 60_000);
  await heard("I don't have any briefing context yet");
  telegram.say('yes', Date.now() - 60_000);
  await heard(isOff);
  telegram.say('How was yesterday?');
  await heard("I don't have any briefing context yet");
  await client
    .from('cofounder_runs')
    .insert({ owner_email: ownerEmail, app_id: '1', status: 'completed' });
  telegram.say('What now?');
  await heard("⚠️ Sorry, I couldn't answer that");
});

test('an order about what the chat has not shown brings its buttons', async () => {
  await pair();
  const actionId = await queueIssue();
  await client
    .from('cofounder_runs')
    .insert({ owner_email: ownerEmail, app_id: '1', status: 'completed' });
  telegram.say('Publish it', Date.now() + 1000);
  await heard(/^Do you mean this one\?.*\n• Crash <on> start/);
  const [row] = telegram.messages.at(-1)?.buttons ?? [];
  expect(row?.map(({ text }) => text)).toEqual(['✅ Approve', 'Skip']);
  const { data } = await client.from('cofounder_actions').select('status').eq('id', actionId);
  expect(data).toEqual([{ status: 'proposed' }]);
});

test.each([
  ['stands there last', () => Promise.resolve(), 'approved'],
  [
    'stands above a briefing',
    async () => {
      await deliverCofounderBriefing({
        ownerEmail,
        chatId: String(telegram.chatId),
        appName: 'Tidewatch',
        briefingMarkdown: 'Want me to compare the prices?',
        reportId: 'r1',
      });
    },
    'proposed',
  ],
  [
    'stands above the answer to a command',
    async () => {
      telegram.say('/pending');
      await heard(/pending/i);
    },
    'proposed',
  ],
  [
    'was shown when it was on its way',
    async () => {
      const created_at = new Date(Date.now() + 60_000).toISOString();
      await client
        .from('cofounder_ask_threads')
        .update({ created_at })
        .eq('owner_email', ownerEmail);
    },
    'proposed',
  ],
  [
    'was shown an hour ago',
    async () => {
      const created_at = new Date(Date.now() - 60 * 60_000).toISOString();
      await client
        .from('cofounder_ask_threads')
        .update({ created_at })
        .eq('owner_email', ownerEmail);
    },
    'proposed',
  ],
])('a "yes" to a change that %s', async (_, happens, status) => {
  await pair();
  const actionId = await queueIssue();
  await client.from('cofounder_ask_threads').insert({
    owner_email: ownerEmail,
    ...{ app_id: '1', question: 'What now?', answer: 'I queued it.', source_channel: 'telegram' },
    context_used: { proposed_action_ids: [actionId] },
  });
  await client
    .from('cofounder_runs')
    .insert({ owner_email: ownerEmail, app_id: '1', status: 'completed' });
  await happens();
  const told = answers().length;
  telegram.say('Yes', Date.now() + 1000);
  await vi.waitFor(() => expect(answers().length).toBeGreaterThan(told), { timeout: 20_000 });
  const { data } = await client.from('cofounder_actions').select('status').eq('id', actionId);
  expect(data).toEqual([{ status }]);
});

test('a card decides its action once, and only in its own chat', async () => {
  const executed = vi.fn(async () => ({ success: true as const, externalId: 'ENG-7' }));
  const linear = PROVIDER_MAP.get('linear');
  PROVIDER_MAP.set('linear', { execute: executed });
  await client
    .from('cofounder_integrations')
    .insert({ owner_email: ownerEmail, provider: 'linear', enabled: true });
  await pair();
  const actionId = await queueIssue();
  const chatId = String(telegram.chatId);
  const card = {
    ownerEmail,
    chatId,
    actionId,
    actionType: 'linear_issue',
    title: 'Crash <on> start',
    description: 'x'.repeat(700),
    text: { before: null, after: 'Since <2.1>' },
    appName: 'Tidewatch',
  };
  expect(await deliverCofounderActionApproval(card)).toEqual({ ok: true });
  const sent = telegram.messages.at(-1);
  expect(sent?.text).toMatch(
    /^⏳ Needs your approval · Tidewatch\nCrash <on> start\nx+…\nNow: not known\nNew: Since <2\.1>$/,
  );
  const [approve, reject] = sent?.buttons[0] ?? [];
  const foreign = signTelegramCallback(bot(), { verb: 'a', id: actionId, chatId: '1' });
  telegram.press(sent?.id ?? 0, foreign);
  await vi.waitFor(() => expect(telegram.notices).toEqual(['This button is no longer valid.']));
  const action = ExternalActionSchema.parse({
    type: 'linear_issue',
    title: 'Crash <on> start',
    description: '',
  });
  vi.mocked(renewedChange).mockResolvedValueOnce({ action, reason: 'It has changed.' });
  telegram.press(sent?.id ?? 0, approve?.callback_data ?? '');
  await heard('It has changed.');
  expect(telegram.messages.at(-1)?.buttons[0]?.map(({ text }) => text)).toEqual([
    '✅ Approve',
    'Skip',
  ]);
  telegram.press(sent?.id ?? 0, approve?.callback_data ?? '');
  telegram.press(sent?.id ?? 0, approve?.callback_data ?? '');
  await heard('✅ Done: Crash <on> start. Id: ENG-7.');
  expect(answers().filter((text) => text.includes('Blocked'))).toEqual([]);
  expect(sent?.buttons).toEqual([]);
  telegram.press(sent?.id ?? 0, reject?.callback_data ?? '');
  await vi.waitFor(() => expect(telegram.notices.at(-1)).toBe('Already applied.'));
  expect(executed).toHaveBeenCalledTimes(1);
  if (linear) PROVIDER_MAP.set('linear', linear);
});

test.each([
  ['✅ Apply', "✅ Applied. I'll use the updated version", 'Sailors.'],
  ['Dismiss', "Dismissed. I'll keep using", null],
])('%s under a suggestion', async (label, answer, icp) => {
  await pair();
  const proposal = await proposePatch(ownerEmail, {
    targetType: 'company_profile',
    targetField: 'icp',
    proposedValue: 'Sailors.',
    rationale: 'You said so.',
    origin: 'run',
  });
  if (proposal.status !== 'created') throw new Error(proposal.status);
  await deliverCofounderActionApproval({
    ownerEmail,
    chatId: String(telegram.chatId),
    kind: 'suggestion',
    actionId: proposal.patch.id,
    actionType: 'knowledge_patch',
    title: 'Company profile',
    description: '',
    text: null,
    appName: '',
  });
  const card = telegram.messages.at(-1);
  const button = card?.buttons[0]?.find(({ text }) => text === label);
  const press = () => telegram.press(card?.id ?? 0, button?.callback_data ?? '');
  press();
  await heard(answer);
  expect((await getCompanyProfile(ownerEmail))?.icp ?? null).toBe(icp);
  press();
  await vi.waitFor(() => expect(telegram.notices.at(-1)).toMatch(/^Already (applied|rejected)/));
});

test('a briefing arrives condensed; what Telegram refuses is an answer', async () => {
  await pair();
  const briefing = {
    ownerEmail,
    chatId: String(telegram.chatId),
    appName: 'Tidewatch',
    briefingMarkdown: "Hi!\n\n**📊 This period**\n• Up\n\n**✅ What's working**\n• All",
    reportId: 'r1',
  };
  expect(await deliverCofounderBriefing(briefing)).toMatchObject({ ok: true, channel: 'direct' });
  expect(telegram.messages.at(-1)?.text).toBe(
    'Tidewatch — Co-founder briefing\n\nHi!\n\n📊 This period\n• Up\n\nThe whole briefing is in Orvanta Desktop.',
  );
  telegram.fail({ on: 'sendMessage', status: 429 });
  const broken = { bot: bot(), parseMode: 'HTML' } as const;
  expect(await sendMessage(telegram.chatId, '<b>5 &lt; 6', broken)).toMatchObject({ ok: true });
  expect(telegram.messages.at(-1)).toMatchObject({ text: '5 < 6', html: null });
  telegram.block();
  expect(await deliverCofounderBriefing(briefing)).toEqual({
    ok: false,
    channel: 'direct',
    error: 'Forbidden: bot was blocked by the user',
  });
  telegram.revoke();
  expect(await probeTelegramBot(telegram.botToken)).toMatchObject({ ok: false });
});

test('button data fits Telegram, and one character less is refused', () => {
  const signed = { verb: 'pa', id: crypto.randomUUID(), chatId: -1_002_345_678_901 } as const;
  const data = signTelegramCallback(bot(), signed);
  expect(Buffer.byteLength(data)).toBeLessThanOrEqual(64);
  const parsed = { verb: 'pa', actionId: signed.id };
  expect(parseTelegramCallbackData(bot(), data, signed.chatId)).toEqual(parsed);
  expect(parseTelegramCallbackData(bot(), data.slice(0, -1), signed.chatId)).toBeNull();
});

test('a linked owner reads of a proposed mission and of its end', async () => {
  const { mission } = await proposeMission({
    ...{ ownerEmail, appId: '1', kind: 'asc_localization', source: 'specialist' },
    ...{ title: 'Go to Japan', objective: 'Grow there.' },
    params: { targetLocales: ['ja'], rationale: 'Many come from there.' },
  });
  if (!mission) throw new Error('There is no mission.');
  await notifyMissionProposed(mission, 'Tidewatch');
  expect(answers()).toEqual([]);
  await pair();
  await notifyMissionProposed(mission, 'Tidewatch');
  expect(answers().at(-1)).toMatch(
    /^🛰 ASO mission proposed — Tidewatch\n\nGo to Japan\nGrow there\.\nTarget locales: ja\n\nMany come from there\.\n\nOne approval .+\n✅ Review/,
  );
  await notifyMissionFinished(mission, 'failed', 'x'.repeat(900));
  expect(answers().at(-1)).toMatch(/^⚠️ ASO mission failed\n\nGo to Japan\nx{600}\n\n📄/);
  telegram.fail({ on: '/sendMessage', status: 403 });
  await notifyMissionFinished(mission, 'completed', 'Done.');
});

test('the hosted service’s bot gets its news by an address that only Telegram can use', async () => {
  await stopPolling();
  const { botToken, botUsername } = telegram;
  const settings = { botToken, botUsername, webhookSecret: 'hook' };
  const service = vi.spyOn(config, 'telegram', 'get').mockReturnValue(settings);
  const address = vi
    .spyOn(config, 'oauth', 'get')
    .mockReturnValue({ ...config.oauth, baseUrl: 'https://api.example/' });
  const url = 'https://api.example/v1/cofounder/webhooks/telegram';
  expect(await keepWebhook()).toMatchObject({ ok: true, repaired: true, url });
  expect(await keepWebhook()).toMatchObject({ ok: true, repaired: false });

  const { call } = testApi(ownerEmail);
  const chat = { id: telegram.chatId, type: 'private' };
  telegram.say('/start');
  const { id, text } = telegram.messages.at(-1) ?? {};
  const update = { update_id: 7, message: { message_id: id, chat, date: 0, text } };
  const tell = (secret: string) =>
    call('POST', '/webhooks/telegram', update, { 'X-Telegram-Bot-Api-Secret-Token': secret });
  expect(await tell('guessed')).toMatchObject({ status: 401 });
  expect(answers()).toEqual([]);
  expect(await tell('hook')).toEqual({ received: true });
  await heard("Hi! I'm Launchmate.");
  service.mockRestore();
  address.mockRestore();
});
