/** Where a Postgres server's programs lie on this machine. */

import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';

const PACKAGED = '/usr/lib/postgresql';

/** The folder of the server's programs, or null on a machine without one. */
export function serverPrograms(): string | null {
  const packaged = existsSync(PACKAGED)
    ? readdirSync(PACKAGED).map((version) => path.join(PACKAGED, version, 'bin'))
    : [];
  const folders = [...(process.env.PATH ?? '').split(path.delimiter), ...packaged];
  return folders.find((folder) => existsSync(path.join(folder, 'initdb'))) ?? null;
}
