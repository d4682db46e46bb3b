/**
 * The made-up model server as a program, which the owner's machine has under the name `ollama`:
 * `ollama serve` runs it, and `ollama pull NAME` adds a model.
 */

import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { type HttpBindings, serve } from '@hono/node-server';
import { addressVariables } from '#node/service-addresses.ts';
import { freePort } from './free-port.ts';
import { createOllama } from './ollama.ts';

/** Where the server will answer once somebody starts it. */
export async function placeOfOllama(): Promise<Record<string, string>> {
  return addressVariables({ ollama: `http://127.0.0.1:${await freePort()}` });
}

/** Puts the program where people without the rights of an administrator install it. */
export function installOllama({ HOME = '', ORVANTA_URL_OLLAMA = '' }: NodeJS.ProcessEnv): void {
  const file = path.join(HOME, '.local', 'bin', 'ollama');
  mkdirSync(path.dirname(file), { recursive: true });
  const command = `'${process.execPath}' '${import.meta.filename}' "$@"`;
  writeFileSync(file, `#!/bin/sh\nOLLAMA_HOST='${ORVANTA_URL_OLLAMA}' exec ${command}\n`);
  chmodSync(file, 0o755);
}

const MODELS_FILE = path.join(homedir(), '.ollama', 'models.json');

function savedModels(): string[] {
  try {
    return JSON.parse(readFileSync(MODELS_FILE, 'utf8'));
  } catch {
    return [];
  }
}

function startServer(address: string): void {
  const { ollama, app } = createOllama({ models: savedModels(), firstWordMs: 600, paceMs: 40 });
  serve({
    fetch: (request, bindings) => {
      console.log(`${request.method} ${new URL(request.url).pathname}`);
      return app.fetch(request, bindings as HttpBindings);
    },
    hostname: '127.0.0.1',
    port: Number(new URL(address).port),
  });
  console.log(`Listening on ${address}`);
  process.on('exit', () => {
    mkdirSync(path.dirname(MODELS_FILE), { recursive: true });
    writeFileSync(MODELS_FILE, JSON.stringify(ollama.models));
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => process.exit());
}

async function pull(address: string, model: string): Promise<void> {
  const answer = await fetch(`${address}/api/pull`, {
    method: 'POST',
    body: JSON.stringify({ model }),
  });
  for await (const piece of answer.body ?? []) {
    for (const [, status] of Buffer.from(piece)
      .toString()
      .matchAll(/"status":"([^"]+)"/g)) {
      console.log(status);
    }
  }
}

if (import.meta.main) {
  const [command, model = ''] = process.argv.slice(2);
  const address = process.env.OLLAMA_HOST ?? '';
  if (command === 'serve') startServer(address);
  else if (command === 'pull') await pull(address, model);
  else console.log('Usage: ollama serve | ollama pull MODEL');
}
