/**
 * What the auth client of the pages remembers, its session above all. It lies encrypted in the
 * user-data folder, with the key in the system's keychain, so it outlasts the page and its address.
 */

import path from 'node:path';
import { parseRecord } from '#common/parse-record.ts';
import { installationSecret } from '#main/secrets/provider-secrets.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { userDataFolder } from '#node/folders.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';
import { seal, unseal } from '#node/sealed-text.ts';

export type AuthStorage = {
  authStorageGet: (key: string) => Promise<string | null>;
  /** Null removes the entry. */
  authStorageSet: (key: string, value: string | null) => Promise<void>;
};

type OpenStorage = { sealKey: Buffer; entries: Map<string, string> };

const SEALED_AS = 'auth-storage';

export function createAuthStorage(
  file = path.join(userDataFolder(), 'auth-storage.sealed'),
): AuthStorage {
  let opening: Promise<OpenStorage> | null = null;

  /** A keychain that doesn't answer now may do so at the next call. */
  function open(): Promise<OpenStorage> {
    opening ??= read(file).catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  }

  return {
    authStorageGet: async (key) => (await open()).entries.get(key) ?? null,
    authStorageSet: async (key, value) => {
      const { sealKey, entries } = await open();
      if (value === null) entries.delete(key);
      else entries.set(key, value);
      const text = JSON.stringify(Object.fromEntries(entries));
      writePrivateFile(file, seal(sealKey, text, SEALED_AS));
    },
  };
}

async function read(file: string): Promise<OpenStorage> {
  const sealKey = Buffer.from(await installationSecret('auth_storage', 'key', 'base64'), 'base64');
  const sealed = readPrivateFile(file);
  const stored = sealed === null ? {} : unsealRecord(sealKey, sealed);
  if (!stored) {
    keepDamagedFile(
      file,
      (copy) =>
        `Your saved sign-in could not be read and is kept as ${copy}: please sign in again.`,
    );
  }
  return { sealKey, entries: new Map(Object.entries(stored ?? {}) as [string, string][]) };
}

function unsealRecord(key: Buffer, sealed: string) {
  try {
    return parseRecord(unseal(key, sealed, SEALED_AS));
  } catch {
    // Cut off, changed, or sealed with a key that the keychain has lost.
    return null;
  }
}
