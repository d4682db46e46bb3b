import { generateText, Output, stepCountIs, streamText, tool } from 'ai';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { providerOptionsForModel } from '#cofounder/models/llm-providers.ts';
import { DEFAULT_MODELS_BY_PROVIDER } from '#cofounder/models/model-ids.ts';
import { buildProviderClient } from '#cofounder/models/provider-clients.ts';
import { classifyProviderError } from '#cofounder/models/provider-failures.ts';
import { LLM_PROVIDER_IDS } from '#common/llm-providers.ts';
import { type ModelProviders, startModelProviders } from './model-providers.ts';

let models: ModelProviders;

beforeAll(async () => {
  models = await startModelProviders({ contextTokens: 2000 });
  for (const [name, value] of Object.entries(models.variables)) vi.stubEnv(name, value);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await models.close();
});

const tools = {
  get_store_metrics: tool({
    description: 'Downloads and revenue of an app for the last days.',
    inputSchema: z.object({ appId: z.string(), days: z.number().int().optional() }),
    execute: async ({ appId, days }) => ({ appId, days, downloads: 1234, revenue: 56.5 }),
  }),
  get_reviews: tool({
    description: 'What users wrote about an app.',
    inputSchema: z.object({ appId: z.string(), limit: z.number().max(50).optional() }),
    execute: async () => ({ error: 'No reviews are synced yet.' }),
  }),
  delete_app: tool({
    description: 'Removes an app from the store with its metrics.',
    inputSchema: z.object({ appId: z.string() }),
    execute: async () => 'gone',
  }),
};

const callOf = (provider: (typeof LLM_PROVIDER_IDS)[number], prompt: string) => {
  const modelId = DEFAULT_MODELS_BY_PROVIDER[provider].research;
  return {
    model: buildProviderClient(provider, models.apiKey)(modelId),
    providerOptions: providerOptionsForModel(provider, modelId),
    instructions: 'You work on the app 1600204000.',
    prompt,
    maxRetries: 0,
  };
};

const question = 'How were downloads and reviews of my app last week?';
const report =
  '- get store metrics: days 7, downloads 1,234, revenue 56.5\n- get reviews: No reviews are synced yet.';

test.each(LLM_PROVIDER_IDS)(
  '%s calls several tools and reports what they say',
  async (provider) => {
    const options = { ...callOf(provider, question), tools, stopWhen: stepCountIs(4) };
    const result = await generateText(options);
    expect(result.steps[0]?.toolCalls.map((call) => call.toolName)).toEqual([
      'get_store_metrics',
      'get_reviews',
    ]);
    expect(result.text).toBe(report);
    expect(result.usage.inputTokens).toBeGreaterThan(0);

    const stream = streamText(options);
    let text = '';
    for await (const piece of stream.textStream) text += piece;
    expect(text).toBe(report);
    expect((await stream.usage).outputTokens).toBeGreaterThan(0);
  },
);

test.each(LLM_PROVIDER_IDS)('%s goes on with what another model has begun', async (provider) => {
  const { prompt, ...call } = callOf(provider, question);
  const called = { toolCallId: 'call_0', toolName: 'get_reviews' };
  const { text } = await generateText({
    ...call,
    tools,
    messages: [
      { role: 'user', content: prompt },
      { role: 'assistant', content: [{ type: 'tool-call', ...called, input: { appId: '1' } }] },
      {
        role: 'tool',
        content: [{ type: 'tool-result', ...called, output: { type: 'text', value: 'None.' } }],
      },
    ],
  });
  expect(text).toBe('- get reviews: None.');
});

const briefing = z.object({
  headline: z.string().max(40),
  confidence: z.number().min(0).max(1),
  country: z.string().length(2),
  mood: z.enum(['calm', 'urgent']).nullable(),
  note: z.string().optional(),
  actions: z.array(z.object({ type: z.literal('reply'), appId: z.string() })).min(2),
});

