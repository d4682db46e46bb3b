import { generateText } from 'ai';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { connectRedis, getRedis } from '#server/redis.ts';

// The configuration reads the platform keys when it loads.
vi.hoisted(() => {
  for (const provider of ['OPENAI', 'ANTHROPIC', 'DEEPSEEK']) {
    process.env[`${provider}_API_KEY`] = 'lanternrow-model-key';
  }
  process.env.RESEND_API_KEY = 're_LanternRow_123456789';
  process.env.EMAIL_FROM_ADDRESS = 'ops@lanternrow.example';
  process.env.OPS_ALERT_EMAIL = 'ops@lanternrow.example';
});

import { createCompany } from '../../../../demo/company.ts';
import { startKeyValueStore } from '../../../../demo/key-value-store.ts';
import { startModelProviders } from '../../../../demo/model-providers.ts';
import { startResend } from '../../../../demo/resend.ts';
import { getDownProviders, reportPlatformProviderFailure } from '../../models/down-providers.ts';
import { resolveLlmChain } from '../../models/llm-providers.ts';
import { createRunFailover, formatTodayForPrompt, MODEL_ROLES } from './model-failover.ts';
import { RunLogger } from './run-event-log.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
const resend = await startResend(createCompany({ days: 1 }));
for (const [name, address] of Object.entries(resend.variables)) vi.stubEnv(name, address);
const store = await startKeyValueStore();
afterAll(async () => {
  getRedis()?.disconnect();
  await Promise.all([store.close(), models.close(), resend.close()]);
});

test('who failed once is left aside: in the run, in its timeline and by the next run', async () => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  expect(await getDownProviders()).toEqual(new Set());
  await connectRedis({ url: store.url, required: false });
  const run = { ownerEmail: 'maya@lanternrow.example', appId: '1', runId: crypto.randomUUID() };
  const logger = new RunLogger(run.runId, run.ownerEmail);
  const chain = resolveLlmChain({ llmProvider: 'openai' });
  const failover = createRunFailover(chain, { ...run, logger, parentId: null });
  const ask = (role: keyof typeof MODEL_ROLES, prompt: string) =>
    generateText({ model: failover.model(MODEL_ROLES[role]), prompt, maxRetries: 0 });

  await ask('research', 'Simulate an outage of openai.');
  await ask('synthesis', 'Good morning');
  expect(models.conversations.map(({ provider }) => provider)).toEqual([
    'openai',
    'anthropic',
    'anthropic',
  ]);
  const { data } = await client.from('cofounder_run_events').select('name, metadata');
  expect(data).toEqual([
    {
      name: 'LLM provider failover: openai → anthropic',
      metadata: expect.objectContaining({ level: 'warn', phase: 'research', status: 503 }),
    },
  ]);
  expect(await getDownProviders()).toEqual(new Set(['openai']));
  expect(resend.emails).toEqual([]);

  await ask('synthesis', 'Simulate an unpaid bill of anthropic.');
  const bill = { kind: 'billing', status: 402, message: 'Unpaid <again>' } as const;
  await reportPlatformProviderFailure('anthropic', bill, run);
  expect(resend.emails).toMatchObject([
    {
      to: ['ops@lanternrow.example'],
      subject: '[Co-founder] Anthropic platform key billing failure',
      text: expect.stringContaining(`First seen on: ${run.ownerEmail} / 1 / ${run.runId}`),
    },
  ]);
});

test('a briefing goes on when its only provider allows more tokens', async () => {
  const run = { ownerEmail: 'maya@lanternrow.example', appId: '1', runId: crypto.randomUUID() };
  const logger = new RunLogger(run.runId, run.ownerEmail);
  const [own] = resolveLlmChain({ llmProvider: 'anthropic' });
  if (!own) throw new Error('no provider');
  const failover = createRunFailover([own], { ...run, logger, parentId: null });
  const ask = () =>
    generateText({
      model: failover.model(MODEL_ROLES.research),
      prompt: 'Good morning',
      maxRetries: 0,
    });
  models.anthropic.fail({ status: 429, retryAfter: 1, times: 3 });
  await ask();
  expect(failover.attempts).toEqual([]);

  // A day's limit isn't waited for.
  models.anthropic.fail({ status: 429, retryAfter: 3600 });
  await expect(ask()).rejects.toThrow();
});

test.each([
  ['Asia/Tokyo', 'Thursday, 2026-07-02 (Asia/Tokyo)'],
  ['Mars/Olympus', 'Wednesday, 2026-07-01 (UTC)'],
  [' ', 'Wednesday, 2026-07-01 (UTC)'],
])('in "%s" it is %s', (timeZone, day) => {
  expect(formatTodayForPrompt(new Date('2026-07-01T23:30:00Z'), timeZone)).toBe(
    `Today is ${day}. Use this date and weekday; never infer them.\n\n`,
  );
});
