/**
 * An agency with 60 apps and years of figures against one with 8: what a start, every page and the co-founder's
 * import take. Processor time and bytes, which a busy machine changes least.
 */

import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { sumOf } from '#common/figures.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import { createLargeCompany, fillLargeCompany } from '../demo/large-company.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { fillOwnerAccount } from '../demo/owner-account.ts';
import { type Instance, instanceEnvironment, startInstance } from '../e2e/harness.ts';
import type { Figure } from '../scripts/bench.ts';
import type { Held } from './watch/held.ts';
import { type Asked, type BridgeRequest, heldBy, visitPages } from './watch/pages.ts';

const SIZES = [8, 60];
const KEPT_FOLDER = path.resolve(import.meta.dirname, '../.cache/bench');

export default async function largeCompany(): Promise<Figure[]> {
  const folders = new Map<number, string>();
  for (const apps of SIZES) folders.set(apps, await companyFolder(apps));
  const figures = [await startRatio([...folders.values()])];
  for (const [apps, folder] of folders) {
    if (apps === Math.max(...SIZES)) figures.push(...(await pages(folder, apps)));
    figures.push(importOfNothingNew(folder, apps));
  }
  return figures;
}

async function start(folder: string, environment = {}): Promise<Instance> {
  const instance = await startInstance({ folder, environment });
  await instance.page.getByText('Your apps').waitFor({ timeout: 60_000 });
  return instance;
}

const STARTS = 3;

/** In turn, and the quickest of each: two starts of the same company differ by more than the limit allows. */
async function startRatio(folders: readonly string[]): Promise<Figure> {
  const times = folders.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < STARTS; round += 1) {
    for (const [place, folder] of folders.entries()) {
      const instance = await start(folder);
      times[place] = Math.min(times[place] ?? 0, processorTime(instance));
      await instance.stop();
    }
  }
  const [small = Number.NaN, large = Number.NaN] = times;
  const name = `start with ${SIZES[1]} apps, against ${SIZES[0]}`;
  return { name, value: large / small, unit: 'times', limit: 1.1 };
}

const outsideOf = (apps: number) => ({ company: createLargeCompany(apps), customersPerProject: 5 });

/** Made once a week, since later its newest figures would be too old for the screens, or once it is made otherwise. */
async function companyFolder(apps: number): Promise<string> {
  const folder = path.join(KEPT_FOLDER, `${apps}-apps`);
  const filled = path.join(folder, 'filled');
  const recipe = readFileSync(
    path.resolve(import.meta.dirname, '../demo/large-company.ts'),
    'utf8',
  );
  const isNew =
    Date.now() - (statSync(filled, { throwIfNoEntry: false })?.mtimeMs ?? 0) < 7 * DAY_MS;
  if (isNew && readFileSync(filled, 'utf8') === recipe) return folder;
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const outside = await startOutsideServices(outsideOf(apps));
  const environment = await instanceEnvironment(folder, { outside });
  await fillOwnerAccount(outside, environment, { hasStudio: true, hasAdNetworks: true });
  await fillLargeCompany(outside.company, environment);
  await outside.close();
  writeFileSync(filled, recipe);
  return folder;
}

/** Of the main process since it began, in ms. */
function processorTime({ process: { pid } }: Instance): number {
  const times = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
  return (Number(times[11]) + Number(times[12])) * 10;
}

/** There are some two hundred: the window's lists may have changed so that their pages aren't found. */
const FEWEST_PAGES = 180;

/** In bytes. A network tells its thousands of ads so many at a time, and none of these answers holds up others. */
const SMALL_PART = 50_000;

const LIMITS = { ms: 20, MB: 1, nodes: 3000 };

