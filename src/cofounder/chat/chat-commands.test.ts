import type { ToolSet } from 'ai';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { type ExternalAction, ExternalActionSchema } from '#common/action-schemas.ts';
import { actionTypesMeantBy } from '#common/action-types.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { renewedChange } from '../actions/outdated-changes.ts';
import { PROVIDER_MAP } from '../actions/providers.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { buildWriteTools } from './ask-tools-core-write.ts';
import { queueChatProposal } from './ask-tools-proposals.ts';
import { buildLinearIssueActionFromChat, maybeHandleChatActionCommand } from './chat-commands.ts';
import {
  decisionIn,
  extractExplicitActionRef,
  metricAskedWhy,
  wantsLinearIssue,
} from './chat-intents.ts';
import { loadSeenTurn } from './decided-changes.ts';

vi.mock('../actions/outdated-changes.ts', () => ({ renewedChange: vi.fn(async () => null) }));

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const route = { ownerEmail, appId: '1' };
const executed: string[] = [];
const linear = PROVIDER_MAP.get('linear');
PROVIDER_MAP.set('linear', {
  execute: async (action) => {
    executed.push((action as { title: string }).title);
    return { success: true, externalId: 'ENG-7' };
  },
});
afterAll(() => {
  if (linear) PROVIDER_MAP.set('linear', linear);
  vi.unstubAllEnvs();
});

beforeEach(async () => {
  await clear();
  seenTurnId = undefined;
  executed.length = 0;
  await client
    .from('cofounder_integrations')
    .insert({ owner_email: ownerEmail, provider: 'linear', enabled: true });
});

const issue = (title: string) =>
  ExternalActionSchema.parse({ type: 'linear_issue', title, description: 'As reviews say.' });

async function queue(action: ExternalAction, appId = '1'): Promise<string> {
  const queued = await queueChatProposal({ ownerEmail, appId, action });
  return queued.ok ? queued.actionId : '';
}

/** The turn that the owner has before them. */
let seenTurnId: string | undefined;

const reply = async (question: string) => {
  const seen = await loadSeenTurn({ ...route, seenTurnId });
  return maybeHandleChatActionCommand({ route, question, seen, sourceChannel: 'telegram' });
};
const say = async (question: string) => (await reply(question))?.answer ?? null;

/** As the channel does, which keeps each reply for the next message. */
async function converse(question: string) {
  const { answer, shown, toEnd } = (await reply(question)) ?? {};
  const context_used = { proposed_action_ids: shown, action_ids_to_end: toEnd };
  await answered([], { question, answer: answer ?? '', context_used });
  return answer;
}

async function answered(actionIds: string[], turn: object = {}): Promise<void> {
  const row = {
    owner_email: ownerEmail,
    app_id: '1',
    question: 'What now?',
    answer: 'I queued it.',
    source_channel: 'telegram',
    context_used: { proposed_action_ids: actionIds },
    ...turn,
  };
  const { data } = await client.from('cofounder_ask_threads').insert(row).select('id').single();
  seenTurnId = data?.id;
}

const statuses = async () => {
  const { data } = await client.from('cofounder_actions').select('status').order('created_at');
  return data.map(({ status }) => status);
};

test('a go-ahead approves what the last reply queued, all of it only when all is meant', async () => {
  const ids = [await queue(issue('Crash')), await queue(issue('Slow start'))];
  await answered(ids);
  expect(await say('yes')).toContain('which one do you mean?');
  expect(await say('yes to all')).toBe(
    '✅ *Done:* Slow start. Id: `ENG-7`.\n✅ *Done:* Crash. Id: `ENG-7`.',
  );
  expect(await say('yes')).toContain('Already handled');
  expect(executed).toHaveLength(2);
});

test('what has changed meanwhile is shown again, and the next yes counts for that', async () => {
  const id = await queue(issue('Crash'));
  await answered([id]);
  const reason = 'It has changed.';
  vi.mocked(renewedChange).mockResolvedValueOnce({ action: issue('Crash'), reason });
  expect(await reply('yes')).toMatchObject({
    answer: `⚠️ *Not done:* Crash. ${reason}`,
    shown: [id],
  });
  expect(executed).toEqual([]);
  await answered([id]);
  expect(await reply('yes')).toMatchObject({ shown: [] });
  expect(executed).toEqual(['Crash']);
});

