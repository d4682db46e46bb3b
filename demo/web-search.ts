/** The web search service, which knows a few pages about the made-up company's apps. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { addDays } from '#common/days.ts';
import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';

type WebSearchService = DemoService & {
  variables: Record<string, string>;
  apiKey: string;
  /** The bodies of the searches, in order. */
  searches: LooseRecord[];
};

type Page = { url: string; title: string | null; day: string; author: string | null; text: string };

const API_KEY = 'lanternrow-search-key';

export async function startWebSearch(company: Company): Promise<WebSearchService> {
  const pages = company.apps.flatMap((app, index) => pagesAbout(app.name, app.subtitle, index));
  const searches: LooseRecord[] = [];

  function pagesAbout(name: string, subtitle: string, index: number): Page[] {
    const slug = name.toLowerCase().replaceAll(' ', '-');
    return [
      {
        url: `https://forum.example/t/${slug}`,
        title: `Anyone using ${name}?`,
        day: addDays(company.lastDay, -3 - index),
        author: 'harbour_ann',
        text: `I have used ${name} for a year. ${subtitle}, and that is all I need. The widget could be larger, and I miss an offline mode on long trips.`,
      },
      {
        url: `https://apps.example/review/${slug}`,
        title: null,
        day: addDays(company.lastDay, -200 - index),
        author: null,
        text: `${name} review. ${'It does one thing and does it well. '.repeat(250)}`,
      },
    ];
  }

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use(async (c, next) => {
    if (c.req.header('x-api-key') === API_KEY) return next();
    return c.json({ error: 'Invalid API key', tag: 'INVALID_API_KEY' }, 401);
  });
  app.post('/search', async (c) => {
    const body = asRecord(await c.req.json()) ?? {};
    searches.push(body);
    const words =
      String(body.query)
        .toLowerCase()
        .match(/\w{3,}/g) ?? [];
    const fitOf = ({ title, text }: Page) =>
      words.filter((word) => `${title} ${text}`.toLowerCase().includes(word)).length;
    const since = String(body.startPublishedDate ?? '').slice(0, 10);
    const found = pages
      .filter((page) => page.day >= since && fitOf(page) > 0)
      .sort((one, other) => fitOf(other) - fitOf(one))
      .slice(0, Number(body.numResults ?? 10));
    return c.json({ results: found.map((page) => resultOf(page, asRecord(body.contents)?.text)) });
  });
  app.post('/contents', async (c) => {
    const body = asRecord(await c.req.json()) ?? {};
    const urls = asArray(body.urls);
    const found = pages.filter(({ url }) => urls.includes(url));
    return c.json({ results: found.map((page) => resultOf(page, body.text)) });
  });
  const service = await startService(app, (status) => ({ error: `Failed with ${status}` }));
  return {
    ...service,
    variables: addressVariables({ exa: service.address }),
    apiKey: API_KEY,
    searches,
  };
}

function resultOf({ url, title, day, author, text }: Page, textOptions: unknown): LooseRecord {
  const maxCharacters = Number(asRecord(textOptions)?.maxCharacters ?? text.length);
  return {
    id: url,
    url,
    title,
    publishedDate: `${day}T00:00:00.000Z`,
    author,
    text: text.slice(0, maxCharacters),
  };
}
