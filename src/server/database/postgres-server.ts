/** A Postgres server of the user's own, reached by its connection URL. */

import { errorMessage } from '#common/error-message.ts';
import { type Connection, RESULT_PARSERS } from './connection.ts';

export async function connectServer(connectionString: string): Promise<Connection> {
  const { default: pg } = await import('pg');
  const client = new pg.Client({
    connectionString,
    application_name: 'Orvanta Desktop',
    connectionTimeoutMillis: 15_000,
    // Notices a server that went away without a word, as after a sleep.
    keepAlive: true,
    keepAliveInitialDelayMillis: 30_000,
    types: {
      getTypeParser: (type: number, format?: 'text' | 'binary') =>
        RESULT_PARSERS[type] ?? pg.types.getTypeParser(type, format),
    },
  });
  let isLost = false;
  const lose = () => {
    isLost = true;
  };
  // Without a listener, a server that goes away would end this process.
  client.on('error', lose);
  client.on('end', lose);
  try {
    await client.connect();
    await client.query("set timezone = 'UTC'");
  } catch (error) {
    await client.end().catch(() => undefined);
    // Where a name has several addresses, each has failed for itself.
    const reason = error instanceof AggregateError ? error.errors[0] : error;
    throw new Error(`Your Postgres server can't be used: ${errorMessage(reason)}`, {
      cause: error,
    });
  }
  return {
    query: async (sql, params) => (await client.query(sql, [...params])).rows,
    exec: async (sql) => {
      // A script of several statements answers with a list, which the types don't say.
      const results = [await client.query(sql)].flat();
      return results.at(-1)?.command ?? '';
    },
    isLost: () => isLost,
    close: () => client.end(),
  };
}
