/** What the shell asks of the rest of the desktop: opening links, showing files, copying texts. */

import { spawn } from 'node:child_process';
import path from 'node:path';
import { SHELL_CHANNELS } from '#bridge/wire.ts';
import type { BridgeServer } from './bridge-server.ts';
import { hasDisplay } from './browser-launch.ts';
import { findBrowser, sandboxArguments } from './browser-program.ts';

export type Desktop = {
  /** Opens the address in the user's browser. The caller has checked where it leads. */
  openLink: (url: string) => Promise<void>;
  showFile: (file: string) => Promise<void>;
  copyText: (text: string) => void;
};

export function createDesktop(bridge: BridgeServer): Desktop {
  return {
    openLink: async (url) => {
      if (hasDisplay()) return open(url).catch(() => openInFoundBrowser(url));
      const page = bridge.activePage();
      if (!page) throw new Error(`Open ${url} in your browser.`);
      page.push(SHELL_CHANNELS.openTab, url);
    },
    showFile: async (file) => {
      if (!hasDisplay()) throw new Error(`There is no file manager here. The file is ${file}`);
      if (process.platform === 'darwin') return run('open', ['-R', file]);
      // The Explorer answers 1 also when it has shown the file.
      if (process.platform === 'win32') return run('explorer.exe', [`/select,${file}`], [0, 1]);
      return open(path.dirname(file));
    },
    copyText: (text) => bridge.activePage()?.push(SHELL_CHANNELS.copy, text),
  };
}

function open(target: string): Promise<void> {
  if (process.platform === 'darwin') return run('open', [target]);
  if (process.platform === 'win32') return run('rundll32', ['url.dll,FileProtocolHandler', target]);
  return run('xdg-open', [target]);
}

/** For desktops that have no browser set for links, or one that doesn't start for this user. */
async function openInFoundBrowser(url: string): Promise<void> {
  const browser = /^https?:/.test(url) ? findBrowser() : null;
  if (!browser) throw new Error(`The system could not open ${url}`);
  const options = ['--no-first-run', '--no-default-browser-check', ...sandboxArguments()];
  return run(browser, [...options, url]);
}

/** Openers that stay with what they opened count as having worked. */
const OPENED_MS = 3000;

function run(program: string, programArguments: string[], good = [0]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, programArguments, { stdio: 'ignore', detached: true });
    const target = programArguments.at(-1);
    const fail = () => reject(new Error(`The system could not open ${target}`));
    child.once('error', fail);
    child.once('exit', (code) => (good.includes(code ?? 1) ? resolve() : fail()));
    setTimeout(resolve, OPENED_MS).unref();
    child.unref();
  });
}
