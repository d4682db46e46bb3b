/** Databases that there have been on this machine: a deleted one leaves no other trace. */

import path from 'node:path';
import { asArray } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { connectorFolder } from '#node/folders.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';

const LIST = path.join(connectorFolder(), 'kept-databases.json');

const keptFiles = (): unknown[] => asArray(parseRecord(readPrivateFile(LIST) ?? '')?.files);

const write = (files: unknown[]) => writePrivateFile(LIST, JSON.stringify({ files }));

export const wasKept = (file: string): boolean => keptFiles().includes(file);

export function rememberKept(file: string): void {
  const files = keptFiles();
  if (!files.includes(file)) write([...files, file]);
}

/** Its loss has been told. */
export function forgetKept(file: string): void {
  const files = keptFiles();
  if (files.includes(file)) write(files.filter((one) => one !== file));
}
