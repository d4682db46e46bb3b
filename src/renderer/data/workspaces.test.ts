import { beforeEach, expect, test, vi } from 'vitest';
import { ACTIVE_WORKSPACE_KEY } from '#bridge/hosted-service.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { migrateLegacyAuthStorage } from './auth-storage.ts';
import {
  forgetWorkspaces,
  listWorkspaces,
  loadWorkspaces,
  resolveOwner,
  restoreWorkspaces,
  switchWorkspace,
  useWorkspaceStore,
} from './workspaces.ts';

const { client, clear } = await testDatabase('hosted');

/** The main process's auth storage. */
const stored = new Map<string, string>();
const desktop = {
  hostedService: { databaseUrl: 'https://project.database.test' },
  authStorageGet: async (key: string) => stored.get(key) ?? null,
  authStorageSet: async (key: string, value: string | null) => {
    if (value === null) stored.delete(key);
    else stored.set(key, value);
  },
};
vi.stubGlobal('window', { orvantaDesktop: desktop });

const ME = crypto.randomUUID();
const ANNA = crypto.randomUUID();
const BEN = crypto.randomUUID();

async function workspace(name: string, owner: string, appScope: string[] | null = null) {
  const row = { name, owner_user_id: owner, owner_email: `${name.toLowerCase()}@test.dev` };
  const { data } = await client.from('workspaces').insert(row).select('id').single();
  const seat = { workspace_id: data.id, user_id: ME, role: 'editor', app_scope: appScope };
  await client.from('workspace_members').insert(seat);
  return data.id;
}

beforeEach(async () => {
  await clear();
  stored.clear();
  await forgetWorkspaces();
});

test('the own workspace comes first and is never limited, the others follow by name', async () => {
  const apps = [crypto.randomUUID()];
  await workspace('Beta', ANNA, apps);
  await workspace('alpha', BEN);
  await workspace('Zeta', ME, apps);
  const listed = await listWorkspaces(client, ME);
  expect(listed.map(({ name, isOwn, appScope }) => [name, isOwn, appScope])).toEqual([
    ['Zeta', true, null],
    ['alpha', false, null],
    ['Beta', false, apps],
  ]);
});

test('the chosen workspace decides whose data show, also after a restart', async () => {
  await workspace('Mine', ME);
  const shared = await workspace('Shared', ANNA);
  const owner = () => resolveOwner(useWorkspaceStore.getState(), ME, 'me@test.dev').ownerUserId;

  expect(owner()).toBe(ME);
  await loadWorkspaces(client, ME);
  expect(owner()).toBe(ME);
  await switchWorkspace(shared);
  expect(owner()).toBe(ANNA);
  expect(stored.get(ACTIVE_WORKSPACE_KEY)).toBe(shared);

  useWorkspaceStore.setState({ workspaces: [], active: null, loadedForUserId: null });
  await restoreWorkspaces(BEN);
  expect(owner()).toBe(ME);
  await restoreWorkspaces(ME);
  expect(owner()).toBe(ANNA);

  await client.from('workspace_members').delete().eq('workspace_id', shared);
  await loadWorkspaces(client, ME);
  expect(owner()).toBe(ME);
  expect(stored.get(ACTIVE_WORKSPACE_KEY)).not.toBe(shared);
});

test('a switch while the list is read again holds, for the page and for the main process', async () => {
  const mine = await workspace('Mine', ME);
  const shared = await workspace('Shared', ANNA);
  await loadWorkspaces(client, ME);
  vi.spyOn(desktop, 'authStorageSet').mockImplementationOnce(async (key, value) => {
    stored.set(key, String(value));
    await new Promise((resolve) => setImmediate(resolve));
  });
  let switching: Promise<void> | undefined;
  vi.spyOn(desktop, 'authStorageGet').mockImplementationOnce(async () => {
    switching = switchWorkspace(shared);
    return mine;
  });
  await loadWorkspaces(client, ME);
  await switching;
  expect(useWorkspaceStore.getState().active?.id).toBe(shared);
  expect(stored.get(ACTIVE_WORKSPACE_KEY)).toBe(shared);
});

test('an older session moves over once and never replaces what is there', async () => {
  const page = new Map([
    ['sb-project-auth-token', 'old session'],
    ['sb-project-auth-token-code-verifier', 'old verifier'],
    ['sb-project-auth-token-user', ''],
    ['theme', 'dark'],
  ]);
  vi.stubGlobal('localStorage', {
    get length() {
      return page.size;
    },
    key: (index: number) => [...page.keys()][index] ?? null,
    getItem: (key: string) => page.get(key) ?? null,
  });
  stored.set('sb-project-auth-token', 'newer session');
  await migrateLegacyAuthStorage();
  expect(stored.get('sb-project-auth-token')).toBe('newer session');
  expect(stored.get('sb-project-auth-token-code-verifier')).toBe('old verifier');
  expect(stored.has('theme') || stored.has('sb-project-auth-token-user')).toBe(false);

  stored.delete('sb-project-auth-token');
  await migrateLegacyAuthStorage();
  expect(stored.has('sb-project-auth-token')).toBe(false);
});
