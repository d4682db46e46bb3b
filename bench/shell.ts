/** How fast the application starts and answers, and what it takes while nothing happens. */

import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { findBrowser, sandboxArguments } from '#shell/browser-program.ts';
import { createCompany } from '../demo/company.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { instanceEnvironment, runApplication, startInstance } from '../e2e/harness.ts';
import { copyOwnerAccount } from '../e2e/owner-account.ts';
import { openScreen } from '../e2e/screen.ts';
import type { Figure } from '../scripts/bench.ts';

export default async function shell(): Promise<Figure[]> {
  return [await startUp(), ...(await atWork())];
}

const WARM_STARTS = 7;

/**
 * Until the owner sees the names of the apps. Takes turns with a window of the browser alone, which a busy
 * machine slows as much. The first starts don't count: they fill the caches, as on a machine in use.
 */
async function startUp(): Promise<Figure> {
  const screen = await openScreen();
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  const outside = await startOutsideServices({ company: createCompany() });
  await copyOwnerAccount(outside, await instanceEnvironment(folder, { outside }));
  const times: number[] = [];
  const bare: number[] = [];
  for (let count = 0; count <= WARM_STARTS; count += 1) {
    const start = performance.now();
    const application = await runApplication({
      folder,
      environment: {
        ...outside.variables,
        ...{ DISPLAY: screen.display, ORVANTA_DISPLAY: '', LOG_LEVEL: 'debug' },
      },
      until: /the page is usable/,
    });
    if (count > 0) times.push(performance.now() - start);
    await application.stop();
    const alone = await openBareWindow(path.join(folder, 'browser'), screen.display);
    if (count > 0) bare.push(alone);
  }
  screen.end();
  await outside.close();
  rmSync(folder, { recursive: true });
  const value = median(times) / median(bare);
  return {
    name: "start to the apps' names, against a bare window",
    value,
    unit: 'times',
    limit: 1.35,
  };
}

const median = (times: number[]): number =>
  times.sort((a, b) => a - b)[times.length >> 1] ?? Number.NaN;

/** In ms, until the script of an empty page runs. */
async function openBareWindow(profile: string, display: string): Promise<number> {
  const server = createServer((request, response) => {
    if (request.url === '/usable') server.emit('usable');
    response.setHeader('Content-Type', 'text/html').end("<script>fetch('/usable')</script>");
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const usable = once(server, 'usable');
  const start = performance.now();
  const browser = spawn(
    findBrowser() ?? 'chromium',
    [
      ...sandboxArguments(),
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--password-store=basic',
      `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    ],
    { env: { ...process.env, DISPLAY: display }, stdio: 'ignore' },
  );
  await usable;
  const time = performance.now() - start;
  browser.kill();
  await once(browser, 'exit');
  server.closeAllConnections();
  server.close();
  return time;
}

async function atWork(): Promise<Figure[]> {
  const instance = await startInstance();
  const times = await instance.page.evaluate(async () => {
    // Refused at once, so that only the way there and back counts.
    const address = 'x'.repeat(1000);
    const measured: number[] = [];
    for (let count = 0; count < 500; count += 1) {
      const start = performance.now();
      await window.orvantaDesktop?.openExternal(address).catch(() => undefined);
      measured.push(performance.now() - start);
    }
    return measured.sort((a, b) => a - b);
  });
  await wait(3000);
  const rss = execFileSync('ps', ['-o', 'rss=', '-p', String(instance.process.pid)], {
    encoding: 'utf8',
  });
  await instance.stop();
  return [
    { name: 'bridge round trip of 1 kB, median', value: times[250] ?? 0, unit: 'ms', limit: 1 },
    { name: 'idle main process', value: Number(rss) / 1024, unit: 'MB', limit: 150 },
  ];
}
