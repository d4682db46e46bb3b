import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { BridgeServer } from './bridge-server.ts';
import { createDesktop } from './desktop.ts';

test.runIf(process.platform === 'linux')(
  'a desktop that opens no links leaves them to the browser that draws the window',
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-desktop-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const program = (name: string, script: string) => {
      const file = path.join(folder, name);
      writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
      return file;
    };
    program('xdg-open', 'exit 4');
    const opened = path.join(folder, 'opened');
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    vi.stubEnv('DISPLAY', ':0');
    vi.stubEnv('ORVANTA_DISPLAY', '');
    vi.stubEnv('ORVANTA_BROWSER', program('browser', `echo "$@" > '${opened}'`));

    const { openLink } = createDesktop({} as BridgeServer);
    await openLink('https://orvanta.example/a?b=c&d');
    expect(readFileSync(opened, 'utf8')).toMatch(/ https:\/\/orvanta\.example\/a\?b=c&d\n$/);
    await expect(openLink('mailto:a@b.example')).rejects.toThrow('could not open mailto:');
  },
);
