import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type {
  AiOverview,
  SeoBootstrap,
  SeoCompetitor,
  SeoCompetitorAnalysis,
  SeoDomainReport,
  SeoKeyword,
  SeoKeywordGap,
  SeoProject,
  SeoProviderStatus,
  SeoScanSummary,
} from '#common/seo.ts';
import { timeDaysAgo } from '#common/times.ts';
import { resolveLanguageCode } from '#integrations/dataforseo.ts';
import { createCompany } from '../../../demo/company.ts';
import { type DataForSeoService, startDataForSeo } from '../../../demo/dataforseo.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'seo-'));
vi.stubEnv('HOME', folder);
vi.stubEnv('ORVANTA_USER_DATA', folder);
vi.stubEnv('ORVANTA_KEYCHAIN', 'file');

const { openDesktopDatabase } = await import('#main/databases/desktop-database.ts');
const { createSeoEngine } = await import('./engine.ts');
const { seoDb } = await import('./database.ts');
const { listActiveKeywords } = await import('./store/keywords.ts');
const { recordKnownPosition } = await import('./store/rank-checks.ts');
const { runSeoGrowthSync, stopSeoGrowthSync } = await import('./growth-sync.ts');
const { scanDueProjects } = await import('./due-scans.ts');

const owner = 'maya@lanternrow.example';
const database = openDesktopDatabase();
const answer = createSeoEngine(database);
let provider: DataForSeoService;

/** What the replies hold, of which each has a part. */
type Reply = {
  project: SeoProject;
  bootstrap: SeoBootstrap;
  keywords: SeoKeyword[];
  competitor: SeoCompetitor;
  competitors: SeoCompetitor[];
  analysis: SeoCompetitorAnalysis;
  provider: SeoProviderStatus;
  gaps: SeoKeywordGap[];
  total: number;
  summary: object;
  stats: object;
  series: object[];
  rankCheck: object;
  serp: { organic: object[]; aiOverview: AiOverview };
  report: SeoDomainReport<'overview'>;
};

async function ask(method: string, route: string, body?: object, ownerEmail = owner) {
  const { ok, status, data } = await answer({ method, path: `/seo${route}`, body }, ownerEmail);
  const { data: reply, error } = data as {
    data?: unknown;
    error?: { code: string; message: string };
  };
  return { ok, status, data: reply, ...error };
}

async function get(method: string, route: string, body?: object): Promise<Reply> {
  const reply = await ask(method, route, body);
  if (!reply.ok) throw new Error(reply.message);
  return reply.data as Reply;
}

const login = () =>
  get('PUT', '/settings/provider', { login: provider.login, password: provider.password });

const website = { name: 'Tidewatch', websiteUrl: 'https://www.Tidewatch.example/' };

async function newProject(fields = {}): Promise<SeoProject> {
  const { project } = await get('POST', '/projects', { ...website, bootstrap: false, ...fields });
  return project;
}

beforeAll(async () => {
  provider = await startDataForSeo(createCompany({ days: 2 }));
  for (const [name, value] of Object.entries(provider.variables)) vi.stubEnv(name, value);
});
beforeEach(login);
afterEach(() => {
  provider.recover();
  seoDb().exec(
    'DELETE FROM seo_projects; DELETE FROM seo_serp_snapshots; DELETE FROM seo_usage_ledger',
  );
});
afterAll(() => provider.close());

test.each([
  ['GET', '/nothing', undefined, 404, 'Unknown SEO route: /nothing'],
  ['DELETE', '/threads/7', undefined, 501, 'Outreach needs the hosted Orvanta service.'],
  [
    'POST',
    '/keywords/seed/track',
    undefined,
    501,
    'Seed keywords needs the hosted Orvanta service.',
  ],
  ['POST', '/projects', { name: '  ' }, 400, 'A project name is required.'],
  ['GET', '/projects/none/stats', undefined, 404, 'Project not found.'],
  ['GET', '/keywords/none', undefined, 404, 'Keyword not found.'],
  [
    'PUT',
    '/settings/provider',
    { login: ' ', password: 'x' },
    400,
    'Both login and password are required.',
  ],
  [
    'PUT',
    '/settings/provider',
    { login: 'a@b.c', password: 'x' },
    500,
    'Invalid DataForSEO login or password.',
  ],
])('%s %s is refused', async (method, route, body, status, message) => {
  expect(await ask(method, route, body)).toMatchObject({ ok: false, status, message });
});

