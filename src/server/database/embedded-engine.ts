/** The Postgres that runs inside this process and keeps its files in a folder. */

import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { type Connection, RESULT_PARSERS, type Row } from './connection.ts';

const log = createLogger('cofounder:local-db');

/**
 * The engine clears this memory at every start, which takes most of the time. The system keeps the
 * files in its own memory anyway.
 */
const PAGE_MEMORY = '16MB';

export async function connectEmbedded(folder: string): Promise<Connection> {
  const [{ PGlite, parse, protocol }, { vector }] = await Promise.all([
    import('@electric-sql/pglite'),
    import('@electric-sql/pglite-pgvector'),
  ]);
  const { serialize } = protocol;
  const health = watchHealth(folder);
  const engine = new PGlite(folder, {
    extensions: { vector },
    parsers: { ...RESULT_PARSERS },
    startParams: [...PGlite.defaultStartParams, '-c', `shared_buffers=${PAGE_MEMORY}`],
    onStderr: health.read,
  });
  try {
    await engine.waitReady;
  } catch (error) {
    throw unavailable(`The database in ${folder} doesn't open`, health.failure(), error);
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
      throw reason ? unavailable(`The database in ${folder} has stopped`, reason, error) : error;
    }
  }

  return {
    query: async (sql, params) => {
      const messages = [
        serialize.parse({ text: sql }),
        serialize.bind({ values: [...params] }),
        serialize.describe({ type: 'P' }),
        serialize.execute({}),
      ];
      const answer = await send(Buffer.concat(messages), serialize.sync());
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

/** Begins with the time: the text of a statement, which the log quotes, never does. */
const FATAL_LINE = /^\d{4}-\d\d-\d\d [\d:.]+ \w+ \[\d+\] (?:PANIC|FATAL): +(.+)/;

/** Reads the engine's own log: what made it stop, and whether it had to repair its files. */
function watchHealth(folder: string) {
  let failure: string | null = null;
  return {
    failure: () => failure,
    read: (line: string) => {
      const fatal = FATAL_LINE.exec(line)?.[1];
      if (fatal || /^Aborted\(/.test(line)) failure ??= fatal ?? line;
      if (/automatic recovery in progress/.test(line)) {
        log.warn('the last session ended without closing the database; recovering what it saved', {
          folder,
        });
      }
      return false;
    },
  };
}

/** With the code of a server that takes no calls, which tells it from a faulty request. */
function unavailable(message: string, reason: string | null, cause: unknown): Error {
  const error = new Error(`${message}: ${reason ?? errorMessage(cause)}`, { cause });
  return Object.assign(error, { code: '57P03' });
}
