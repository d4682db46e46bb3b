import { Hono } from 'hono';
import { expect, test, vi } from 'vitest';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { jsonBody, ok, type ServerContext, type ServerEnv } from '#server/http.ts';
import { JobRunnerError } from '#server/jobs.ts';
import { errorHandler, sendJobError } from './errors.ts';
import { isAppOfSeat, knowledgeFileUpload, pageOf } from './requests.ts';

/** Answers one request with the handler, as the co-founder's API does. */
async function ask(
  handler: (c: ServerContext) => Response | Promise<Response>,
  address = '/',
  init?: RequestInit,
) {
  const app = new Hono<ServerEnv>();
  app.use(jsonBody(1000));
  app.all('*', handler);
  app.onError(errorHandler);
  const reply = await app.request(address, init);
  return [reply.status, await reply.json()];
}

const refused = (status: number, code: string, message: string) => [
  status,
  { error: { code, message } },
];

test.each([
  [{ status: 404, code: 'NOT_FOUND' }, 404, 'NOT_FOUND', 'No such run'],
  [{ statusCode: 409, rcType: 'BUSY' }, 409, 'BUSY', 'No such run'],
  [{ code: 'NOT_FOUND' }, 500, 'NOT_FOUND', 'Internal server error'],
  [{}, 500, 'INTERNAL_ERROR', 'Internal server error'],
])('a failure with %j is answered %i', async (members, status, code, message) => {
  const log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const answer = await ask(() => {
    throw Object.assign(new Error('No such run'), members);
  }, '/cofounder/runs?appId=7');
  expect(answer).toEqual(refused(status, code, message));
  const logged = log.mock.calls.join('');
  log.mockRestore();
  if (status === 500) expect(logged).toMatch(/^\[API Error\] GET \/cofounder\/runs .*No such run/);
  else expect(logged).toBe('');
});

test('a body that is no JSON is refused before the handler runs', async () => {
  const handler = vi.fn();
  const headers = { 'Content-Type': 'application/json' };
  const answer = await ask(handler, '/', { method: 'POST', headers, body: '{"a":' });
  const message = 'Malformed JSON body. Send valid JSON (use JSON.stringify on the client).';
  expect(answer).toEqual(refused(400, 'INVALID_JSON_BODY', message));
  expect(handler).not.toHaveBeenCalled();
});

test('work that did not start is told from a service that is not there', async () => {
  const answerTo = (failure: unknown) => ask((c) => sendJobError(c, failure, 'Failed to run'));
  expect(await answerTo(new JobRunnerError('NOT_CONFIGURED', 'x'))).toEqual(
    refused(503, 'NOT_CONFIGURED', 'Co-founder Trigger.dev integration is not configured.'),
  );
  expect(await answerTo(new JobRunnerError('UNSUPPORTED', 'not here'))).toEqual(
    refused(502, 'TRIGGER_ERROR', 'Failed to run: not here'),
  );
});

test.each([
  ['', 20, 0],
  ['?limit=500&offset=40', 100, 40],
  ['?limit=-1&offset=x', 20, 0],
])('the page of "%s"', async (query, limit, offset) => {
  expect(await ask((c) => ok(c, pageOf(c.req.query())), `/${query}`)).toEqual([
    200,
    { data: { limit, offset } },
  ]);
});

test('a limited seat sees the rows of its own apps only', async () => {
  const seen = (storeAppIds: string[] | null) =>
    ask((c) => {
      c.set('workspace', { storeAppIds } as WorkspaceContext);
      return ok(
        c,
        [7, '8', null].map((appId) => isAppOfSeat(c, appId)),
      );
    });
  expect(await seen(null)).toEqual([200, { data: [true, true, true] }]);
  expect(await seen(['7'])).toEqual([200, { data: [true, false, false] }]);
});

test('one file of at most 2 MB is taken from a form', async () => {
  const upload = (...sizes: number[]) => {
    const body = new FormData();
    body.append('title', 'Notes');
    for (const size of sizes) body.append('file', new File([new Uint8Array(size)], 'notes.md'));
    return ask(
      async (c) => {
        const { file, fields } = await knowledgeFileUpload(c);
        return ok(c, { name: file?.name, size: file?.size, ...fields });
      },
      '/',
      { method: 'POST', body },
    );
  };
  const limit = 2 * 1024 * 1024;
  const taken = { name: 'notes.md', size: limit, title: 'Notes' };
  expect(await upload(limit)).toEqual([200, { data: taken }]);
  const tooLarge = refused(413, 'FILE_TOO_LARGE', 'The file is larger than 2 MB.');
  expect(await upload(limit + 1)).toEqual(tooLarge);
  expect(await upload(2 * limit)).toEqual(tooLarge);
  expect(await upload(1, 1)).toEqual(refused(400, 'TOO_MANY_FILES', 'Upload one file at a time.'));
});
