/**
 * The process of the made-up hosted service: the local service keeps the accounts, and before it stands
 * what the hosted one has besides: its own programs' way to the database, the web API's records and the
 * task service.
 */

import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import path from 'node:path';
import { createAdaptorServer } from '@hono/node-server';
import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { every } from 'hono/combine';
import { cors } from 'hono/cors';
import { proxy } from 'hono/proxy';
import { createAccounts } from '#local-service/accounts.ts';
import { keepRanksFresh } from '#local-service/daily-ranks.ts';
import { mediaFolderIn, startLocalService } from '#local-service/server.ts';
import { inWorkspace, signedInBy } from '#local-service/web-api/web-api.ts';
import { listenToParent } from '#node/parent-process.ts';
import { hashKey } from '#server/auth/api-keys.ts';
import { jwtOrApiKeyAuthFactory } from '#server/auth/request-auth.ts';
import { setSupabaseClient, supabase } from '#server/database/client.ts';
import { error, type RequestUser, type ServerEnv } from '#server/http.ts';
import { type JobPayload, type JobTriggerOptions, setPreRunDataRefresher } from '#server/jobs.ts';
import { setWebSupabaseClient } from '#server/web-database.ts';
import { createLocalJobRunner } from '#worker/job-runner.ts';
import { fillGrowthPosts } from './growth-posts.ts';
import { hostedAnalytics } from './hosted-analytics.ts';
import { hostedPictures } from './hosted-pictures.ts';
import { hostedProject } from './hosted-project.ts';
import { hostedReviews } from './hosted-reviews.ts';
import { hostedSeo } from './hosted-seo.ts';
import type { StartHostedService } from './hosted-service.ts';
import { hostedSocial } from './hosted-social.ts';
import { hostedStudio } from './hosted-studio.ts';
import { HOSTED_TASKS, startClock } from './hosted-tasks.ts';
import { hostedWebApi } from './hosted-web-api.ts';
import { fillSearchHistory } from './search-history.ts';
import { teamReader } from './team-access.ts';
import { invitationPages } from './team-invitations.ts';
import { teamRoutes } from './teams.ts';
import { workflowRunner } from './workflow-runner.ts';

const SESSION_SECRET = 'made-up-session-secret';

type Trigger = { payload: JobPayload; options?: JobTriggerOptions };

const {
  ANALYTICS_CLOUD_SERVICE_TOKEN,
  SUPABASE_URL,
  SUPABASE_SERVICE_ROLE_KEY,
  INTERNAL_SERVICE_EMAILS = '',
  ORVANTA_INTERNAL_API_KEY = '',
  TRIGGER_SECRET_KEY,
  CRON_SECRET,
} = process.env;

