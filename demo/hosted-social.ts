/**
 * What only the hosted service does for posts: consent pages of every platform, boards, and automations
 * that write slideshows. All else of posts is answered by the local service behind it.
 */

import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Hono } from 'hono';
import { mediaTypeOf } from '#bridge/media.ts';
import type {
  NewSocialAutomation,
  PinterestBoard,
  SocialAutomation,
  SocialMediaAsset,
  SocialPost,
} from '#bridge/social.ts';
import { next } from '#common/cron.ts';
import { SOCIAL_PLATFORM_IDS } from '#common/social-platforms.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { error, ok, type RequestUser } from '#server/http.ts';
import { pictureFile } from './social-posts.ts';
import { SOCIAL_CLIENT } from './x.ts';

type Options = {
  /** Where the application finds this service. */
  address: string;
  /** The local service behind it. */
  inner: string;
  mediaFolder: string;
  database: Promise<LocalDb>;
  userOf: (authorization: string) => Promise<RequestUser | null>;
};

type Env = { Variables: { user: RequestUser } };

/** The real one takes minutes. */
const WRITING_MS = 12_000;
const SENT_BY_LOCAL_SERVICE = `('twitter', 'linkedin')`;

const SLIDES = [
  { heading: 'I kept forgetting the tides', body: '' },
  { heading: '1. Look once in the morning', body: 'Low water is all that matters' },
  { heading: '2. Set one alarm', body: 'An hour before is enough' },
];

