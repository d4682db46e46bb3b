/** Programs of the system that the project calls, installed where they are missing. */

import { serverPrograms } from '#server/database/server-programs.ts';
import { findBrowser, findProgram } from '#shell/browser-program.ts';
import { installSystemPackages, type SystemPackage } from './system-packages.mjs';

type Program = { isThere: () => boolean; from: SystemPackage };

const BROWSER: Program = {
  isThere: () => findBrowser() !== null,
  from: {
    apt: 'chromium chromium-sandbox xdg-utils',
    dnf: 'chromium xdg-utils',
    pacman: 'chromium xdg-utils',
  },
};

const POSTGRES: Program = {
  isThere: () => serverPrograms() !== null,
  from: { apt: 'postgresql', dnf: 'postgresql-server', pacman: 'postgresql' },
};

const called = (name: string, from: SystemPackage): Program => ({
  isThere: () => findProgram(name) !== null,
  from,
});

/** Cuts the videos of the studio. */
const FFMPEG = called('ffmpeg', { apt: 'ffmpeg', dnf: 'ffmpeg-free', pacman: 'ffmpeg' });

/** A screen without a monitor, what shows windows on it, and what a person does there. */
const TEST_SCREEN: Program[] = [
  called('Xvfb', { apt: 'xvfb', dnf: 'xorg-x11-server-Xvfb', pacman: 'xorg-server-xvfb' }),
  called('openbox', { apt: 'openbox', dnf: 'openbox', pacman: 'openbox' }),
  called('xdotool', { apt: 'xdotool', dnf: 'xdotool', pacman: 'xdotool' }),
  called('ps', { apt: 'procps', dnf: 'procps-ng', pacman: 'procps-ng' }),
];

export const FOR_OWNER = [BROWSER, FFMPEG];
export const FOR_TESTS = [
  ...FOR_OWNER,
  POSTGRES,
  ...(process.platform === 'linux' ? TEST_SCREEN : []),
];

export function installPrograms(programs: readonly Program[]): boolean {
  return installSystemPackages(() =>
    programs.filter((program) => !program.isThere()).map(({ from }) => from),
  );
}
