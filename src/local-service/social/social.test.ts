import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Hono } from 'hono';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Page } from '#common/api/route.ts';
import type { SocialAccount, SocialMediaAsset, SocialPost } from '#common/social.ts';
import { errorHandler } from '#server/api/errors.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { type LinkedInService, startLinkedIn } from '../../../demo/linkedin.ts';
import { startX, type XService } from '../../../demo/x.ts';
import { connectApi } from '../connect/routes.ts';
import { startOwnWork } from '../own-work.ts';
import { failCutOffPosts, sendDuePosts } from './publishing.ts';
import { socialRoutes } from './routes.ts';

const { client, db } = await testDatabase('hosted');
const owner = 'maya@lanternrow.example';

let x: XService;
let linkedIn: LinkedInService;
let folder = '';
let api: Hono<ServerEnv>;
beforeAll(async () => {
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'a secret for the test');
  x = await startX();
  linkedIn = await startLinkedIn();
  for (const [name, value] of Object.entries({ ...x.variables, ...linkedIn.variables })) {
    vi.stubEnv(name, value);
  }
  folder = await mkdtemp(path.join(tmpdir(), 'orvanta-posts-'));
  api = new Hono<ServerEnv>()
    .use(jsonBody(10_000))
    .use(async (c, next) => {
      c.set('orvantaWebUser', { id: crypto.randomUUID(), email: c.req.header('who') ?? owner });
      c.set('workspace', { storeAppIds: null } as WorkspaceContext);
      await next();
    })
    .route('/', connectApi)
    .route('/', socialRoutes(folder))
    .onError(errorHandler);
});
afterAll(async () => {
  await Promise.all([x.close(), linkedIn.close(), rm(folder, { recursive: true })]);
});

async function call(method: string, where: string, body?: object, who = owner) {
  const reply = await api.request(where, {
    method,
    headers: { 'Content-Type': 'application/json', who },
    ...(body && { body: JSON.stringify(body) }),
  });
  const answer = await reply.json();
  return answer.error ?? (answer.meta ? answer : answer.data);
}

async function upload(bytes: number, type: string): Promise<SocialMediaAsset> {
  const body = new FormData();
  body.set('file', new File([new Uint8Array(bytes).fill(7)], 'a file', { type }));
  const reply = await api.request('/social/media/upload', { method: 'POST', body });
  const { data, error } = await reply.json();
  return error ?? data;
}

const connect = (platform: string, credentials: object): Promise<SocialAccount> =>
  call('POST', '/connect/social/accounts', { platform, credentials });

const destinationsOf = (post: SocialPost) =>
  Object.fromEntries(
    post.social_media_platform_posts.map(({ platform, status, error }) => [
      platform,
      error ?? status,
    ]),
  );

const minutesFromNow = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();

test('a post goes out to its accounts, and a second try only to those that lack it', async () => {
  expect(await connect('twitter', { ...x.keys, apiSecret: 'wrong' })).toMatchObject({
    message: expect.stringContaining("doesn't accept the keys"),
  });
  const onX = await connect('twitter', x.keys);
  const onLinkedIn = await connect('linkedin', { accessToken: linkedIn.accessToken });
  expect(onX).toMatchObject({ displayName: '@lanternrow', isActive: true });
  expect(JSON.stringify(await call('GET', '/connect/social/accounts'))).not.toContain('secret');

  expect(await upload(10, 'application/pdf')).toMatchObject({ code: 'FILE_TYPE' });
  const picture = await upload(3000, 'image/png');
  const kept = path.join(folder, picture.publicUrl.split('/').at(-1) ?? '');
  expect((await readFile(kept)).length).toBe(3000);

  linkedIn.fail({ on: '/rest/posts', status: 422 });
  const text = 'Tidewater 3.0 (out now) has a new #widget, see tidewater.example/a_b';
  const post: SocialPost = await call('POST', '/social/posts', {
    intent: 'publish',
    content: text,
    account_ids: [onX.id, onLinkedIn.id],
    media_ids: [picture.id],
  });
  expect(post).toMatchObject({ status: 'partial_failure', media_assets: [picture] });
  expect(destinationsOf(post)).toEqual({
    twitter: 'published',
    linkedin: expect.stringContaining('LinkedIn'),
  });

  const again: SocialPost = await call('POST', `/social/posts/${post.id}/publish`);
  expect(destinationsOf(again)).toEqual({ twitter: 'published', linkedin: 'published' });
  expect(x.posts).toMatchObject([{ text, media: [{ size: 3000, category: 'tweet_image' }] }]);
  expect(linkedIn.posts).toMatchObject([{ text, media: [expect.stringContaining('image')] }]);
});

