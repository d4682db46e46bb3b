import { afterEach, expect, test, vi } from 'vitest';
import { orvantaApiFetch, setOrvantaApiTransport } from './web-api.ts';

const fetched = vi.fn<typeof fetch>();
const warned = vi.spyOn(console, 'warn').mockReturnValue();
vi.stubGlobal('fetch', fetched);

afterEach(() => {
  setOrvantaApiTransport(null);
  fetched.mockReset();
  warned.mockClear();
});

const useTransport = (headers: Record<string, string> | null) =>
  setOrvantaApiTransport({ baseUrl: 'http://web.test/api', headers: () => headers });

test.each([
  ['a wrapped payload', '{"data":{"a":1},"more":2}', { a: 1 }],
  ['a wrapped null', '{"data":null}', null],
  ['a bare reply', '{"a":1}', { a: 1 }],
  ['a bare list', '[1]', [1]],
  ['a reply that is no JSON', '<html>', null],
])('%s', async (_, text, payload) => {
  useTransport({ 'X-API-Key': 'mine' });
  fetched.mockResolvedValue(new Response(text));
  expect(await orvantaApiFetch('/apps?x=1', 'owner@a.test')).toEqual(payload);
});

test('the user’s credential is sent, and a body only with methods that have one', async () => {
  useTransport({ Authorization: 'Bearer token' });
  fetched.mockImplementation(async () => new Response('{}'));
  await orvantaApiFetch('/a', 'owner@a.test', { method: 'POST', body: { b: 1 } });
  await orvantaApiFetch('/a', 'owner@a.test', { method: 'DELETE', body: { b: 1 } });
  const headers = { Authorization: 'Bearer token', 'Content-Type': 'application/json' };
  expect(fetched.mock.calls).toEqual([
    ['http://web.test/api/a', { method: 'POST', headers, body: '{"b":1}' }],
    ['http://web.test/api/a', { method: 'DELETE', headers, body: null }],
  ]);
});

test('without a credential nothing is sent, and every failure is a line and null', async () => {
  useTransport(null);
  expect(await orvantaApiFetch('/a', 'owner@a.test')).toBeNull();
  setOrvantaApiTransport(null);
  expect(await orvantaApiFetch('/a', 'owner@a.test')).toBeNull();
  expect(fetched).not.toHaveBeenCalled();
  useTransport({});
  fetched.mockResolvedValueOnce(new Response('', { status: 403, statusText: 'Forbidden' }));
  expect(await orvantaApiFetch('/a', 'owner@a.test')).toBeNull();
  fetched.mockRejectedValueOnce(new Error('offline'));
  expect(await orvantaApiFetch('/a', 'owner@a.test')).toBeNull();
  expect(warned.mock.calls.map(([line]) => line)).toEqual([
    '[orvantaApiFetch] no Orvanta credential available in local mode',
    '[orvantaApiFetch] ORVANTA_INTERNAL_API_KEY not set',
    '[orvantaApiFetch] 403 Forbidden → /a',
    '[orvantaApiFetch] error fetching /a:',
  ]);
});
