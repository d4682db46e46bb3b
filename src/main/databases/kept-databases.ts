/** Databases that this profile has had: a deleted one leaves no other trace. */

import { homedir } from 'node:os';
import path from 'node:path';
import { asArray } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { connectorFolder } from '#node/folders.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';

const LIST = path.join(connectorFolder(), 'kept-databases.json');

const keptFiles = (): string[] =>
  asArray(parseRecord(readPrivateFile(LIST) ?? '')?.files).map(String);

const write = (files: string[]) => writePrivateFile(LIST, JSON.stringify({ files }));

/** As seen from the home folder, for a profile may move to another one. Earlier versions wrote whole paths. */
function isNameOf(file: string) {
  const name = nameOf(file);
  return (one: string) => one.endsWith(name);
}

const nameOf = (file: string) => path.relative(homedir(), file);

export const wasKept = (file: string): boolean => keptFiles().some(isNameOf(file));

export function rememberKept(file: string): void {
  if (!wasKept(file)) write([...keptFiles(), nameOf(file)]);
}

/** Its loss has been told. */
export function forgetKept(file: string): void {
  const isIt = isNameOf(file);
  if (wasKept(file)) write(keptFiles().filter((one) => !isIt(one)));
}
