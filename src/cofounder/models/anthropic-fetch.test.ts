import { afterEach, expect, test, vi } from 'vitest';
import { anthropicFetchWithoutSampling } from './anthropic-fetch.ts';

const sent = vi.fn<typeof fetch>();
vi.stubGlobal('fetch', sent);
afterEach(() => sent.mockReset());

const answerWith = (content: unknown, init?: ResponseInit) =>
  sent.mockResolvedValue(
    new Response(JSON.stringify({ content, stop_reason: 'end_turn' }), {
      headers: { 'content-length': '9', 'content-encoding': 'gzip', 'request-id': '1' },
      ...init,
    }),
  );

async function send(body: unknown) {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  const reply = await anthropicFetchWithoutSampling('https://a.test', {
    method: 'POST',
    body: text,
  });
  return { reply, body: sent.mock.calls[0]?.[1]?.body as string };
}

const forced = { tool_choice: { type: 'tool', name: 'answer' }, temperature: 0.2 };

test.each([
  ['a model that takes them', JSON.stringify({ model: 'claude-sonnet-4-5', top_p: 1, ...forced })],
  ['a body that is no JSON', 'claude-opus-5-5'],
])('%s: the request passes byte for byte', async (_, body) => {
  answerWith([]);
  expect((await send(body)).body).toBe(body);
});

test.each([
  [
    { model: 'claude-haiku-5-5', temperature: 0, top_k: 3, max_tokens: 100 },
    { model: 'claude-haiku-5-5', max_tokens: 16_000, output_config: { effort: 'high' } },
  ],
  [
    { model: 'claude-haiku-5-5', max_tokens: 20_000, output_config: { effort: 'low' } },
    { model: 'claude-haiku-5-5', max_tokens: 20_000, output_config: { effort: 'low' } },
  ],
  [
    { model: 'claude-opus-5', tool_choice: { type: 'any' } },
    { model: 'claude-opus-5', max_tokens: 16_000, tool_choice: { type: 'any' } },
  ],
  [
    { model: 'claude-opus-5-5', tool_choice: { type: 'any' }, system: 'Be brief.' },
    {
      model: 'claude-opus-5-5',
      max_tokens: 16_000,
      tool_choice: { type: 'auto' },
      system: expect.stringMatching(/^Be brief\.\n\nIn this turn you must call at least one/),
    },
  ],
])('%j is rewritten', async (given, expected) => {
  answerWith([{ type: 'text', text: '{"a":1}' }]);
  const { reply, body } = await send(given);
  expect(JSON.parse(body)).toEqual(expected);
  expect((await reply.json()).stop_reason).toBe('end_turn');
});

const relaxed = { type: 'auto', disable_parallel_tool_use: true };

test.each([
  ['answer', forced],
  ['json', { tool_choice: relaxed, tools: [{ name: 'json' }] }],
])('a call of %s becomes an instruction, and a plain-text answer the call', async (name, asked) => {
  const thinking = { type: 'thinking', thinking: 'hm' };
  answerWith([thinking, { type: 'text', text: '```json\n{"a":{"b":1}}\n```' }]);
  const { reply, body } = await send({ model: 'claude-sonnet-5-5', system: [], ...asked });
  expect(JSON.parse(body)).toMatchObject({
    tool_choice: { type: 'auto' },
    system: [{ type: 'text', text: expect.stringContaining(`calling the \`${name}\` tool`) }],
  });
  expect(await reply.json()).toEqual({
    stop_reason: 'tool_use',
    content: [
      thinking,
      {
        type: 'tool_use',
        id: expect.stringMatching(/^toolu_repaired_[0-9a-z]+$/),
        name,
        input: { a: { b: 1 } },
      },
    ],
  });
  expect([...reply.headers.keys()].sort()).toEqual(['content-type', 'request-id']);
});

test.each([
  ['a list', [{ type: 'text', text: '[1]' }], {}, 200],
  ['broken JSON', [{ type: 'text', text: 'So: {"a":1' }], {}, 200],
  [
    'a call already',
    [
      { type: 'text', text: '{}' },
      { type: 'tool_use', id: '1' },
    ],
    {},
    200,
  ],
  ['a streamed reply', [{ type: 'text', text: '{}' }], { stream: true }, 200],
  ['a failure', [{ type: 'text', text: '{}' }], {}, 529],
])('%s passes as received', async (_, content, more, status) => {
  answerWith(content, { status });
  const { reply } = await send({ model: 'claude-sonnet-5-5', ...forced, ...more });
  expect(reply.status).toBe(status);
  expect((await reply.json()).content).toEqual(content);
});
