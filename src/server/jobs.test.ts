import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { config } from './config/config.ts';
import { cofounderJobs } from './jobs.ts';

const fetched = vi.fn<typeof fetch>();
beforeAll(() => vi.stubGlobal('fetch', fetched));
afterAll(() => vi.unstubAllGlobals());

test('the hosted service takes the task, its payload and the options that are given', async () => {
  const start = () => cofounderJobs().trigger('cofounder-run-for-app', { appId: '7' });
  await expect(start()).rejects.toMatchObject({ code: 'NOT_CONFIGURED' });
  expect(fetched).not.toHaveBeenCalled();

  vi.spyOn(config, 'cofounder', 'get').mockReturnValue({
    ...config.cofounder,
    triggerSecretKey: 'secret',
  });
  fetched.mockImplementation(async () => new Response('{"id":"run_1"}'));
  expect(await start()).toEqual({ id: 'run_1' });
  await cofounderJobs().trigger('onboarding-audit', {}, { delay: '5m' });
  // It would take this one, too, and nobody would ever run it.
  const unknown = cofounderJobs().trigger('cofounder-weekly-digest', {});
  await expect(unknown).rejects.toMatchObject({ code: 'UNSUPPORTED' });
  const sent = fetched.mock.calls.map(([address, init]) => [String(address), init?.body]);
  const tasks = 'https://api.trigger.dev/api/v1/tasks';
  expect(sent).toEqual([
    [`${tasks}/cofounder-run-for-app/trigger`, '{"payload":{"appId":"7"}}'],
    [`${tasks}/onboarding-audit/trigger`, '{"payload":{},"options":{"delay":"5m"}}'],
  ]);

  fetched.mockResolvedValue(new Response('x'.repeat(400), { status: 422 }));
  await expect(start()).rejects.toMatchObject({
    code: 'TRIGGER_ERROR',
    message: `Trigger.dev rejected cofounder-run-for-app: ${'x'.repeat(300)}`,
  });
});
