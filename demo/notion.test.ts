import { Client } from '@notionhq/client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompany } from './company.ts';
import { type NotionService, startNotion } from './notion.ts';

let notion: NotionService;
beforeAll(async () => {
  notion = await startNotion(createCompany({ days: 1 }));
});
afterAll(() => notion.close());

test('Notion’s own client finds a database, writes a page and is refused as by Notion', async () => {
  const options = { baseUrl: notion.address, notionVersion: '2022-06-28', retry: false as const };
  const client = new Client({ auth: notion.token, ...options });
  const found = await client.request<{ results: { id: string }[] }>({
    path: 'search',
    method: 'post',
    body: { filter: { property: 'object', value: 'database' }, query: 'brief' },
  });
  const [briefings, plans, salaries] = notion.databases;
  expect(found.results.map(({ id }) => id)).toEqual([briefings?.id]);

  const write = (database_id = '', length = 10) =>
    client.pages.create({
      parent: { database_id },
      properties: { Name: { title: [{ text: { content: 'Monday' } }] } },
      children: [
        {
          paragraph: { rich_text: [{ text: { content: 'x'.repeat(length) } }] },
          type: 'paragraph',
        },
      ],
    });
  const page = await write(briefings?.id);
  expect(notion.pages).toMatchObject([{ id: page.id, dataSourceId: briefings?.sources[0]?.id }]);
  await expect(write(briefings?.id, 2001)).rejects.toMatchObject({ code: 'validation_error' });
  await expect(write(plans?.id)).rejects.toThrow('multiple data sources are not supported');
  await expect(write(salaries?.id)).rejects.toMatchObject({ code: 'object_not_found' });
  const stranger = new Client({ auth: 'ntn_other', ...options });
  await expect(stranger.users.me({})).rejects.toMatchObject({ code: 'unauthorized' });
});

test('Notion’s own client reads a note, nested blocks and all', async () => {
  const client = new Client({
    auth: notion.token,
    baseUrl: notion.address,
    notionVersion: '2022-06-28',
  });
  const [note] = notion.notes;
  const { results } = await client.blocks.children.list({ block_id: note?.id ?? '' });
  expect(results).toMatchObject([{ type: 'heading_1' }, { type: 'toggle', has_children: true }]);
  const inside = await client.blocks.children.list({ block_id: results[1]?.id ?? '' });
  expect(inside.results).toMatchObject([{ bulleted_list_item: { rich_text: [{ type: 'text' }] } }]);
});
