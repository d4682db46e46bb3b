/** Files that only their owner may read, written whole or not at all. */

import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isoDay } from '#common/days.ts';

/** Replaces the file in one step: a reader, or a crash, sees the old content or the new. */
export function writePrivateFile(file: string, content: string): void {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const draft = `${file}.${randomUUID()}.tmp`;
  try {
    writeFileSync(draft, content, { flag: 'wx', mode: 0o600, flush: true });
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/** The file's text, or null when it doesn't exist. */
export function readPrivateFile(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** The name under which something damaged is kept. */
export function damagedName(name: string, now: Date = new Date()): string {
  return `${name}.damaged-${isoDay(now)}`;
}

/**
 * Moves a damaged file out of the way under its name and today's date, so that nothing overwrites
 * what may still be rescued. Returns the new path.
 */
export function setDamagedFileAside(file: string, now: Date = new Date()): string {
  const base = damagedName(file, now);
  let target = base;
  for (let count = 2; existsSync(target); count += 1) target = `${base}-${count}`;
  renameSync(file, target);
  return target;
}
