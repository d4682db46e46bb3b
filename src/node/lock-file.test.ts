import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { takeLock, waitForLock } from './lock-file.ts';

function newFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'lock-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test.each([
  ['empty', ''],
  ['short', 'x'],
  ['full of zeros', '\0'.repeat(8192)],
  ['damaged', 'no database '.repeat(700)],
])('a lock whose file is %s has one holder at a time', (_, content) => {
  const file = path.join(newFolder(), 'instance.lock');
  writeFileSync(file, content);
  const release = takeLock(file);
  expect(release).not.toBeNull();
  expect(takeLock(file)).toBeNull();
  release?.();
  takeLock(file)?.();
});

test('a clock that is set meanwhile ends no wait', async () => {
  const file = path.join(newFolder(), 'instance.lock');
  const release = takeLock(file);
  const waiting = waitForLock(file, 5000);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  setTimeout(() => release?.(), 150);
  const taken = await waiting;
  expect(taken).not.toBeNull();
  taken?.();
});
