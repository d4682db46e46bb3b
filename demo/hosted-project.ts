/**
 * The database project of the hosted service. Its own programs come with a key that goes past all rules:
 * they read and write rows, know the users, and store files that everybody may then see.
 */

import { existsSync, mkdirSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import type { Accounts } from '#local-service/accounts.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { createLocalPostgrestFetch } from '#server/database/endpoint.ts';

type Options = {
  database: Promise<LocalDb>;
  accounts: Promise<Accounts>;
  storageFolder: string;
};

const STORED = '/storage/v1/object/';

export function hostedProject({ database, accounts, storageFolder }: Options) {
  const rows = database.then((db) => createLocalPostgrestFetch({ db }));
  const own = new Hono();
  own.all('/rest/v1/*', async (c) => (await rows)(c.req.raw));
  own.get('/auth/v1/admin/users', async (c) => {
    const { page = 1, per_page: size = 50 } = c.req.query();
    const { rows: ids } = await (await database).query<{ id: string }>(
      'select id from auth.users order by created_at limit $1 offset $2',
      [Number(size), (Number(page) - 1) * Number(size)],
    );
    const { findUser } = await accounts;
    return c.json({ users: await Promise.all(ids.map(({ id }) => findUser(id))) });
  });
  own.get('/auth/v1/admin/users/:id', async (c) => {
    const user = await (await accounts).findUser(c.req.param('id'));
    return user ? c.json(user) : c.json({ code: 404, msg: 'User not found' }, 404);
  });
  own.post(`${STORED}*`, async (c) => {
    const name = c.req.path.slice(STORED.length);
    const file = path.join(storageFolder, name);
    if (existsSync(file)) {
      const message = 'The resource already exists';
      return c.json({ statusCode: '409', error: 'Duplicate', message }, 400);
    }
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, new Uint8Array(await c.req.arrayBuffer()));
    return c.json({ Id: crypto.randomUUID(), Key: name });
  });

  mkdirSync(storageFolder, { recursive: true });
  const files = new Hono();
  const rewriteRequestPath = (asked: string) => asked.slice(`${STORED}public`.length);
  files.get(`${STORED}public/*`, serveStatic({ root: storageFolder, rewriteRequestPath }));
  return { own, files };
}
