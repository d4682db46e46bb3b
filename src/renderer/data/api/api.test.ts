import { environmentManager, QueryClient, QueryObserver } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { requestOf } from '#common/api/request.ts';
import { coreRoute, type Method } from '#common/api/route.ts';
import { refusalOf } from './call.ts';
import { ApiError, mayPass } from './error.ts';
import { afterFailure, pollWhile } from './hooks.ts';

test.each<[Method, string, object, string, object?]>([
  [
    'GET',
    '/x',
    { status: 'open', appId: undefined, limit: 30, offset: 0 },
    '/x?status=open&limit=30&offset=0',
  ],
  ['GET', '/x', { all: true, some: false, query: '' }, '/x?all=true'],
  ['GET', '/x', { appId: null }, '/x'],
  ['DELETE', '/x?path', { path: 'Q1 plan/a&b.md' }, '/x?path=Q1+plan%2Fa%26b.md'],
  ['DELETE', '/x', { ids: ['a'] }, '/x', { ids: ['a'] }],
  ['PUT', '/x?country', { country: 'de', on: false }, '/x?country=de', { on: false }],
  ['POST', '/x/:id/run', { id: 'a/b', days: 0 }, '/x/a%2Fb/run', { days: 0 }],
])('%s %s with %j goes to %s', (method, path, input, address, body) => {
  expect(requestOf({ apiBase: 'api', method, path }, input)).toEqual({
    ...{ apiBase: 'api', method, path: address },
    ...(method !== 'GET' && { body: body ?? {} }),
  });
});

test('a path can name only what the input has', () => {
  const renameApp = coreRoute<{ appId: string; name: string }, null>();
  renameApp('PATCH', '/apps/:appId/name?name');
  // @ts-expect-error
  renameApp('PATCH', '/apps/:app/name');
  // @ts-expect-error
  renameApp('PATCH', '/apps/:appId/name?country');
});

test.each([
  [{ error: { message: 'Changed since', code: 'STALE' } }, 'Changed since', 'STALE'],
  [{ error: 'Not yours' }, 'Not yours', 'UNKNOWN'],
  [null, 'Request failed (409)', 'UNKNOWN'],
])('a refusal with %j', (data, message, code) => {
  expect(refusalOf({ status: 409, data })).toMatchObject({ message, code, status: 409 });
});

test.each([
  [new ApiError('Broken', 502), true],
  [new ApiError('Missing', 404), false],
  [new ApiError('Not here', 501), false],
  [new ApiError('Stopped', 503, 'LOCAL_COFOUNDER_UNAVAILABLE'), false],
  [new Error('No network'), true],
])('whether "%s" may pass by itself: %s', (error, isSo) => {
  expect(mayPass(error)).toBe(isSo);
});

test('a list is asked for again while its last answer shows work under way', () => {
  const interval = pollWhile(5000, (reply: { isBusy: boolean }) => reply.isBusy);
  const after = (data?: { isBusy: boolean }) =>
    interval({ state: { data } } as Parameters<typeof interval>[0]);
  expect([after(), after({ isBusy: true }), after({ isBusy: false })]).toEqual([
    false,
    5000,
    false,
  ]);
});

test('what stays on the screen is asked for again after a failure, and only then', async () => {
  vi.useFakeTimers();
  environmentManager.setIsServer(() => false);
  onTestFinished(() => {
    vi.useRealTimers();
    environmentManager.setIsServer(() => true);
  });
  const queryFn = vi.fn(async () => 'the apps').mockRejectedValueOnce(new Error('busy'));
  const options = { queryKey: ['apps'], queryFn, retry: false, refetchInterval: afterFailure };
  const observer = new QueryObserver(new QueryClient(), options);
  onTestFinished(observer.subscribe(() => undefined));
  await vi.advanceTimersByTimeAsync(1000);
  expect(observer.getCurrentResult()).toMatchObject({ status: 'error', data: undefined });
  await vi.advanceTimersByTimeAsync(600_000);
  expect(observer.getCurrentResult().data).toBe('the apps');
  expect(queryFn).toHaveBeenCalledTimes(2);
});
