import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { endEngine, order } from './engine-end.ts';

test('the end waits for the answer to what is paid for, and nothing more is ordered', async () => {
  const kept = vi.fn();
  const answer = order(() => wait(20).then(kept));
  await endEngine();
  expect(kept).toHaveBeenCalled();
  await answer;
  await expect(order(async () => kept())).rejects.toThrow('The video studio has ended.');
  expect(kept).toHaveBeenCalledTimes(1);
});
