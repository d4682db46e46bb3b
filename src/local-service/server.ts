/**
 * The hosted service on the user's own machine, for when none is configured: sign-in, the database's
 * REST interface and the APIs, from an embedded Postgres of its own. It listens at once; requests wait
 * for the database.
 */

import type { AddressInfo, Server, Socket } from 'node:net';
import path from 'node:path';
import { createAdaptorServer } from '@hono/node-server';
import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { cors } from 'hono/cors';
import { errorMessage } from '#common/error-message.ts';
import type { LocalServiceQuestions, StartLocalService } from '#common/local-service-messages.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice } from '#node/notices.ts';
import { createLocalSupabaseClient, setSupabaseClient } from '#server/database/client.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { createLocalPostgrestFetch } from '#server/database/endpoint.ts';
import { openEmbeddedDatabase } from '#server/database/local-database.ts';
import { SchemaCache } from '#server/database/schema-cache.ts';
import { DatabaseUnusable, explained } from '#server/database/unusable.ts';
import { error as errorReply } from '#server/http.ts';
import { setWebSupabaseClient } from '#server/web-database.ts';
import { type Accounts, createAccounts } from './accounts.ts';
import { statementsOf } from './row-access.ts';
import { loadServiceSchema } from './schema.ts';
import { refuseSession, signInRoutes } from './sign-in.ts';

const log = createLogger('local-service');

const HOST = '127.0.0.1';

/** The pages find the files of posts there. */
export const mediaFolderIn = (folder: string): string => path.join(folder, 'media');

export type LocalService = LocalServiceQuestions & {
  address: string;
  /** Once it is open, for whoever may go past the accounts. */
  database: () => Promise<LocalDb>;
  /** Takes over a connection that nobody has read from yet. */
  answer: (caller: Socket) => void;
  close: () => Promise<void>;
};

type Data = {
  db: LocalDb;
  accounts: Accounts;
  schema: SchemaCache;
  /** Functions that read or write saved credentials: no page may call them. */
  vaultFunctions: ReadonlySet<string>;
};

type LocalServiceOptions = StartLocalService & {
  /** Listens already; whoever has called since then is answered now. */
  door: Server;
  /** Signs the access tokens, and seals what owners save in the database. */
  secret: Promise<string>;
};

