import { expect, test } from 'vitest';
import type { SeoProjectStats, SeoScanSummary } from '#common/seo.ts';
import { findLinkedSeoProject } from './app-seo-tab.tsx';
import { listedIn } from './keywords/add-keywords.tsx';
import { describeScanOutcome, scanTone } from './overview/figures.ts';
import { guessPageType } from './page-briefs/page-types.ts';
import { scanPrice } from './prices.ts';
import { mailboxOf } from './settings/mailboxes.tsx';
import { valueSource } from './template-planner.tsx';
import { isMissingProviderKey } from './workspace/notices.tsx';
import { linkTo, matchUserAppForSeoProject } from './workspace/project-app.ts';

const app = (id: string, name: string, storeId = '') => ({
  id,
  app_id: Number(storeId) || 7,
  store_app_id: storeId,
  app_name: name,
});
const project = (
  id: string,
  name: string,
  userAppId: string | null,
  appId: string | null = null,
) => ({
  id,
  name,
  userAppId,
  appId,
});

const APPS = [app('a', 'Tide'), app('b', 'Tidewatch', '1600'), app('c', 'Notes', '1700')];

test.each([
  { of: project('', 'Anything', 'c', '1600'), found: 'c' },
  { of: project('', 'Notes', 'gone', '1600'), found: 'b' },
  { of: project('', ' tidewatch: surf ', null), found: 'b' },
  { of: project('', 'Tide tables', null), found: 'a' },
  { of: project('', 'Tides', null), found: undefined },
  { of: project('', '', null), found: undefined },
])('the project "$of.name" is about $found', ({ of, found }) => {
  expect(matchUserAppForSeoProject(of, APPS)?.id).toBe(found);
});

const PROJECTS = [
  project('named', 'Tidewatch website', null),
  project('of the store', 'Other', null, '1600'),
  project('of the row', 'Another', 'b'),
];

test.each([
  { builds: [app('x', 'Tidewatch'), app('b', 'Tidewatch', '1600')], found: 'of the row' },
  { builds: [app('x', 'Tidewatch', '1600')], found: 'of the store' },
  { builds: [app('x', 'Tide-Watch: Surf')], found: undefined },
  { builds: [app('x', 'TideWatch')], found: 'named' },
  { builds: [app('x', 'Ti')], found: undefined },
  { builds: [app('x', '潮')], found: undefined },
])('$builds.0.app_name shows the project $found', ({ builds, found }) => {
  expect(findLinkedSeoProject(PROJECTS, builds)?.id).toBe(found);
});

test('a link brings the address of the store page only where there is none', () => {
  const ios = { id: 'b', platform: 'ios', store_app_id: '1600', is_live: true };
  const page = 'https://apps.apple.com/us/app/id1600';
  expect(linkTo(ios, ' ')).toEqual({ userAppId: 'b', appId: '1600', appStoreUrl: page });
  expect(linkTo(ios, 'https://own.example').appStoreUrl).toBe('https://own.example');
  expect(linkTo({ ...ios, platform: 'android' }, null).appStoreUrl).toBeNull();
  expect(linkTo(null, page)).toEqual({ userAppId: null, appId: null, appStoreUrl: page });
});

test.each([
  ['pomodoro vs stopwatch', 'vs'],
  ['best journal alternative', 'alternative'],
  ['webapp like docs', 'alternative'],
  ['best habit tracker', 'roundup'],
  ['top-rated timer', 'roundup'],
  ['laptop stand for desk', 'use_case'],
  ['cannot sleep at night', 'problem'],
  ['', 'problem'],
])('who searches for "%s" wants a page of the type "%s"', (keyword, type) => {
  expect(guessPageType(keyword)).toBe(type);
});

const NOTHING = {
  checked: 0,
  improved: 0,
  declined: 0,
  failed: 0,
  notTried: 0,
  skippedBudget: 0,
};

