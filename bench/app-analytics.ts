/** How long it takes from the click on an app to its drawn chart, with a year of data in the store. */

import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createCompany } from '../demo/company.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { appStoreRows } from '../demo/synced-figures.ts';
import { instanceEnvironment, startInstance } from '../e2e/harness.ts';
import type { Figure } from '../scripts/bench.ts';

const company = createCompany({ apps: 8, countries: 60, days: 365 });

export default async function appAnalytics(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  // A sync brings fewer days. The rows are written by another process, since a store's folder is settled
  // when its module loads.
  const env = await instanceEnvironment(folder, {});
  const filling = spawnSync(process.execPath, [import.meta.filename], { env, encoding: 'utf8' });
  if (filling.status !== 0) throw new Error(filling.stderr);

  const outside = await startOutsideServices({ company, customersPerProject: 1 });
  const { page, stop } = await startInstance({ folder, outside });
  const names = company.apps.map((app) => app.name);
  await page.getByRole('button', { name: names[0] }).waitFor();
  // Nobody clicks within the moment in which the window loads the rest of its code.
  await page.waitForLoadState('networkidle');
  const open = (name: string | undefined) =>
    page.evaluate(async (wanted) => {
      const chart = () => document.querySelector('main svg[role="img"]');
      const before = chart();
      const start = performance.now();
      document.querySelector<HTMLElement>(`aside [aria-label="${wanted}"]`)?.click();
      while (!chart() || chart() === before) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    }, name);
  const first = await open(names[0]);
  await page.getByRole('radio', { name: '1Y' }).click();
  const others: number[] = [];
  for (const name of names.slice(1)) others.push(await open(name));
  const median = others.sort((a, b) => a - b)[others.length >> 1] ?? Number.NaN;
  await stop();
  await outside.close();
  rmSync(folder, { recursive: true });
  return [
    { name: "an app's analytics, the first one opened", value: first, unit: 'ms', limit: 300 },
    { name: "a year of an app's analytics, median", value: median, unit: 'ms', limit: 200 },
  ];
}

async function fill(): Promise<void> {
  const store = await import('../src/main/datasets/app-store-connect/rows.ts');
  const { closeConnectorStore } = await import('#main/databases/connector-store.ts');
  const { daily, countries, visits } = appStoreRows(company);
  store.replaceAscMetricsForDates(company.days, daily, countries);
  store.replaceAscAnalyticsForDates(company.days, visits, visits);
  closeConnectorStore();
}

if (import.meta.main) await fill();
