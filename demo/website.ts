/** The website of the company's first app, with the flaws that small websites have. */

import { setTimeout as wait } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';

export type WebsiteService = DemoService & {
  variables: Record<string, string>;
  /** Refuses whoever asks more often than so many times a second. */
  limit: (perSecond: number) => void;
};

type Page = {
  title?: string;
  description?: string;
  heading?: string;
  words?: number;
  extra?: string;
};

const GUIDES = ['tides', 'swell', 'wind', 'moon', 'currents', 'surfing', 'fishing', 'kayaking'];

export async function startWebsite(company: Company): Promise<WebsiteService> {
  const [app] = company.apps;
  const name = app?.name ?? company.name;
  const pages = new Map<string, Page>([
    [
      '/',
      {
        title: `${name} – ${app?.subtitle}`,
        description: `Download ${name}.`,
        heading: name,
        extra: '<a href="/gone">News</a>',
      },
    ],
    [
      '/pricing',
      { title: 'Pricing', description: 'What it costs.', heading: 'Pricing', words: 60 },
    ],
    ['/blog', { description: 'News and stories.', heading: 'Blog' }],
    ['/press', { title: `${name} in the press`, extra: '<img src="/a.png"><img src="/b.png">' }],
    ['/app', { title: `${name} web app`, extra: '<meta name="robots" content="noindex">' }],
    ...GUIDES.map((topic): [string, Page] => [
      `/guides/${topic}`,
      {
        title: topic === 'swell' || topic === 'wind' ? 'Guide to the sea' : `How to read ${topic}`,
        description: `All that you need to know about ${topic}.`,
        heading: `How to read ${topic}`,
      },
    ]),
  ]);
  const links = [...pages.keys(), '/old-guide', '/private/notes', '/app.zip'];
  const nav = links.map((path) => `<a href="${path}?utm_source=nav">${path}</a>`).join('\n');

  const html = ({ title, description, heading, words = 240, extra = '' }: Page, address: string) =>
    `<!doctype html><html lang="en"><head>${title ? `<title>${title}</title>` : ''}
    ${description ? `<meta name="description" content="${description}">` : ''}
    <meta name="viewport" content="width=device-width"><link rel="canonical" href="${address}">
    ${extra}</head><body>${heading ? `<h1>${heading}</h1>` : ''}<nav>${nav}</nav>
    <p>${'wave '.repeat(words)}</p></body></html>`;

  let gapMs = 0;
  let answeredAt = 0;
  const site = new Hono<{ Bindings: HttpBindings }>();
  site.use((c, next) => {
    const now = performance.now();
    if (now < answeredAt + gapMs) return Promise.resolve(c.text('Slow down', 503));
    answeredAt = now;
    return next();
  });
  site.get('/robots.txt', (c) => {
    const { origin } = new URL(c.req.url);
    return c.text(`User-agent: *\nDisallow: /private/\nSitemap: ${origin}/sitemap.xml.gz`);
  });
  site.get('/sitemap.xml.gz', (c) => {
    const { origin } = new URL(c.req.url);
    const urls = [...pages.keys(), '/private/hidden'].map(
      (path) => `<url><loc>${origin}${path}</loc></url>`,
    );
    const xml = `<?xml version="1.0"?><urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">${urls.join('')}</urlset>`;
    return c.body(gzipSync(xml), 200, { 'content-type': 'application/gzip' });
  });
  site.get('/old-guide', (c) => c.redirect('/guides/tides', 301));
  site.get('*', async (c) => {
    const { origin, pathname } = new URL(c.req.url);
    const page = pages.get(pathname);
    if (!page) return c.text('Not found', 404);
    if (pathname === '/blog') await wait(1600);
    return c.html(html(page, origin + pathname));
  });

  const service = await startService(site, (status) => `Failed with ${status}`);
  return {
    ...service,
    variables: {},
    limit: (perSecond) => {
      gapMs = perSecond > 0 ? 1000 / perSecond : 0;
    },
    recover: () => {
      service.recover();
      gapMs = 0;
    },
  };
}
