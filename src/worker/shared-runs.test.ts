import { expect, test } from 'vitest';
import { sharedRuns } from './shared-runs.ts';

test('calls during a run share the next, also when the first fails', async () => {
  const runs: PromiseWithResolvers<string>[] = [];
  const call = sharedRuns(() => {
    const run = Promise.withResolvers<string>();
    runs.push(run);
    return run.promise;
  });
  const first = call();
  const [second, third] = [call(), call()];
  expect(runs).toHaveLength(1);
  runs[0]?.reject(new Error('broken'));
  await expect(first).rejects.toThrow('broken');
  await expect.poll(() => runs.length).toBe(2);
  const fourth = call();
  runs[1]?.resolve('second');
  expect(await Promise.all([second, third])).toEqual(['second', 'second']);
  await expect.poll(() => runs.length).toBe(3);
  runs[2]?.resolve('third');
  expect(await fourth).toBe('third');
  const last = call();
  expect(runs).toHaveLength(4);
  runs[3]?.resolve('fourth');
  expect(await last).toBe('fourth');
});