/** Every page, with all that its owner's keys lead to. Told are those over a limit, or else the one nearest to it. */
async function pages(folder: string, apps: number): Promise<Figure[]> {
  const outside = await startOutsideServices(outsideOf(apps));
  const environment = await instanceEnvironment(folder, { outside });
  await fillOwnerAccount(outside, environment, { isMade: true });
  const instance = await start(folder, {
    ...(outside.variables as Record<string, string>),
    NODE_OPTIONS: `--import=${path.resolve(import.meta.dirname, 'watch/held.ts')}`,
  });
  try {
    const figures: Figure[] = [];
    const add = (name: string, value: number, unit: keyof typeof LIMITS) =>
      figures.push({ name, value, unit, limit: LIMITS[unit] });
    const seen = await visitPages(instance);
    if (seen.length < FEWEST_PAGES) throw new Error(`Only ${seen.length} pages were found.`);
    for (const { name, nodes, asked, held } of seen) {
      const sizes = asked.toSorted((one, other) => other.bytes - one.bytes);
      const large = sizes.filter(({ bytes }, place) => place === 0 || bytes > SMALL_PART);
      add(name, nodes, 'nodes');
      add(`${name}: ${sizes[0]?.name}`, sumOf(large.map(({ bytes }) => bytes)) / 1e6, 'MB');
      const long = held.filter(({ ms }) => ms > LIMITS.ms);
      if (long.length === 0) add(name, Math.max(0, ...held.map(({ ms }) => ms)), 'ms');
      for (const one of long) {
        const names = new Set(asked.filter(isDuring(one)).map((request) => request.name));
        add(`${name}, the first time: ${[...names].join(', ') || 'unasked'}`, one.ms, 'ms');
      }
      for (const [what, request] of readsDuring(asked, long)) {
        add(`${name}: ${what}`, await heldBy(instance, request), 'ms');
      }
    }
    return Object.keys(LIMITS).flatMap((unit) => {
      const [worst, ...others] = figures
        .filter((figure) => figure.unit === unit)
        .sort((one, other) => other.value - one.value);
      return worst ? [worst, ...others.filter(({ value, limit }) => value > limit)] : [];
    });
  } finally {
    await instance.stop();
    await outside.close();
  }
}

/** Under way while the main process was busy; one of each kind. */
function readsDuring(asked: readonly Asked[], held: readonly Held[]): Map<string, BridgeRequest> {
  const reads = new Map<string, BridgeRequest>();
  for (const one of asked) {
    const { name, request } = one;
    const isRead = (fieldsOf(request?.args[0]).method ?? 'GET') === 'GET';
    if (request && isRead && held.some((busy) => isDuring(busy)(one))) reads.set(name, request);
  }
  return reads;
}

const isDuring =
  ({ ms, at }: Held) =>
  ({ from, to }: Asked) =>
    from <= at && to >= at - ms;

/** The second import of a process that has just begun, as before its first answer. */
function importOfNothingNew(folder: string, apps: number): Figure {
  const program = `
    const { readdirSync } = await import('node:fs');
    const { openEmbeddedDatabase } = await import('#server/database/local-database.ts');
    const { loadLocalSchema } = await import('#server/database/migrations.ts');
    const { beginImport } = await import('#worker/connector-import.ts');
    const [folder] = process.argv.slice(1);
    const store = folder + '/home/.orvanta/';
    const files = readdirSync(store).filter((name) => name.endsWith('.db')).map((name) => store + name);
    const owner = { userId: '00000000-0000-4000-8000-000000000001', email: 'maya@lanternrow.example' };
    const { db } = await openEmbeddedDatabase(folder + '/import', loadLocalSchema());
    await (await beginImport(db, files, owner)).finish();
    const before = process.cpuUsage();
    await (await beginImport(db, files, owner)).finish();
    const { user, system } = process.cpuUsage(before);
    console.log((user + system) / 1e6);
    await db.close();
    process.exit();`;
  const options = ['--input-type=module', '-e', program, folder];
  const cwd = path.resolve(import.meta.dirname, '..');
  const value = Number(execFileSync(process.execPath, options, { cwd, encoding: 'utf8' }));
  return { name: `import of nothing new, ${apps} apps`, value, unit: 's', limit: 1 };
}