test('a model that approves it once more in the same turn is sent to the owner', async () => {
  const actionId = await queue(issue('Crash'));
  const tools: ToolSet = buildWriteTools({
    ...{ ...route, country: 'us', prefs: mapPreferences({}) },
    isDecided: async () => true,
  });
  const options = { toolCallId: '1', messages: [], context: undefined };
  const approve = () => tools.approve_action?.execute?.({ actionId }, options);
  const reason = 'It has changed.';
  vi.mocked(renewedChange).mockResolvedValueOnce({ action: issue('Crash'), reason });
  expect(await approve()).toEqual({ ok: false, waitsForOwner: actionId, error: reason });
  expect(await approve()).toMatchObject({ ok: false, waitsForOwner: actionId });
  expect(executed).toEqual([]);
});

test('out of the blue a mere "ok" decides nothing, and an order is asked about', async () => {
  await queue(issue('Crash'));
  for (const text of ['ok', 'yes', '👍', 'Downloads decline since Monday', 'approve this?']) {
    expect(await say(text)).toBeNull();
  }
  expect(await statuses()).toEqual(['proposed']);
  expect(await converse('approve this')).toMatch(/^Do you mean this one\?.*\n- Crash$/);
  expect(await statuses()).toEqual(['proposed']);
  expect(await converse('yes')).toContain('*Done:* Crash');
});

test.each([
  ...['When does Apple publish the update', 'Show me what you would publish', 'Ok, reviews'],
  ...['Which reviews mention the apply button', 'I will apply for the award tomorrow'],
  ...['Does Apple always dismiss appeals', 'Approve the review', 'ok', 'no idea'],
])('"%s" carries out nothing of what was just shown', async (sentence) => {
  const id = await queue(issue('Crash'));
  await answered([id]);
  const shown = (await reply(sentence))?.shown ?? [];
  expect(await statuses()).toEqual(['proposed']);
  expect(shown).toEqual(sentence === 'ok' || sentence === 'Approve the review' ? [id] : []);
});

test('a yes to a question of the model decides on no change beside it', async () => {
  await answered([await queue(issue('Crash'))], {
    answer: 'I queued it. Shall I look at Germany?',
  });
  expect(await say('yes')).toBeNull();
  expect(await say('no')).toBeNull();
  expect(await say('approve the Linear one')).toContain('*Done:* Crash');
});

test('an id reaches one action of this app alone', async () => {
  const [mine, other] = [await queue(issue('Crash')), await queue(issue('Other'), '2')];
  expect(await say(`approve ${other}`)).toBe(`No pending action matches \`${other}\`.`);
  expect(await say(`reject ${mine.slice(0, 8)}`)).toBe('🚫 *Rejected:* Crash.');
  expect(await say(`reject ${mine}`)).toContain('No pending action matches');
  expect(await say('reject this')).toBe('No pending actions for this app.');
});

test.each([
  ['write', 2, [], '✅ *Done:* opened Linear issue (`ENG-7`): *crash*'],
  ['write', 1, [], '📝 Drafted'],
  ['read', 3, [], '📝 Drafted'],
  ['write', 3, [{ effect: 'require_approval', keywords: ['crash'] }], '📝 Drafted'],
])('in %s mode at autopilot level %d with the rules %j', async (mode, level, rules, reply) => {
  await client.from('cofounder_preferences').insert({
    owner_email: ownerEmail,
    agent_mode: mode,
    autopilot_level: level,
    policy_rules: rules,
  });
  expect(await say('Create a Linear issue: crash')).toContain(reply);
  expect(executed).toHaveLength(reply.includes('Done') ? 1 : 0);
});

