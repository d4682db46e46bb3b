/** The Postgres that runs inside this process and keeps its files in a folder. */

import { setFlagsFromString } from 'node:v8';
import { sumOf } from '#common/figures.ts';
import { createLogger } from '#node/logger.ts';
import { type Connection, RESULT_PARSERS, type Row } from './connection.ts';
import { type DatabaseFailure, DatabaseUnusable, failureOf } from './unusable.ts';

const log = createLogger('cofounder:local-db');

/**
 * The engine clears this memory at every start, which takes most of the time. The system keeps the
 * files in its own memory anyway.
 */
const PAGE_MEMORY = '16MB';

/**
 * There is one connection, and no other process that works for it: room for the hundred that a server
 * expects takes 4 MB. The locks are for a transaction that touches every table.
 */
const ONE_CONNECTION = [
  ...['-c', 'max_connections=4'],
  ...['-c', 'autovacuum_worker_slots=1'],
  ...['-c', 'max_wal_senders=0'],
  ...['-c', 'max_replication_slots=0'],
  ...['-c', 'max_locks_per_transaction=1024'],
];

/** Files of the log that are done with are used again, up to so many. */
const SHORT_LOG = [...['-c', 'max_wal_size=64MB'], ...['-c', 'min_wal_size=32MB']];

/**
 * V8 compiles busy functions a second time, and a single one of the engine's takes a third of a second. By
 * default that falls into the application's start; this, the most that it takes, is 160 times as much work.
 */
const OPTIMIZED_LATER = '--wasm-tiering-budget=2147483647';
/** Everything else that was compiled by an earlier run is good only for V8's own settings. */
const AS_BEFORE = '--wasm-tiering-budget=13000000';

export async function connectEmbedded(folder: string): Promise<Connection> {
  const [{ PGlite, parse, protocol }, { vector }, { DURABLE_PARAMETERS, durableFiles }] =
    await Promise.all([
      import('@electric-sql/pglite'),
      import('@electric-sql/pglite-pgvector'),
      import('./durable-files.ts'),
    ]);
  const { serialize } = protocol;
  const health = watchHealth(folder);
  setFlagsFromString(OPTIMIZED_LATER);
  const engine = new PGlite({
    fs: durableFiles(folder),
    extensions: { vector },
    parsers: { ...RESULT_PARSERS },
    startParams: [
      ...PGlite.defaultStartParams,
      ...DURABLE_PARAMETERS,
      ...ONE_CONNECTION,
      ...SHORT_LOG,
      ...['-c', `shared_buffers=${PAGE_MEMORY}`],
      ...['-c', `log_line_prefix=${LINE_PREFIX}`],
    ],
    onStderr: health.read,
  });
  try {
    await engine.waitReady;
  } catch (error) {
    throw new DatabaseUnusable(folder, health.failure() ?? failureOf(error));
  } finally {
    setFlagsFromString(AS_BEFORE);
  }

  const run = (message: Uint8Array) => engine.execProtocolStream(message, { syncToFs: false });

  /** After a panic the engine must not run again: it would wait for itself for ever. */
  async function send(message: Uint8Array, end?: Uint8Array) {
    try {
      try {
        return await run(message);
      } finally {
        if (end && !health.failure()) await run(end);
      }
    } catch (error) {
      const reason = health.failure();
      throw reason ? new DatabaseUnusable(folder, reason) : error;
    }
  }

  return {
    query: async (sql, params) => {
      const before = serialize.parse({ text: sql });
      const after = Buffer.concat([serialize.describe({ type: 'P' }), serialize.execute({})]);
      const answer = await send(boundBetween(before, params, after), serialize.sync());
      return (parse.parseResults(answer, engine.parsers)[0]?.rows ?? []) as Row[];
    },
    exec: async (sql) => {
      const answer = await send(serialize.query(sql));
      return parse.parseResults(answer, {}).at(-1)?.command ?? '';
    },
    isLost: () => health.failure() !== null,
    close: async () => {
      if (!health.failure()) await engine.close();
    },
  };
}

/**
 * The message that hands parameters over, between two others. The engine's own writer counts and copies a text
 * letter by letter, and an import sends megabytes.
 */
function boundBetween(
  before: Uint8Array,
  params: readonly (string | null)[],
  after: Uint8Array,
): Uint8Array {
  const lengths = params.map((text) => (text === null ? -1 : Buffer.byteLength(text)));
  const size = 12 + sumOf(lengths.map((length) => 4 + Math.max(length, 0)));
  const message = Buffer.allocUnsafe(before.length + 1 + size + after.length);
  message.set(before);
  let end = before.length + message.write('B', before.length);
  end = message.writeInt32BE(size, end);
  // Two empty names and no formats: all parameters are texts.
  end = message.writeInt32BE(0, end);
  end = message.writeUInt16BE(params.length, end);
  for (const [place, text] of params.entries()) {
    end = message.writeInt32BE(lengths[place] ?? -1, end);
    if (text !== null) end += message.write(text, end);
  }
  message.set(after, message.writeInt16BE(0, end));
  return message;
}

/** The time, which the text of a statement never begins with, and the code of what happened. */
const LINE_PREFIX = '%m [%p] %e ';
const FATAL_LINE = /^\d{4}-\d\d-\d\d [\d:.]+ \w+ \[\d+\] (\w{5}) (PANIC|FATAL|DETAIL): +(.+)/;

/** Reads the engine's own log: what made it stop, and whether it had to repair its files. */
function watchHealth(folder: string) {
  let failure: DatabaseFailure | null = null;
  return {
    failure: () => failure,
    read: (line: string) => {
      const [, code = '', kind, text = line] = FATAL_LINE.exec(line) ?? [];
      if (kind === 'DETAIL') {
        if (failure) failure.text += ` ${text}`;
      } else if (kind || /^Aborted\(/.test(line)) {
        failure ??= { code, text };
      }
      if (/automatic recovery in progress/.test(line)) {
        log.warn('the last session ended without closing the database; recovering what it saved', {
          folder,
        });
      }
      return false;
    },
  };
}
