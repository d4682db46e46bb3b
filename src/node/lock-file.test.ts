import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { takeLock } from './lock-file.ts';

test.each([
  ['empty', ''],
  ['short', 'x'],
  ['full of zeros', '\0'.repeat(8192)],
  ['damaged', 'no database '.repeat(700)],
])('a lock whose file is %s has one holder at a time', (_, content) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'lock-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'instance.lock');
  writeFileSync(file, content);
  const release = takeLock(file);
  expect(release).not.toBeNull();
  expect(takeLock(file)).toBeNull();
  release?.();
  takeLock(file)?.();
});
