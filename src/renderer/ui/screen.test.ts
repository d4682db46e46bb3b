import { expect, test } from 'vitest';
import { lazyScreen } from './screen.tsx';

test('loading ahead leaves a drawn screen alone, so that its next drawing starts anew', async () => {
  let loads = 0;
  const screen = lazyScreen(
    async () => {
      loads += 1;
      throw new Error('offline');
    },
    (props: object) => props,
  );
  await screen.preload();
  await screen.preload();
  expect(loads).toBe(2);
  screen({});
  await screen.preload();
  expect(loads).toBe(2);
});
