import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { gzipSync } from 'node:zlib';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { SeoProject, SeoSiteAuditDetail } from '#common/seo.ts';
import { createCompany } from '../../../demo/company.ts';
import { freePort } from '../../../demo/free-port.ts';
import { startService } from '../../../demo/service.ts';
import { startWebsite, type WebsiteService } from '../../../demo/website.ts';
import { crawlSite } from './site-crawler/crawl-site.ts';
import { normalizeCrawlUrl } from './site-crawler/crawl-url.ts';
import { type FetchOnce, localFetchOnce } from './site-crawler/page-fetch.ts';
import { parseHtml } from './site-crawler/parse-html.ts';
import { isDisallowed, parseRobotsDisallow } from './site-crawler/robots.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'seo-audit-')));

const { createProject, deleteProject } = await import('./store/projects.ts');
const { seoDb } = await import('./database.ts');
const audits = await import('./site-audit.ts');

const owner = 'maya@lanternrow.example';
let website: WebsiteService;
let project: SeoProject;

beforeAll(async () => {
  website = await startWebsite(createCompany({ days: 2 }));
});
beforeEach(() => {
  project = createProject(owner, { name: 'Tidewatch', websiteUrl: website.address });
});
afterEach(() => {
  website.recover();
  deleteProject(owner, project.id);
});
afterAll(() => website.close());

async function audited(url: string | null = null, maxPages = 100): Promise<SeoSiteAuditDetail> {
  const { id } = audits.startSiteAudit(project, url, maxPages);
  return ended(id);
}

async function ended(id: string): Promise<SeoSiteAuditDetail> {
  const read = () => audits.getSiteAudit(owner, id);
  await expect.poll(() => read()?.status, { timeout: 50_000 }).not.toBe('running');
  const audit = read();
  if (!audit) throw new Error('no audit');
  return audit;
}

test('a website is read as a whole, and each flaw is found where it is', async () => {
  const audit = await audited();
  expect(audit).toMatchObject({ status: 'done', error: null });
  const found = (code: string) =>
    audit.issues
      .filter((issue) => issue.code === code)
      .map(({ url, detail }) => [url.replace(website.address, ''), detail]);
  expect(found('http_4xx')).toEqual([['/gone', 'HTTP 404']]);
  expect(found('broken_internal_link')).toEqual([['/', `${website.address}/gone (HTTP 404)`]]);
  expect(found('redirect')).toEqual([['/old-guide', `${website.address}/guides/tides`]]);
  expect(found('missing_title')).toEqual([['/blog', null]]);
  expect(found('slow_response')).toContainEqual(['/blog', expect.stringMatching(/^\d+ ms$/)]);
  expect(found('duplicate_title').sort()).toEqual([
    ['/guides/swell', 'Same title on 1 other page'],
    ['/guides/wind', 'Same title on 1 other page'],
  ]);
  expect(found('thin_content')).toEqual([['/pricing', expect.stringMatching(/words$/)]]);
  expect(found('images_missing_alt')).toEqual([['/press', '2 images']]);
  expect(found('noindex')).toEqual([['/app', null]]);
  expect([...found('missing_sitemap'), ...found('missing_robots_txt')]).toEqual([]);
  expect(website.requests.filter((asked) => /private|zip$/.test(asked))).toEqual([]);
  expect(audit.summary.map(({ severity }) => severity)).toEqual(
    audit.summary
      .map(({ severity }) => severity)
      .sort(
        (one, other) =>
          ['error', 'warning', 'notice'].indexOf(one) -
          ['error', 'warning', 'notice'].indexOf(other),
      ),
  );
});

test('a site that limits its visitors is read slowly, not called broken', async () => {
  website.limit(25);
  const audit = await audited(null, 5);
  expect(audit).toMatchObject({ status: 'done', pagesCrawled: 5 });
  expect(audit.issues.filter(({ code }) => /^http_5|fetch_failed/.test(code))).toEqual([]);
});

