/**
 * Installs packages of the system: as root, or where `sudo` asks for no password. Plain JavaScript
 * without dependencies, because the project's own Node.js may be what needs them.
 */

import { spawnSync } from 'node:child_process';
import process from 'node:process';

/**
 * The names of one package under each package manager, or of several with blanks between them.
 * @typedef {{ apt: string, dnf: string, pacman: string }} SystemPackage
 */

/** @type {{ program: string, names: keyof SystemPackage, commands: string[][] }[]} */
const MANAGERS = [
  {
    program: 'apt-get',
    names: 'apt',
    // A new machine has no lists of packages yet.
    commands: [
      ['update', '-qq'],
      ['install', '-qq', '--no-install-recommends'],
    ],
  },
  { program: 'dnf', names: 'dnf', commands: [['install', '-q', '-y']] },
  { program: 'pacman', names: 'pacman', commands: [['-S', '--noconfirm']] },
];

/**
 * Tries to install the packages that are missing, and says which ones are missing still.
 * @param {() => SystemPackage[]} missing
 * @returns {boolean} whether everything is there
 */
export function installSystemPackages(missing) {
  if (missing().length === 0) return true;
  const manager = MANAGERS.find(({ program }) => answers(program, '--version'));
  const names = () => missing().flatMap((one) => one[manager?.names ?? 'apt'].split(' '));
  const isRoot = process.getuid?.() === 0;
  if (manager && (isRoot || answers('sudo', '-n', 'true'))) {
    const wanted = names();
    console.log(`Installing ${wanted.join(', ')}…`);
    for (const command of manager.commands) {
      const isLast = command === manager.commands.at(-1);
      const call = [manager.program, ...command, ...(isLast ? wanted : [])];
      if (!isRoot) call.unshift('sudo', '-n');
      const { status, stderr } = spawnSync(call[0] ?? '', call.slice(1), {
        encoding: 'utf8',
        env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      });
      if (status !== 0) console.error(stderr);
    }
  }
  const left = names();
  if (left.length > 0) console.error(`Please install what is missing here: ${left.join(', ')}.`);
  return left.length === 0;
}

/** @param {string} program @param {string[]} args */
function answers(program, ...args) {
  return spawnSync(program, args, { stdio: 'ignore' }).status === 0;
}
