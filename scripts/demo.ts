/**
 * The application with the made-up company behind it: its owner is signed in, every outside service is
 * made up, and one click on each sync fills the screens. As on any owner's machine the co-founder thinks on a
 * key that the owner has saved. Its data lie in `.cache/demo`, apart from the
 * user's own; without that folder the next demo starts anew. `--hosted` puts a made-up hosted service
 * beside it; `--empty` leaves the profile as a new owner finds it; `--large` makes the company an agency
 * with 60 apps and years of figures, which takes two minutes and 3 GB the first time. Each has data of its own.
 */

import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { takeLock } from '#node/lock-file.ts';
import { activateFirstInstance } from '#shell/single-instance.ts';
import { keepAccountKeys } from '../demo/account-keys.ts';
import { createCompany } from '../demo/company.ts';
import { startHostedService } from '../demo/hosted-service.ts';
import { createLargeCompany, fillLargeCompany } from '../demo/large-company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { fillOwnerAccount } from '../demo/owner-account.ts';
import { instanceEnvironment } from '../e2e/harness.ts';
import { FOR_OWNER, installPrograms } from './programs.ts';

const root = path.resolve(import.meta.dirname, '..');
const isHosted = process.argv.includes('--hosted');
const isEmpty = process.argv.includes('--empty');
const isLarge = process.argv.includes('--large');
const folder = path.join(
  root,
  '.cache',
  ['demo', isHosted && 'hosted', isEmpty && 'empty', isLarge && 'large'].filter(Boolean).join('-'),
);

// Its studio comes with a video.
installPrograms(FOR_OWNER);
// A second demo would save keys that the services of the first one don't know.
const endDemo = takeLock(path.join(folder, 'demo.lock'));
if (endDemo) await run(endDemo);
else console.log(await activateFirstInstance(path.join(folder, 'user-data')));

async function run(end: () => void): Promise<void> {
  console.log('Preparing the made-up company…');
  keepAccountKeys(path.join(folder, 'account-keys'));
  const company = isLarge ? createLargeCompany() : createCompany();
  const outside = await startOutsideServices({
    company,
    paceMs: 30,
    hasLimits: true,
    ...(isLarge && { customersPerProject: 500 }),
    hasNoKeys: isEmpty || !isHosted,
  });
  const hosted = isHosted
    ? await startHostedService(path.join(folder, 'hosted-service'), outside)
    : null;
  const environment = await instanceEnvironment(folder, {
    outside,
    environment: { ...ownScreen(), ...hosted?.variables },
  });
  if (isEmpty) {
    console.log(['For the connections:', ...ownKeys(outside)].join('\n  '));
  } else {
    const whole = { hasStudio: true, hasModelKey: true, hasAdNetworks: isLarge };
    await fillOwnerAccount(outside, environment, whole);
  }
  const filled = path.join(folder, 'filled');
  if (isLarge && !existsSync(filled)) {
    await fillLargeCompany(company, environment);
    writeFileSync(filled, '');
  }
  console.log(['For the integrations page:', ...outside.integrationNotes].join('\n  '));
  const child = spawn(process.execPath, [path.join(root, 'scripts/start.ts')], {
    cwd: folder,
    env: environment,
    stdio: 'inherit',
  });
  // The terminal sends Ctrl-C to the application as well; its services only have to outlive it.
  process.on('SIGINT', () => undefined);
  process.on('SIGTERM', () => child.kill('SIGTERM'));
  child.on('exit', async (code) => {
    await hosted?.close();
    end();
    process.exit(code ?? 1);
  });
}

/** What a new owner has got from the services' websites, their key files among it. */
function ownKeys({ secrets, revenueCatKeys, models }: OutsideServices): string[] {
  const keys = path.join(folder, 'keys');
  mkdirSync(keys, { recursive: true });
  const accounts = secrets.map(({ provider, secretKind, value, metadata = {} }) => {
    const fields = Object.entries(metadata).map(([name, field]) => `${name} ${field}`);
    if (!value.includes('\n') && !value.startsWith('{')) return [provider, value, ...fields];
    // Apple names the file after the key.
    const name = secretKind === 'private_key' ? `AuthKey_${metadata.keyId}.p8` : `${provider}.json`;
    const file = path.join(keys, name);
    writeFileSync(file, value);
    return [provider, ...fields, file];
  });
  return [...accounts, ['revenuecat', ...revenueCatKeys], ['any model', models.apiKey]].map(
    ([service, ...values]) => `${service}: ${values.join(', ')}`,
  );
}

/** What leads to the user's screen and tray, although the home folder is another. */
function ownScreen(): Record<string, string> {
  const { DBUS_SESSION_BUS_ADDRESS, ORVANTA_DISPLAY = '', XAUTHORITY } = process.env;
  return {
    ORVANTA_DISPLAY,
    XAUTHORITY: XAUTHORITY ?? path.join(homedir(), '.Xauthority'),
    ...(DBUS_SESSION_BUS_ADDRESS && { DBUS_SESSION_BUS_ADDRESS }),
  };
}
