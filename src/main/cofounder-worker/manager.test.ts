import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';

// Workers start slowly on a busy machine.
vi.setConfig({ testTimeout: 60_000 });

const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-cofounder-'));
vi.stubEnv('HOME', folder);
vi.stubEnv('ORVANTA_USER_DATA', folder);
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
vi.stubEnv('OPENAI_API_KEY', 'platform-key');
vi.stubEnv('ORVANTA_URL_OPENAI', 'http://openai.test');
vi.stubEnv('SOMETHING_ELSE', 'private');

const { createCofounderLocalManager } = await import('./manager.ts');
const { takeNotices } = await import('#node/notices.ts');
const { appStoreDb } = await import('#main/datasets/app-store-connect/tables.ts');

const openManager = (defaultMode: 'cloud' | 'local' = 'cloud') =>
  createCofounderLocalManager({
    hostedService: {
      webApi: 'http://web.test/api',
      databaseUrl: 'http://database.test',
      databaseKey: '',
      isLocal: true,
    },
    defaultMode,
    onJob: () => undefined,
    syncConnectors: async () => ({ results: [] }),
    answers: {
      storeAccounts: async () => [],
      storeConnections: async () => [],
      accessToken: async () => '',
      hasAnalytics: async () => false,
      ugcPersonas: async () => null,
      ugcClips: async () => [],
      ugcInsertClip: async () => Promise.reject(new Error('There is no studio.')),
      ugcRenderClip: async () => undefined,
      analytics: async () => ({ ok: false, status: 503, data: null }),
      coreApi: async () => ({ ok: false, status: 503, data: null }),
      seo: async () => ({}),
    },
  });
type Manager = ReturnType<typeof openManager>;

