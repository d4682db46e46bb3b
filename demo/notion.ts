/**
 * Notion as its interfaces of 2022-06-28 and 2025-09-03 answer, with two databases that the owner shared
 * with the integration and one that they didn't, and notes with nested blocks. One database has a second
 * data source, with which the older interface can't deal.
 */

import { randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { consentPage } from './consent-page.ts';
import { type DemoService, startService } from './service.ts';

type DataSource = {
  id: string;
  title: string;
  /** Types by name. */
  properties: Record<string, string>;
};

type Database = { id: string; title: string; sources: DataSource[]; isShared: boolean };

type NotionPage = {
  id: string;
  dataSourceId: string;
  properties: LooseRecord;
  children: LooseRecord[];
};

/** Each block with those inside it. */
type NotionBlock = { type: string; text: string; children?: NotionBlock[] };

type NotionNote = { id: string; title: string; editedAt: string; blocks: NotionBlock[] };

export type NotionService = DemoService & {
  variables: Record<string, string>;
  token: string;
  oauth: { clientId: string; clientSecret: string; code: string };
  databases: Database[];
  pages: NotionPage[];
  notes: NotionNote[];
};

const [OLDER, NEWER] = ['2022-06-28', '2025-09-03'];

const BLOCK_TYPES = [
  'paragraph',
  'heading_1',
  'heading_2',
  'heading_3',
  'bulleted_list_item',
  'numbered_list_item',
  'to_do',
  'quote',
  'callout',
  'divider',
  'code',
];

export async function startNotion(company: Company): Promise<NotionService> {
  const token = 'ntn_lanternrow000000000000000000000000000000000';
  const oauth = { clientId: 'notion-client', clientSecret: 'notion-secret', code: 'notion-code' };
  const databases: Database[] = [
    databaseOf('Briefings', {
      Briefings: { Date: 'date', Name: 'title', App: 'rich_text', Headline: 'rich_text' },
    }),
    databaseOf('Plans', {
      Roadmap: { Task: 'title', App: 'select' },
      Ideas: { Idea: 'title' },
    }),
    { ...databaseOf('Salaries', { Salaries: { Name: 'title' } }), isShared: false },
  ];
  const pages: NotionPage[] = [];
  const notes = [
    noteOf('Pricing 2027', '2026-11-02T09:00:00.000Z', [
      { type: 'heading_1', text: 'Pricing 2027' },
      {
        type: 'toggle',
        text: 'What we decided',
        children: [
          { type: 'bulleted_list_item', text: 'Tidewatch Pro costs 5.99 dollars a month.' },
        ],
      },
    ]),
    noteOf('', '2026-10-01T09:00:00.000Z', []),
  ];
  /** By its id, what lies inside a page or a block. */
  const blocksOf = new Map(notes.map(({ id, blocks }) => [id, blocks]));
  const shared = () => databases.filter(({ isShared }) => isShared);
  const findDatabase = (id: unknown) => shared().find((one) => isSameId(one.id, id));
  const findSource = (id: unknown) =>
    shared()
      .flatMap(({ sources }) => sources)
      .find((one) => isSameId(one.id, id));

  const app = new Hono<{ Bindings: HttpBindings }>().basePath('/v1');
  app.get('/oauth/authorize', (c) => consentPage(c, { service: 'Notion', ...oauth }));
  app.post('/oauth/token', async (c) => {
    const known = Buffer.from(`${oauth.clientId}:${oauth.clientSecret}`).toString('base64');
    if (c.req.header('authorization') !== `Basic ${known}`) {
      return c.json({ error: 'invalid_client' }, 401);
    }
    const asked = fieldsOf(await c.req.json());
    if (asked.grant_type !== 'authorization_code' || asked.code !== oauth.code) {
      return c.json({ error: 'invalid_grant', error_description: 'Invalid code.' }, 400);
    }
    return c.json({
      access_token: token,
      token_type: 'bearer',
      bot_id: randomUUID(),
      workspace_id: randomUUID(),
      workspace_name: company.name,
      workspace_icon: null,
    });
  });
  app.use(async (c, next) => {
    if (c.req.header('authorization') !== `Bearer ${token}`) {
      return refuse(c, 401, 'unauthorized', 'API token is invalid.');
    }
    const version = c.req.header('notion-version');
    if (!version) return refuse(c, 400, 'missing_version', 'Notion-Version header is missing.');
    return version === OLDER || version === NEWER
      ? next()
      : refuse(c, 400, 'validation_error', `Notion-Version ${version} isn't made up here.`);
  });
  app.get('/users/me', (c) =>
    c.json({
      object: 'user',
      id: randomUUID(),
      type: 'bot',
      name: 'Launchmate',
      bot: { owner: { type: 'workspace', workspace: true }, workspace_name: company.name },
    }),
  );
  app.post('/search', async (c) => {
    const { filter, query, page_size = 100, start_cursor = 0 } = fieldsOf(await c.req.json());
    const size = Number(page_size);
    if (!(size >= 1 && size <= 100)) {
      const fault = `body.page_size should be ≤ \`100\`, instead was \`${size}\`.`;
      return refuse(c, 400, 'validation_error', `body failed validation: ${fault}`);
    }
    const words = String(query ?? '').toLowerCase();
    const wanted = String(fieldsOf(filter).value);
    const kinds: Record<string, () => LooseRecord[]> = {
      page: () => named(notes).map(noteRecord),
      ...(isNewer(c)
        ? {
            data_source: () =>
              shared().flatMap(({ id, sources }) =>
                named(sources).map((source) => dataSourceRecord(source, id)),
              ),
          }
        : { database: () => named(shared()).map(databaseRecord) }),
    };
    const named = <Each extends { title: string }>(all: readonly Each[]) =>
      all.filter(({ title }) => title.toLowerCase().includes(words));
    const results = kinds[wanted]?.();
    if (!results) {
      const fault = `body.filter.value should be ${Object.keys(kinds).join(' or ')}, instead was \`${wanted}\`.`;
      return refuse(c, 400, 'validation_error', `body failed validation: ${fault}`);
    }
    const [start, end] = [Number(start_cursor), Number(start_cursor) + size];
    const more = results.length > end;
    return c.json({
      object: 'list',
      results: results.slice(start, end),
      has_more: more,
      next_cursor: more ? String(end) : null,
    });
  });
  app.get('/databases/:id', (c) => {
    const database = findDatabase(c.req.param('id'));
    if (!database) return notShared(c, c.req.param('id'));
    if (isNewer(c)) return c.json(containerRecord(database));
    return database.sources.length > 1 ? tooNew(c) : c.json(databaseRecord(database));
  });
  app.get('/data_sources/:id', (c) => {
    const source = isNewer(c) && findSource(c.req.param('id'));
    const database = databases.find(({ sources }) => source && sources.includes(source));
    return source && database
      ? c.json(dataSourceRecord(source, database.id))
      : notShared(c, c.req.param('id'), 'data source');
  });
  app.post('/pages', async (c) => {
    const asked = fieldsOf(await c.req.json());
    const { database_id: databaseId, data_source_id: sourceId } = fieldsOf(asked.parent);
    const database = findDatabase(databaseId);
    if (database && database.sources.length > 1) return tooNew(c);
    const source = database?.sources[0] ?? (isNewer(c) ? findSource(sourceId) : undefined);
    if (!source) return notShared(c, databaseId ?? sourceId);
    const properties = fieldsOf(asked.properties);
    const children = asArray(asked.children).map(fieldsOf);
    const fault = propertyFault(source, properties) ?? childrenFault(children);
    if (fault) return refuse(c, 400, 'validation_error', fault);
    const page = { id: randomUUID(), dataSourceId: source.id, properties, children };
    pages.push(page);
    return c.json({
      object: 'page',
      id: page.id,
      parent: asked.parent,
      properties,
      url: `https://www.notion.so/${page.id.replaceAll('-', '')}`,
    });
  });
  app.patch('/blocks/:id/children', async (c) => {
    const page = pages.find(({ id }) => id === c.req.param('id'));
    if (!page) return notShared(c, c.req.param('id'), 'block');
    const children = asArray(fieldsOf(await c.req.json()).children).map(fieldsOf);
    const fault = childrenFault(children);
    if (fault) return refuse(c, 400, 'validation_error', fault);
    page.children.push(...children);
    return c.json({ object: 'list', results: children, has_more: false, next_cursor: null });
  });
  app.get('/pages/:id', (c) => {
    const note = notes.find(({ id }) => id === c.req.param('id'));
    return note ? c.json(noteRecord(note)) : notShared(c, c.req.param('id'), 'page');
  });
  app.get('/blocks/:id/children', (c) => {
    const blocks = blocksOf.get(c.req.param('id'));
    if (!blocks) return notShared(c, c.req.param('id'), 'block');
    const start = Number(c.req.query('start_cursor') ?? 0);
    // No more at once than so many, whatever is asked for.
    const end = start + Math.min(Number(c.req.query('page_size') ?? 100), 100);
    const results = blocks.slice(start, end).map((block) => {
      const id = randomUUID();
      if (block.children) blocksOf.set(id, block.children);
      return blockRecord(id, block);
    });
    const more = end < blocks.length;
    return c.json({
      object: 'list',
      results,
      has_more: more,
      next_cursor: more ? String(end) : null,
    });
  });
  app.notFound((c) => refuse(c, 400, 'invalid_request_url', 'Invalid request URL.'));

  const service = await startService(app, (status) =>
    errorBody(
      status,
      status === 429 ? 'rate_limited' : 'internal_server_error',
      'The request failed.',
    ),
  );
  return {
    ...service,
    variables: addressVariables({ notion: `${service.address}/v1` }),
    token,
    oauth,
    databases,
    pages,
    notes,
  };
}

/** Notion takes its ids with dashes and without. */
const isSameId = (id: string, asked: unknown) =>
  id.replaceAll('-', '') === String(asked ?? '').replaceAll('-', '');

const isNewer = (c: Context) => c.req.header('notion-version') === NEWER;

const databaseOf = (
  title: string,
  sources: Record<string, DataSource['properties']>,
): Database => ({
  id: randomUUID(),
  title,
  isShared: true,
  sources: Object.entries(sources).map(([name, properties]) => ({
    id: randomUUID(),
    title: name,
    properties,
  })),
});

const noteOf = (title: string, editedAt: string, blocks: NotionBlock[]): NotionNote => ({
  id: randomUUID(),
  title,
  editedAt,
  blocks,
});

const noteRecord = ({ id, title, editedAt }: NotionNote): LooseRecord => ({
  object: 'page',
  id,
  last_edited_time: editedAt,
  parent: { type: 'workspace', workspace: true },
  properties: { title: { id: 'title', type: 'title', title: title ? [textOf(title)] : [] } },
  url: `https://www.notion.so/${id.replaceAll('-', '')}`,
});

const blockRecord = (id: string, { type, text, children }: NotionBlock): LooseRecord => ({
  object: 'block',
  id,
  type,
  has_children: children !== undefined,
  [type]: { rich_text: text ? [textOf(text)] : [], color: 'default' },
});

const errorBody = (status: number, code: string, message: string) => ({
  object: 'error',
  status,
  code,
  message,
  request_id: randomUUID(),
});

const refuse = (c: Context, status: ContentfulStatusCode, code: string, message: string) =>
  c.json(errorBody(status, code, message), status);

const notShared = (c: Context, id: unknown, what = 'database') =>
  refuse(
    c,
    404,
    'object_not_found',
    `Could not find ${what} with ID: ${id}. Make sure the relevant pages and databases are shared with your integration.`,
  );

const tooNew = (c: Context) =>
  refuse(
    c,
    400,
    'validation_error',
    'Databases with multiple data sources are not supported in this API version.',
  );

const textOf = (content: string) => ({ type: 'text', text: { content }, plain_text: content });

const frameOf = ({ id, title }: Pick<Database, 'id' | 'title'>): LooseRecord => ({
  id,
  title: [textOf(title)],
  url: `https://www.notion.so/${id.replaceAll('-', '')}`,
});

const propertiesOf = (source: DataSource | undefined) =>
  Object.fromEntries(
    Object.entries(source?.properties ?? {}).map(([name, type]) => [
      name,
      { id: name, name, type, [type]: {} },
    ]),
  );

/** As the older interface knows it. */
const databaseRecord = (database: Database): LooseRecord => ({
  object: 'database',
  ...frameOf(database),
  properties: propertiesOf(database.sources[0]),
});

const containerRecord = (database: Database): LooseRecord => ({
  object: 'database',
  ...frameOf(database),
  data_sources: database.sources.map(({ id, title }) => ({ id, name: title })),
});

const dataSourceRecord = (source: DataSource, databaseId: string): LooseRecord => ({
  object: 'data_source',
  ...frameOf(source),
  parent: { type: 'database_id', database_id: databaseId },
  properties: propertiesOf(source),
});

function propertyFault({ properties }: DataSource, given: LooseRecord): string | null {
  for (const [name, value] of Object.entries(given)) {
    const type = properties[name];
    if (!type) return `${name} is not a property that exists.`;
    if (!(type in fieldsOf(value))) return `${name} is expected to be ${type}.`;
    const fault = textFault(fieldsOf(value)[type], `body.properties.${name}.${type}`);
    if (fault) return fault;
  }
  return null;
}

function childrenFault(children: LooseRecord[]): string | null {
  if (children.length > 100) {
    return `body failed validation: body.children.length should be ≤ \`100\`, instead was \`${children.length}\`.`;
  }
  for (const [place, block] of children.entries()) {
    const type = String(block.type);
    if (!BLOCK_TYPES.includes(type) || !block[type]) {
      return `body failed validation: body.children[${place}].${type} should be defined, instead was \`undefined\`.`;
    }
    const fault = textFault(fieldsOf(block[type]).rich_text, `body.children[${place}].${type}`);
    if (fault) return fault;
  }
  return null;
}

/** One piece of text holds 2,000 characters, one list of pieces a hundred. */
function textFault(pieces: unknown, place: string): string | null {
  const lengths = asArray(pieces).map(
    (piece) => String(fieldsOf(fieldsOf(piece).text).content ?? '').length,
  );
  const long = lengths.find((length) => length > 2000);
  const [what, most, was] =
    long === undefined ? ['length', 100, lengths.length] : ['text.content.length', 2000, long];
  return was > most
    ? `body failed validation: ${place}.${what} should be ≤ \`${most}\`, instead was \`${was}\`.`
    : null;
}