test.each(['tidewatch', 'not a website'])('%s is no website', async (websiteUrl) => {
  expect(await ask('POST', '/projects', { name: 'Typo', websiteUrl })).toMatchObject({
    status: 400,
    message: 'Enter a valid website, like https://example.com.',
  });
});

test('the login is shown masked, and its removal stops every paid request', async () => {
  const { provider: status } = await get('GET', '/settings/provider');
  expect(status).toMatchObject({ configured: true, login: 'se•••@lanternrow.example' });
  expect(status.balanceUsd).toBeGreaterThan(40);
  const connected = () => database.hasConnectedCredential('dataforseo');
  expect(connected()).toBe(true);
  const { id } = await newProject();
  await get('DELETE', '/settings/provider');
  expect(connected()).toBe(false);
  const ideas = await ask('POST', '/research/ideas', { projectId: id, seeds: ['tide chart'] });
  expect(ideas).toMatchObject({ code: 'provider_not_configured' });
  const { bootstrap } = await get('POST', `/projects/${id}/bootstrap`);
  expect(bootstrap).toMatchObject({ skipped: 'no_credentials' });
});

test('keywords are tracked once, and listed by what is asked for', async () => {
  const { id: projectId } = await newProject();
  const keywords = [' Tide Chart', 'tide chart', 'x'.repeat(201), 'surf forecast'];
  const first = await get('POST', '/keywords', { projectId, keywords, tags: ['core'] });
  expect(first).toMatchObject({ added: 2, skipped: 0 });
  expect(
    await get('POST', '/keywords', { projectId, keywords: 'moon,\ntide chart' }),
  ).toMatchObject({
    added: 1,
    skipped: 1,
  });
  const [tide] = first.keywords;
  await get('PATCH', `/keywords/${tide?.id}`, { isActive: false });
  await get('PATCH', `/keywords/${tide?.id}`, { isActive: 'true' });
  const listed = async (query: string) => {
    const { keywords: rows } = await get('GET', `/keywords?project=${projectId}${query}`);
    return rows.map(({ keyword }) => keyword);
  };
  expect(await listed('&active=false')).toEqual(['tide chart']);
  expect(await listed('&tag=core&sort=keyword&direction=desc')).toEqual([
    'tide chart',
    'surf forecast',
  ]);
  expect(await listed('&search=OO')).toEqual(['moon']);
  expect(await listed('&among=moon%0Asea')).toEqual(['moon']);
  expect(await listed('&band=top10')).toEqual([]);
  const stranger = await ask('GET', `/keywords/${tide?.id}`, undefined, 'other@x.example');
  expect(stranger).toMatchObject({ message: 'Keyword not found.' });
  expect(await get('DELETE', '/keywords', { ids: [tide?.id, 'none'] })).toEqual({ deleted: 1 });
});

test('a new project gets what its website ranks for, in the language of its country', async () => {
  const { project, bootstrap } = await get('POST', '/projects', { ...website, country: 'UA' });
  expect(bootstrap.message).toMatch(
    /^Imported \d+ keywords, \d+ positions, \d+ competitors? for tidewatch/,
  );
  expect(bootstrap.positionsSeeded).toBeGreaterThan(10);
  expect(provider.tasks.at(-1)).toMatchObject({ location_code: 2804, language_code: 'uk' });
  expect(project).toMatchObject({ websiteDomain: 'tidewatch.example', hasCheckedKeywords: true });
  const { id } = project;
  const { keywords } = await get('GET', `/keywords?project=${id}&sort=volume&direction=desc`);
  expect(keywords[0]?.metrics?.searchVolume).toBeGreaterThan(0);
  const { competitors } = await get('GET', `/competitors?project=${id}`);
  const [rival] = competitors;
  const { analysis } = await get('POST', `/competitors/${rival?.id}/analyze`);
  const gaps = await get('GET', `/gaps?project=${id}`);
  expect(gaps.total).toBe(analysis.gaps);
  const { keywords: tracked } = await get('POST', '/gaps/track', {
    projectId: id,
    keywords: [analysis.keywords.find(({ ourPosition }) => ourPosition === null)?.keyword],
  });
  if (tracked[0]) recordKnownPosition(tracked[0], 7);
  expect((await get('GET', `/gaps?project=${id}`)).total).toBe(analysis.gaps - 1);
});

