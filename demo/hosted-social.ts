/**
 * What only the hosted service does for posts: consent pages of every platform, boards, and automations
 * that write pins and slideshows. All else of posts is answered by the local service behind it.
 */

import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Hono, type MiddlewareHandler } from 'hono';
import { mediaTypeOf } from '#bridge/media.ts';
import type { InputOf } from '#common/api/route.ts';
import {
  socialAccountRoutes,
  socialAutomationRoutes,
  socialSignInRoutes,
} from '#common/api/social.ts';
import { next } from '#common/cron.ts';
import { errorMessage } from '#common/error-message.ts';
import type {
  NewSocialAutomation,
  PinterestBoard,
  SocialAutomation,
  SocialMediaAsset,
  SocialPost,
} from '#common/social.ts';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { SOCIAL_PLATFORM_IDS } from '#common/social-platforms.ts';
import { connect, reachPlatforms } from '#local-service/social/accounts.ts';
import { keepSchedule } from '#local-service/social/publishing.ts';
import { createLogger } from '#node/logger.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { missing, ownerOf } from '#server/api/requests.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { error, jsonBody, ok, type RequestUser, type ServerEnv } from '#server/http.ts';
import { HOSTED_PLATFORMS } from './social-platforms.ts';
import { pictureFile } from './social-posts.ts';
import { SOCIAL_CLIENT } from './x.ts';

const log = createLogger('hosted-social');

type Options = {
  /** Where the application finds this service. */
  address: string;
  /** The local service behind it. */
  inner: string;
  mediaFolder: string;
  database: Promise<LocalDb>;
  userOf: (authorization: string) => Promise<RequestUser | null>;
  /** For what is done while nobody is there; answers an `Authorization`. */
  enterAs: (ownerEmail: string) => Promise<string>;
  /** What the platforms give for an owner's consent. */
  keys: SocialCredentials;
};

type Automation = SocialAutomation & Pick<NewSocialAutomation, 'account_id'>;

const ACCOUNT_ROUTES = {
  listPlatforms: socialAccountRoutes.listPlatforms,
  ...socialSignInRoutes,
};

const MAX_BODY_BYTES = 1024 * 1024;

/** The real one takes minutes. */
const WRITING_MS = 12_000;
const LOOK_MS = 30_000;

const AUTOMATIONS_SQL = `
create table if not exists made_up_automations (
  id         uuid        primary key,
  automation jsonb       not null,
  created_at timestamptz not null default now()
)`;

const SLIDES = [
  { heading: 'I kept forgetting the tides', body: '' },
  { heading: '1. Look once in the morning', body: 'Low water is all that matters' },
  { heading: '2. Set one alarm', body: 'An hour before is enough' },
];

export function hostedSocial(options: Options) {
  const { address, inner, mediaFolder, database, userOf, enterAs, keys } = options;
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
    const given: Record<string, Record<string, string>> = keys;
    await connect(owner, platform, given[platform] ?? { accessToken: 'made-up' });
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

  const automationsOf = async (where = 'true', values: unknown[] = []): Promise<Automation[]> =>
    (
      await rowsOf<{ automation: Automation }>(
        `select automation from made_up_automations where ${where} order by created_at desc`,
        values,
      )
    ).map(({ automation }) => automation);
  const automationOf = async (id: unknown) =>
    (await automationsOf('id::text = $1', [id]))[0] ?? missing('Automation');

  async function save(automation: Automation): Promise<Automation> {
    await rowsOf(
      `insert into made_up_automations (id, automation) values ($1, $2)
       on conflict (id) do update set automation = excluded.automation`,
      [automation.id, automation],
    );
    return automation;
  }

  const writers: Handlers<typeof socialAutomationRoutes> = {
    listAutomations: async (c) =>
      ok(c, await automationsOf(`automation->>'owner_email' = $1`, [ownerOf(c)])),
    createAutomation: async (c, given) => {
      const input = given as InputOf<typeof socialAutomationRoutes.createAutomation>;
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
      const automation = await save({
        ...input,
        ...app,
        status: 'active',
        social_media_accounts: account,
        owner_email: ownerOf(c),
        next_run_at: nextRun(input),
        last_run_at: null,
        last_error: null,
      });
      return ok(c, automation, 201);
    },
    updateAutomation: async (c, { id, status }) => {
      const automation = await automationOf(id);
      // What was due while it paused isn't made up for.
      const next_run_at = nextRun(automation);
      return ok(c, await save({ ...automation, status: String(status), next_run_at }));
    },
    deleteAutomation: async (c, { id }) => {
      await rowsOf('delete from made_up_automations where id::text = $1', [id]);
      return ok(c, null);
    },
    generatePost: async (c, { id, last_run_at: lastRun }) => {
      const automation = await automationOf(id);
      if (automation.last_run_at === lastRun) await run(automation);
      return ok(c, null, 202);
    },
  };

  /** Answers once it has begun. */
  async function run(automation: Automation): Promise<void> {
    const begun = await save({
      ...automation,
      next_run_at: nextRun(automation),
      last_run_at: new Date().toISOString(),
      last_error: null,
    });
    write(begun)
      .then(({ id, content, status, extra_data, created_at }) => {
        const post = { id, content, status, extra_data, created_at };
        return save({ ...begun, social_media_posts: post });
      })
      .catch((failure) => save({ ...begun, last_error: errorMessage(failure) }))
      .catch((failure) => log.error('an automation', failure));
  }

  async function startDue(): Promise<void> {
    const due = await automationsOf(
      `automation->>'status' = 'active' and (automation->>'next_run_at')::timestamptz <= $1`,
      [new Date().toISOString()],
    );
    for (const automation of due) await run(automation);
  }

  async function start(): Promise<void> {
    await (await database).exec(AUTOMATIONS_SQL);
    reachPlatforms(HOSTED_PLATFORMS);
    await keepSchedule(mediaFolder);
    const look = () => startDue().catch((failure) => log.error('automations', failure));
    setInterval(look, LOOK_MS).unref();
  }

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

  async function write(automation: Automation): Promise<SocialPost> {
    await wait(WRITING_MS);
    const authorization = await enterAs(automation.owner_email);
    const isPin = automation.platform === 'pinterest';
    const pictures: SocialMediaAsset[] = [];
    for (const [index, { heading }] of SLIDES.slice(0, isPin ? 1 : undefined).entries()) {
      const form = new FormData();
      form.set('file', pictureFile(heading, 160 + index * 50));
      pictures.push(await callInner('/media/upload', authorization, form));
    }
    return callInner('/posts', authorization, {
      // Slideshows wait for music and a last look.
      intent: isPin && !automation.draft_mode ? 'publish' : 'draft',
      content: `What ${automation.app_name} changed for me`,
      account_ids: [automation.account_id],
      media_ids: pictures.map(({ id }) => id),
      extra: isPin
        ? {}
        : {
            type: 'tiktok_slideshow',
            slides: SLIDES.map((slide) => ({ ...slide, layout: 'top-center' })),
            media_urls: pictures.map(({ publicUrl }) => publicUrl),
          },
    });
  }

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

  return { api, pages, start };
}

function nextRun({
  schedule_crons: crons,
  timezone,
}: Pick<Automation, 'schedule_crons' | 'timezone'>): string | null {
  const times = (crons ?? []).flatMap((cron) => next(cron, timezone, new Date())?.getTime() ?? []);
  return times.length > 0 ? new Date(Math.min(...times)).toISOString() : null;
}
