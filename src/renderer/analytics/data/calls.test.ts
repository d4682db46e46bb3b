import { afterEach, expect, test, vi } from 'vitest';
import { ApiError } from '#renderer/data/api/error.ts';
import { callApp, usersQuery, worthRetrying } from './calls.ts';
import { isSelfHostKey, selfHostKey, serverAppId } from './keys.ts';

const call = vi.fn();
vi.stubGlobal('window', { orvantaDesktop: { analyticsSelfHostCall: call } });
afterEach(() => call.mockReset());

test('a key says where its app is measured', () => {
  const key = selfHostKey('app/1');
  expect([isSelfHostKey(key), serverAppId(key)]).toEqual([true, 'app/1']);
  expect(['1600204000', 'com.example.app'].some(isSelfHostKey)).toBe(false);
});

test.each([
  [{ error: { message: 'Not yours', code: 'FORBIDDEN' } }, 'Not yours', 'FORBIDDEN'],
  [null, 'The server answered 500.', 'UNKNOWN'],
])('a refusal with %j', async (data, message, code) => {
  call.mockResolvedValue({ ok: false, status: 500, data });
  const refused = callApp(selfHostKey('app/1'), 'GET', '/live');
  await expect(refused).rejects.toMatchObject({ message, code, status: 500 });
  expect(call).toHaveBeenCalledWith({ method: 'GET', path: '/v1/apps/app%2F1/live' });
});

test('a read that brings nothing has failed', async () => {
  call.mockResolvedValue({ ok: true, status: 200, data: null });
  await expect(callApp(selfHostKey('1'), 'GET', '/live')).rejects.toThrow(
    'The server answered 200.',
  );
  expect(await callApp(selfHostKey('1'), 'DELETE', '/links/1')).toBeNull();
});

test.each([
  [0, new ApiError('Wrong token', 401), false],
  [0, new ApiError('Too slow', 503, 'UNREACHABLE'), false],
  [1, new ApiError('Broken', 502), true],
  [2, new ApiError('Broken', 502), false],
])('after %i tries, "%s" is worth another: %s', (failures, error, isWorthIt) => {
  expect(worthRetrying(failures, error)).toBe(isWorthIt);
});

test('a query names each filter, the one without a value too', () => {
  const filters = [
    { dimension: 'country', value: 'DE' },
    { dimension: 'campaign', value: null },
  ] as const;
  expect(usersQuery('7d', 'all', filters)).toBe('?range=7d&filter=country%3ADE&filter=campaign%3A');
  expect(usersQuery('7d', 'paid', [])).toBe('?range=7d&status=paid');
});
