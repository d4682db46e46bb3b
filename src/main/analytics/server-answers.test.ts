import { expect, test, vi } from 'vitest';
import { analyticsServerRoutes, analyticsViewRoutes, serverAppKey } from '#common/api/analytics.ts';
import { requestOf } from '#common/api/request.ts';
import { serverAnswers } from './server-answers.ts';

const ask = vi.fn();
const answers = serverAnswers({ callSelfHostAnalytics: ask });
const filter = ['country:DE', 'campaign:'];
const asked = (appId: string) => ({
  ...requestOf(analyticsViewRoutes.getDashboard, { appId, range: '7d', filter }),
  accessToken: '',
});

test('the apps of the owner’s server are asked for there, the others elsewhere', async () => {
  ask.mockResolvedValue({ ok: true, status: 200, data: { kpis: {} } });
  const own = asked(serverAppKey('app/1'));
  expect([own, asked('1600204000'), asked('com.example.app')].map(answers.handles)).toEqual([
    true,
    false,
    false,
  ]);
  await answers.request(own);
  const path = '/v1/apps/app%2F1/dashboard?range=7d&filter=country%3ADE&filter=campaign%3A';
  expect(ask).toHaveBeenCalledWith({ method: 'GET', path, body: undefined });
  const list = { ...requestOf(analyticsServerRoutes.listServerApps, {}), accessToken: '' };
  expect(answers.handles(list)).toBe(true);
});

test.each([
  [false, 500, { error: { message: 'Not yours', code: 'FORBIDDEN' } }, 'Not yours'],
  [false, 500, null, 'The server answered 500.'],
  [true, 200, null, 'The server answered 200.'],
])('an answer with ok %s, %i and %j is refused: %4$s', async (ok, status, data, message) => {
  ask.mockResolvedValue({ ok, status, data });
  expect(await answers.request(asked(serverAppKey('1')))).toMatchObject({
    ok: false,
    status,
    data: { error: { message } },
  });
});
