/** A screen for tests that need real windows, on machines without one. */

import { spawn, spawnSync } from 'node:child_process';
import type { Readable } from 'node:stream';

export type Screen = { display: string; end: () => void };

export const canShowWindows =
  process.platform === 'linux' &&
  !spawnSync('Xvfb', ['-help']).error &&
  !spawnSync('xdotool').error;

/** Starts a virtual screen of its own on the first free number. */
export async function openScreen(): Promise<Screen> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', reject);
    (server.stdio[3] as Readable).once('data', (text) => resolve(String(text).trim()));
  });
  return { display: `:${number}`, end: () => server.kill() };
}

/** The ids of the windows with this title. */
export function windowsTitled(title: string, { display }: Screen): string[] {
  const found = spawnSync('xdotool', ['search', '--name', `^${title}$`], {
    env: { ...process.env, DISPLAY: display },
    encoding: 'utf8',
  });
  return found.stdout.split('\n').filter((id) => id);
}

/** Closes the window with its keyboard shortcut. */
export function closeWindow(id: string, { display }: Screen): void {
  spawnSync('xdotool', ['windowfocus', id, 'key', 'ctrl+w'], {
    env: { ...process.env, DISPLAY: display },
  });
}
