/**
 * The cache that a server's services share: a bounded one in the process, and behind it, where it is
 * configured, a key-value store common to all replicas. Trouble with the store never reaches a
 * caller: it only costs a fetch.
 */

import { setTimeout as wait } from 'node:timers/promises';
import type { Redis } from 'ioredis';
import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { MemoryCache, type MemoryCacheStats } from './memory-cache.ts';
import { getRedis } from './redis.ts';

const KEY_PREFIX = 'orvanta:cache:';
const POLL_MS = 300;
const SCAN_BATCH = 100;

const log = createLogger('Cache');

/** How long the fetching replica holds the lock, and how long the others wait for its value. */
type SingleflightOptions = { lockTtlMs?: number; waitMs?: number };

type Fetcher<Value> = () => Value | Promise<Value>;
/** A value of any kind, null included; null stands for none. */
type Found<Value> = { value: Value } | null;

export class TieredCache {
  readonly l1: MemoryCache;
  redisHits = 0;
  redisMisses = 0;
  redisErrors = 0;

  constructor(maxSize = 2000) {
    this.l1 = new MemoryCache(maxSize);
  }

  /** With `singleflight`, an expensive fetch runs once for all replicas. */
  async get<Value>(
    key: string,
    ttlMs: number,
    fetcher: Fetcher<Value>,
    options: { singleflight?: SingleflightOptions } = {},
  ): Promise<Value> {
    const local = this.l1.peek<Value>(key);
    if (local !== undefined) return local;
    const redis = getRedis();
    if (redis) {
      const shared = await this.#readShared<Value>(redis, key, ttlMs);
      if (shared) return shared.value;
    }
    if (redis && options.singleflight) {
      const fetched = await this.#fetchOnce(redis, key, ttlMs, fetcher, options.singleflight);
      if (fetched) return fetched.value;
    }
    return this.#fetch(key, ttlMs, fetcher);
  }

  /** The first level alone, at once. */
  peek<Value>(key: string): Value | undefined {
    return this.l1.peek<Value>(key);
  }

  /** Both levels without a fetch; `ttlMs` must be the one that the value was written with. */
  async getIfPresent<Value>(key: string, ttlMs: number): Promise<Value | undefined> {
    const local = this.l1.peek<Value>(key);
    const redis = getRedis();
    if (local !== undefined || !redis) return local;
    return (await this.#readShared<Value>(redis, key, ttlMs))?.value;
  }

  /** For values that other replicas must not see. */
  setLocal(key: string, data: unknown, ttlMs: number): void {
    this.l1.set(key, data, ttlMs);
  }

  invalidateLocal(key: string): void {
    this.l1.invalidate(key);
  }

  set(key: string, data: unknown, ttlMs: number): void {
    this.l1.set(key, data, ttlMs);
    void this.#writeShared(key, data, ttlMs);
  }

  invalidate(key: string): void {
    this.l1.invalidate(key);
    getRedis()
      ?.del(KEY_PREFIX + key)
      .catch(ignore);
  }

  invalidatePrefix(prefix: string): void {
    this.l1.invalidatePrefix(prefix);
    void this.#scanAndDelete(prefix);
  }

  clear(): void {
    this.l1.clear();
    void this.#scanAndDelete('');
  }

  getStats(): {
    memory: MemoryCacheStats;
    redis: { available: boolean; hits: number; misses: number; errors: number };
  } {
    return {
      memory: this.l1.getStats(),
      redis: {
        available: getRedis() !== null,
        hits: this.redisHits,
        misses: this.redisMisses,
        errors: this.redisErrors,
      },
    };
  }

  /** One fetch for all callers in the process; its value goes to both levels. */
  #fetch<Value>(key: string, ttlMs: number, fetcher: Fetcher<Value>): Promise<Value> {
    return this.l1.get(key, ttlMs, async () => {
      const data = await fetcher();
      void this.#writeShared(key, data, ttlMs);
      return data;
    });
  }

  async #fetchOnce<Value>(
    redis: Redis,
    key: string,
    ttlMs: number,
    fetcher: Fetcher<Value>,
    { lockTtlMs = 60_000, waitMs = 15_000 }: SingleflightOptions,
  ): Promise<Found<Value>> {
    const lockKey = `${KEY_PREFIX}lock:${key}`;
    let isHolder: boolean;
    try {
      isHolder = (await redis.set(lockKey, '1', 'PX', lockTtlMs, 'NX')) === 'OK';
    } catch (error) {
      this.#storeFailed('singleflight lock error', error);
      return null;
    }
    if (!isHolder) {
      const shared = await this.#awaitShared<Value>(redis, key, lockKey, ttlMs, waitMs);
      return shared ?? { value: await this.#fetch(key, ttlMs, fetcher) };
    }
    try {
      return { value: await this.#fetch(key, ttlMs, fetcher) };
    } finally {
      redis.del(lockKey).catch(ignore);
    }
  }

  /** Until another replica has written the value, has let go of the lock, or the time is over. */
  async #awaitShared<Value>(
    redis: Redis,
    key: string,
    lockKey: string,
    ttlMs: number,
    waitMs: number,
  ): Promise<Found<Value>> {
    const deadline = Date.now() + waitMs;
    try {
      while (Date.now() < deadline) {
        await wait(POLL_MS);
        const text = await redis.get(KEY_PREFIX + key);
        if (text !== null) return this.#keepShared<Value>(key, text, ttlMs);
        if ((await redis.exists(lockKey)) === 0) return null;
      }
    } catch (error) {
      this.#storeFailed('singleflight poll error', error);
    }
    return null;
  }

  async #readShared<Value>(redis: Redis, key: string, ttlMs: number): Promise<Found<Value>> {
    try {
      const text = await redis.get(KEY_PREFIX + key);
      if (text !== null) return this.#keepShared<Value>(key, text, ttlMs);
      this.redisMisses += 1;
    } catch (error) {
      this.#storeFailed('Redis read error', error);
    }
    return null;
  }

  #keepShared<Value>(key: string, text: string, ttlMs: number): { value: Value } {
    const value = JSON.parse(text) as Value;
    this.redisHits += 1;
    this.l1.set(key, value, ttlMs);
    return { value };
  }

  async #writeShared(key: string, data: unknown, ttlMs: number): Promise<void> {
    const redis = getRedis();
    const seconds = Math.ceil(ttlMs / 1000);
    if (!redis || seconds <= 0 || data === undefined) return;
    try {
      await redis.set(KEY_PREFIX + key, JSON.stringify(data), 'EX', seconds);
    } catch (error) {
      this.#storeFailed('Redis write error', error);
    }
  }

  /** Walks the store in batches, so that it never stands still for others. */
  async #scanAndDelete(prefix: string): Promise<void> {
    const redis = getRedis();
    if (!redis) return;
    const pattern = `${(KEY_PREFIX + prefix).replace(/[\\*?[\]]/g, '\\$&')}*`;
    try {
      let cursor = '0';
      do {
        const [next, keys] = await redis.scan(cursor, 'MATCH', pattern, 'COUNT', SCAN_BATCH);
        if (keys.length > 0) await redis.del(...keys);
        cursor = next;
      } while (cursor !== '0');
    } catch (error) {
      log.warn(`Redis scan/delete error: ${errorMessage(error)}`);
    }
  }

  #storeFailed(what: string, error: unknown): void {
    this.redisErrors += 1;
    log.warn(`${what}: ${errorMessage(error)}`);
  }
}

export const cache = new TieredCache();

/** An entry that stays runs out by itself. */
function ignore(): void {
  return;
}
