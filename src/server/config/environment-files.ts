/** Variables kept in files of the working folder. */

import { readFileSync } from 'node:fs';
import path from 'node:path';

/**
 * Adds the files' variables to `environment`. `.env` only fills gaps; `.env.local`, and then the
 * file of the `APP_ENV` in force, replace what is set.
 */
export function loadEnvironmentFiles(folder: string, environment: NodeJS.ProcessEnv): void {
  for (const [name, value] of Object.entries(readVariables(folder, '.env'))) {
    environment[name] ??= value;
  }
  Object.assign(environment, readVariables(folder, '.env.local'));
  const stage = environment.APP_ENV?.trim();
  if (stage) Object.assign(environment, readVariables(folder, `.env.${stage}.local`));
}

function readVariables(folder: string, file: string): NodeJS.Dict<string> {
  try {
    const text = readFileSync(path.join(folder, file), 'utf8');
    // An import would load all of the module's parts, and the window waits for this file.
    return process.getBuiltinModule('node:util').parseEnv(text);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw error;
  }
}
