/**
 * Reads in processes of their own, so that the main process goes on answering pages. Threads would not do:
 * nothing interrupts a query of SQLite there, and quitting would wait for it.
 */

import path from 'node:path';
import { atMost } from '#common/in-turn.ts';
import type { AnswerMessage, QuestionMessage } from '#common/main-process-questions.ts';
import { createLogger } from '#node/logger.ts';
import { questionsOver } from '#node/process-questions.ts';
import { type Child, startChild } from '#shell/child-process.ts';
import type { HeavyRead, LongWork, ReadArguments, ReaderQuestions, ReadResult } from './reads.ts';

const log = createLogger('reads');

const PROCESSES = 2;
const IDLE_MS = 60_000;

type Reader = {
  ask: ReturnType<typeof questionsOver<ReaderQuestions>>;
  stop: () => Promise<void>;
  /** Fails when the process ends, by itself or stopped. */
  lost: Promise<never>;
  ending?: NodeJS.Timeout;
};

const readers = new Set<Reader>();
/** The last one used comes first: it may still hold what the next page is cut from. */
const idle: Reader[] = [];
const inPlace = atMost(PROCESSES);

/** What a lost read says, and how long its process may take to put its files away. */
type Ending = { brokenOff: string; limitMs: number };
const END_OF_READS: Ending = {
  brokenOff: 'The figures could not be read to their end.',
  limitMs: 200,
};
const END_OF_WORK: Ending = { brokenOff: 'This broke off before its end.', limitMs: 3000 };

/** One that nobody waits for any more may still end by itself, and leave its process to the next. */
const GRACE_MS = 500;

/** An aborted read ends with its process. */
export function readElsewhere<Name extends HeavyRead>(
  name: Name,
  args: ReadArguments<Name>,
  signal?: AbortSignal,
): Promise<ReadResult<Name>> {
  return inPlace(async () => {
    signal?.throwIfAborted();
    const reader = idle.pop() ?? startReader();
    clearTimeout(reader.ending);
    const stopSoon = () => {
      reader.ending = setTimeout(reader.stop, GRACE_MS);
    };
    signal?.addEventListener('abort', stopSoon);
    try {
      const answer = await Promise.race([reader.ask('read', { name, args }), reader.lost]);
      return answer as ReadResult<Name>;
    } finally {
      signal?.removeEventListener('abort', stopSoon);
      clearTimeout(reader.ending);
      if (readers.has(reader)) rest(reader);
    }
  });
}

/** What does all work together, and how much of that is under way. */
let worker: { process: Reader; underWay: number } | null = null;

/** No read waits for it, nor one work for another. */
export async function workElsewhere<Name extends LongWork>(
  name: Name,
  args: ReadArguments<Name>,
): Promise<ReadResult<Name>> {
  if (!worker || !readers.has(worker.process)) {
    worker = { process: startReader(END_OF_WORK), underWay: 0 };
  }
  const current = worker;
  const { ask, lost, stop } = current.process;
  clearTimeout(current.process.ending);
  current.underWay += 1;
  try {
    return (await Promise.race([ask('read', { name, args }), lost])) as ReadResult<Name>;
  } finally {
    current.underWay -= 1;
    if (current.underWay === 0) current.process.ending = setTimeout(stop, IDLE_MS).unref();
  }
}

export async function endHeavyReads(): Promise<void> {
  await Promise.all([...readers].map((reader) => reader.stop()));
}

function startReader({ brokenOff, limitMs } = END_OF_READS): Reader {
  const child: Child<QuestionMessage, AnswerMessage> = startChild({
    program: path.join(import.meta.dirname, 'program.ts'),
    folder: process.cwd(),
    log,
  });
  // One that is ending takes no more reads.
  const forget = () => {
    readers.delete(reader);
    if (idle.includes(reader)) idle.splice(idle.indexOf(reader), 1);
  };
  const lost = child.ended.then(() => {
    forget();
    throw new Error(`${brokenOff} Please try again.`);
  });
  // One that ends while idle fails nobody.
  lost.catch(() => undefined);
  const reader: Reader = {
    ask: questionsOver<ReaderQuestions>(child),
    stop: () => {
      forget();
      return child.stop(limitMs);
    },
    lost,
  };
  readers.add(reader);
  return reader;
}

function rest(reader: Reader): void {
  idle.push(reader);
  reader.ending = setTimeout(reader.stop, IDLE_MS);
  reader.ending.unref();
}
