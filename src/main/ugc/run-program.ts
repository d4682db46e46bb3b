/** Running ffmpeg and ffprobe. */

import { spawn } from 'node:child_process';
import { once } from 'node:events';

type ProgramOptions = {
  timeoutMs: number;
  /** Ends the program, and the wait for it with the signal's reason. */
  signal?: AbortSignal | undefined;
};

const MAX_OUTPUT_BYTES = 16 * 2 ** 20;

/** What a program wrote before it failed. */
export class ProgramError extends Error {
  override readonly name = 'ProgramError';
  readonly output: string;

  constructor(message: string, output: string) {
    super(message);
    this.output = output;
  }
}

/** What it wrote. No shell reads the arguments. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { timeoutMs, signal }: ProgramOptions,
): Promise<{ output: string; errors: string }> {
  // In a process group of its own, Ctrl-C in the terminal doesn't reach it: quitting ends it in order.
  const child = spawn(program, args, {
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    timeout: timeoutMs,
    killSignal: 'SIGKILL',
    signal,
  });
  let bytes = 0;
  const collected = (stream: NodeJS.ReadableStream) => {
    const chunks: Buffer[] = [];
    stream.on('data', (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > MAX_OUTPUT_BYTES) child.kill('SIGKILL');
      else chunks.push(chunk);
    });
    return () => Buffer.concat(chunks).toString();
  };
  const output = collected(child.stdout);
  const errors = collected(child.stderr);
  const [status] = (await once(child, 'close')) as [number | null];
  if (status === 0) return { output: output(), errors: errors() };
  const reason = status === null ? 'was stopped: it took too long' : `ended with ${status}`;
  throw new ProgramError(`${program} ${reason}`, errors());
}