test.each(LLM_PROVIDER_IDS)('%s answers in the form that was asked for', async (provider) => {
  const { output } = await generateText({
    ...callOf(provider, 'An urgent briefing, please.'),
    output: Output.object({ schema: briefing }),
  });
  expect(output).toMatchObject({
    country: 'us',
    mood: 'urgent',
    actions: [{ type: 'reply', appId: '1600204000' }, { appId: '1600204000' }],
  });
});

test.each([
  ['a rate limit', 'rate_limit', [429, 429, 429, 429, 429]],
  ['an outage', 'unavailable', [503, 529, 503, 503, 503]],
  ['an unpaid bill', 'billing', [429, 400, 403, 403, 402]],
])('simulate %s', async (wish, kind, statuses) => {
  const failures = await Promise.all(
    LLM_PROVIDER_IDS.map((provider) =>
      generateText(callOf(provider, `Please simulate ${wish}.`)).then(
        () => null,
        (error) => classifyProviderError(error),
      ),
    ),
  );
  expect(failures.map((failure) => failure?.status)).toEqual(statuses);
  const kinds = statuses.map((status) => (status === 429 ? 'rate_limit' : kind));
  expect(failures.map((failure) => failure?.kind)).toEqual(kinds);
});

test('a wrong key is refused, and too long a question is nobody’s outage', async () => {
  for (const provider of LLM_PROVIDER_IDS) {
    const model = buildProviderClient(provider, 'wrong')('a-model');
    const refused = await generateText({ model, prompt: 'Hi', maxRetries: 0 }).catch((e) => e);
    expect(classifyProviderError(refused)).toMatchObject({ kind: 'auth' });
    const long = await generateText(callOf(provider, 'word '.repeat(5000))).catch((e) => e);
    expect(long.message).toMatch(/too long/);
    expect(classifyProviderError(long)).toBeNull();
  }
});

test.each(LLM_PROVIDER_IDS)(
  '%s can refuse, stop short and call what is not there',
  async (provider) => {
    const ask = (wish: string) =>
      generateText({ ...callOf(provider, `simulate ${wish}`), tools, stopWhen: stepCountIs(3) });
    expect((await ask('a refusal')).finishReason).toBe('content-filter');
    expect((await ask('a cut-off answer')).finishReason).toBe('length');
    expect((await ask('an empty answer')).text).toBe('');
    for (const wish of ['a malformed call', 'an unknown tool']) {
      const { steps } = await ask(wish);
      expect(steps[0]?.toolCalls[0]).toMatchObject({ invalid: true });
    }
  },
);

test('only the provider that is named fails, and rules of one’s own come first', async () => {
  const wish = 'simulate an outage of google';
  await expect(generateText(callOf('google', wish))).rejects.toThrow('overloaded');
  expect((await generateText(callOf('openai', wish))).text).toContain('I have no figures');
  models.rules.push(({ question }) => (question === 'ping' ? { text: 'pong' } : undefined));
  expect((await generateText(callOf('deepseek', 'ping'))).text).toBe('pong');
});

test('texts that share words lie close together', async () => {
  const vectors = await Promise.all(
    ['tides and waves', 'waves and wind', 'plant care'].map(async (input) => {
      const reply = await fetch(`${models.openai.address}/v1/embeddings`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${models.apiKey}` },
        body: JSON.stringify({ model: 'text-embedding-3-small', input }),
      });
      return (await reply.json()).data[0].embedding as number[];
    }),
  );
  const [tides = [], waves = [], plants = []] = vectors;
  const near = (one: number[], other: number[]) =>
    one.reduce((sum, value, index) => sum + value * (other[index] ?? 0), 0);
  expect(tides).toHaveLength(1536);
  expect(near(tides, waves)).toBeGreaterThan(0.3);
  expect(Math.abs(near(tides, plants))).toBeLessThan(0.2);
});
