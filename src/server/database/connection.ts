/**
 * One connection to Postgres that everybody in the process shares. Statements run one at a time, in
 * the order in which they were submitted; a transaction holds all others back until it ends.
 */

import { AsyncLocalStorage } from 'node:async_hooks';

export type Row = Record<string, unknown>;

export type Statements = {
  /**
   * Runs one statement. `params` become texts of which the database infers the type: a list is
   * written as an array (`= any($1)`), a record as JSON. In the rows, times are ISO texts, days
   * `YYYY-MM-DD` and numeric values texts.
   */
  query<Result extends object = Row>(
    sql: string,
    params?: readonly unknown[],
  ): Promise<{ rows: Result[] }>;
  /** Runs a script of one or more statements. */
  exec(sql: string): Promise<void>;
};

export type LocalDb = Statements & {
  /**
   * Commits when `run` succeeds and rolls everything back when it throws. Inside `run` only its own
   * argument may be used: the handle itself would wait for the transaction to end, so it refuses.
   */
  transaction<Result>(run: (transaction: Statements) => Promise<Result>): Promise<Result>;
  /** A statement of work that can wait: while others ask, it lets them go first. */
  queryLater: Statements['query'];
  close(): Promise<void>;
};

/** What a driver gives. A lost connection is replaced at the next statement. */
export type Connection = {
  query(sql: string, params: readonly (string | null)[]): Promise<Row[]>;
  /** Answers the tag of the last command, such as `COMMIT`. */
  exec(sql: string): Promise<string>;
  isLost(): boolean;
  close(): Promise<void>;
};

/**
 * The embedded engine answers without waiting for anything outside, so a loop of statements would
 * keep timers, requests and messages of the whole process waiting. After so long they get their turn.
 */
const LONGEST_RUN_MS = 10;
let lastPause = performance.now();

/** The true one, also where a test has replaced the clocks. */
const later = setImmediate;

async function letOthersRun(): Promise<void> {
  if (performance.now() - lastPause <= LONGEST_RUN_MS) return;
  await new Promise((resolve) => later(resolve));
  lastPause = performance.now();
}

/** Behind a page are several questions, each asked a moment after the last one's answer. */
const BETWEEN_QUESTIONS_MS = 20;
/** On a busy morning there is always somebody. */
const LONGEST_YIELD_MS = 100;
const pause = setTimeout;
const clock = performance.now.bind(performance);

/** Opening an engine or calling a server that is away takes time: not for every waiting statement. */
const RECONNECT_PAUSE_MS = 5000;

export async function shareConnection(connect: () => Promise<Connection>): Promise<LocalDb> {
  let connection = await connect();
  let isClosed = false;
  let refusal: { error: unknown; until: number } | null = null;
  let lastTurn: Promise<unknown> = Promise.resolve();
  const insideTransaction = new AsyncLocalStorage<{ isOpen: boolean }>();
  let asking = 0;
  let lastAnswered = Number.NEGATIVE_INFINITY;

  async function whileOthersWait<Result>(answer: Promise<Result>): Promise<Result> {
    asking += 1;
    try {
      return await answer;
    } finally {
      asking -= 1;
      lastAnswered = clock();
    }
  }

  async function letOthersGoFirst(): Promise<void> {
    // Whoever was held up by what has just been prepared here couldn't ask yet.
    await new Promise((resolve) => pause(resolve, 1));
    const end = clock() + LONGEST_YIELD_MS;
    const areOthersAsking = () => asking > 0 || clock() - lastAnswered < BETWEEN_QUESTIONS_MS;
    while (areOthersAsking() && clock() < end) {
      await new Promise((resolve) => pause(resolve, BETWEEN_QUESTIONS_MS));
    }
  }

  async function connected(): Promise<Connection> {
    await letOthersRun();
    if (isClosed) throw Object.assign(new Error('The database is closed.'), { code: '08003' });
    if (!connection.isLost()) return connection;
    if (refusal && Date.now() < refusal.until) throw refusal.error;
    try {
      connection = await connect();
      refusal = null;
    } catch (error) {
      refusal = { error, until: Date.now() + RECONNECT_PAUSE_MS };
      throw error;
    }
    return connection;
  }

  function inTurn<Result>(run: () => Promise<Result>): Promise<Result> {
    if (insideTransaction.getStore()?.isOpen) {
      throw new Error('Inside a transaction only its own statements can run.');
    }
    const turn = lastTurn.then(run);
    lastTurn = turn.catch(() => undefined);
    return turn;
  }

  async function query<Result extends object>(sql: string, params: readonly unknown[] = []) {
    const texts = params.map(parameterText);
    const rows = await inTurn(async () => (await connected()).query(sql, texts));
    return { rows: rows as Result[] };
  }

  return {
    query: (sql, params) => whileOthersWait(query(sql, params)),
    queryLater: async (sql, params) => {
      await letOthersGoFirst();
      return query(sql, params);
    },
    exec: async (sql) => {
      await whileOthersWait(inTurn(async () => (await connected()).exec(sql)));
    },
    transaction: async (run) =>
      inTurn(async () => {
        const own = await connected();
        const state = { isOpen: true };
        await own.exec('begin');
        try {
          const result = await insideTransaction.run(state, () => run(statementsOf(own, state)));
          // A failed statement that nobody minded turns the commit into a rollback without an error.
          if ((await own.exec('commit')) === 'ROLLBACK') {
            throw new Error(
              'The transaction was rolled back because one of its statements failed.',
            );
          }
          return result;
        } catch (error) {
          // The first error says more; a connection that is gone has rolled back by itself.
          if (!own.isLost()) await own.exec('rollback').catch(() => undefined);
          throw error;
        } finally {
          state.isOpen = false;
        }
      }),
    close: () =>
      inTurn(async () => {
        if (isClosed) return;
        isClosed = true;
        await connection.close();
      }),
  };
}

function statementsOf(connection: Connection, state: { isOpen: boolean }): Statements {
  const own = async () => {
    await letOthersRun();
    if (!state.isOpen) throw new Error('The transaction has ended.');
    return connection;
  };
  return {
    query: async <Result extends object>(sql: string, params: readonly unknown[] = []) => ({
      rows: (await (await own()).query(sql, params.map(parameterText))) as Result[],
    }),
    exec: async (sql) => {
      await (await own()).exec(sql);
    },
  };
}

/** The text form of a parameter: the database reads it by the type that stands in the statement. */
function parameterText(value: unknown): string | null {
  if (value === null || value === undefined) return null;
  if (typeof value === 'string') return value;
  if (value instanceof Date) return value.toISOString();
  if (value instanceof Uint8Array) return `\\x${Buffer.from(value).toString('hex')}`;
  if (Array.isArray(value)) return `{${value.map(elementText).join(',')}}`;
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

function elementText(element: unknown): string {
  const text = parameterText(element);
  if (text === null) return 'NULL';
  return Array.isArray(element) ? text : `"${text.replace(/["\\]/g, '\\$&')}"`;
}

const asText = (text: string) => text;

/** Result types, by the numbers that Postgres gives them, where the drivers differ from each other. */
export const RESULT_PARSERS: Readonly<Record<number, (text: string) => unknown>> = {
  20: Number, // bigint
  1082: asText, // date
  1114: asText, // timestamp
  1184: (text) => {
    const time = new Date(text);
    return Number.isNaN(time.getTime()) ? text : time.toISOString();
  },
};