const managers: Manager[] = [];
function open(): Manager {
  const manager = openManager();
  managers.push(manager);
  return manager;
}
afterEach(async () => {
  for (const manager of managers.splice(0)) await manager.stop();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const tokenOf = (n: number) => {
  const claims = { sub: `00000000-0000-4000-8000-00000000000${n}`, email: `User${n}@example.com` };
  return `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;
};

const preferences = (manager: Manager, user = 1, body?: object) =>
  manager.request({
    method: body ? 'PUT' : 'GET',
    path: 'cofounder/preferences',
    accessToken: tokenOf(user),
    apiBase: 'api',
    body,
  });

const workers = () =>
  execFileSync('ps', ['-o', 'pid=,comm=', '--ppid', String(process.pid)], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes('orvanta-cofound'))
    .map((line) => Number.parseInt(line, 10));

test.each([
  ['cofounder', 'api', true],
  ['/cofounder/ask', 'api', true],
  ['cofounder?a=1', 'api', true],
  ['/cofounder-notes', 'api', false],
  ['/cofounders', 'api', false],
  ['/cofounder', 'web', false],
  ['/workflows/run', 'web', true],
  ['/workflows', 'api', false],
] as const)('%s of the %s API is answered here: %s', async (place, apiBase, isLocal) => {
  const manager = open();
  const method = apiBase === 'web' ? 'POST' : 'GET';
  const request = { method, path: place, accessToken: '', apiBase };
  await manager.update({ mode: 'local' });
  expect(manager.handles(request)).toBe(isLocal);
  // The co-founder here would write into its own user's settings.
  expect(manager.handles({ ...request, isOthersWorkspace: true })).toBe(false);
  await manager.update({ mode: 'cloud' });
  expect(manager.handles(request)).toBe(false);
  await expect(preferences(manager)).rejects.toThrow('set to run in the cloud');
});

test('a worker starts with the first call, and again when it was killed', async () => {
  const manager = open();
  await manager.update({ mode: 'local' });
  expect(workers()).toEqual([]);
  const answers = await Promise.all([
    preferences(manager, 1, { timezone: 'Europe/Berlin' }),
    preferences(manager),
  ]);
  expect(answers).toMatchObject([{ ok: true, status: 200 }, { ok: true }]);
  const [worker, ...others] = workers();
  expect(others).toEqual([]);
  const environment = execFileSync('ps', ['eww', '-p', String(worker)], { encoding: 'utf8' });
  expect(environment).toContain('OPENAI_API_KEY=platform-key');
  expect(environment).toContain('ORVANTA_URL_OPENAI=');
  expect(environment).not.toMatch(/SOMETHING_ELSE|ORVANTA_USER_DATA|SECRET/);

  process.kill(worker ?? 0, 'SIGSTOP');
  const cutOff = preferences(manager);
  process.kill(worker ?? 0, 'SIGKILL');
  await expect(cutOff).rejects.toThrow('stopped before it answered. Please try again.');
  await expect.poll(async () => (await manager.status()).running).toBe(false);
  expect((await preferences(manager)).data).toMatchObject({ data: { timezone: 'Europe/Berlin' } });
  expect(workers()).not.toEqual([worker]);

  // Nobody may call before the next brief is due.
  process.kill(workers()[0] ?? 0, 'SIGKILL');
  await expect.poll(async () => (await manager.status()).running).toBe(false);
  await expect
    .poll(async () => (await manager.status()).running, { timeout: 40_000, interval: 200 })
    .toBe(true);
});

test('the owner, the apps and the figures are taken over, new ones too', async () => {
  const manager = open();
  await manager.update({ mode: 'local' });
  const store = appStoreDb();
  const addDay = (day: string) =>
    store.exec(`insert into asc_daily_metrics (app_apple_id, metric_date) values ('7', '${day}')`);
  addDay('2026-01-01');
  await manager.importAgain();
  expect(await manager.status()).toMatchObject({ running: false, lastImport: null });

  await manager.seed(tokenOf(1), { fullName: 'Ida', apps: [] });
  expect(await manager.importConnector(tokenOf(1))).toEqual({ rows: 1, tables: 1 });
  addDay('2026-01-02');
  await manager.importAgain();
  expect(await manager.status()).toMatchObject({
    running: true,
    error: null,
    migrations: { failed: 0 },
    lastImport: { rows: 2 },
    lastSeedAt: expect.any(String),
  });

  // A question waits until they are whole, also when a worker starts for it.
  const ask = () =>
    manager.request({
      method: 'POST',
      path: '/cofounder/ask',
      accessToken: tokenOf(1),
      apiBase: 'api',
    });
  addDay('2026-01-03');
  manager.importAgain();
  expect(await ask()).toMatchObject({ status: 400 });
  expect(await manager.status()).toMatchObject({ lastImport: { rows: 3 } });
  await manager.stop();
  addDay('2026-01-04');
  await manager.importAgain();
  expect(await ask()).toMatchObject({ status: 400 });
  expect(await manager.status()).toMatchObject({ lastImport: { rows: 4 } });
  const broken = manager.seed(tokenOf(1), { fullName: null, apps: [{ id: 'no uuid' }] });
  await expect(broken).rejects.toThrow(/uuid/);
});

test('a damaged database waits for the user, who begins a new one, and a missing one is told', async () => {
  const manager = open();
  await manager.update({ mode: 'local' });
  await preferences(manager, 1, { timezone: 'Asia/Tokyo' });
  await manager.stop();
  const { dataDir } = await manager.status();
  writeFileSync(path.join(dataDir, 'global', 'pg_control'), 'cut off');
  await expect(preferences(manager)).rejects.toThrow("database is damaged, so it can't start");
  expect(await manager.status()).toMatchObject({ isDamaged: true });

  await manager.replaceDamagedDatabase();
  expect((await preferences(manager)).data).toEqual({ data: null });
  expect(await manager.status()).toMatchObject({ isDamaged: false, error: null });
  expect(readdirSync(path.dirname(dataDir)).join()).toContain('database.damaged-');

  await manager.stop();
  takeNotices();
  rmSync(dataDir, { recursive: true });
  await preferences(manager);
  expect(takeNotices()).toEqual([expect.stringMatching(/database is missing, so it begins anew/)]);
});

test('another user, other settings or an end never leave two workers', async () => {
  const manager = open();
  await manager.update({ mode: 'local' });
  let most = 0;
  const watch = setInterval(() => {
    most = Math.max(most, workers().length);
  }, 50);
  await preferences(manager, 1, { timezone: 'Asia/Tokyo' });
  expect((await preferences(manager, 2)).data).toEqual({ data: null });

  // Stopped in the middle of its start, and started again at once.
  await manager.update({ mode: 'cloud' });
  await manager.update({ mode: 'local' });
  const given = preferences(manager, 1);
  const stopped = expect(given).rejects.toThrow('Local co-founder stopped');
  await expect.poll(() => workers().length).toBe(1);
  manager.stop();
  await stopped;
  expect((await preferences(manager, 1)).data).toMatchObject({ data: { timezone: 'Asia/Tokyo' } });
  await manager.stop();
  clearInterval(watch);
  expect(workers()).toEqual([]);
  expect(most).toBe(1);
});

test('secrets go to the keychain, and what keeps the worker from starting is said', async () => {
  const manager = open();
  await expect(manager.update({ postgresUrl: 'mysql://x' })).rejects.toThrow('Enter a postgres://');
  await expect(manager.update({ mode: 'local', storage: 'postgres' })).rejects.toThrow(
    'Add a Postgres connection URL first.',
  );
  const postgresUrl = 'PostgreSQL://ida:hidden@127.0.0.1:1/x';
  expect(
    await manager.update({
      mode: 'local',
      storage: 'postgres',
      postgresUrl,
      orvantaApiKey: 'hidden',
    }),
  ).toMatchObject({ storage: 'postgres', postgresConfigured: true, orvantaApiKeyConfigured: true });
  await expect(preferences(manager)).rejects.toThrow('ECONNREFUSED');
  expect(await manager.status()).toMatchObject({ error: expect.stringContaining('ECONNREFUSED') });
  const files = readdirSync(folder, { encoding: 'utf8' })
    .map((name) => path.join(folder, name))
    .filter((file) => statSync(file).isFile());
  expect(files.filter((file) => readFileSync(file).includes('hidden'))).toEqual([]);

  expect(
    await manager.update({ storage: 'embedded', postgresUrl: ' ', orvantaApiKey: '' }),
  ).toMatchObject({
    postgresConfigured: false,
    orvantaApiKeyConfigured: false,
    error: null,
  });
  expect((await preferences(manager)).ok).toBe(true);
  expect(await manager.status()).toMatchObject({ error: null });
});

test.each([
  ['{"mode":"LOCAL","storage":"pg"}', 'local', 'cloud', 'embedded'],
  ['{"mode":"local","storage":"postgres"}', 'cloud', 'local', 'postgres'],
  ['damaged', 'cloud', 'cloud', 'embedded'],
  ['damaged', 'local', 'local', 'embedded'],
  [null, 'local', 'local', 'embedded'],
] as const)(
  'settings %s where %s is the default mean %s and %s',
  async (text, byDefault, mode, storage) => {
    const file = path.join(folder, 'cofounder.json');
    if (text === null) rmSync(file, { force: true });
    else writeFileSync(file, text);
    expect(await openManager(byDefault).status()).toMatchObject({ mode, storage });
  },
);