test('what a competitor ranks for is told of the country in which it was found', async () => {
  const { id } = await newProject({ country: 'fr' });
  const { competitor } = await get('POST', '/competitors', {
    projectId: id,
    domain: 'harbortides.example',
  });
  const analyze = () => get('POST', `/competitors/${competitor.id}/analyze`);
  const gaps = async () => (await get('GET', `/gaps?project=${id}`)).total;
  const move = (country: string) => get('PATCH', `/projects/${id}`, { country });
  const { keywordsFound } = (await analyze()).analysis;
  expect(keywordsFound).toBeGreaterThan(10);
  expect(await gaps()).toBe(keywordsFound);

  // None is followed yet: what the own website ranks for is known from its report.
  const { report } = await get('POST', '/domain/overview', { projectId: id });
  const own = report.data.topKeywords.map(({ keyword }) => keyword);
  const { gaps: left } = await get('GET', `/gaps?project=${id}&limit=1000`);
  expect(left.length).toBeLessThan(keywordsFound);
  expect(left.filter(({ keyword }) => own.includes(keyword))).toEqual([]);
  seoDb().exec('DELETE FROM seo_domain_reports');

  await move('de');
  expect(await gaps()).toBe(0);
  const { competitors } = await get('GET', `/competitors?project=${id}`);
  expect(competitors[0]?.lastAnalyzedAt).toBeNull();
  await move('fr');
  expect(await gaps()).toBe(keywordsFound);

  seoDb().exec("UPDATE seo_competitor_keywords SET keyword = 'lost since' || rowid");
  await analyze();
  expect(await gaps()).toBe(keywordsFound);
});

test('where the provider knows no searches, places and what advertisers pay are there all the same', async () => {
  const { project, bootstrap } = await get('POST', '/projects', { ...website, country: 'is' });
  expect(bootstrap.message).toMatch(/^DataForSEO knows no searches of Iceland/);
  await get('POST', '/keywords', { projectId: project.id, keywords: ['tide', 'surf', 'moon'] });
  await get('POST', `/projects/${project.id}/scan`);
  const { keywords } = await get('GET', `/keywords?project=${project.id}&sort=volume`);
  expect(keywords.every(({ lastCheckedAt }) => lastCheckedAt)).toBe(true);
  expect(provider.tasks.at(-1)?.path).toContain('google_ads/search_volume');
});

test.each([
  ['nonsense', 'That domain could not be parsed.'],
  [
    'https://www.youtube.com/',
    'That platform ranks for everything: comparing with it tells nothing.',
  ],
])('%s is no competitor', async (domain, message) => {
  const { id: projectId } = await newProject();
  expect(await ask('POST', '/competitors', { projectId, domain })).toMatchObject({ message });
});

test('a scan finds the places, its second run the same day is free, and a spent budget ends it', async () => {
  const project = await newProject({ dailyProviderBudgetCents: 4 });
  const keywords = ['tide chart', 'wind map', 'surf + swell 100%', 'moon phases', 'low tide'];
  await get('POST', '/keywords', { projectId: project.id, keywords: keywords.slice(0, 3) });
  const scan = () => get('POST', `/projects/${project.id}/scan`);
  const [one, other] = await Promise.all([scan(), ask('POST', `/projects/${project.id}/scan`)]);
  expect(one.summary).toMatchObject({ checked: 3, fromPool: 0, failed: 0 });
  expect(other).toMatchObject({ code: 'SCAN_COOLDOWN', status: 429 });
  expect(provider.tasks.map(({ keyword }) => keyword)).toContain('surf %2B swell 100%25');

  seoDb().exec('UPDATE seo_projects SET last_manual_scan_at = NULL');
  await get('POST', '/keywords', { projectId: project.id, keywords });
  const again = await scan();
  expect(again.summary).toMatchObject({ checked: 3, fromPool: 3, skippedBudget: 2 });
  const { stats } = await get('GET', `/projects/${project.id}/stats`);
  expect(stats).toMatchObject({
    keywords: { tracked: 5, improved: 0 },
    usage: { pausedDueToBudget: true, poolHitsToday: 3 },
  });
  const { series } = await get('GET', `/projects/${project.id}/visibility`);
  expect(series).toMatchObject([{ tracked: 3 }]);
});

