import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';

let store: AppStoreLookupService;
let access: typeof import('./store-access.ts');
let turns: typeof import('./request-turns.ts');

/** Each test has a machine of its own, and a store that nobody has asked yet. */
beforeEach(async () => {
  store = await startAppStoreLookup(createCompany({ days: 2 }));
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'store-access-')));
  vi.resetModules();
  access = await import('./store-access.ts');
  turns = await import('./request-turns.ts');
});
afterEach(async () => {
  vi.useRealTimers();
  await store.close();
});

const page = () => `${store.address}/lookup?id=1`;

test('a refusal of a moment costs nothing, and who asks the same shares the answer', async () => {
  store.fail({ status: 429 });
  store.fail({ status: 503 });
  const [one, other] = await Promise.all([access.storeFetch(page()), access.storeFetch(page())]);
  expect(one).toMatchObject({ ok: true, status: 200 });
  expect(other).toBe(one);
  expect(store.requests).toHaveLength(3);
});

test.each([
  [{ status: 404 }, 'STORE_HTTP_ERROR', 404, 'not_found'],
  [{ status: 200, body: '<html>' }, 'STORE_HTTP_ERROR', 200, 'unreadable'],
  [{ status: 503, times: 3 }, 'STORE_UNAVAILABLE', 503, 'unavailable'],
  [{ cut: true, times: 3 }, 'STORE_UNAVAILABLE', null, 'unreachable'],
])('%j is %s', async (failure, code, status, kind) => {
  store.fail(failure);
  await expect(access.storeFetchJson(page())).rejects.toMatchObject({ code, status, kind });
});

test('a store in trouble is left alone; its searches have a trouble of their own', async () => {
  store.fail({ on: '/lookup', status: 503, times: 99 });
  for (let call = 0; call < 5; call += 1) {
    await expect(access.storeFetch(page())).rejects.toThrow('has a problem of its own');
  }
  store.requests.length = 0;
  await expect(access.storeFetch(page())).rejects.toThrow('does not answer at the moment');
  expect(store.requests).toEqual([]);
  expect((await access.storeFetch(`${store.address}/search?term=tide`)).ok).toBe(true);
});

test('all processes of a machine share what a store allows', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.resetModules();
  const neighbour = await import('./request-turns.ts');
  const limit = { requests: 3, withinMs: 60_000 };
  expect(await turns.takeTurn('a', limit)).toBe(0);
  vi.advanceTimersByTime(10_000);
  expect(await neighbour.takeTurn('a', limit)).toBe(0);
  expect(await turns.takeTurn('a', limit)).toBe(0);
  expect(await neighbour.takeTurn('a', limit)).toBe(50_000);
  expect(await neighbour.takeTurn('b', limit)).toBe(0);
  vi.advanceTimersByTime(50_000);
  expect(await neighbour.takeTurn('a', limit)).toBe(0);
  await turns.spendTurns('a', limit);
  expect(await neighbour.takeTurn('a', limit)).toBe(60_000);
});

test('who looks at the screen gets what the others leave, and is told when nothing is left', async () => {
  const search = (term: string, haste?: 'now' | 'soon') =>
    access.storeFetch(`${store.address}/search?term=${term}`, { haste });
  await Promise.all(Array.from({ length: 14 }, (_, n) => search(`tide${n}`)));
  let isDone = false;
  void search('patient').then(() => {
    isDone = true;
  });
  await Promise.all(Array.from({ length: 2 }, (_, n) => search(`surf${n}`, 'soon')));
  await Promise.all(Array.from({ length: 4 }, (_, n) => search(`moon${n}`, 'now')));
  await expect(search('wind', 'now')).rejects.toMatchObject({ kind: 'rate_limit' });
  expect(isDone).toBe(false);
  expect(store.requests).toHaveLength(20);
});
