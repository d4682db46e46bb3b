import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { pMap } from './p-map.ts';

test('keeps the order of the items, and begins nothing more after a failure', async () => {
  const slower = async (ms: number) => wait(ms, ms);
  expect(await pMap([20, 1, 10], 2, slower)).toEqual([20, 1, 10]);

  const begun: number[] = [];
  const failing = pMap([1, 2, 3, 4, 5], 2, async (item) => {
    begun.push(item);
    await wait(item);
    if (item === 1) throw new Error('refused');
  });
  await expect(failing).rejects.toThrow('refused');
  await wait(20);
  expect(begun).toEqual([1, 2]);
});