/** A keyword of a new project, with its places so many days ago. */
async function followed(
  keyword: string,
  project: SeoProject,
  places: readonly (readonly [number, number])[],
) {
  const asked = { projectId: project.id, keywords: [keyword] };
  const [row] = (await get('POST', '/keywords', asked)).keywords;
  if (!row) throw new Error('no keyword');
  for (const [daysAgo, place] of places) recordKnownPosition(row, place, timeDaysAgo(daysAgo));
  return row;
}

test('movers are compared with where they stood before the days that are asked for', async () => {
  const project = await newProject();
  const places = [
    [20, 40],
    [5, 12],
    [2, 9],
    [1, 9],
  ] as const;
  await followed('tide chart', project, places);
  const movers = (days: number, limit = 10) =>
    get('GET', `/projects/${project.id}/movers?days=${days}&limit=${limit}`);
  expect(await movers(30)).toMatchObject({ gainers: [{ previousPosition: 40, delta: 31 }] });
  expect(await movers(7)).toMatchObject({ gainers: [{ previousPosition: 40, delta: 31 }] });
  expect(await movers(3)).toMatchObject({ gainers: [{ previousPosition: 12, delta: 3 }] });
  expect(await movers(0.5)).toEqual({ gainers: [], losers: [] });

  // Checked every week; one limit for gains and one for drops.
  await followed('wind map', project, [
    [7.5, 3],
    [0, 45],
  ]);
  await followed('low tide', project, [
    [7.5, 3],
    [0, 99],
  ]);
  await followed('moon phases', project, [[0, 2]]);
  expect(await movers(7, 1)).toMatchObject({
    gainers: [{ keyword: 'tide chart' }],
    losers: [{ keyword: 'low tide', delta: -96 }],
  });
});

test('what is new changes neither visibility nor the average place', async () => {
  const project = await newProject();
  const read = async () => (await get('GET', `/projects/${project.id}/stats`)).stats;
  await followed('moon phases', project, [[0, 2]]);
  expect(await read()).toMatchObject({
    keywords: { improved: 0 },
    visibility: { scorePct: 62, previousScorePct: null, previousAvgPosition: null },
  });
  await followed('tide chart', project, [
    [3, 1],
    [0, 2],
  ]);
  expect(await read()).toMatchObject({
    keywords: { improved: 0, declined: 1 },
    visibility: { scorePct: 62, previousScorePct: 81, avgPosition: 2, previousAvgPosition: 1.5 },
  });

  // Nor does the curve jump on a day on which only some were checked.
  await followed('wind map', project, [[3, 11]]);
  const { series } = await get('GET', `/projects/${project.id}/visibility`);
  expect(series).toMatchObject([
    { avgPosition: 6, tracked: 2 },
    { avgPosition: 5, tracked: 3 },
  ]);
});

test('each country, language and device has its own places, which are there again on return', async () => {
  const project = await newProject();
  const keyword = await followed('tide chart', project, [
    [3, 9],
    [1, 4],
  ]);
  const home = { country: 'us', languageCode: 'en', device: 'desktop' };
  const there = { country: 'de', languageCode: 'de', device: 'mobile' };
  const read = async () => {
    const { keywords } = await get('GET', `/keywords?project=${project.id}`);
    const { gainers } = (await get('GET', `/projects/${project.id}/movers`)) as unknown as {
      gainers: object[];
    };
    const { series } = await get('GET', `/projects/${project.id}/visibility`);
    return { ...keywords[0], rose: gainers.length, days: series.length };
  };
  const atHome = {
    ...home,
    latestWebsitePosition: 4,
    previousWebsitePosition: 9,
    rose: 1,
    days: 2,
  };
  expect(await read()).toMatchObject(atHome);
  await get('PATCH', `/projects/${project.id}`, there);
  const nothing = { latestWebsitePosition: null, lastCheckedAt: null, rose: 0, days: 0 };
  expect(await read()).toMatchObject({ ...there, ...nothing });

  recordKnownPosition({ ...keyword, ...there }, 60);
  expect(await read()).toMatchObject({ latestWebsitePosition: 60, rose: 0, days: 1 });
  await get('PATCH', `/projects/${project.id}`, home);
  expect(await read()).toMatchObject(atHome);
});