test('a post whose answer was lost is the same when it is asked for again', async () => {
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const onLinkedIn = accounts.filter(({ platform }) => platform === 'linkedin');
  const input = {
    ...{ id: crypto.randomUUID(), intent: 'publish', content: 'Only once' },
    account_ids: onLinkedIn.map(({ id }) => id),
  };
  const [first, second] = [
    await call('POST', '/social/posts', input),
    await call('POST', '/social/posts', input),
  ];
  expect(second).toEqual(first);
  expect(second).toMatchObject({ id: input.id, status: 'published' });
  expect(linkedIn.posts.filter(({ text }) => text === input.content)).toHaveLength(1);
  const changed = { ...input, content: 'Changed meanwhile' };
  expect(await call('POST', '/social/posts', changed)).toMatchObject({ code: 'PUBLISHED' });
  const elsewhere = accounts.map(({ id }) => id);
  expect(elsewhere.length).toBeGreaterThan(1);
  expect(await call('POST', '/social/posts', { ...input, account_ids: elsewhere })).toMatchObject({
    code: 'PUBLISHED',
  });
  expect(await call('POST', '/social/posts', input, 'else@lanternrow.example')).toMatchObject({
    message: expect.any(String),
  });

  const planned = { ...input, id: crypto.randomUUID(), intent: 'schedule', content: 'Later' };
  for (const time of ['2099-05-04T09:00:00.000Z', '2099-05-05T09:00:00.000Z']) {
    const moved = { ...planned, scheduled_for: time };
    const { status, scheduled_for } = await call('POST', '/social/posts', moved);
    expect([status, new Date(scheduled_for).toISOString()]).toEqual(['pending', time]);
  }

  const draft = { intent: 'draft', content: 'A first try', id: crypto.randomUUID() };
  await call('POST', '/social/posts', draft);
  const finished = { ...draft, content: 'The whole of it' };
  expect(await call('POST', '/social/posts', finished)).toMatchObject({
    content: finished.content,
  });
});

test.each([
  { failure: { cut: true }, told: "It isn't known whether this went out. Look at LinkedIn first." },
  { failure: { status: 422 }, told: 'LinkedIn refused this: status 422' },
  { failure: null, told: 'LinkedIn could not be reached. Check your internet connection.' },
])('after $failure one knows whether to try again', async ({ failure, told }) => {
  if (failure) linkedIn.fail({ on: '/rest/posts', ...failure });
  else vi.stubEnv('ORVANTA_URL_LINKEDIN', 'http://127.0.0.1:2');
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const post: SocialPost = await call('POST', '/social/posts', {
    intent: 'publish',
    content: told,
    account_ids: accounts.filter(({ platform }) => platform === 'linkedin').map(({ id }) => id),
  });
  for (const [name, value] of Object.entries(linkedIn.variables)) vi.stubEnv(name, value);
  expect(destinationsOf(post)).toEqual({ linkedin: told });
});

test('a post that may be out is sent there again only where the owner says so', async () => {
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const onLinkedIn = accounts.find(({ platform }) => platform === 'linkedin');
  const publish = (id: string, body = {}) => call('POST', `/social/posts/${id}/publish`, body);
  const there = () => linkedIn.posts.filter(({ text }) => text === 'Once').length;
  linkedIn.fail({ on: '/rest/posts', cut: true });
  x.fail({ on: '/2/tweets', status: 403 });
  const input = { intent: 'publish', content: 'Once', account_ids: accounts.map(({ id }) => id) };
  const post: SocialPost = await call('POST', '/social/posts', input);
  expect(post.status).toBe('partial_failure');
  const before = there();
  const told = "It isn't known whether this went out. Look at LinkedIn first.";

  expect(destinationsOf(await publish(post.id))).toEqual({ twitter: 'published', linkedin: told });
  expect(await publish(post.id)).toMatchObject({ code: 'OUTCOME_UNKNOWN', message: told });
  expect(await call('PATCH', `/social/posts/${post.id}`, input)).toMatchObject({
    code: 'OUTCOME_UNKNOWN',
  });
  expect(there()).toBe(before);
  const again = await publish(post.id, { account_ids: [onLinkedIn?.id] });
  expect(destinationsOf(again)).toEqual({ twitter: 'published', linkedin: 'published' });
  expect(there()).toBe(before + 1);
});

