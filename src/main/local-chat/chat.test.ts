import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectorStatus } from '#bridge/connector.ts';
import type {
  LocalChatAppContext,
  LocalChatQuestion,
  LocalChatStreamEvent,
} from '#bridge/local-chat.ts';
import { isoDaysAgo } from '#common/days.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { startOllama } from '../../../demo/ollama.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'local-chat-')));
vi.stubEnv('SHELL', '/bin/sh');

let ollama: Awaited<ReturnType<typeof startOllama>>;
let database: DesktopDatabase;
let chat: typeof import('./chat.ts');

const app: LocalChatAppContext = {
  rowId: 'row',
  appName: 'Tidewatch',
  platform: 'apple',
  appStoreId: '1',
  packageName: null,
  bundleId: null,
};

beforeAll(async () => {
  ollama = await startOllama({ models: ['plain:4b', 'qwen3:4b', 'giant:70b'] });
  vi.stubEnv('ORVANTA_URL_OLLAMA', ollama.address);
  const { openDesktopDatabase } = await import('#main/databases/desktop-database.ts');
  database = openDesktopDatabase(path.join(process.env.HOME ?? '', 'orvanta.db'));
  chat = await import('./chat.ts');
  const { appStoreDb } = await import('#main/datasets/app-store-connect/tables.ts');
  appStoreDb()
    .prepare(
      `INSERT INTO asc_daily_metrics (app_apple_id, app_name, metric_date, downloads, revenue)
       VALUES ('1', 'Tidewatch', ?, 1234, 50), ('1', 'Tidewatch', ?, 10, 5), ('2', 'New', ?, 9, 0),
         ('1', 'Tidewatch', ?, 900, 50)`,
    )
    .run(isoDaysAgo(3), isoDaysAgo(20), isoDaysAgo(3), isoDaysAgo(33));
});
beforeEach(() => {
  ollama.read.length = 0;
});
afterAll(async () => {
  database.close();
  await ollama.close();
});

async function ask(prompt: string, more: Partial<LocalChatQuestion> = {}) {
  const events: LocalChatStreamEvent[] = [];
  const question: LocalChatQuestion = {
    requestId: 'r',
    threadId: null,
    model: 'plain:4b',
    prompt,
    includeLocalContext: false,
    appContext: null,
    ...more,
  };
  const connectorStatus = () => ({ state: 'running', url: null }) as ConnectorStatus;
  const failure = await chat
    .streamLocalChatMessage(question, {
      database,
      connectorStatus,
      emit: (event) => events.push(event),
    })
    .then(
      () => null,
      (error: Error) => error.message,
    );
  const done = events.find((event) => event.type === 'done');
  const said = events.flatMap((event) => (event.type === 'delta' ? event.delta : []));
  return { events, failure, said, answer: done?.assistantMessage.content, thread: done?.thread };
}

const attached = { includeLocalContext: true, appContext: app };

test('what is on this machine answers at once', async () => {
  const hello = await ask(' Merhaba! ');
  expect(hello.events.map(({ type }) => type)).toEqual(['started', 'delta', 'done']);
  expect(hello.answer).toBe('Merhaba. Nasıl yardımcı olayım?');

  const first = await ask('Show app analytics for the last 7 days', attached);
  expect(first.answer).toContain('| Downloads | 1.23K |');
  const threadId = first.thread?.id ?? null;
  const wider = await ask('And the last 30 days?', { ...attached, threadId });
  expect(wider.answer).toContain('| Downloads | 1.24K |');
  const inTurkish = await ask('Kaç indirme var, son durum', { ...attached, threadId });
  expect(inTurkish.answer).toContain('| İndirme | 1.24K |');
  expect(ollama.read).toEqual([]);

  const detached = await ask('Show app analytics', { threadId });
  expect(detached.answer).toContain('| New, App Store | 9 |');
  expect(detached.thread?.appContext).toBe(null);
});

test('a model reads all of the local data, and its reasoning stays apart', async () => {
  const { answer, said, thread } = await ask('Explain the downloads figure, please', {
    ...attached,
    model: 'qwen3:4b',
  });
  expect(answer).toBe(
    '<think>The user asks for a figure. I look through what I was given.</think>**Downloads** stands at **1.24K**.',
  );
  expect(said.join('')).toBe(answer);
  expect(said.length).toBeGreaterThan(4);

  await ask('Why is it so low?', { threadId: thread?.id ?? null });
  const [, question, earlier] = ollama.read.at(-1) ?? [];
  expect(question?.content).toContain('Explain the downloads');
  expect(earlier?.content).toBe('**Downloads** stands at **1.24K**.');
  expect(ollama.read.at(-1)?.[0]?.content).not.toContain('## Active app');
});