test('an import leaves the places that were searched for, and dates its own', async () => {
  const project = await newProject();
  await followed('tide chart', project, [[0, 77]]);
  const { bootstrap } = await get('POST', `/projects/${project.id}/bootstrap`);
  expect(bootstrap.positionsSeeded).toBeGreaterThan(10);
  const { keywords } = await get('GET', `/keywords?project=${project.id}&limit=500`);
  const seeded = keywords.filter(({ latestWebsitePosition }) => latestWebsitePosition);
  expect(seeded).toHaveLength(bootstrap.positionsSeeded + 1);
  for (const { keyword, latestWebsitePosition, lastCheckedAt } of seeded) {
    if (keyword === 'tide chart') expect(latestWebsitePosition).toBe(77);
    else expect(lastCheckedAt && lastCheckedAt < timeDaysAgo(1)).toBe(true);
  }
});

test('failed searches are booked, and nothing holds the next scan up', async () => {
  const project = await newProject();
  await get('POST', '/keywords', { projectId: project.id, keywords: ['tide chart'] });
  const trouble = { on: 'serp', code: 40_101, message: 'Internal SE Server Error.', times: 2 };
  provider.failTasks(trouble);
  const { summary } = await get('POST', `/projects/${project.id}/scan`);
  expect(summary).toMatchObject({
    checked: 0,
    failed: 1,
    failure: '40101: Internal SE Server Error.',
  });
  await get('POST', `/projects/${project.id}/scan`);
  const { stats } = await get('GET', `/projects/${project.id}/stats`);
  expect(stats).toMatchObject({ usage: { spentCentsToday: 3.1 } });
  const { keywords } = await get('GET', `/keywords?project=${project.id}`);
  const [keyword] = keywords;
  const { rankCheck, serp } = await get('POST', `/keywords/${keyword?.id}/live-check`);
  expect(rankCheck).toMatchObject({ checkSource: 'live', provider: 'dataforseo' });
  expect(Object.keys(serp)).toEqual(['organic', 'aiOverview']);
});

test('a scan ends when searches are refused in a row, and the next begins with the others', async () => {
  const { id: projectId } = await newProject();
  const keywords = Array.from({ length: 40 }, (_, place) => `tide chart ${place}`);
  await get('POST', '/keywords', { projectId, keywords });
  const trouble = { on: 'serp', code: 40_101, message: 'Internal SE Server Error.', times: 40 };
  provider.failTasks(trouble);
  const { summary } = await get('POST', `/projects/${projectId}/scan`);
  const { failed, notTried } = summary as SeoScanSummary;
  expect(failed).toBeLessThan(10);
  expect(failed + notTried).toBe(40);
  const refused = listActiveKeywords(projectId, 40).slice(-failed);
  expect(refused.map(({ keyword }) => keyword)).toContain(keywords[0]);
});

test('volumes that Google Ads failed to tell are asked for again', async () => {
  const { id: projectId } = await newProject();
  // The main source knows nothing of it.
  const keyword = 'barometer';
  await get('POST', '/keywords', { projectId, keywords: [keyword] });
  const scan = async () => {
    seoDb().exec('UPDATE seo_projects SET last_manual_scan_at = NULL');
    await get('POST', `/projects/${projectId}/scan`);
    const { keywords } = await get('GET', `/keywords?project=${projectId}`);
    return keywords[0]?.metrics;
  };
  provider.failTasks({ on: 'google_ads', code: 50_000, message: 'Internal Error.' });
  expect(await scan()).toBeNull();
  expect(await scan()).toMatchObject({ keyword });
});

