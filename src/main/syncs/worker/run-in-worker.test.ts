import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createCompany } from '../../../../demo/company.ts';
import { type GooglePlayService, startGooglePlay } from '../../../../demo/google-play.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'sync-worker-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'sync-worker-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

const vitals = { provider: 'google_play', capability: 'vitals' };
let google: GooglePlayService;
let runSyncInWorker: typeof import('./run-in-worker.ts').runSyncInWorker;

beforeAll(async () => {
  google = await startGooglePlay(createCompany({ days: 20 }));
  for (const [name, value] of Object.entries(google.variables)) vi.stubEnv(name, value);
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT } = await import(
    '#main/databases/connector-store.ts'
  );
  const blob = { googlePlay: { serviceAccountJson: google.serviceAccountJson } };
  const text = Buffer.from(JSON.stringify(blob)).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
  ({ runSyncInWorker } = await import('./run-in-worker.ts'));
});
afterAll(() => google.close());

/** Processes that this one has started and that still run. */
const workers = () =>
  execFileSync('ps', ['-o', 'pid=,comm=', '--ppid', String(process.pid)], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes('orvanta-sync'))
    .map((line) => Number.parseInt(line, 10));

/** Starts a sync that gets no answer, and waits until it asks. */
async function hangingSync(signal: AbortSignal) {
  google.requests.length = 0;
  google.fail({ delayMs: 60_000 });
  const sync = runSyncInWorker(vitals, signal);
  await expect.poll(() => google.requests.length, { timeout: 10_000 }).toBeGreaterThan(0);
  const [worker] = workers();
  if (!worker) throw new Error('no worker runs');
  return { sync, worker };
}

test('a sync runs in its own process, which is gone afterwards', async () => {
  const summary = await runSyncInWorker(vitals, new AbortController().signal);
  expect(summary).toEqual({
    status: 'success',
    rowsImported: 19,
    message: 'Synced the vitals of 1 app.',
    failures: [],
  });
  await expect.poll(workers).toEqual([]);
});

test('a pair without a sync gets a refusal', async () => {
  const reviews = { provider: 'app_store_connect', capability: 'reviews' };
  expect(await runSyncInWorker(reviews, new AbortController().signal)).toMatchObject({
    status: 'error',
    message: 'This version cannot sync App Store Connect Reviews.',
  });
});

test('a killed worker ends the sync at once', async () => {
  const { sync, worker } = await hangingSync(new AbortController().signal);
  process.kill(worker, 'SIGKILL');
  expect(await sync).toMatchObject({
    status: 'error',
    message: expect.stringMatching(/^Sync worker exited .+ please sync again\.$/),
  });
});

test('a worker that hangs is ended when the sync is stopped', async () => {
  const cancellation = new AbortController();
  const { sync, worker } = await hangingSync(cancellation.signal);
  // Frozen, it can't even end by itself.
  process.kill(worker, 'SIGSTOP');
  cancellation.abort();
  expect(await sync).toMatchObject({ message: 'Sync was stopped before it finished.' });
  await expect.poll(workers, { timeout: 10_000 }).toEqual([]);
  expect(await runSyncInWorker(vitals, cancellation.signal)).toMatchObject({ status: 'error' });
});