test('X takes a post without saying which: nobody is told to send it again, and who finds it there says so', async () => {
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  x.fail({ on: '/2/tweets', status: 201, body: '{"data":{}}' });
  const post: SocialPost = await call('POST', '/social/posts', {
    intent: 'publish',
    content: 'Taken',
    account_ids: accounts.filter(({ platform }) => platform === 'twitter').map(({ id }) => id),
  });
  const told = "It isn't known whether this went out. Look at X first.";
  expect(destinationsOf(post)).toEqual({ twitter: told });

  const [destination] = post.social_media_platform_posts;
  const found = { account_id: destination?.account_id };
  const settled: SocialPost = await call('POST', `/social/posts/${post.id}/confirm`, found);
  expect(settled.status).toBe('published');
  expect(destinationsOf(settled)).toEqual({ twitter: 'published' });
});

test('what the database refuses to note of one account changes nothing about the other', async () => {
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  await db.exec(`alter table social_media_platform_posts add constraint refused
    check (platform <> 'linkedin' or status in ('pending', 'publishing')) not valid`);
  const sent: SocialPost = await call('POST', '/social/posts', {
    intent: 'publish',
    content: 'To both',
    account_ids: accounts.map(({ id }) => id),
  });
  await db.exec('alter table social_media_platform_posts drop constraint refused');
  expect(destinationsOf(sent)).toEqual({ twitter: 'published', linkedin: 'publishing' });
  const { status } = await call('GET', `/social/posts/${sent.id}`);
  expect(status).toBe('publishing');
  await client.from('social_media_posts').delete().eq('id', sent.id);
});

test('a video goes up in parts and is posted once it is converted', async () => {
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const video = await upload(5 * 2 ** 20, 'video/mp4');
  linkedIn.fail({ on: '/rest/posts', delayMs: 1000 });
  const sent = call('POST', '/social/posts', {
    intent: 'publish',
    content: 'See it move',
    account_ids: accounts.map(({ id }) => id),
    media_ids: [video.id],
  });
  const onTheirWay = async () =>
    (await client.from('social_media_posts').select().eq('status', 'publishing')).data;
  await vi.waitFor(async () => expect(await onTheirWay()).toHaveLength(1));
  await failCutOffPosts();
  expect(await onTheirWay()).toHaveLength(1);
  // On a busy machine the answer comes before the conversion has ended.
  const { id } = await sent;
  await vi.waitFor(
    async () =>
      expect(destinationsOf(await call('GET', `/social/posts/${id}`))).toEqual({
        twitter: 'published',
        linkedin: 'published',
      }),
    { timeout: 20_000 },
  );
  expect(x.posts.at(-1)?.media[0]?.parts).toHaveLength(2);
});