test('a table that cannot be read is told without the words of the database', async () => {
  const { id } = await newProject();
  await get('POST', '/keywords', { projectId: id, keywords: ['tide chart'] });
  const message = expect.stringMatching(/^The SEO data on this computer couldn't be read/);
  const without = async (table: string, look: () => Promise<void>) => {
    seoDb().exec(`ALTER TABLE ${table} RENAME TO away`);
    await look().finally(() => seoDb().exec(`ALTER TABLE away RENAME TO ${table}`));
  };
  await without('seo_keywords', async () => {
    expect(await ask('GET', `/keywords?project=${id}`)).toMatchObject({ ok: false, message });
    expect(await runSeoGrowthSync(owner)).toMatchObject({ status: 'error', message });
  });
  await without('seo_rank_checks', async () => {
    const { summary } = await get('POST', `/projects/${id}/scan`);
    expect(summary).toMatchObject({ checked: 0, failure: message });
  });
});

test('a sync scans what can be scanned, and says what is missing', async () => {
  const messageOf = async (ownerEmail = owner) => (await runSeoGrowthSync(ownerEmail)).message;
  expect(await messageOf(' ')).toContain('Sign in to Orvanta');
  expect(await messageOf()).toContain('Create an SEO project first');
  const { id: projectId } = await newProject();
  expect(await messageOf()).toContain('Add keywords to the rank tracker first');
  await get('POST', '/keywords', { projectId, keywords: ['tide chart', 'wind map'] });
  const { id: other } = await newProject({ name: 'Other', country: 'de' });
  await get('POST', '/keywords', { projectId: other, keywords: ['tide chart'] });
  provider.fail({ on: 'serp', status: 401, times: 3 });
  const failure = { message: expect.stringContaining('refuses your login'), rowsImported: 0 };
  expect(await runSeoGrowthSync(owner)).toMatchObject({ status: 'error', ...failure });
  expect(await runSeoGrowthSync(owner)).toMatchObject({
    status: 'success',
    rowsImported: 3,
    message: 'Scanned 2 projects — 3 rank checks.',
  });
  await get('DELETE', '/settings/provider');
  expect(await messageOf()).toContain('Add your DataForSEO login');
});

test('a sync that its owner stops searches nothing more', async () => {
  const { id: projectId } = await newProject();
  const keywords = Array.from({ length: 30 }, (_, place) => `harbour lights ${place}`);
  await get('POST', '/keywords', { projectId, keywords });
  provider.fail({ on: 'serp', delayMs: 50, times: keywords.length });
  const searched = () =>
    provider.tasks.filter(({ keyword }) => keywords.includes(String(keyword))).length;
  const sync = runSeoGrowthSync(owner);
  await expect.poll(searched, { interval: 1 }).toBeGreaterThan(0);
  stopSeoGrowthSync();
  expect(await sync).toMatchObject({ message: 'Sync was stopped before it finished.' });
  expect(searched()).toBeLessThan(keywords.length);
});

test('only a project once scanned by hand is scanned by itself, when its time has come', async () => {
  const { id: projectId } = await newProject({ scanIntervalHours: 24 });
  await get('POST', '/keywords', { projectId, keywords: ['tide chart'] });
  const tomorrow = Date.now() + 25 * 3_600_000;
  expect(await scanDueProjects(owner, tomorrow)).toBe(0);
  await get('POST', `/projects/${projectId}/scan`);
  expect(await scanDueProjects(owner)).toBe(0);
  // Results of earlier days would pile up where nobody scans by hand.
  seoDb().exec("UPDATE seo_serp_snapshots SET cache_key = 'old', fetched_on = '2026-01-01'");
  expect(await scanDueProjects(owner, tomorrow)).toBe(1);
  const kept = seoDb().prepare('SELECT cache_key FROM seo_serp_snapshots').all();
  expect(kept).toEqual([{ cache_key: expect.stringContaining('tide chart') }]);
  // The clock ran ahead when the last round began.
  seoDb().exec("UPDATE seo_projects SET round_began_at = '2999-01-01T00:00:00.000Z'");
  expect(await scanDueProjects(owner)).toBe(1);
  expect(await scanDueProjects(owner)).toBe(0);

  seoDb().exec('DELETE FROM seo_serp_snapshots');
  provider.failTasks({ on: 'serp', code: 40_101, message: 'Internal SE Server Error.' });
  expect(await scanDueProjects(owner, tomorrow)).toBe(1);
  expect(await scanDueProjects(owner, tomorrow + 3_600_000)).toBe(0);
});

test('regular scans begin with a sync, and what was cut short goes on without paying twice', async () => {
  const project = await newProject({ dailyProviderBudgetCents: 3 });
  const keywords = Array.from({ length: 10 }, (_, place) => `moon phases ${place}`);
  await get('POST', '/keywords', { projectId: project.id, keywords });
  const searched = () =>
    provider.tasks.map(({ keyword }) => String(keyword)).filter((text) => keywords.includes(text));
  expect((await runSeoGrowthSync(owner)).rowsImported).toBe(searched().length);
  expect(searched()).toHaveLength(2);
  expect(await scanDueProjects(owner)).toBe(0);

  await get('PATCH', `/projects/${project.id}`, { dailyProviderBudgetCents: 0 });
  const { ORVANTA_URL_DATAFORSEO: address } = provider.variables;
  vi.stubEnv('ORVANTA_URL_DATAFORSEO', 'http://127.0.0.1:9');
  expect(await scanDueProjects(owner)).toBe(1);
  vi.stubEnv('ORVANTA_URL_DATAFORSEO', address);
  provider.setBalance(0);
  expect(await scanDueProjects(owner)).toBe(1);
  const noCredit = expect.stringContaining('no credit left');
  expect(await runSeoGrowthSync(owner)).toMatchObject({ status: 'error', message: noCredit });
  const failure = async () => (await get('GET', `/projects/${project.id}`)).project.scanFailure;
  expect(await failure()).toEqual(noCredit);
  provider.setBalance(40);
  expect(searched()).toHaveLength(2);

  expect(await scanDueProjects(owner)).toBe(1);
  expect(searched().toSorted()).toEqual(keywords);
  expect(await failure()).toBeNull();
  expect(await scanDueProjects(owner)).toBe(0);
});

test('a report is paid for once, and can do without its lists', async () => {
  const { id: projectId } = await newProject();
  const read = () => get('GET', `/domain/overview?project=${projectId}`);
  expect(await read()).toEqual({ report: null, recent: [] });
  provider.failTasks({ on: 'relevant_pages', code: 50_000, message: 'Internal Error.' });
  const { report } = await get('POST', '/domain/overview', { projectId });
  expect(report.data).toMatchObject({ domain: 'tidewatch.example', topPages: [] });
  expect(report.data.topKeywords.length).toBeGreaterThan(20);
  const { length } = provider.tasks;
  expect(await get('POST', '/domain/overview', { projectId })).toEqual({ report });
  expect(provider.tasks).toHaveLength(length);
  await get('POST', '/domain/overview', { projectId, domain: 'https://Moonwater.example/x' });
  expect(await read()).toMatchObject({
    report,
    recent: [{ domain: 'moonwater.example' }, { domain: 'tidewatch.example' }],
  });
  const backlinks = await get('POST', '/domain/backlinks', { projectId });
  expect(backlinks.report).toMatchObject({
    data: {
      summary: { firstSeen: '2021-03-09T08:14:02.000Z' },
      tlds: [{ tld: 'example' }, {}, {}],
    },
  });

  // What is missing is asked for again the same day, what is whole isn't.
  const aged = seoDb().prepare('UPDATE seo_domain_reports SET created_at = ? WHERE is_partial = ?');
  aged.run(timeDaysAgo(0.5), 1);
  const { report: whole } = await get('POST', '/domain/overview', { projectId });
  expect(whole.data.topPages).not.toEqual([]);
  aged.run(timeDaysAgo(0.4), 0);
  const sent = provider.tasks.length;
  await get('POST', '/domain/overview', { projectId });
  expect(provider.tasks).toHaveLength(sent);
});

test.each([
  ['UA', 'en', ['uk'], 'uk'],
  ['ca', 'FR', ['en', 'fr'], 'fr'],
  ['hk', 'zh', ['en', 'zh-TW'], 'zh-TW'],
  ['hk', 'zh-tw', ['zh-CN', 'zh-TW'], 'zh-TW'],
  ['no', 'no', ['nb'], 'nb'],
  ['fr', null, ['en', 'fr'], 'fr'],
  ['fj', 'en', [], 'en'],
])('in %s a search in %s, of %j, is one in %s', (country, language, listed, code) => {
  expect(resolveLanguageCode(country, language, listed)).toBe(code);
});
