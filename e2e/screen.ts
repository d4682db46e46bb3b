/** What tests see: the parts of a page, and a screen for real windows on machines without one. */

import { spawn, spawnSync } from 'node:child_process';
import type { Readable } from 'node:stream';
import type { Locator, Page } from 'playwright-core';
import { findProgram } from '#shell/browser-program.ts';

/** Asks for the page at each use: an instance that starts anew has another. */
export function partsOf(page: () => Page) {
  const main = () => page().getByRole('main');
  const button = (name: string | RegExp, within: Page | Locator = page()) =>
    within.getByRole('button', { name, exact: typeof name === 'string' });
  /** Opens a page of the co-founder. */
  const section = (name: string) =>
    main().getByRole('navigation', { name: 'Co-founder' }).getByRole('button', { name }).click();
  return { main, button, section };
}

export type Screen = { display: string; end: () => void };

/** The set-up of `npm test` installs these. */
export const canShowWindows =
  process.platform === 'linux' && ['Xvfb', 'openbox', 'xdotool'].every(findProgram);

/** Starts a virtual screen of its own on the first free number, with a window manager. */
export async function openScreen(): Promise<Screen> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', reject);
    (server.stdio[3] as Readable).once('data', (text) => resolve(String(text).trim()));
  });
  const display = `:${number}`;
  spawn('openbox', { env: { ...process.env, DISPLAY: display }, stdio: 'ignore' });
  return { display, end: () => server.kill() };
}

/** Does what a person does with keyboard, mouse and eyes. */
export function act({ display }: Screen, ...action: string[]): string {
  const environment = { ...process.env, DISPLAY: display };
  return spawnSync('xdotool', action, { env: environment, encoding: 'utf8' }).stdout.trim();
}

/** The ids of the windows with this title that aren't minimised. */
export function windowsTitled(title: string, screen: Screen): string[] {
  const found = act(screen, 'search', '--onlyvisible', '--name', `^${title}$`);
  return found.split('\n').filter((id) => id);
}

/** Closes the window with its keyboard shortcut. */
export function closeWindow(id: string, screen: Screen): void {
  act(screen, 'windowactivate', '--sync', id, 'key', 'ctrl+w');
}