test('planned posts go out in their hour, and say so when nobody could send them', async () => {
  const [account]: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const plan = (content: string, time: string): Promise<SocialPost> =>
    call('POST', '/social/posts', {
      intent: 'schedule',
      content,
      scheduled_for: time,
      account_ids: [account?.id],
    });
  expect(await plan('Yesterday', minutesFromNow(-24 * 60))).toMatchObject({ code: 'TIME_PAST' });
  const due = await plan('In its hour', minutesFromNow(-1));
  const later = await plan('Tomorrow', minutesFromNow(24 * 60));
  const missed = await plan('Slept through', minutesFromNow(5));
  const cutOff = await plan('Cut off', minutesFromNow(5));
  const posts = client.from('social_media_posts');
  await posts.update({ scheduled_for: minutesFromNow(-61) }).eq('id', missed.id);
  await client.from('social_media_posts').update({ status: 'publishing' }).eq('id', cutOff.id);

  await failCutOffPosts();
  await sendDuePosts(folder);
  const read = (id: string): Promise<SocialPost> => call('GET', `/social/posts/${id}`);
  await vi.waitFor(async () => expect((await read(due.id)).status).toBe('published'));
  const late = { intent: 'draft', content: 'Still being written when it went out' };
  expect(await call('PATCH', `/social/posts/${due.id}`, late)).toMatchObject({ code: 'PUBLISHED' });
  expect(await read(later.id)).toMatchObject({ status: 'pending' });
  expect(destinationsOf(await read(missed.id))).toEqual({
    twitter: "Orvanta's servers were away at that time. Publish it now, or plan it anew.",
  });
  expect(destinationsOf(await read(cutOff.id))).toEqual({
    twitter: "It isn't known whether this went out. Look at X first.",
  });

  const day = `from=${minutesFromNow(-30)}&to=${minutesFromNow(30)}`;
  const { data: shown }: Page<SocialPost> = await call('GET', `/social/posts?${day}`);
  expect(shown.map(({ id }) => id)).toContain(due.id);
  expect(shown.map(({ id }) => id)).not.toContain(later.id);
  expect(shown.map(({ id }) => id)).not.toContain(missed.id);

  // As after a clock that ran ahead and was set right.
  await posts.update({ scheduled_for: minutesFromNow(60) }).eq('id', missed.id);
  await sendDuePosts(folder);
  expect(await read(missed.id)).toMatchObject({ status: 'pending' });
  expect(destinationsOf(await read(missed.id))).toEqual({ twitter: 'pending' });

  // Sent at once, it is no longer planned.
  await call('PATCH', `/social/posts/${later.id}`, { intent: 'draft', scheduled_for: null });
  expect(await read(later.id)).toMatchObject({ status: 'draft', scheduled_for: null });
});

test('a planned post waits for the network, and goes to each account once', async () => {
  const accounts: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const plan = async (content: string): Promise<string> => {
    const post: SocialPost = await call('POST', '/social/posts', {
      intent: 'schedule',
      content,
      scheduled_for: minutesFromNow(-1),
      account_ids: accounts.map(({ id }) => id),
    });
    return post.id;
  };
  const read = (id: string): Promise<SocialPost> => call('GET', `/social/posts/${id}`);
  const sent = () => x.posts.filter(({ text }) => text === 'Woken too early').length;
  const told = 'LinkedIn could not be reached. Check your internet connection.';

  const [late, missed] = [await plan('Woken too early'), await plan('Away for an hour')];
  vi.stubEnv('ORVANTA_URL_LINKEDIN', 'http://127.0.0.1:2');
  await sendDuePosts(folder);
  for (const id of [late, missed]) {
    await vi.waitFor(async () =>
      expect(destinationsOf(await read(id))).toEqual({ twitter: 'published', linkedin: told }),
    );
    await vi.waitFor(async () => expect(await read(id)).toMatchObject({ status: 'pending' }));
  }

  for (const [name, value] of Object.entries(linkedIn.variables)) vi.stubEnv(name, value);
  const posts = client.from('social_media_posts');
  await posts.update({ scheduled_for: minutesFromNow(-61) }).eq('id', missed);
  await sendDuePosts(folder);
  await vi.waitFor(async () => expect(await read(late)).toMatchObject({ status: 'published' }));
  expect(sent()).toBe(1);
  expect(await read(missed)).toMatchObject({ status: 'partial_failure' });
  expect(destinationsOf(await read(missed))).toEqual({ twitter: 'published', linkedin: told });
});

test('an account whose keys are refused asks for new ones and is the same account with them', async () => {
  const [before]: SocialAccount[] = await call('GET', '/connect/social/accounts');
  x.fail({ on: '/2/tweets', status: 401 });
  const input = { intent: 'publish', content: 'Refused', account_ids: [before?.id] };
  expect(await call('POST', '/social/posts', input)).toMatchObject({ status: 'failed' });
  const [refused]: SocialAccount[] = await call('GET', '/connect/social/accounts');
  expect(refused).toMatchObject({ isActive: false, lastError: expect.stringContaining('X') });

  await connect('twitter', x.keys);
  await client
    .from('social_media_accounts')
    .update({ credentials_secret_id: crypto.randomUUID() })
    .eq('id', before?.id ?? '');
  const [keyless]: SocialAccount[] = await call('GET', '/connect/social/accounts');
  expect(keyless).toMatchObject({ isActive: false, lastError: expect.stringContaining('gone') });

  await call('DELETE', `/connect/social/accounts/${before?.id}`);
  expect(await call('GET', '/connect/social/accounts')).toHaveLength(1);
  expect(await connect('twitter', x.keys)).toMatchObject({ id: before?.id, isActive: true });
});