test.each([
  ['/sitemap', { status: 404 }, 'http_4xx', 'HTTP 404'],
  ['/sitemap', { status: 500 }, 'http_5xx', 'HTTP 500'],
  ['/sitemap', { status: 200, body: 'not zipped' }, 'missing_sitemap', null],
  ['/robots', { status: 404 }, 'missing_robots_txt', 'HTTP 404'],
  ['/robots', { status: 500 }, 'http_5xx', 'HTTP 500'],
])('%s answering %j is told as %s', async (on, answer, code, detail) => {
  website.fail({ on, ...answer });
  const { issues } = await audited(null, 1);
  const found = issues.filter(({ url }) => url.includes(on));
  expect(found).toMatchObject([{ code, detail }]);
});

test.each(['ftp://tidewatch.example', 'mailto:maya@lanternrow.example', 'tide watch'])(
  '"%s" is no website to audit',
  (url) => {
    expect(() => audits.startSiteAudit(project, url, 1)).toThrow('Enter a valid website URL');
  },
);

test('a start that cannot be read fails, and an audit cut off by a quit is told as one', async () => {
  expect(() => audits.startSiteAudit({ ...project, websiteUrl: null }, ' ', null)).toThrow(
    'This project has no website. Enter a URL to audit.',
  );
  const unreachable = `http://127.0.0.1:${await freePort()}/`;
  const withoutTls = website.address.replace('http:', 'https:');
  for (const [url, reason] of [
    [unreachable, 'The server refused the connection'],
    [`${withoutTls}/`, 'The server offers no secure connection'],
  ] as const) {
    const error = `Couldn't load ${url}: ${reason}`;
    expect(await audited(url, 1)).toMatchObject({ status: 'failed', error });
  }
  seoDb().prepare("UPDATE seo_site_audits SET status = 'running'").run();
  expect(audits.listSiteAudits(project, 1)).toMatchObject([
    { status: 'failed', error: expect.stringContaining('the app was closed') },
  ]);
  const { id } = audits.startSiteAudit(project, null, 1);
  expect(() => audits.startSiteAudit(project, null, 1)).toThrow('An audit is already running');
  expect(await ended(id)).toMatchObject({ status: 'done' });
});

test('pages that unpack to much more hold up nobody but their own audit', async () => {
  const bomb = gzipSync(`<title>Sale</title>${'<a href="/b">b</a>'.repeat(3_300_000)}`);
  const site = new Hono<{ Bindings: HttpBindings }>();
  site.get('/robots.txt', (c) => c.text(''));
  site.get('/', (c) => c.html('<title>Shop</title><a href="/1">1</a><a href="/2">2</a>'));
  site.get('*', () => new Response(bomb, { headers: { 'content-type': 'text/html' } }));
  const { address, close } = await startService(site, () => ({}));
  const before = process.cpuUsage();
  const { status, pages } = await audited(address, 3);
  const { user, system } = process.cpuUsage(before);
  await close();
  expect(status).toBe('done');
  expect(pages.map(({ title }) => title).sort()).toEqual(['Sale', 'Sale', 'Shop']);
  expect((user + system) / 1e6).toBeLessThan(1.5);
});

test('a site of endless rules and links is read like any other', async () => {
  const many = (count: number, text: (n: number) => string) =>
    Array.from({ length: count }, (_, n) => text(n)).join('\n');
  const site = new Hono<{ Bindings: HttpBindings }>();
  const rules = many(350_000, (n) => `Disallow: /*a*z${n}`);
  const links = many(120_000, (n) => `<a href="/${'a'.repeat(20)}${n}">b</a>`);
  site.get('/robots.txt', (c) => c.text(`User-agent: *\n${rules}`));
  site.get('*', (c) => c.html(`<title>Shop</title>${links}`));
  const { address, close } = await startService(site, () => ({}));
  const audit = await audited(address, 3);
  await close();
  expect(audit).toMatchObject({ status: 'done', pagesCrawled: 3 });
}, 60_000);

test('a site of endless links leaves no more behind than of the pages that are visited', async () => {
  const fetchOnce: FetchOnce = async (url) => {
    const links = Array.from({ length: 500 }, (_, place) => `<a href="${url}/${place}">b</a>`);
    const text = async () => links.join('');
    return { status: 200, headers: new Headers(), ms: 1, text, discard: async () => undefined };
  };
  const crawl = await crawlSite({ startUrl: 'https://a.example/', maxPages: 5, fetchOnce });
  expect(crawl.results.map(({ page }) => page.internalLinks)).toEqual(Array(5).fill(500));
  expect(crawl.incoming.size).toBe(4);
});

