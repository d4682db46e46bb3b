/**
 * Loads what pages may ask for before they do, a module at a time. All that a first request needs at once would
 * hold up the window.
 */

import { readFile } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';

/** Of this application's own modules, those too that are loaded only on their first use. */
const IMPORTS =
  /^(?:import|export) (?!type\b)[^'"]*?from '([#.][^']+)'|\bimport\('([#.][^']+)'\)/gm;

/** Whoever waits has its turn in between. */
const PAUSE_MS = 5;

export async function loadAhead(
  module: string,
  known: Set<string> = new Set<string>(),
): Promise<void> {
  if (known.has(module)) return;
  known.add(module);
  const source = await readFile(new URL(module), 'utf8');
  for (const [, always, onFirstUse = ''] of source.matchAll(IMPORTS)) {
    const name = always ?? onFirstUse;
    const needed = name.startsWith('#') ? import.meta.resolve(name) : new URL(name, module).href;
    await loadAhead(needed, known);
  }
  await wait(PAUSE_MS);
  await import(module);
}
