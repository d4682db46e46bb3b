import { beforeEach, expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { signedInBy, webApi } from './web-api.ts';

const { client, clear } = await testDatabase('hosted');
const [maya, max] = [
  '00000000-0000-4000-8000-000000000001',
  '00000000-0000-4000-8000-000000000002',
];
const api = webApi(
  signedInBy(async (token) => {
    const id = { maya, max }[token];
    return id ? { id, email: `${token}@example.com` } : null;
  }),
);

beforeEach(async () => {
  await clear();
  await client.from('user_apps').insert([
    { user_id: maya, app_id: 7, store_app_id: '7', app_name: 'Tidewatch' },
    { user_id: maya, app_id: 4711, store_app_id: 'com.tide', platform: 'android' },
  ]);
});

async function call(
  method: string,
  path: string,
  body?: object,
  token = 'maya',
  workspace: Record<string, string> = {},
) {
  const response = await api.request(path, {
    method,
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json', ...workspace },
    ...(body && { body: JSON.stringify(body) }),
  });
  const { data, error } = await response.json();
  return error ? response.status : data;
}

test('an app’s lists are its owner’s alone', async () => {
  expect(await call('GET', '/user/apps', undefined, 'nobody')).toBe(401);
  expect(await call('GET', '/user/apps', undefined, 'max')).toEqual([]);
  expect(await call('GET', '/user/apps/7/keywords', undefined, 'max')).toBe(404);

  const keywords = '/user/apps/7/keywords';
  const added = await call('POST', keywords, { keyword: ' Tide Charts', country: 'DE' });
  expect(added).toMatchObject({ alreadyTracked: false });
  const again = await call('POST', keywords, { keyword: 'tide charts', country: 'de' });
  expect(again).toMatchObject({ alreadyTracked: true });
  const { data } = await client.from('user_apps').select('id').eq('app_id', 7).single();
  const place = { keyword: 'tide charts', country: 'de', rank: 4, rank_change_7d: 2 };
  await client.from('app_keyword_rankings').insert({ ...place, user_app_id: data?.id });
  const [tracked] = await call('GET', keywords);
  expect(tracked).toMatchObject({
    ...{ keyword: 'tide charts', country: 'de', rank: 4, placesGained7d: 2 },
  });
  expect(await call('DELETE', `/user/apps/4711/keywords/${tracked.id}`)).toBe(404);
  expect(await call('DELETE', `${keywords}/${tracked.id}`)).toEqual({ removed: true });
  expect(await call('DELETE', `${keywords}/none`)).toBe(404);
  expect(await call('GET', keywords)).toEqual([]);
});

test('a member of the team reaches the apps of the own seat alone', async () => {
  const { data: apps } = await client.from('user_apps').select('id, app_id').order('app_id');
  const [seat, other] = apps.map(({ id }) => id) as [string, string];
  const { data: workspace } = await client
    .from('workspaces')
    .insert({ name: 'Tides', owner_user_id: maya, owner_email: 'maya@example.com' })
    .select('id')
    .single();
  await client
    .from('workspace_members')
    .insert({ workspace_id: workspace.id, user_id: max, role: 'editor', app_scope: [seat] });
  await client.from('reports').insert(
    [seat, other, null].map((user_app_id) => ({
      ...{ user_id: maya, user_app_id, report_type: 'aso_audit', title: 'Audit' },
    })),
  );
  const read = (path: string) =>
    call('GET', path, undefined, 'max', { 'X-Workspace-Id': workspace.id });
  expect(await read('/user/apps')).toMatchObject([{ app_id: '7' }]);
  expect(await read('/user/apps/4711/keywords')).toBe(403);
  expect(await read(`/user-apps/${other}/store-listing`)).toBe(404);
  expect(await read('/user/reports')).toMatchObject([{ user_app_id: seat }]);
  expect(await call('GET', '/user/reports')).toHaveLength(3);
});

test('a released version is closed, and the next one counts on', async () => {
  const versions = '/user/apps/com.tide/versions';
  const first = await call('POST', versions, { title: 'Tides', notes: 7 });
  expect(first).toMatchObject({ version_number: 1, title: 'Tides', notes: null });
  await client.from('app_versions').update({ status: 'released' }).eq('id', first.id);
  expect(await call('PATCH', `${versions}/${first.id}`, { title: 'Other' })).toBe(404);
  const second = await call('POST', versions, { title: 'Tides 2' });
  expect(second.version_number).toBe(2);
  expect(await call('PATCH', `${versions}/${second.id}`, { title: 'Tides 3' })).toMatchObject({
    title: 'Tides 3',
  });
});

test('movers come from stored ranks, and without any nobody can tell', async () => {
  const movers = '/keywords/movers?appId=7&country=us&days=7';
  expect(await call('GET', movers)).toBe(404);
  const ranks = [
    ['up', 9, 4],
    ['down', 2, 3],
    ['same', 5, 5],
    ['new', null, 8],
    ['gone', 6, null],
  ] as const;
  const app = { platform: 'apple', app_id: '7', country: 'us', device: 'iphone' };
  await client.from('app_store_keyword_ranks').insert(
    ranks.flatMap(([keyword, before, now]) => [
      { ...app, keyword, rank: before, scraped_at: isoDaysAgo(8) },
      { ...app, keyword, rank: now, scraped_at: isoDaysAgo(1) },
    ]),
  );
  expect(await call('GET', movers)).toMatchObject({
    topGainers: [{ keyword: 'up', previousRank: 9, currentRank: 4, rankChange: 5 }],
    topLosers: [{ keyword: 'down', rankChange: -1 }],
    newEntries: [{ keyword: 'new', previousRank: null }],
    droppedOut: [{ keyword: 'gone', previousRank: 6 }],
  });
});
