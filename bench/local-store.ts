/**
 * The store on the user's machine with a year of a large account: 20 apps in 60 countries, with 200,000
 * rows of search terms. How fast rows are written and screens get their payloads, and what a sync's own
 * process takes for a large report.
 */

import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { defaultInstallMetricsRow } from '#integrations/apple-ads/stored-rows.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { createCompany, SEARCH_TERMS } from '../demo/company.ts';
import { startGooglePlay } from '../demo/google-play.ts';
import { startService } from '../demo/service.ts';
import { appStoreRows } from '../demo/synced-figures.ts';
import type { Figure } from '../scripts/bench.ts';

const company = createCompany({ apps: 20, countries: 60, days: 365 });
const { firstDay: from, lastDay: to } = company;
const appDays = company.apps.flatMap((app) => company.days.map((day) => ({ app, day })));

export default async function localStore(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  const before = { ...process.env };
  // The store's folder is settled when its module loads.
  Object.assign(process.env, { HOME: folder, ORVANTA_USER_DATA: folder });
  delete process.env.DBUS_SESSION_BUS_ADDRESS;
  const { closeConnectorStore } = await import('#main/databases/connector-store.ts');
  try {
    return [...(await writing()), ...(await reading()), await workerMemory()];
  } finally {
    closeConnectorStore();
    process.env = before;
    rmSync(folder, { recursive: true });
  }
}

async function writing(): Promise<Figure[]> {
  const appStore = await import('../src/main/datasets/app-store-connect/rows.ts');
  const appleAds = await import('../src/main/datasets/apple-ads/rows.ts');
  const { daily, countries, visits } = appStoreRows(company);
  const searchTermRows = adsRows(defaultInstallMetricsRow());
  const keywordRows = searchTermRows.map(
    ({ search_term: _, match_source: _source, country_or_region: _country, ...row }) => ({
      ...row,
      match_type: 'BROAD',
      status: 'ENABLED',
    }),
  );
  const ads = {
    campaignRows: [],
    adGroupRows: [],
    countryRows: [],
    keywordRows,
    searchTermRows,
    revenue: new Map(),
  };
  appStore.replaceAscAnalyticsForDates(company.days, [], visits);

  /** Each write replaces the rows of the one before. Processor time: other programs change it least. */
  const figure = (name: string, rows: number, write: () => void): Figure => {
    const times = Array.from({ length: 4 }, () => {
      const start = process.cpuUsage();
      write();
      const { user, system } = process.cpuUsage(start);
      return (user + system) / 1000;
    });
    const value = (Math.min(...times.slice(1)) / rows) * 100_000;
    return { name: `writing 100,000 rows of ${name}`, value, unit: 'ms', limit: 1000 };
  };
  return [
    figure('sales', daily.length + countries.length, () =>
      appStore.replaceAscMetricsForDates(company.days, daily, countries),
    ),
    figure('Apple Ads', searchTermRows.length * 2, () =>
      appleAds.replaceProfitabilityCache({ from, to }, ads),
    ),
  ];
}

const TERMS_PER_DAY = 28;

function adsRows<Installs extends object>(installs: Installs) {
  return appDays.flatMap(({ app, day }) =>
    Array.from({ length: TERMS_PER_DAY }, (_, place) => {
      const term = `${SEARCH_TERMS[place % SEARCH_TERMS.length]} ${place}`;
      return {
        ...installs,
        metric_date: day,
        campaign_id: `54${app.index}`,
        campaign_name: app.name,
        ad_group_id: `54${app.index}1`,
        ad_group_name: 'Broad',
        keyword_id: `54${app.index}${place}`,
        keyword: term,
        search_term: `best ${term}`,
        match_source: 'TARGETED',
        country_or_region: company.countries[place]?.code ?? 'US',
        default_bid: 1.2,
        impressions: 300 + place,
        taps: 20,
        installs: 9,
        spend: 17.35,
        currency: 'USD',
      };
    }),
  );
}

