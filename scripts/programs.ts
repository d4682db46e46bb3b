/** Programs of the system that the project calls, installed where they are missing. */

import { findBrowser, findProgram } from '#shell/browser-program.ts';
import { installSystemPackages, type SystemPackage } from './system-packages.mjs';

type Program = { isThere: () => boolean; from: SystemPackage };

const BROWSER: Program = {
  isThere: () => findBrowser() !== null,
  from: { apt: 'chromium', dnf: 'chromium', pacman: 'chromium' },
};

const called = (name: string, from: SystemPackage): Program => ({
  isThere: () => findProgram(name) !== null,
  from,
});

/** A screen without a monitor, what shows windows on it, and what a person does there. */
const TEST_SCREEN: Program[] = [
  called('Xvfb', { apt: 'xvfb', dnf: 'xorg-x11-server-Xvfb', pacman: 'xorg-server-xvfb' }),
  called('openbox', { apt: 'openbox', dnf: 'openbox', pacman: 'openbox' }),
  called('xdotool', { apt: 'xdotool', dnf: 'xdotool', pacman: 'xdotool' }),
  called('ps', { apt: 'procps', dnf: 'procps-ng', pacman: 'procps-ng' }),
];

export const FOR_WINDOWS = [BROWSER];
export const FOR_TESTS = process.platform === 'linux' ? [BROWSER, ...TEST_SCREEN] : [BROWSER];

export function installPrograms(programs: readonly Program[]): boolean {
  return installSystemPackages(() =>
    programs.filter((program) => !program.isThere()).map(({ from }) => from),
  );
}
