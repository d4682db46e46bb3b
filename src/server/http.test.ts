import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { error, jsonBody, ok, type ServerEnv } from './http.ts';

const app = new Hono<ServerEnv>();
app.use(jsonBody(20));
app.post('/echo', (c) => ok(c, { body: c.get('body'), bytes: c.get('rawBody').length }, 202));
app.post('/nothing', (c) => ok(c, undefined));
app.onError((failure, c) => {
  const { code = 'NONE', status } = failure as Error & { code?: string; status: 400 | 413 };
  return error(c, code, failure.message, status);
});

async function post(path: string, body: string, type = 'application/json; charset=utf-8') {
  const reply = await app.request(path, {
    method: 'POST',
    body,
    headers: { 'Content-Type': type },
  });
  return [reply.status, await reply.json()];
}

test('replies carry their result under data, and none is null', async () => {
  expect(await post('/echo', '{"a":"é"}')).toEqual([
    202,
    { data: { body: { a: 'é' }, bytes: 10 } },
  ]);
  expect(await post('/echo', '')).toEqual([202, { data: { body: {}, bytes: 0 } }]);
  expect(await post('/echo', 'a=1', 'text/plain')).toEqual([202, { data: { body: {}, bytes: 0 } }]);
  expect(await post('/nothing', '')).toEqual([200, { data: null }]);
});

test.each([
  ['{"a":', 400, 'NONE', 'The request body is not valid JSON.'],
  ['"text"', 400, 'NONE', 'The request body is not valid JSON.'],
  ['{"a":"01234567890123456789"}', 413, 'BODY_TOO_LARGE', 'The request body is too large.'],
])('the body %s is refused before any handler runs', async (body, status, code, message) => {
  expect(await post('/echo', body)).toEqual([status, { error: { code, message } }]);
});
