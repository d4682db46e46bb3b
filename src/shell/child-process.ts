/** Workers of the main process: Node.js programs that exchange structured messages with it. */

import { fork } from 'node:child_process';
import { Server, type Socket } from 'node:net';
import { createInterface } from 'node:readline';
import type { Logger } from '#node/logger.ts';

type ChildOptions = {
  /** Path of the worker's program. */
  program: string;
  folder: string;
  /** All that the worker learns of the environment; the main process's own when left out. */
  environment?: NodeJS.ProcessEnv;
  /** Takes what the worker prints, line by line. */
  log: Logger;
};

export type Child<ToChild extends object, FromChild> = {
  pid: number | undefined;
  /** A listening server, or a connection, goes over to the worker along with the message. */
  send: (message: ToChild, handle?: Server | Socket) => void;
  onMessage: (listener: (message: FromChild) => void) => void;
  /** Settles with the exit code, or null when a signal or a failed start ended the worker. */
  ended: Promise<number | null>;
  /** Asks the worker to end, and ends it after the time limit. */
  stop: (limitMs?: number) => Promise<void>;
};

/**
 * A database in a worker is compiled in the background, and every thread that helps keeps memory for
 * good. One is as fast as four, and what it frees goes back to the system.
 */
const ONE_COMPILER = '--v8-pool-size=1';
const FREED_AT_ONCE = { MALLOC_TRIM_THRESHOLD_: '131072' };

/** Reports and imports leave much to clear away; cleared more often, they take 40 MB less and no longer. */
const SMALL_HEAP = '--max-semi-space-size=8';

export function startChild<ToChild extends object, FromChild>({
  program,
  folder,
  environment,
  log,
}: ChildOptions): Child<ToChild, FromChild> {
  const child = fork(program, [], {
    cwd: folder,
    execArgv: [...process.execArgv, ONE_COMPILER, SMALL_HEAP],
    env: {
      // What the main process has loaded and compiled, a worker needn't compile again.
      NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
      ...FREED_AT_ONCE,
      ...(environment ?? process.env),
    },
    serialization: 'advanced',
    silent: true,
    // Ctrl-C in the terminal is the main process's to handle.
    detached: true,
  });
  if (child.stdout) createInterface(child.stdout).on('line', (line) => log.info(line));
  if (child.stderr) createInterface(child.stderr).on('line', (line) => log.warn(line));
  const ended = new Promise<number | null>((resolve) => {
    child.once('exit', (code) => resolve(code));
    child.once('error', (error) => {
      log.error('the worker process failed', error);
      if (child.pid === undefined) resolve(null);
    });
  });
  return {
    pid: child.pid,
    send: (message, handle) => {
      const sent = () => handle instanceof Server && handle.close();
      // One that has just ended takes nothing any more; its end is told by `ended`.
      if (child.connected) child.send(message, handle, sent);
      else sent();
    },
    onMessage: (listener) => {
      child.on('message', (message) => listener(message as FromChild));
    },
    ended,
    stop: async (limitMs = 5000) => {
      child.kill('SIGTERM');
      const killer = setTimeout(() => child.kill('SIGKILL'), limitMs);
      await ended;
      clearTimeout(killer);
    },
  };
}