listenToParent<StartHostedService>(
  async ({ company, dataForSeo, studioKeys, socialKeys, ...options }, door) => {
    const innerDoor = createServer().listen(0, '127.0.0.1');
    await once(innerDoor, 'listening');
    const inner = startLocalService({
      ...{ ...options, origins: [], door: innerDoor },
      secret: Promise.resolve(SESSION_SECRET),
    });
    const database = inner.database().then((db) => {
      // As any program of the service does, this one goes to the project for its rows and files.
      setSupabaseClient(null);
      setWebSupabaseClient(null);
      return db;
    });
    const accounts = database.then((db) =>
      createAccounts(db, Buffer.from(SESSION_SECRET), () => undefined),
    );
    database.then(async () => {
      await supabase.from('api_keys').upsert(
        {
          key_hash: hashKey(ORVANTA_INTERNAL_API_KEY),
          owner_email: INTERNAL_SERVICE_EMAILS,
        },
        { onConflict: 'key_hash' },
      );
      await fillSearchHistory(company);
      await fillGrowthPosts(company);
      keepRanksFresh();
    });
    const jobs = createLocalJobRunner(() => undefined, HOSTED_TASKS);
    startClock();
    setPreRunDataRefresher(async (platform, owner) => {
      const { ensureFreshStoreData } = await import('#cofounder/hosted/store-freshness.ts');
      return ensureFreshStoreData(owner, platform);
    });
    const readAsMember = database.then(teamReader);
    const userOf = async (authorization: string) => {
      const reply = await fetch(`${inner.address}/auth/v1/user`, { headers: { authorization } });
      return reply.ok ? ((await reply.json()) as RequestUser) : null;
    };

    const enterAs = async (ownerEmail: string) => {
      const { rows } = await (await database).query<{ id: string }>(
        'select id from auth.users where email = $1',
        [ownerEmail],
      );
      const { findUser, openSession } = await accounts;
      const user = rows[0] && (await findUser(rows[0].id));
      if (!user) throw new Error(`${ownerEmail} has no account.`);
      return `Bearer ${(await openSession(user)).access_token}`;
    };

    const byKey = jwtOrApiKeyAuthFactory();
    const byToken = signedInBy((token) => userOf(`Bearer ${token}`));
    const signedIn: MiddlewareHandler<ServerEnv> = (c, next) =>
      (c.req.header('x-api-key') ? byKey : byToken)(c, next);

    const analytics = hostedAnalytics({
      company,
      address: SUPABASE_URL ?? '',
      serviceToken: ANALYTICS_CLOUD_SERVICE_TOKEN ?? '',
      signedIn: every(signedIn, inWorkspace),
    });
    database.then(analytics.start);

    const app = new Hono();
    app.use(cors({ exposeHeaders: ['Content-Range'] }));
    const project = hostedProject({
      ...{ database, accounts, storageFolder: path.join(options.folder, 'storage') },
    });
    for (const paths of ['/rest/v1/*', '/auth/v1/admin/*', '/storage/v1/*']) {
      app.use(paths, async (c, next) =>
        c.req.header('apikey') === SUPABASE_SERVICE_ROLE_KEY
          ? project.own.fetch(c.req.raw)
          : next(),
      );
    }
    app.route('/', project.files);
    app.route('/pictures', hostedPictures);
    app.get('/rest/v1/:table', async (c) => {
      const user = await userOf(c.req.header('authorization') ?? '');
      return user
        ? (await readAsMember)(user.id, c.req.raw)
        : error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    });
    app.route('/v1', teamRoutes(database, userOf));
    const social = hostedSocial({
      address: SUPABASE_URL ?? '',
      inner: inner.address,
      mediaFolder: mediaFolderIn(options.folder),
      database,
      userOf,
      enterAs,
      keys: socialKeys,
    });
    database.then(social.start);
    app.route('/social', social.pages);
    app.route('/v1', social.api);
    const studio = await hostedStudio({
      ...{ address: SUPABASE_URL ?? '', inner: inner.address, keys: studioKeys, userOf },
    });
    app.route('/studio', studio.files);
    app.route('/v1', studio.api);
    app.route('/v1', analytics.api);
    app.route('/v1', hostedSeo({ company, dataForSeo, signedIn: every(signedIn, inWorkspace) }));
    app.route('/analytics-cloud/v1/tenants/:tenant', analytics.service);
    app.route('/invitations', invitationPages(database));
    app.route('/api', workflowRunner(CRON_SECRET ?? '', userOf));
    app.route('/api', hostedWebApi(company, signedIn));
    app.route('/v1', hostedReviews(every(signedIn, inWorkspace)));
    app.post('/trigger-dev/api/v1/tasks/:task/trigger', async (c) => {
      if (c.req.header('authorization') !== `Bearer ${TRIGGER_SECRET_KEY}`) {
        return c.json({ error: 'Invalid or Missing API key' }, 401);
      }
      const task = c.req.param('task');
      const { payload, options: given } = await c.req.json<Trigger>();
      // A run of what was never deployed waits for a version that has it.
      if (!jobs.supports(task)) return c.json({ id: `run_${randomUUID()}` });
      return c.json(await jobs.trigger(task, payload, given));
    });
    app.get('/dashboard/*', (c) => c.text('The dashboard on the web is not made up.'));
    app.all('*', (c) =>
      proxy(inner.address + pathOf(c), { ...c.req, headers: headersOf(c), redirect: 'manual' }),
    );

    const server = createAdaptorServer(app);
    server.listen(door);
    process.on('SIGTERM', async () => {
      await inner.close();
      process.exit();
    });
  },
);

const pathOf = ({ req }: Context) => req.url.slice(new URL(req.url).origin.length);

/** The local service answers to its own address alone. */
const headersOf = ({ req }: Context) => ({
  ...req.header(),
  host: undefined,
  origin: undefined,
});