test.each(['http://nobody.invalid/', 'http://maya@8.8.8.8/'])(
  'the site %s leads nobody to this machine',
  async (startUrl) => {
    const fetchOnce = await localFetchOnce(startUrl);
    await expect(fetchOnce(website.address)).rejects.toThrow('publicly reachable host');
  },
);

const ROBOTS = `
User-agent: friend
User-agent: *
Disallow: /private*.pdf$
Disallow: /search # not for you
Disallow: /cart*
Disallow: /end$
Disallow:
Allow: /search/open
User-agent: other
Disallow: /
Sitemap: https://a.example/map.xml`;

test.each([
  ['/private/report.pdf', true],
  ['/private/report.pdf?x=1', false],
  ['/search?q=a', true],
  ['/searching', true],
  ['/cart/3', true],
  ['/end', true],
  ['/ending', false],
  ['/Search', false],
  ['/', false],
])('robots.txt keeps %s out: %s', (place, isOut) => {
  const { rules, sitemaps } = parseRobotsDisallow(ROBOTS);
  expect(sitemaps).toEqual(['https://a.example/map.xml']);
  expect(isDisallowed(`https://a.example${place}`, rules)).toBe(isOut);
});

test.each<[string, (place: number) => string]>([
  ['many stars', () => `/${'*a'.repeat(1000)}b$`],
  ['many patterns', (place) => `/*a*z${place}`],
  ['many beginnings', (place) => `/z${'a'.repeat(place % 2000)}`],
])('rules with %s keep no crawler busy', (_, ruleOf) => {
  const lines = Array.from({ length: 50_000 }, (_, place) => `Disallow: ${ruleOf(place)}`);
  const { rules } = parseRobotsDisallow(['User-agent: *', ...lines].join('\n'));
  const links = Array.from(
    { length: 2000 },
    (_, n) => `https://a.example/${n}/${'a'.repeat(1900)}`,
  );
  const before = process.cpuUsage();
  expect(links.filter((link) => isDisallowed(link, rules))).toEqual([]);
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(2500);
});

test('a comment that ends in a separator of lines keeps no crawler busy', () => {
  const before = process.cpuUsage();
  parseRobotsDisallow(`${'#'.repeat(500_000)}\u2028a`);
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(1000);
});

test.each([
  ['HTTPS://User:x@A.example', 'https://a.example/'],
  ['/b?utm_source=x&q=1#top', 'https://a.example/b?q=1'],
  ['mailto:a@b.example', null],
])('%s is the page %s', (raw, url) => {
  expect(normalizeCrawlUrl(raw, 'https://a.example/')).toBe(url);
});

test('a page of many elements takes no time, also without the tags around them', async () => {
  const page = await parseHtml(
    `<title>Log</title>${'<p>a b</p>'.repeat(50_000)}`,
    'https://a.example/',
  );
  expect(page).toMatchObject({ title: 'Log', wordCount: 100_000 });
});

test('a page whose elements stand in one another without end is read to where they do', async () => {
  const deep = `${'<div>'.repeat(500_000)}<a href="/c">c</a>${'</x>'.repeat(500_000)}`;
  const page = await parseHtml(`<title>Log</title><a href="/b">b</a>${deep}`, 'https://a.example/');
  expect(page).toMatchObject({ title: 'Log', links: ['https://a.example/b'] });
});

test('what a page says is read from its visible text and its head', async () => {
  const page = await parseHtml(
    `<html><head><title> The   sea </title><meta name="ROBOTS" content="NoIndex, follow"></head>
     <body><h1> </h1><h1>Tides <b>today</b></h1><script>many words here</script>
     <img alt=""><img><a href="#x">x</a><a rel="nofollow" href="/n">n</a><a href="/b#1">b</a><a href="/b">b</a>
     </body></html>`,
    'https://a.example/',
  );
  expect(page).toEqual({
    title: 'The sea',
    metaDescription: null,
    h1: 'Tides today',
    h1Count: 1,
    canonical: null,
    noindex: true,
    lang: null,
    hasViewport: false,
    wordCount: 6,
    imagesMissingAlt: 1,
    links: ['https://a.example/b'],
  });
});
