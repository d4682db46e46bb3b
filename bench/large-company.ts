/**
 * An agency with 60 apps and years of figures against one with 8: what a start, the screens with the most rows
 * and the co-founder's import take. Processor time and bytes, which a busy machine changes least.
 */

import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { DAY_MS } from '#common/times.ts';
import { createLargeCompany, fillLargeCompany, LONG_CHAT } from '../demo/large-company.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { fillOwnerAccount } from '../demo/owner-account.ts';
import { type Instance, instanceEnvironment, startInstance } from '../e2e/harness.ts';
import type { Figure } from '../scripts/bench.ts';

const SIZES = [8, 60];
const KEPT_FOLDER = path.resolve(import.meta.dirname, '../.cache/bench');

export default async function largeCompany(): Promise<Figure[]> {
  const folders = new Map<number, string>();
  for (const apps of SIZES) folders.set(apps, await companyFolder(apps));
  const figures = [await startRatio([...folders.values()])];
  for (const [apps, folder] of folders) {
    const instance = await start(folder);
    try {
      figures.push(...(await requests(instance, apps)), ...(await screens(instance, apps)));
    } finally {
      await instance.stop();
    }
    figures.push(importOfNothingNew(folder, apps));
  }
  return figures;
}

async function start(folder: string): Promise<Instance> {
  const instance = await startInstance({ folder });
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

/** Made once a week: later its newest figures would be too old for the screens. */
async function companyFolder(apps: number): Promise<string> {
  const folder = path.join(KEPT_FOLDER, `${apps}-apps`);
  const filled = path.join(folder, 'filled');
  const madeAt = statSync(filled, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (Date.now() - madeAt < 7 * DAY_MS) return folder;
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const company = createLargeCompany(apps);
  const outside = await startOutsideServices({ company, customersPerProject: 5 });
  const environment = await instanceEnvironment(folder, { outside });
  await fillOwnerAccount(outside, environment);
  await fillLargeCompany(company, environment);
  await outside.close();
  writeFileSync(filled, '');
  return folder;
}

/** Of the main process since it began, in ms. */
function processorTime({ process: { pid } }: Instance): number {
  const times = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
  return (Number(times[11]) + Number(times[12])) * 10;
}

const ROUNDS = 10;
/** The quickest counts: what a start leaves behind, such as the check of the store, goes on beside the others. */
const SERIES = 3;

/** What the main process does for one request, and how much it sends. */
async function requests(instance: Instance, apps: number): Promise<Figure[]> {
  const asked = {
    'search terms of 28 days': () =>
      instance.call('getKeywordIntelligence', { level: 'search_term', days: 28 }),
    'what customers paid in a year': () => instance.call('getRevenueCatRevenue', { days: 365 }),
    'subscriptions of a year': () => instance.call('getAscSubscriptions', { days: 365 }),
    'tracked keywords': () => instance.call('getKeywordRankData'),
    'the overview': () => instance.call('getDesktopOverview'),
  };
  const figures: Figure[] = [];
  for (const [name, ask] of Object.entries(asked)) {
    const bytes = JSON.stringify(await ask()).length;
    const times: number[] = [];
    for (let series = 0; series < SERIES; series += 1) {
      const before = processorTime(instance);
      for (let round = 0; round < ROUNDS; round += 1) await ask();
      times.push((processorTime(instance) - before) / ROUNDS);
    }
    const value = Math.min(...times);
    const title = `${name}, ${apps} apps`;
    figures.push({ name: title, value, unit: 'ms', limit: 20 });
    figures.push({ name: title, value: bytes / 1e6, unit: 'MB', limit: 1 });
  }
  return figures;
}

/** By their buttons, with a part that each draws once it has its data. */
const SCREENS: Record<string, (page: Page) => Locator> = {
  Overview: (page) => page.getByRole('columnheader', { name: 'Category' }),
  'Local Keyword': (page) => page.getByRole('columnheader', { name: 'Pool' }),
  'Apple Search Ads': (page) => page.getByRole('columnheader', { name: 'Spend' }),
  [LONG_CHAT]: (page) => page.getByRole('list', { name: 'Conversation' }).getByRole('listitem'),
};

async function screens({ page }: Instance, apps: number): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const [name, part] of Object.entries(SCREENS)) {
    if (name === LONG_CHAT) await page.getByRole('button', { name: 'Local Chat' }).first().click();
    await page.getByRole('button', { name }).first().click();
    await part(page).first().waitFor({ timeout: 60_000 });
    const value = await page.locator('main *').count();
    figures.push({ name: `${name}, ${apps} apps`, value, unit: 'nodes', limit: 3000 });
  }
  return figures;
}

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
