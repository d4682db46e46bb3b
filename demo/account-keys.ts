/** The keys that services hand out for an account: a demo that starts again still takes those of its first time. */

import { createPrivateKey, generateKeyPairSync, type KeyObject, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';

type AccountKey = { clientId: string; keyId: string; privateKey: KeyObject };

let folder: string | null = null;

/** Before the services start. Otherwise each start has keys of its own. */
export function keepAccountKeys(at: string): void {
  mkdirSync(at, { recursive: true });
  folder = at;
}

const pemOf = (key: KeyObject): string => key.export({ type: 'pkcs8', format: 'pem' }).toString();

/** As Apple makes them. */
const makeEcKey = () => generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey;

export function accountKey(account: string, make = makeEcKey): AccountKey {
  const file = folder && path.join(folder, `${account}.json`);
  if (file && existsSync(file)) {
    const kept = JSON.parse(readFileSync(file, 'utf8'));
    return { ...kept, privateKey: createPrivateKey(kept.privateKey) };
  }
  const key = { clientId: randomUUID(), keyId: randomUUID(), privateKey: make() };
  if (file) writeFileSync(file, JSON.stringify({ ...key, privateKey: pemOf(key.privateKey) }));
  return key;
}
