/**
 * Loads what pages may ask for before they do, a module at a time. All that a first request needs at once would
 * hold up the window.
 */

import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';

/** Of this application's own modules, those too that are loaded only on their first use. */
const IMPORTS =
  /^(?:import|export) (?!type\b)[^'"]*?from '([#.][^']+)'|\bimport\('([#.][^']+)'\)/gm;

export async function loadAhead(
  module: string,
  known: Set<string> = new Set<string>(),
): Promise<void> {
  if (known.has(module)) return;
  known.add(module);
  // A small file of the system's cache: to wait for it would take longer than to read it.
  const source = readFileSync(new URL(module), 'utf8');
  for (const [, always, onFirstUse = ''] of source.matchAll(IMPORTS)) {
    const name = always ?? onFirstUse;
    const needed = name.startsWith('#') ? import.meta.resolve(name) : new URL(name, module).href;
    await loadAhead(needed, known);
  }
  // Whoever waits has its turn in between.
  await setImmediate();
  await import(module);
}

const FORMATS = `
  new Intl.NumberFormat('en-US').format(0);
  new Intl.DateTimeFormat('en-US').format(0);
  new Intl.DisplayNames('en', { type: 'region' }).of('DE');`;

/** What the first of them looks up takes 25 ms, and all threads of a process have it from then on. */
export async function prepareFormats(): Promise<void> {
  await once(new Worker(FORMATS, { eval: true, execArgv: [], env: {} }), 'exit');
}