async function reading(): Promise<Figure[]> {
  const { getAppStoreAnalyticsPayload } = await import(
    '#main/datasets/app-store-connect/analytics.ts'
  );
  const { getKeywordIntelligencePayload } = await import(
    '../src/main/datasets/apple-ads/keyword-intelligence.ts'
  );
  const figure = (name: string, read: () => unknown): Figure => {
    const times = Array.from({ length: 21 }, () => {
      const start = performance.now();
      read();
      return performance.now() - start;
    });
    const value = times.sort((a, b) => a - b)[10] ?? Number.NaN;
    return { name, value, unit: 'ms', limit: 50 };
  };
  const appId = company.apps[0]?.appleId ?? '';
  return [
    figure("an app's year of store analytics", () =>
      getAppStoreAnalyticsPayload({ appId, from, to }),
    ),
    ...(['keyword', 'search_term', 'country'] as const).map((level) =>
      figure(`28 days of Apple Ads by ${level.replace('_', ' ')}`, () =>
        getKeywordIntelligencePayload({ days: 28, level }),
      ),
    ),
  ];
}

const REPORT_BYTES = 25_000_000;
const REPORT = 'stats/store_performance/store_performance_com.lantern_202601_traffic_source.csv';

/** Of the whole process, at its highest. */
async function workerMemory(): Promise<Figure> {
  const google = await startGooglePlay(createCompany({ days: 1 }));
  const report = largeReport();
  const bucket = new Hono<{ Bindings: HttpBindings }>();
  bucket.get('/storage/v1/b/:bucket/o', (c) => {
    const isAsked = REPORT.startsWith(c.req.query('prefix') ?? '');
    return c.json({ items: isAsked ? [{ name: REPORT, generation: '1' }] : [] });
  });
  bucket.get('/storage/v1/b/:bucket/o/:object', (c) => c.body(report));
  const storage = await startService(bucket, () => ({}));
  const addresses = addressVariables({ 'google-storage': storage.address });
  Object.assign(process.env, google.variables, addresses);
  await saveAccount(google.serviceAccountJson);

  const { runSyncInWorker } = await import('#main/syncs/worker/run-in-worker.ts');
  let peak = 0;
  const watch = setInterval(() => {
    peak = Math.max(peak, memoryOfWorker());
  }, 50);
  const input = { provider: 'google_play', capability: 'reports' };
  const { status, message } = await runSyncInWorker(input, new AbortController().signal);
  clearInterval(watch);
  await Promise.all([google.close(), storage.close()]);
  if (status !== 'success') throw new Error(message);
  return { name: 'a sync with a report of 25 MB', value: peak, unit: 'MB', limit: 400 };
}

function largeReport(): Uint8Array<ArrayBuffer> {
  const lines = [
    'Date,Package name,Traffic source,Search term,Store listing acquisitions,Store listing visitors,Store listing conversion rate',
  ];
  for (let bytes = 0; bytes < REPORT_BYTES; bytes += (lines.at(-1)?.length ?? 0) + 1) {
    const day = String((lines.length % 31) + 1).padStart(2, '0');
    const term = `${SEARCH_TERMS[lines.length % SEARCH_TERMS.length]} ${lines.length}`;
    lines.push(`2026-01-${day},com.lantern,Google Play search,${term},12,90,13.33%`);
  }
  return new TextEncoder().encode(lines.join('\n'));
}

async function saveAccount(serviceAccountJson: string): Promise<void> {
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { CREDENTIALS_ACCOUNT, CREDENTIALS_SERVICE } = await import(
    '#main/databases/connector-store.ts'
  );
  const blob = JSON.stringify({ googlePlay: { serviceAccountJson, reportsBucket: 'reports' } });
  const text = Buffer.from(blob).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
}

/** In MB; 0 where the system doesn't tell, or before the process runs. */
function memoryOfWorker(): number {
  const children = execFileSync('ps', ['-o', 'pid=,comm=', '--ppid', String(process.pid)], {
    encoding: 'utf8',
  });
  const worker = /(\d+) orvanta-sync/.exec(children)?.[1];
  if (!worker) return 0;
  try {
    const status = readFileSync(`/proc/${worker}/status`, 'utf8');
    return Number(/VmHWM:\s+(\d+)/.exec(status)?.[1]) / 1024;
  } catch {
    // It has just ended.
    return 0;
  }
}
