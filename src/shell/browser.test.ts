import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startBrowser } from './browser.ts';

test.skipIf(process.platform === 'win32')('a browser that hangs is ended, and named', async () => {
  const profileFolder = mkdtempSync(path.join(tmpdir(), 'orvanta-browser-'));
  onTestFinished(() => rmSync(profileFolder, { recursive: true, force: true }));
  const program = path.join(profileFolder, 'hangs');
  writeFileSync(program, '#!/bin/sh\nsleep 600 & wait\n', { mode: 0o755 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const started = startBrowser(
    { program, profileFolder, port: 9, cookie: {} },
    { path: '/', width: 800, height: 600 },
  );
  const failure = expect(started).rejects.toThrow(`The browser ${program} does not start`);
  await vi.advanceTimersByTimeAsync(60_000);
  await failure;
});
