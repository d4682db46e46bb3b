/** The model server on the user's machine: whether it is there, what it has, and what its models say. */

import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { homedir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import type { LocalLlmModel, LocalLlmStatus } from '#bridge/local-chat.ts';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { ServiceError } from '#common/service-error.ts';
import { requestJson } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { userShell } from '#shell/user-shell.ts';

const run = promisify(execFile);

const PROBE_MS = 3000;
const SHELL_MS = 5000;

/** Large models on small machines think for minutes before their first word. */
const OLLAMA_TIMEOUT_MS = 30 * 60_000;

/** All of the local data fits in; left to itself the server silently drops most of them. */
const OLLAMA_GENERATION_OPTIONS = { num_ctx: 16_384 };

export async function getLocalLlmStatus(): Promise<LocalLlmStatus> {
  try {
    const { models } = await requestJson('ollama', '/api/tags', {
      timeoutMs: PROBE_MS,
      patience: () => null,
    });
    const executablePath = commonExecutable();
    return { installed: true, running: true, executablePath, models: modelsIn(models) };
  } catch {
    // Whatever the reason, nobody can chat with it.
    const executablePath = commonExecutable() ?? (await executableOfShell());
    return { installed: executablePath !== null, running: false, executablePath, models: [] };
  }
}

const modelsIn = (listed: unknown): LocalLlmModel[] =>
  asArray(listed)
    .map(fieldsOf)
    .flatMap(({ name, model, size }) => {
      const known = trimmedText(name) ?? trimmedText(model);
      return known ? [{ name: known, size: typeof size === 'number' ? size : null }] : [];
    })
    .sort((one, other) => one.name.localeCompare(other.name));

const EXECUTABLES: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: [
    '/opt/homebrew/bin/ollama',
    '/usr/local/bin/ollama',
    '/Applications/Ollama.app/Contents/Resources/ollama',
  ],
  win32: [path.join(process.env.LOCALAPPDATA ?? '', 'Programs', 'Ollama', 'ollama.exe')],
};

function commonExecutable(): string | null {
  const places = EXECUTABLES[process.platform] ?? [
    '/usr/local/bin/ollama',
    '/usr/bin/ollama',
    path.join(homedir(), '.local', 'bin', 'ollama'),
  ];
  return places.find((place) => existsSync(place)) ?? null;
}

async function executableOfShell(): Promise<string | null> {
  const isWindows = process.platform === 'win32';
  const [file, args] = isWindows
    ? ['where.exe', ['ollama']]
    : [userShell(process.env).file, ['-lc', 'command -v ollama']];
  const found = await run(file, args, { timeout: SHELL_MS }).catch(() => null);
  return found?.stdout.trim().split(/\r?\n/)[0]?.trim() || null;
}

// Chat

type ModelMessage = { role: 'system' | 'user' | 'assistant'; content: string };

const THINK = ['<think>', '</think>'] as const;

/** Without the reasoning, which a model doesn't want to read again. */
export const withoutReasoning = (content: string): string =>
  content.replace(/<think>[\s\S]*?(<\/think>|$)/, '').trim();

/** The server answers with the model's first word, which `fetch` waits for no longer than five minutes. */
function post(address: string, body: object, signal: AbortSignal): Promise<IncomingMessage> {
  const { request } = address.startsWith('https:') ? https : http;
  const headers = { 'content-type': 'application/json' };
  return new Promise((resolve, reject) => {
    request(address, { method: 'POST', headers, signal }, resolve)
      .on('error', reject)
      .end(JSON.stringify(body));
  });
}

/** Completes with the whole answer; the reasoning stands between its marks. */
export async function callOllamaChatStream(
  model: string,
  messages: readonly ModelMessage[],
  onDelta: (piece: string) => void,
): Promise<string> {
  const signal = AbortSignal.timeout(OLLAMA_TIMEOUT_MS);
  let answer = '';
  const add = (piece: string) => {
    answer += piece;
    onDelta(piece);
  };
  try {
    const asked = { model, messages, stream: true, options: OLLAMA_GENERATION_OPTIONS };
    const reply = await post(`${serviceAddress('ollama')}/api/chat`, asked, signal);
    if (reply.statusCode !== 200) throw refusal(await text(reply), reply.statusCode ?? null);
    let isThinking = false;
    for await (const line of linesOf(reply.setEncoding('utf8'))) {
      const { error, message } = parseRecord(line) ?? {};
      if (error) throw refusal(line, null);
      const { thinking, content } = fieldsOf(message);
      if (typeof thinking === 'string' && thinking) {
        add(isThinking ? thinking : THINK[0] + thinking);
        isThinking = true;
      }
      if (typeof content === 'string' && content) {
        add(isThinking ? THINK[1] + content : content);
        isThinking = false;
      }
    }
  } catch (error) {
    throw error instanceof ServiceError ? error : lostConnection(signal.aborted, error);
  }
  if (!withoutReasoning(answer)) throw new Error('Ollama returned an empty response.');
  return answer.trim();
}

async function* linesOf(pieces: AsyncIterable<string>): AsyncGenerator<string> {
  let rest = '';
  for await (const piece of pieces) {
    const lines = (rest + piece).split('\n');
    rest = lines.pop() ?? '';
    yield* lines;
  }
  yield rest;
}

function refusal(text: string, status: number | null): ServiceError {
  const sentence = trimmedText(parseRecord(text)?.error) ?? `Ollama request failed (${status}).`;
  return new ServiceError('Ollama', status, 'REFUSED', sentence, { kind: 'rejected' });
}

function lostConnection(isTooLate: boolean, cause: unknown): ServiceError {
  const [kind, sentence] = isTooLate
    ? (['timeout', 'The model took too long to answer. Try a smaller one.'] as const)
    : (['unreachable', 'Ollama is not running. Start Ollama and try again.'] as const);
  return new ServiceError('Ollama', null, kind.toUpperCase(), sentence, { kind, cause });
}
