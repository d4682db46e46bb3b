import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { type KeyValueStore, startKeyValueStore } from '../../demo/key-value-store.ts';
import { TieredCache } from './cache.ts';
import { MemoryCache } from './memory-cache.ts';
import { connectRedis, getRedis } from './redis.ts';

test('a full cache gives up what has expired, else what was used longest ago', () => {
  vi.useFakeTimers({ now: 0 });
  const cache = new MemoryCache(3);
  cache.set('old', 1, 10);
  cache.set('used', 2, 1000);
  vi.setSystemTime(5);
  cache.set('unused', 3, 1000);
  vi.setSystemTime(6);
  expect(cache.peek('used')).toBe(2);
  vi.setSystemTime(20);
  cache.set('new', null, 1000);
  expect([...cache.store.keys()]).toEqual(['used', 'unused', 'new']);
  cache.set('new', null, 1000);
  expect([...cache.store.keys()]).toEqual(['used', 'new']);
  cache.set('newer', 5, 1000);
  cache.set('newest', 6, 1000);
  expect([...cache.store.keys()]).toEqual(['new', 'newer', 'newest']);
  expect(cache.peek('new')).toBeNull();
  expect(cache.getStats()).toMatchObject({ evictions: 3, size: 3, hitRate: '0%' });
  vi.useRealTimers();
});

test('callers share one fetch and its failure, and a failure is fetched again', async () => {
  const cache = new MemoryCache();
  const fetcher = vi.fn(async () => {
    await wait(5);
    if (fetcher.mock.calls.length === 1) throw new Error('down');
    return null;
  });
  const askTenTimes = () =>
    Promise.allSettled(Array.from({ length: 10 }, () => cache.get('key', 1000, fetcher)));
  expect((await askTenTimes()).every((one) => one.status === 'rejected')).toBe(true);
  const answers = await askTenTimes();
  expect(answers.every((one) => one.status === 'fulfilled' && one.value === null)).toBe(true);
  expect(fetcher).toHaveBeenCalledTimes(2);
  expect(cache.getStats()).toMatchObject({ hits: 18, misses: 2, hitRate: '90.0%' });
});

test('without a store the cache works alone, unless the store is required', async () => {
  await connectRedis({ url: ' ', required: false });
  expect(getRedis()).toBeNull();
  await expect(connectRedis({ url: '', required: true })).rejects.toThrow(
    '[Redis] REDIS_URL is not set — Redis is required in production',
  );
  await connectRedis({ url: 'redis://127.0.0.1:1', required: false });
  expect(getRedis()).toBeNull();
  await expect(connectRedis({ url: 'redis://127.0.0.1:1', required: true })).rejects.toThrow(
    /^\[Redis\] failed to connect \(.+\) — Redis is required in production$/,
  );
});

describe('with a store, where each `TieredCache` plays a replica', () => {
  let store: KeyValueStore;
  beforeAll(async () => {
    store = await startKeyValueStore();
    await connectRedis({ url: store.url, required: true });
  });
  beforeEach(() => {
    store.entries.clear();
    store.refused.clear();
  });
  afterAll(async () => {
    getRedis()?.disconnect();
    await store.close();
  });
  const never = () => Promise.reject(new Error('fetched'));

  test('connecting bounds the memory of the store', () => {
    expect(store.commands.map((command) => command.join(' ').toLowerCase())).toEqual(
      expect.arrayContaining([
        'config set maxmemory 1073741824',
        'config set maxmemory-policy allkeys-lru',
      ]),
    );
  });

  test('replicas see each other’s values, null included, until they are invalidated', async () => {
    const [one, other] = [new TieredCache(), new TieredCache()];
    expect(await one.get('a:1', 1500, async () => null)).toBeNull();
    one.set('a:2', { n: 1 }, 1);
    one.set('a*', 'kept', 60_000);
    one.set('short', 'lost', 0);
    await vi.waitFor(() => expect(store.entries.size).toBe(3));
    const left = (store.entries.get('orvanta:cache:a:1')?.expiresAt ?? 0) - Date.now();
    expect(left).toBeGreaterThan(1500);
    expect(await other.get('a:1', 1500, never)).toBeNull();
    expect(await other.getIfPresent('a:2', 1)).toEqual({ n: 1 });
    expect(await other.getIfPresent('short', 1)).toBeUndefined();
    one.invalidatePrefix('a*');
    await vi.waitFor(() => expect(store.entries.size).toBe(2));
    one.invalidatePrefix('a');
    await vi.waitFor(() => expect(store.entries.size).toBe(0));
    expect(one.getStats().redis).toEqual({ available: true, hits: 0, misses: 1, errors: 0 });
    expect(other.getStats().redis).toMatchObject({ hits: 2, misses: 1 });
  });

  test('an expensive fetch runs in one replica while the others wait for its value', async () => {
    const fetcher = vi.fn(async () => {
      await wait(200);
      return 'value';
    });
    const replicas = [new TieredCache(), new TieredCache(), new TieredCache()];
    const values = await Promise.all(
      replicas.map((one) => one.get('slow', 60_000, fetcher, { singleflight: {} })),
    );
    expect(values).toEqual(['value', 'value', 'value']);
    expect(fetcher).toHaveBeenCalledTimes(1);
    await vi.waitFor(() => expect(store.entries.has('orvanta:cache:lock:slow')).toBe(false));
  });

  test('a holder that never finishes holds nobody up for long', async () => {
    store.entries.set('orvanta:cache:lock:stuck', { value: '1', expiresAt: Date.now() + 60_000 });
    const options = { singleflight: { waitMs: 400 } };
    expect(await new TieredCache().get('stuck', 1000, () => 'mine', options)).toBe('mine');
  });

  test('a store in trouble costs a fetch and nothing else', async () => {
    for (const command of ['GET', 'SET', 'SCAN', 'DEL']) store.refused.add(command);
    const replica = new TieredCache();
    expect(await replica.get('x', 1000, () => 'fetched', { singleflight: {} })).toBe('fetched');
    replica.clear();
    await vi.waitFor(() => expect(replica.getStats().redis.errors).toBe(3));
    expect(await replica.getIfPresent('x', 1000)).toBeUndefined();
  });
});