test.each<['inline' | 'queued', Partial<SeoScanSummary> | undefined, string]>([
  ['queued', { checked: 3 }, 'Scan queued — positions refresh shortly.'],
  ['inline', undefined, 'Scan finished.'],
  ['inline', {}, 'Scan finished — checked 0.'],
  [
    'inline',
    { checked: 12, improved: 3, skippedBudget: 1 },
    'Scan finished — checked 12, 3 up, 1 over budget.',
  ],
  [
    'inline',
    { skipped: 'disabled' },
    'Scanning is off for this project — turn it back on in settings.',
  ],
  [
    'inline',
    { failed: 5, notTried: 40, failure: 'Google refuses.' },
    'Scan finished — checked 0, 5 failed, 40 not tried. Google refuses.',
  ],
])('a scan that was %s with %o is told as "%s"', (mode, summary, told) => {
  const whole = summary && ({ ...NOTHING, ...summary } as SeoScanSummary);
  expect(describeScanOutcome(mode, whole)).toBe(told);
});

test.each([
  [{ checked: 12, improved: 3 }, 'success'],
  [{ checked: 12, skippedBudget: 1 }, 'warning'],
  [{ checked: 12, failed: 1 }, 'warning'],
  [{ skipped: 'no_keywords' }, 'warning'],
  [{ failed: 12, skippedBudget: 3 }, 'error'],
])('a scan with %o is told as %s', (summary, tone) => {
  expect(scanTone({ ...NOTHING, ...summary } as SeoScanSummary)).toBe(tone);
});

test.each([
  { active: 20, told: '20 keywords cost about $0.35' },
  { active: 1000, dailyBudgetCents: 0, told: '500 keywords cost about $8.75' },
  { active: 1000, told: "The day's budget of $2.00 pays for 115 of 1,000 keywords" },
  { active: 30, spentCentsToday: 207, told: "The day's budget of $2.00 is spent" },
])('before a scan of $active keywords it says "$told"', ({ active, told, ...spent }) => {
  const usage = { dailyBudgetCents: 200, spentCentsToday: 0, ...spent };
  const stats = { keywords: { active }, usage } as SeoProjectStats;
  expect(scanPrice(stats)).toBe(told);
});

test.each([
  [Object.assign(new Error('Whatever'), { code: 'provider_not_configured' }), true],
  [new Error('There are No DataForSEO CREDENTIALS yet.'), true],
  [new Error('DataForSEO did not answer.'), false],
  ['no dataforseo key', false],
  [null, false],
])('%s asks for a key: %s', (error, isMissing) => {
  expect(isMissingProviderKey(error)).toBe(isMissing);
});

test.each([
  ['587', 587],
  ['', 465],
  ['0', 465],
  ['25 or so', 25],
])('the port "%s" is %i, and replies are read with the login that sends', (smtpPort, port) => {
  const texts = { fromName: 'Maya', fromEmail: ' m@x.example ', smtpHost: 'x', smtpPort };
  const mailbox = mailboxOf({ ...texts, smtpUser: '', password: 'p', imapHost: ' ' });
  const login = { smtpUser: 'm@x.example', imapUser: 'm@x.example', imapPass: 'p' };
  expect(mailbox).toMatchObject({ smtpPort: port, imapHost: null, ...login });
});

test('typed values count before a preset, and that before the app', () => {
  const presets = [{ variable: 'app', label: 'Rivals', values: [] }];
  const values = { app: ['Tidewatch'], category: ['Weather'] };
  const labelOf = (name: string, typed: string) => valueSource(name, typed, presets, values).label;
  expect(labelOf('app', 'x')).toBe('custom values');
  expect(labelOf('app', ' \n')).toBe('Rivals preset (0)');
  expect(labelOf('category', '')).toBe('from your app (1)');
  expect(valueSource('place', '', presets, values).isMissing).toBe(true);
});

test('keywords are read from lists and from pasted tables', () => {
  const pasted = 'tide times\t5400\t$0.80\r\n"high  tide"\t1200\n[low tide], surf,, \n\t\n';
  expect(listedIn(pasted)).toEqual(['tide times', 'high tide', 'low tide', 'surf']);
  const exported =
    'Top queries,Clicks,CTR\r\n"tide times",3200,$0.80\r\nsurf forecast,4600,\r\ntide times,5,';
  expect(listedIn(exported)).toEqual(['tide times', 'surf forecast']);
  expect(listedIn('tetris, 2048')).toEqual(['tetris', '2048']);
});