test('the library keeps files in folders, a page at a time, for their owner alone', async () => {
  const outer = (await call('POST', '/social/folders', { name: ' Launch ' }))[0];
  const inner = (await call('POST', '/social/folders', { name: 'Icons', parentId: outer.id }))[0];
  const file = await upload(5, 'image/gif');
  await call('PATCH', `/social/media/${file.id}`, { folderId: inner.id });

  expect(await call('GET', `/social/media?folderId=${inner.id}`)).toMatchObject({
    data: [{ id: file.id, folderId: inner.id }],
    meta: { page: 1, total: 1 },
  });
  expect(await call('GET', '/social/media?folderId=root&limit=1&type=image')).toMatchObject({
    data: [{ mimeType: 'image/png' }],
    meta: { total: 1 },
  });
  expect(await call('GET', `/social/folders?parentId=${inner.id}`)).toEqual({
    folders: [],
    breadcrumbs: [
      { id: outer.id, name: 'Launch' },
      { id: inner.id, name: 'Icons' },
    ],
  });
  expect(await call('PATCH', `/social/folders/${outer.id}`, { parentId: inner.id })).toMatchObject({
    code: 'FOLDER_LOOP',
  });
  const stranger = 'eve@elsewhere.example';
  expect(await call('GET', '/social/media', undefined, stranger)).toMatchObject({ data: [] });
  expect(await call('DELETE', `/social/folders/${inner.id}`, undefined, stranger)).toMatchObject({
    code: 'NOT_FOUND',
  });

  await call('DELETE', `/social/folders/${inner.id}`);
  expect(await call('GET', `/social/media?folderId=${outer.id}`)).toMatchObject({
    data: [{ id: file.id }],
  });
});

test.each([
  { asked: 'search=50%25', found: ['50% off'] },
  { asked: 'search=OFF', found: ['50% off', '500 off'] },
  { asked: 'search=off&status=published,failed', found: [] },
  { asked: 'status=published,draft', found: ['50% off', '500 off'] },
])('posts are found by $asked', async ({ asked, found }) => {
  const who = 'finder@lanternrow.example';
  for (const [place, content] of ['50% off', '500 off'].entries()) {
    const id = `00000000-0000-4000-8000-00000000000${place}`;
    await call('POST', '/social/posts', { id, intent: 'draft', content }, who);
  }
  const { data }: Page<SocialPost> = await call('GET', `/social/posts?${asked}`, undefined, who);
  expect(data.map(({ content }) => content).sort()).toEqual(found.sort());
});

test('files are found by their names, in whatever folder they lie', async () => {
  const { id } = await upload(10, 'image/png');
  const [folderRow] = await call('POST', '/social/folders', { name: 'Spring', parentId: null });
  await call('PATCH', `/social/media/${id}`, { name: 'Low_water', folderId: folderRow.id });
  const found = async (search: string): Promise<number> =>
    (await call('GET', `/social/media?search=${search}`)).meta.total;
  expect([await found('low_'), await found('lowwater'), await found('l_w')]).toEqual([1, 0, 0]);
});

test('planned posts go out also where the database opened late', async () => {
  const [account]: SocialAccount[] = await call('GET', '/connect/social/accounts');
  const content = 'Planned before a slow start';
  await call('POST', '/social/posts', {
    ...{ intent: 'schedule', content, scheduled_for: minutesFromNow(-1) },
    account_ids: [account?.id],
  });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  startOwnWork(vi.fn(async () => db).mockRejectedValueOnce(new Error('in use')), folder);
  await vi.advanceTimersByTimeAsync(60_000);
  const sent = () => x.posts.filter(({ text }) => text === content);
  await vi.waitFor(() => expect(sent()).toHaveLength(1), 10_000);
});
