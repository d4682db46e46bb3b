/** The child's side of structured messages between the main process and its workers. */

import type { Server, Socket } from 'node:net';
import { Worker } from 'node:worker_threads';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { questionsOver } from './process-questions.ts';

/**
 * Listens to the main process. A worker whose main process is gone has nobody to work for: it runs
 * `onOrphaned` and ends.
 */
export function listenToParent<Message>(
  receive: (message: Message, handle?: Server | Socket) => void,
  onOrphaned: () => unknown = () => undefined,
): void {
  process.on('message', (message, handle) =>
    receive(message as Message, handle as Server | Socket),
  );
  process.on('disconnect', async () => {
    try {
      await onOrphaned();
    } finally {
      process.exit();
    }
  });
}

/** A thread of its own notices the end that a busy program doesn't hear of. */
const WATCH = `
const { workerData: parent } = require('node:worker_threads');
const isGone = () => {
  try {
    return process.ppid !== parent || !process.kill(parent, 0);
  } catch {
    return true;
  }
};
setInterval(() => isGone() && process.kill(process.pid, 'SIGKILL'), 500);
`;

/** For a program that computes for long without listening, and has nothing to put away. */
export function endWithParent(): void {
  new Worker(WATCH, { eval: true, workerData: process.ppid }).unref();
}

export function sendToParent(message: object): void {
  process.send?.(message);
}

let ask: ReturnType<typeof questionsOver<MainProcessQuestions>> | null = null;

export const askMainProcess: ReturnType<typeof questionsOver<MainProcessQuestions>> = (
  name,
  input,
) => {
  ask ??= questionsOver<MainProcessQuestions>({
    send: sendToParent,
    onMessage: (listener) => process.on('message', listener),
  });
  return ask(name, input);
};
