/**
 * Who may ask a store next. The stores count what comes from one address, so all processes share the
 * count: in the key-value store where there is one, else in a file of this machine.
 */

import { chmodSync, mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { connectorFolder } from '#node/folders.ts';
import { createLogger } from '#node/logger.ts';
import { getRedis } from '#server/redis.ts';

export type TurnLimit = { requests: number; withinMs: number };

const log = createLogger('store-requests');

/** Takes the turn and answers 0, or answers how long it takes until one may be free. */
export async function takeTurn(place: string, limit: TurnLimit): Promise<number> {
  const redis = getRedis();
  if (!redis) return takeLocalTurn(place, limit);
  const { requests, withinMs } = limit;
  const key = sharedKey(place, limit);
  const [[, count] = []] = (await redis.multi().incr(key).pexpire(key, withinMs).exec()) ?? [];
  return Number(count) > requests ? withinMs - (Date.now() % withinMs) : 0;
}

const sharedKey = (place: string, { withinMs }: TurnLimit) =>
  `orvanta:store-requests:${place}:${Math.floor(Date.now() / withinMs)}`;

/** The store says that its limit is reached: somebody else on this network asks too. */
export async function spendTurns(place: string, limit: TurnLimit): Promise<void> {
  const { requests, withinMs } = limit;
  const redis = getRedis();
  if (redis) {
    await redis.set(sharedKey(place, limit), requests, 'PX', withinMs);
    return;
  }
  const db = openTurns();
  const insert = db.prepare('INSERT INTO turns (place, at) VALUES (?, ?)');
  const now = Date.now();
  inTurns(db, () => {
    forgetOld(db, place, now, withinMs);
    for (let turn = 0; turn < requests; turn += 1) insert.run(place, now);
  });
}

function takeLocalTurn(place: string, { requests, withinMs }: TurnLimit): number {
  const db = openTurns();
  const now = Date.now();
  return inTurns(db, () => {
    forgetOld(db, place, now, withinMs);
    // With as many as this still counted, the oldest of them has to go first.
    const inTheWay = db
      .prepare('SELECT at FROM turns WHERE place = ? ORDER BY at DESC LIMIT 1 OFFSET ?')
      .get(place, requests - 1);
    if (inTheWay) return Math.max(Number(inTheWay.at) + withinMs - now, 1);
    db.prepare('INSERT INTO turns (place, at) VALUES (?, ?)').run(place, now);
    return 0;
  });
}

/** Times ahead come from a clock that was wrong. */
function forgetOld(db: DatabaseSync, place: string, now: number, withinMs: number): void {
  db.prepare('DELETE FROM turns WHERE place = ? AND (at <= ? OR at > ?)').run(
    place,
    now - withinMs,
    now,
  );
}

function inTurns<Result>(db: DatabaseSync, change: () => Result): Result {
  db.exec('BEGIN IMMEDIATE');
  try {
    const result = change();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK');
    throw error;
  }
}

let turns: DatabaseSync | null = null;

function openTurns(): DatabaseSync {
  turns ??= openFile() ?? prepared(new DatabaseSync(':memory:'));
  return turns;
}

/** Every process finds this folder, also one that isn't told where the user's data lie. */
function openFile(): DatabaseSync | null {
  const folder = connectorFolder();
  const file = path.join(folder, 'store-requests.db');
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const db = prepared(new DatabaseSync(file, { timeout: 5000 }));
    chmodSync(file, 0o600);
    return db;
  } catch (error) {
    // Only a computer that went down in the middle of a write leaves such a file.
    const isDamaged = /malformed|not a database/.test(String(error));
    if (isDamaged) rmSync(file, { force: true });
    log.warn('this process counts its requests alone', error);
    return null;
  }
}

/** Nothing in it is worth a wait for the disk. */
function prepared(db: DatabaseSync): DatabaseSync {
  db.exec(
    `PRAGMA synchronous = OFF;
     CREATE TABLE IF NOT EXISTS turns (place TEXT NOT NULL, at INTEGER NOT NULL);
     CREATE INDEX IF NOT EXISTS turns_by_place ON turns (place, at)`,
  );
  return db;
}
