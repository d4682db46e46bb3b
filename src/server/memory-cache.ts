/** A bounded cache inside the process: a time-out for each entry, and one fetch a key at a time. */

type Entry = { data: unknown; expiresAt: number; lastAccessedAt: number };

export type MemoryCacheStats = {
  hits: number;
  misses: number;
  evictions: number;
  size: number;
  hitRate: string;
};

export class MemoryCache {
  readonly maxSize: number;
  readonly store = new Map<string, Entry>();
  readonly inflight = new Map<string, Promise<unknown>>();
  hits = 0;
  misses = 0;
  evictions = 0;

  constructor(maxSize = 2000) {
    this.maxSize = maxSize;
  }

  /** Whoever asks while a fetch of the key runs shares its outcome; a failure is never kept. */
  async get<Value>(
    key: string,
    ttlMs: number,
    fetcher: () => Value | Promise<Value>,
  ): Promise<Value> {
    const entry = this.store.get(key);
    if (entry && entry.expiresAt > Date.now()) {
      entry.lastAccessedAt = Date.now();
      this.hits += 1;
      return entry.data as Value;
    }
    this.store.delete(key);
    const running = this.inflight.get(key);
    if (running) {
      this.hits += 1;
      return running as Promise<Value>;
    }
    this.misses += 1;
    const fetching = (async () => fetcher())();
    this.inflight.set(key, fetching);
    try {
      const data = await fetching;
      this.set(key, data, ttlMs);
      return data;
    } finally {
      // After `clear` another fetch may have taken the place.
      if (this.inflight.get(key) === fetching) this.inflight.delete(key);
    }
  }

  set(key: string, data: unknown, ttlMs: number): void {
    this.#makeRoom();
    const now = Date.now();
    this.store.set(key, { data, expiresAt: now + ttlMs, lastAccessedAt: now });
  }

  /** The live value, or undefined. */
  peek<Value>(key: string): Value | undefined {
    const entry = this.store.get(key);
    if (!entry || entry.expiresAt <= Date.now()) return undefined;
    entry.lastAccessedAt = Date.now();
    return entry.data as Value;
  }

  invalidate(key: string): void {
    this.store.delete(key);
  }

  invalidatePrefix(prefix: string): void {
    for (const key of this.store.keys()) {
      if (key.startsWith(prefix)) this.store.delete(key);
    }
  }

  clear(): void {
    this.store.clear();
    this.inflight.clear();
  }

  getStats(): MemoryCacheStats {
    const { hits, misses, evictions } = this;
    const lookups = hits + misses;
    const hitRate = lookups === 0 ? '0%' : `${((hits / lookups) * 100).toFixed(1)}%`;
    return { hits, misses, evictions, size: this.store.size, hitRate };
  }

  #makeRoom(): void {
    if (this.store.size < this.maxSize) return;
    const now = Date.now();
    for (const [key, entry] of this.store) {
      if (entry.expiresAt <= now) this.#evict(key);
    }
    while (this.store.size >= this.maxSize && this.store.size > 0) this.#evict(this.#oldestKey());
  }

  #oldestKey(): string {
    let oldest = '';
    let accessedAt = Number.POSITIVE_INFINITY;
    for (const [key, entry] of this.store) {
      if (entry.lastAccessedAt >= accessedAt) continue;
      oldest = key;
      accessedAt = entry.lastAccessedAt;
    }
    return oldest;
  }

  #evict(key: string): void {
    this.store.delete(key);
    this.evictions += 1;
  }
}
