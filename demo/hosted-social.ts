/**
 * What only the hosted service does for posts: consent pages of every platform, boards, and automations
 * that write slideshows. All else of posts is answered by the local service behind it.
 */

import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Hono, type MiddlewareHandler } from 'hono';
import { mediaTypeOf } from '#bridge/media.ts';
import {
  socialAccountRoutes,
  socialAutomationRoutes,
  socialSignInRoutes,
} from '#common/api/social.ts';
import { next } from '#common/cron.ts';
import type {
  NewSocialAutomation,
  PinterestBoard,
  SocialAutomation,
  SocialMediaAsset,
  SocialPost,
} from '#common/social.ts';
import { SOCIAL_PLATFORM_IDS } from '#common/social-platforms.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { missing, ownerOf } from '#server/api/requests.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { error, jsonBody, ok, type RequestUser, type ServerEnv } from '#server/http.ts';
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

const ACCOUNT_ROUTES = {
  listPlatforms: socialAccountRoutes.listPlatforms,
  ...socialSignInRoutes,
};

const MAX_BODY_BYTES = 1024 * 1024;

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

  const api = new Hono<ServerEnv>().onError(errorHandler);
  const signedIn: MiddlewareHandler<ServerEnv> = async (c, next) => {
    const user = await userOf(c.req.header('authorization') ?? '');
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    c.set('orvantaWebUser', user);
    return next();
  };
  api.use('/social/*', signedIn);
  api.use('/connect/social/*', signedIn);

  const accounts: Handlers<typeof ACCOUNT_ROUTES> = {
    listPlatforms: (c) =>
      ok(c, {
        platforms: SOCIAL_PLATFORM_IDS.map((platform) => ({
          platform,
          comingSoon: platform === 'reddit',
          configured: true,
        })),
      }),
    startSignIn: (c, { platform }) => {
      const query = new URLSearchParams({
        client_id: SOCIAL_CLIENT,
        redirect_uri: `${address}/social/callback`,
        state: `${platform} ${ownerOf(c)}`,
      });
      // One page stands for those of all platforms.
      return ok(c, { authorizeUrl: `${serviceAddress('x')}/consent?${query}` });
    },
    listBoards: (c) => ok(c, { boards }),
    createBoard: (c, { name, description }) => {
      const texts = { name: String(name), description: String(description) };
      const board: PinterestBoard = { id: crypto.randomUUID(), ...texts };
      boards.push(board);
      return ok(c, board, 201);
    },
  };

  const automationOf = (id: unknown) =>
    automations.find((one) => one.id === id) ?? missing('Automation');

  const writers: Handlers<typeof socialAutomationRoutes> = {
    listAutomations: (c) =>
      ok(
        c,
        automations.filter(({ owner_email }) => owner_email === ownerOf(c)),
      ),
    createAutomation: async (c, given) => {
      const input = given as NewSocialAutomation;
      const [app] = await rowsOf<{ app_name: string; app_icon_url: string }>(
        'select app_name, app_icon_url from user_apps where id = $1 and user_id = $2',
        [input.user_app_id, c.get('orvantaWebUser').id],
      );
      const [account] = await rowsOf<{ display_name: string; platform_user_id: string }>(
        `select display_name, platform_user_id from social_media_accounts
         where id = $1 and owner_email = $2`,
        [input.account_id, ownerOf(c)],
      );
      if (!app || !account) return error(c, 'NOT_FOUND', 'This app or account is gone.', 404);
      const [cron] = input.schedule_crons;
      const automation: SocialAutomation = {
        id: crypto.randomUUID(),
        ...input,
        ...app,
        status: 'active',
        social_media_accounts: account,
        owner_email: ownerOf(c),
        next_run_at: cron ? (next(cron, input.timezone, new Date())?.toISOString() ?? null) : null,
        last_run_at: null,
        last_error: null,
      };
      automations.unshift(automation);
      return ok(c, automation, 201);
    },
    updateAutomation: (c, { id, status }) =>
      ok(c, Object.assign(automationOf(id), { status: String(status) })),
    deleteAutomation: (c, { id }) => {
      automations.splice(automations.indexOf(automationOf(id)), 1);
      return ok(c, null);
    },
    generatePost: (c, { id }) => {
      const automation = automationOf(id);
      Object.assign(automation, { last_run_at: new Date().toISOString(), last_error: null });
      writeSlideshow(automation, c.req.header('authorization') ?? '').catch((failure) => {
        automation.last_error = String(failure);
      });
      return ok(c, null, 202);
    },
  };
  const routes = [
    ...area(ACCOUNT_ROUTES, async () => accounts),
    ...area(socialAutomationRoutes, async () => writers),
  ];
  // What is handed on keeps its body.
  serve(api, routes, jsonBody(MAX_BODY_BYTES));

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