export function startLocalService(options: LocalServiceOptions): LocalService {
  let opening: Promise<Data> | null = null;
  let told = '';
  /** A database that doesn't open now may do so at the next request. */
  const data = () => {
    opening ??= openData(path.join(options.folder, 'database'), options.secret).catch((error) => {
      opening = null;
      log.error('the database could not be opened', error);
      // The pages only say that they lack their rows.
      if (error instanceof DatabaseUnusable && error.message !== told) addNotice(error.message);
      told = errorMessage(error);
      throw error;
    });
    return opening;
  };
  // Not waited for: whoever asks first hears what is wrong.
  data().catch(() => undefined);

  const app = new Hono();
  const server = createAdaptorServer(app);
  const { port } = options.door.address() as AddressInfo;
  server.listen(options.door);

  app.onError((error, c) => {
    log.error(`${c.req.method} ${c.req.path} failed`, error);
    return errorReply(c, 'LOCAL_SERVICE_FAILED', errorMessage(error), 500);
  });
  app.use(async (c, next) =>
    c.req.header('host') === `${HOST}:${port}` ? next() : c.text('Unknown host.', 421),
  );
  app.use(cors({ origin: options.origins, exposeHeaders: ['Content-Range'], maxAge: 600 }));
  const signedIn: MiddlewareHandler = async (c, next) => {
    if (isPublic(c)) return next();
    const token = /^Bearer (.+)$/.exec(c.req.header('authorization') ?? '')?.[1] ?? '';
    const user = await (await data()).accounts.signedInUser(token);
    if (!user && c.req.path.startsWith('/auth/')) return refuseSession(c);
    if (!user) return errorReply(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    c.set('userId', user.id);
    return next();
  };
  // Loaded with the first request for them: the database and the first screen's rows come before.
  let apis: Promise<Hono> | null = null;
  const askApis = async (c: Context) => {
    apis ??= import('./apis.ts').then(({ apiRoutes }) =>
      apiRoutes({
        signedIn,
        accounts: async () => (await data()).accounts,
        mediaFolder: mediaFolderIn(options.folder),
      }),
    );
    return (await apis).fetch(c.req.raw, c.env);
  };
  app.all('/api/*', askApis);
  app.all('/v1/*', askApis);
  app.use(signedIn);
  app.route(
    '/auth/v1',
    signInRoutes({
      accounts: async () => (await data()).accounts,
      callbackUrl: options.callbackUrl,
      clientKey: options.clientKey,
    }),
  );
  app.all('/rest/v1/*', async (c) => rest(c, await data()));

  return {
    address: `http://${HOST}:${port}`,
    database: async () => (await data()).db,
    adAccounts: async (of) => {
      await data();
      const { readAdAccounts } = await import('./connect/ad-accounts.ts');
      return readAdAccounts(of);
    },
    answer: (caller) => {
      server.emit('connection', caller);
      caller.resume();
    },
    close: async () => {
      server.close();
      // Why it didn't open stands in the log already.
      const opened = await opening?.catch(() => null);
      await opened?.db.close().catch((error) => log.error('the database did not close', error));
    },
  };
}

/** What somebody calls who has no token yet. */
function isPublic(c: Context): boolean {
  return ['/auth/v1/authorize', '/auth/v1/token'].includes(c.req.path);
}

const LOST =
  'The database of your account on this computer was missing, and a new one was made: please sign in and add your apps again.';

/** A database that is damaged must not keep the user from signing in: it makes room for a new one. */
async function openDatabase(folder: string): Promise<{ db: LocalDb; wasMissing: boolean }> {
  const open = async () => {
    const { db, isNew } = await openEmbeddedDatabase(folder, loadServiceSchema());
    return { db, wasMissing: isNew };
  };
  try {
    return await open();
  } catch (error) {
    if (!(error instanceof DatabaseUnusable && error.isDamaged)) throw error;
    log.error('the database is damaged', error);
    keepDamagedFile(
      folder,
      (copy) =>
        `Your account on this computer was damaged and is kept as ${copy}: please sign in and add your apps again.`,
    );
    return { ...(await open()), wasMissing: false };
  }
}

async function openData(folder: string, signingSecret: Promise<string>): Promise<Data> {
  const { db, wasMissing } = await openDatabase(folder);
  let isLossKnown = !wasMissing;
  const noticeLoss = () => {
    if (!isLossKnown) addNotice(LOST);
    isLossKnown = true;
  };
  try {
    const client = createLocalSupabaseClient({ db });
    setSupabaseClient(client);
    setWebSupabaseClient(client);
    const secret = await signingSecret;
    process.env.COFOUNDER_CREDENTIALS_SECRET ??= secret;
    // Postgres numbers its own functions, of which there are thousands, below 16384.
    const { rows } = await db.query<{ name: string }>(
      "select proname as name from pg_proc where oid >= 16384 and prosrc like '%secret_vault%'",
    );
    return {
      db,
      accounts: createAccounts(db, Buffer.from(secret), noticeLoss),
      schema: new SchemaCache(db),
      vaultFunctions: new Set(rows.map((row) => row.name)),
    };
  } catch (error) {
    // The next attempt would find it in use.
    await db.close().catch(() => undefined);
    throw explained(folder, error);
  }
}

function rest(c: Context, { db, schema, vaultFunctions }: Data): Promise<Response> {
  const own = statementsOf(db, c.get('userId'));
  return createLocalPostgrestFetch({ db: own, schema, forbidden: vaultFunctions })(c.req.raw);
}