test('reviews of some stars are found however many came after them', async () => {
  const { googlePlayDb } = await import('#main/datasets/google-play/tables.ts');
  googlePlayDb().exec(`
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 5500)
    INSERT INTO google_play_reviews
        (package_name, review_id, star_rating, review_text, review_last_modified_at)
      SELECT 'com.tidewatch', n, iif(n > 5497, 1, 5), 'Hm', datetime('now', -n || ' minutes')
      FROM numbers`);
  const appContext = { ...app, packageName: 'com.tidewatch' };
  const { answer } = await ask('Show my 1-star reviews', { ...attached, appContext });
  expect(answer).toContain('I found 3 recent local 1-star reviews');
});

test('no other day’s figures pass for those that were asked for', async () => {
  const { answer } = await ask(`Downloads on ${isoDaysAgo(3)}`, attached);
  expect(answer).toContain('| Downloads | 1.23K |');
  expect(ollama.read).toEqual([]);
  await ask('How many downloads did I get yesterday?', attached);
  const system = ollama.read.at(-1)?.[0]?.content ?? '';
  expect(system).toMatch(new RegExp(`Today is \\w+, ${isoDaysAgo(0)}`));
  expect(system).toContain(`${isoDaysAgo(3)} 1234`);
});

test('all periods that are compared are told, and the one before is reckoned from the last question', async () => {
  const since = await ask(`Downloads since ${isoDaysAgo(20)}`, attached);
  expect(since.answer).toContain('| Downloads | 1.24K |');
  const threadId = since.thread?.id ?? null;
  const { answer } = await ask(`And on ${isoDaysAgo(3)}, and the day before?`, {
    ...attached,
    threadId,
  });
  expect(answer).toContain('| Downloads | 1.23K |');
  expect(answer).toContain(`(${isoDaysAgo(4)} – ${isoDaysAgo(4)})`);
  expect(ollama.read).toEqual([]);

  await ask('Were the last 7 days better than the week before?', attached);
  const system = ollama.read.at(-1)?.[0]?.content ?? '';
  expect(system).toContain(`(${isoDaysAgo(9)} to ${isoDaysAgo(3)})`);
  expect(system).toContain(`(${isoDaysAgo(16)} to ${isoDaysAgo(10)})`);
  expect(system).toMatch(/^App Store downloads: .*\d{4}-\d\d /m);
});

test('the model is warned against reading too much into little', async () => {
  const appContext = { ...app, appName: 'New', appStoreId: '2' };
  await ask('Where do I stand?', { ...attached, appContext });
  const system = ollama.read.at(-1)?.[0]?.content ?? '';
  const [, activeApp, notes, store] = system.split('\n\n---\n\n');
  expect(activeApp).toContain('App Store ID: 2');
  expect(notes).toContain('only 9 downloads');
  expect(store).toContain('Downloads: 9');
  // Nobody has told of any visits, which isn't the same as none.
  expect(store).toContain('Page views: n/a');
  expect(notes).not.toContain('page views');
});

test.each([
  [{ prompt: ' ' }, 'Message is required.'],
  [{ model: ' ' }, 'Select an Ollama model first.'],
  [{ model: 'gone:4b' }, "model 'gone:4b' not found"],
  [{ model: 'giant:70b' }, 'model requires more system memory (41.2 GiB) than is available'],
])('a refused question leaves nothing behind: %o', async (question, sentence) => {
  const before = database.listLocalChatThreads();
  const { failure, events } = await ask('Write me a poem', question);
  expect(failure).toContain(sentence);
  expect(events.at(-1)).toEqual({ requestId: 'r', type: 'error', error: failure });
  expect(database.listLocalChatThreads()).toEqual(before);
});

test('an answer that breaks off takes back its question alone', async () => {
  const { thread } = await ask('Write me a poem');
  const threadId = thread?.id ?? '';
  const kept = database.listLocalChatMessages(threadId);
  ollama.nextError = 'the runner has stopped';
  expect((await ask('Another one', { threadId })).failure).toBe('the runner has stopped');
  ollama.fail({ on: '/api/chat', cut: true });
  expect((await ask('Another one', { threadId })).failure).toContain('Ollama is not running');
  expect(database.listLocalChatMessages(threadId)).toEqual(kept);
});

test('the status tells what is there', async () => {
  const { getLocalLlmStatus } = await import('./ollama.ts');
  const names = ['giant:70b', 'plain:4b', 'qwen3:4b'];
  const { models, ...running } = await getLocalLlmStatus();
  expect(running).toMatchObject({ installed: true, running: true });
  expect(models.map(({ name }) => name)).toEqual(names);
  vi.stubEnv('ORVANTA_URL_OLLAMA', 'http://127.0.0.1:1');
  expect(await getLocalLlmStatus()).toMatchObject({ installed: false, running: false });
  const { installOllama } = await import('../../../demo/ollama-program.ts');
  installOllama(process.env);
  expect(await getLocalLlmStatus()).toMatchObject({ installed: true, running: false });
});
