/**
 * The account of the made-up company's owner, made once a day for each set of apps: every instance gets a
 * copy, with keys and addresses of its own.
 */

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { cp, mkdir, readdir, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { isoDaysAgo } from '#common/days.ts';
import { loadServiceSchema } from '#local-service/schema.ts';
import { configuredHostedService } from '#main/account/hosted-service.ts';
import { waitForLock } from '#node/lock-file.ts';
import { checksum } from '#server/database/migrations.ts';
import type { OutsideServices } from '../demo/outside-services.ts';
import { fillOwnerAccount } from '../demo/owner-account.ts';

const root = path.resolve(import.meta.dirname, '..');
const ACCOUNTS = path.join(root, '.cache', 'accounts');
/** Of an instance. */
const FOLDERS = { home: 'HOME', 'user-data': 'ORVANTA_USER_DATA' } as const;

/** Making one takes long while every processor is busy. */
const PATIENCE_MS = 240_000;

export async function copyOwnerAccount(
  outside: OutsideServices,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  const isNew = !existsSync(environment.ORVANTA_USER_DATA ?? '');
  // A hosted service keeps the account itself.
  if (!isNew || configuredHostedService(environment)) {
    return fillOwnerAccount(outside, environment);
  }
  const account = await accountOfToday(outside, environment);
  for (const [folder, variable] of Object.entries(FOLDERS)) {
    await cp(path.join(account, folder), environment[variable] ?? '', { recursive: true });
  }
  await fillOwnerAccount(outside, environment, { isMade: true });
}

async function accountOfToday(
  outside: OutsideServices,
  environment: NodeJS.ProcessEnv,
): Promise<string> {
  const today = isoDaysAgo(0);
  const folder = path.join(ACCOUNTS, `${today}-${stateOf(outside)}`);
  if (existsSync(folder)) return folder;
  const release = await waitForLock(`${folder}.lock`, PATIENCE_MS);
  if (!release) throw new Error(`${folder} is being made by another process, and not done yet.`);
  try {
    if (existsSync(folder)) return folder;
    const draft = `${folder}.new`;
    await rm(draft, { recursive: true, force: true });
    await mkdir(path.join(draft, 'home'), { recursive: true });
    const places = Object.entries(FOLDERS).map(([name, variable]) => [
      variable,
      path.join(draft, name),
    ]);
    await fillOwnerAccount(outside, { ...environment, ...Object.fromEntries(places) });
    // The port of its service: each instance finds its own.
    await rm(path.join(draft, 'user-data', 'local-service', 'settings.json'));
    await rename(draft, folder);
    await removeOlderThan(isoDaysAgo(1));
    return folder;
  } finally {
    release();
  }
}

/** Changes with the apps, with what fills the account, and with the tables that hold it. */
function stateOf({ company }: OutsideServices): string {
  const demo = path.join(root, 'demo');
  const sources = readdirSync(demo, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.ts'))
    .map((file) => readFileSync(path.join(demo, file), 'utf8'));
  const schema = loadServiceSchema().map(({ sql }) => sql);
  return checksum([JSON.stringify(company.apps), ...sources, ...schema].join('\n'));
}

async function removeOlderThan(day: string): Promise<void> {
  for (const name of await readdir(ACCOUNTS)) {
    if (name < day) await rm(path.join(ACCOUNTS, name), { recursive: true, force: true });
  }
}
