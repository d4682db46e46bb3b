import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import { testDatabase } from '#server/database/test-database.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { answerCommand } from './telegram-commands.ts';

const { client, clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
afterAll(() => models.close());

const ownerEmail = 'maya@lanternrow.example';
const chat = { id: 7, type: 'private' };
let notices: string[] = [];

beforeEach(async () => {
  await clear();
  notices = [];
  await client.from('cofounder_integrations').insert({
    owner_email: ownerEmail,
    provider: 'telegram',
    enabled: true,
    oauth_external_id: String(chat.id),
  });
});

async function send(text: string): Promise<string | undefined> {
  const reply = await answerCommand(text, chat, async (notice) => notices.push(notice));
  return reply?.text;
}

test('a note is learned from once, and held against what is known', async () => {
  expect(await send('/audit')).toBe('Nothing to audit yet — save something first with /ingest.');
  expect(await send('/ingest')).toMatch(/^Usage: /);
  expect(await send('/ingest Pro costs 5 dollars a month')).toMatch(
    /^✅ Saved[\s\S]+\n\nSaved \d+ facts? to memory .+:\n• .+: [\s\S]+\n\nRun \/audit/,
  );
  expect(await send('/ingest Pro costs 5 dollars a month')).toMatch(/^I already had that one/);
  expect(await send('/audit')).toMatch(/^(?:✅ Holds up|⚠️ Needs changes)\n./);
  expect(await send('/ingest https://127.0.0.1/private')).toMatch(/^Ingest failed: ./);
  expect(notices).toEqual([
    '📥 Ingesting…',
    '📥 Ingesting…',
    expect.stringMatching(/^🔎 Auditing ".+" against your playbook…$/),
    '📥 Reading that link…',
  ]);
});

test('a look back tells what came of it', async () => {
  expect(await send('/reflect')).toMatch(
    /^✅ Reflection done\.\nEpisodes read: 0\nNew facts: 0\nRefined: 0/,
  );
  expect(notices).toEqual(['🧠 Reflecting on recent outcomes…']);
});
