/** The user's own shell, and its environment without what starting this application added to it. */

import { userInfo } from 'node:os';
import path from 'node:path';

const ROOT = path.resolve(import.meta.dirname, '..', '..');

export function userShell(environment: NodeJS.ProcessEnv): { file: string; args: string[] } {
  if (process.platform === 'win32') return { file: 'powershell.exe', args: [] };
  const isMac = process.platform === 'darwin';
  const file = environment.SHELL || userInfo().shell || (isMac ? '/bin/zsh' : '/bin/sh');
  // On macOS the search path is set up for login shells alone.
  return { file, args: isMac ? ['-l'] : [] };
}

/** Set by npm for what it runs, beside its variables that begin with its name. */
const OF_NPM = ['INIT_CWD', 'NODE', 'COLOR'];
const OF_RUNTIME = ['NODE_OPTIONS', 'NODE_COMPILE_CACHE'];

export function shellEnvironment(environment: NodeJS.ProcessEnv): Record<string, string> {
  const added = new Set([...OF_RUNTIME, ...(environment.npm_execpath ? OF_NPM : [])]);
  const own = Object.entries(environment).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined && !/^(npm_|ORVANTA_)/.test(entry[0]) && !added.has(entry[0]),
  );
  return {
    ...Object.fromEntries(own),
    ...(environment.PATH && { PATH: withoutOurPrograms(environment.PATH) }),
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
  };
}

/** npm puts the program folders of this one and of every folder above first, and one of its own. */
function withoutOurPrograms(searchPath: string): string {
  const isOurs = (folder: string) => {
    const holder = path.resolve(folder, '..', '..');
    const isProgramFolder = folder.endsWith(path.join('node_modules', '.bin'));
    const isAbove = !path.relative(holder, ROOT).startsWith('..');
    return (isProgramFolder && isAbove) || path.basename(folder) === 'node-gyp-bin';
  };
  const folders = searchPath.split(path.delimiter);
  return folders.filter((folder) => !isOurs(folder)).join(path.delimiter);
}