test('what is ignored for ever was named before, and is not proposed again', async () => {
  const id = await queue(issue('Crash'));
  expect(await reply('Ignore this forever')).toMatchObject({ shown: [], toEnd: [id] });
  await converse('Ignore this forever');
  expect(await say('approve this')).toContain('Do you mean this one?');
  expect(await converse('yes')).toMatch(/Rejected:\* Crash[\s\S]*anti-pattern/);
  expect(await queue(issue('Crash'))).toBe('');

  const ids = [await queue(issue('Slow start')), await queue(issue('Typo'))];
  const named = await say('Ignore these forever');
  expect(named).toContain(`- Typo: \`ignore ${ids[1]?.slice(0, 8)} forever\``);
  expect(await say(`ignore ${ids[1]} forever`)).toContain('Rejected:* Typo');
});

test('an order means what waits, unless the last answer offered something else', async () => {
  await queue(issue('Crash'));
  await answered([], { answer: 'Downloads are up. Want me to change the subtitle?' });
  expect(await say('approve this')).toBeNull();
  await answered([], { answer: 'Downloads are up.' });
  expect(await say('approve this')).toContain('Do you mean this one?');
});

test('an issue is drafted once, and only where Linear is connected', async () => {
  const wish = 'Create a Linear issue: crash on iPhone 12';
  expect(await say(wish)).toContain('📝 Drafted Linear issue: *crash on iPhone 12*');
  await say(wish);
  expect(await statuses()).toEqual(['proposed']);
  await client.from('cofounder_integrations').update({ enabled: false }).eq('provider', 'linear');
  expect(await say(wish)).toContain("Linear isn't connected");
  expect(buildLinearIssueActionFromChat('create a linear issue').title).toBe('Follow up from chat');
});

test.each([
  ['approve a1b2c3', 'a1b2c3'],
  ['Approve the subtitle', null],
  ['Reject 5B1F0C9E-1111-4222-8333-444455556666 now', '5b1f0c9e-1111-4222-8333-444455556666'],
  ['approve a1b2c', null],
])('%s names %s', (question, ref) => {
  expect(extractExplicitActionRef(question)).toBe(ref);
});

test.each([
  ['reject this', 'reject'],
  ['bunu reddet', 'reject'],
  ['no thanks', 'reject'],
  ['Yes, publish them both now, please', 'approve'],
  ['Evet, hepsini yap', 'approve'],
  ['Ja, mach das bitte', 'approve'],
  ['Nein, danke', 'reject'],
  ['Danke, das ist alles', undefined],
  ['mute this permanently', 'never again'],
  ['bir daha önerme', 'never again'],
  ['approve 👍', 'approve'],
  ['do these now', 'approve'],
  ['ignore it', undefined],
  ['reviews that I reject', undefined],
  ['Do these changes apply now', undefined],
  ['approve？', undefined],
  ['approve 👎', undefined],
  ['No changes', undefined],
  ['Approved', 'approve'],
  ['approved a1b2c3', 'approve'],
  ['New version approved', undefined],
  ['The last one approved', undefined],
  ['Reviews decline', undefined],
])('"%s" says: %s', (message, verdict) => {
  expect(decisionIn(message)?.verdict).toBe(verdict);
});

test('an issue is asked for by an order', () => {
  expect(
    [
      'Create a Linear issue: crash',
      'linear issue aç',
      'Linear is down',
      'Open Linear issue ENG-12',
      'Open Linear issue list',
    ].map(wantsLinearIssue),
  ).toEqual([true, true, false, false, false]);
});

test('why a figure moved is looked into, and without a key the answer says so', async () => {
  expect(
    ['why did revenue drop', 'indirmeler neden dustu', 'why does a download take so long'].map(
      metricAskedWhy,
    ),
  ).toEqual(['asc.revenue', 'asc.downloads', null]);
  expect(await say('Why did downloads drop?')).toMatch(
    /^⚠️ Couldn't run the root-cause analysis \(downloads\): The co-founder needs a key/,
  );
});

test('the words of a message tell which changes it means', () => {
  expect(actionTypesMeantBy('the subtitle and that review')).toEqual([
    'asc_metadata_update',
    'asc_review_reply',
  ]);
});