export function hostedSocial({ address, inner, mediaFolder, database, userOf }: Options) {
  const automations: SocialAutomation[] = [];
  const boards: PinterestBoard[] = [
    { id: 'board-1', name: 'App screenshots', description: 'How our apps look' },
    { id: 'board-2', name: 'Tides and moons' },
  ];
  const rowsOf = async <Row extends object>(sql: string, values: unknown[]): Promise<Row[]> =>
    (await (await database).query<Row>(sql, values)).rows;

  const pages = new Hono();
  pages.get('/callback', async (c) => {
    const [platform = '', owner = ''] = (c.req.query('state') ?? '').split(' ');
    if (!c.req.query('code')) return c.text('Nothing was connected.');
    const name = `lanternrow.${platform}`;
    const renewed = await rowsOf(
      `update social_media_accounts set is_active = true, last_error = null
       where owner_email = $1 and platform = $2 returning id`,
      [owner, platform],
    );
    if (renewed.length === 0) {
      await rowsOf(
        `insert into social_media_accounts
           (owner_email, platform, platform_user_id, display_name, credentials_secret_id)
         values ($1, $2, $3, $3, gen_random_uuid())`,
        [owner, platform, name],
      );
    }
    return c.text('Connected. You can go back to Orvanta.');
  });

  const api = new Hono<Env>();
  const onlySignedIn = ['/social/*', '/connect/social/*'];
  for (const paths of onlySignedIn) {
    api.use(paths, async (c, next) => {
      const user = await userOf(c.req.header('authorization') ?? '');
      if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
      c.set('user', user);
      return next();
    });
  }
  api.get('/connect/social/platforms', (c) =>
    ok(c, {
      platforms: SOCIAL_PLATFORM_IDS.map((platform) => ({
        platform,
        comingSoon: platform === 'reddit',
        configured: true,
      })),
    }),
  );
  api.post('/connect/social/:platform/start', (c) => {
    const query = new URLSearchParams({
      client_id: SOCIAL_CLIENT,
      redirect_uri: `${address}/social/callback`,
      state: `${c.req.param('platform')} ${c.get('user').email}`,
    });
    // One page stands for those of all platforms.
    return ok(c, { authorizeUrl: `${serviceAddress('x')}/consent?${query}` });
  });
  api.get('/connect/social/accounts/:id/pinterest/boards', (c) => ok(c, { boards }));
  api.post('/connect/social/accounts/:id/pinterest/boards', async (c) => {
    const board = { id: crypto.randomUUID(), ...(await c.req.json<Omit<PinterestBoard, 'id'>>()) };
    boards.push(board);
    return ok(c, board, 201);
  });

  api.get('/social/automations', (c) =>
    ok(
      c,
      automations.filter(({ owner_email }) => owner_email === c.get('user').email),
    ),
  );
  api.post('/social/automations', async (c) => {
    const input = await c.req.json<NewSocialAutomation>();
    const [app] = await rowsOf<{ app_name: string; app_icon_url: string }>(
      'select app_name, app_icon_url from user_apps where id = $1 and user_id = $2',
      [input.user_app_id, c.get('user').id],
    );
    const [account] = await rowsOf<{ display_name: string; platform_user_id: string }>(
      `select display_name, platform_user_id from social_media_accounts
       where id = $1 and owner_email = $2`,
      [input.account_id, c.get('user').email],
    );
    if (!app || !account) return error(c, 'NOT_FOUND', 'This app or account is gone.', 404);
    const [cron] = input.schedule_crons;
    const automation: SocialAutomation = {
      id: crypto.randomUUID(),
      ...input,
      ...app,
      status: 'active',
      social_media_accounts: account,
      owner_email: c.get('user').email,
      next_run_at: cron ? (next(cron, input.timezone, new Date())?.toISOString() ?? null) : null,
      last_run_at: null,
      last_error: null,
    };
    automations.unshift(automation);
    return ok(c, automation, 201);
  });
  api.patch('/social/automations/:id', async (c) => {
    const automation = automations.find(({ id }) => id === c.req.param('id'));
    if (!automation) return error(c, 'NOT_FOUND', 'This automation is gone.', 404);
    return ok(c, Object.assign(automation, await c.req.json<Pick<SocialAutomation, 'status'>>()));
  });
  api.delete('/social/automations/:id', (c) => {
    const at = automations.findIndex(({ id }) => id === c.req.param('id'));
    if (at >= 0) automations.splice(at, 1);
    return ok(c, null);
  });
  api.post('/social/automations/:id/generate', (c) => {
    const automation = automations.find(({ id }) => id === c.req.param('id'));
    if (!automation) return error(c, 'NOT_FOUND', 'This automation is gone.', 404);
    Object.assign(automation, { last_run_at: new Date().toISOString(), last_error: null });
    writeSlideshow(automation, c.req.header('authorization') ?? '').catch((failure) => {
      automation.last_error = String(failure);
    });
    return ok(c, null, 202);
  });

  async function callInner<Answer>(where: string, authorization: string, body: unknown) {
    const isForm = body instanceof FormData;
    const reply = await fetch(`${inner}/v1/social${where}`, {
      method: 'POST',
      headers: { authorization, ...(!isForm && { 'Content-Type': 'application/json' }) },
      body: isForm ? body : JSON.stringify(body),
    });
    if (!reply.ok) throw new Error(await reply.text());
    return ((await reply.json()) as { data: Answer }).data;
  }

  async function writeSlideshow(automation: SocialAutomation, authorization: string) {
    await wait(WRITING_MS);
    const pictures: SocialMediaAsset[] = [];
    for (const [index, { heading }] of SLIDES.entries()) {
      const form = new FormData();
      form.set('file', pictureFile(heading, 160 + index * 50));
      pictures.push(await callInner('/media/upload', authorization, form));
    }
    const post = await callInner<SocialPost>('/posts', authorization, {
      intent: 'draft',
      content: `What ${automation.app_name} changed for me`,
      media_ids: pictures.map(({ id }) => id),
      extra: {
        type: 'tiktok_slideshow',
        slides: SLIDES.map((slide) => ({ ...slide, layout: 'top-center' })),
        media_urls: pictures.map(({ publicUrl }) => publicUrl),
      },
    });
    const { id, content, status, extra_data, created_at } = post;
    automation.social_media_posts = { id, content, status, extra_data, created_at };
  }

  // The other platforms take every post.
  api.post('/social/posts/:id/publish', async (c, next) => {
    await rowsOf(
      `update social_media_platform_posts set status = 'published', published_at = now()
       where post_id = $1 and status <> 'published' and platform not in ${SENT_BY_LOCAL_SERVICE}`,
      [c.req.param('id')],
    );
    await next();
  });
  // The real one keeps files where every page can load them.
  api.use('/social/*', async (c, next) => {
    await next();
    if (!c.res.headers.get('content-type')?.includes('json')) return;
    const text = await c.res.text();
    c.res.headers.delete('content-length');
    const addresses = new Set(text.match(/orvanta-media:\/\/asset\/[\w-]+\.\w+/g));
    let answer = text;
    for (const one of addresses) answer = answer.replaceAll(one, await dataAddress(one));
    c.res = new Response(answer, {
      status: c.res.status,
      headers: { 'content-type': 'application/json' },
    });
  });

  async function dataAddress(mediaAddress: string): Promise<string> {
    const name = path.basename(mediaAddress);
    const bytes = await readFile(path.join(mediaFolder, name)).catch(() => null);
    return bytes ? `data:${mediaTypeOf(name)};base64,${bytes.toString('base64')}` : mediaAddress;
  }

  return { api, pages };
}
