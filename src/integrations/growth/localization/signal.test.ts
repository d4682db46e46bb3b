import { expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { localeCovered } from './localized-markets.ts';
import { planLocalizationMission, sanitizeTargetLocales } from './mission-planner.ts';
import { buildLocalizationSignal, computeLocalizationOpportunities } from './signal.ts';
import { annotatePendingDrafts, formatLocalizationSignal } from './signal-text.ts';

const { client, db } = await testDatabase('hosted');
const OWNER = 'maya@lanternrow.example';
const userId = crypto.randomUUID();

const texts = { description: null, keywords: null, promotionalText: null, whatsNew: null };
const store = vi.hoisted(() => ({ pull: vi.fn() }));
vi.mock('#integrations/app-store-connect/listing/pages.ts', () => ({ pullAppPages: store.pull }));
vi.mock('#integrations/store-data/app-store-lookup.ts', () => ({
  lookupApp: async () => null,
  languageCodesFromApp: () => [],
}));

test.each([
  ['de-de', ['de-DE'], ['fr-FR']],
  ['zh-hant', ['zh-Hant'], ['zh-Hans']],
  ['en-us', ['en-GB', 'en-AU'], ['ja']],
  ['pt-pt', ['pt-BR'], ['es-ES']],
])('a page in %s serves %s and not %s', (has, served, others) => {
  const covers = (locale: string) => localeCovered(new Set([has]), locale);
  expect([served.every(covers), others.some(covers)]).toEqual([true, false]);
});

test('countries are ranked by what a translation could bring', () => {
  const sales = { DE: [300, 90], FR: [100, 30], US: [500, 49.99], IN: [59, 20], IT: [29, 9] };
  const totals = new Map(
    Object.entries(sales).map(([country, [downloads = 0, revenue = 0]]) => [
      country,
      { downloads, revenue },
    ]),
  );
  const { top, lagging } = computeLocalizationOpportunities(totals, 1000, new Set(['en-us']));
  expect(top.map(({ country, roiScore }) => [country, roiScore])).toEqual([
    ['DE', 100],
    ['FR', 40],
  ]);
  expect(lagging.map(({ country }) => country)).toEqual(['US']);
});

test('a briefing reads where downloads come from, and what a draft would do to the live texts', async () => {
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, OWNER]);
  const day = { user_id: userId, app_apple_id: '7', metric_date: isoDaysAgo(3) };
  await client.from('asc_country_metrics').insert([
    { ...day, country: 'US', downloads: 1500, revenue: 1234.5 },
    { ...day, country: 'JP', downloads: 500, revenue: 0 },
  ]);
  const live = [
    { ...texts, locale: 'en-US', title: 'Tidewatch', subtitle: 'Tides' },
    { ...texts, locale: 'fr-FR', title: 'Marées', subtitle: null },
  ];
  store.pull.mockResolvedValue({ live, latest: live, nextVersion: null });
  const draft = { updatedAt: '2026-05-04T10:00:00Z', subtitle: null, fields: ['title' as const] };
  const drafts = await annotatePendingDrafts(OWNER, '7', [
    { ...draft, locale: 'fr-FR', source: 'cofounder', title: ' tidewatch ' },
    { ...draft, locale: 'ja', source: 'user', title: '潮汐' },
  ]);
  const text = formatLocalizationSignal(await buildLocalizationSignal(OWNER, '7'), drafts);
  expect(text).toContain('  • US — 1,500 downloads (75.0%), $1,234.5');
  expect(text).toContain('authoritative): en-us, fr-fr.');
  expect(text).toContain('  • JP — 25.0% share, 500 downloads/30d, ROI 100/100');
  expect(text).toMatch(/Owner-authored.+ja — title.+would ADD.+Agent-generated.+fr-FR/s);
  expect(text).toContain('"tidewatch" is the English title; the live fr-FR title is "Marées"');
  expect(await planLocalizationMission(OWNER, '7')).toMatchObject({
    targetLocales: ['ja'],
    rationale: expect.stringContaining('JP (25.0% of downloads → ja).'),
  });
  const latest = [...live, { ...texts, locale: 'ja', title: '潮汐', subtitle: null }];
  store.pull.mockResolvedValue({ live, latest, nextVersion: '2.2.0' });
  expect(await planLocalizationMission(OWNER, '7')).toBeNull();
});

test('Google Play counts countries alone, and without any language nothing is an opportunity', async () => {
  const day = { owner_email: OWNER, package_name: 'com.tide', metric_date: isoDaysAgo(3) };
  await client.from('google_play_country_metrics').insert([
    { ...day, country: 'de', installs: 0, device_acquisitions: 9 },
    { ...day, country: 'jp', device_acquisitions: 4 },
    { ...day, country: 'Total', installs: 90 },
  ]);
  expect(await buildLocalizationSignal(OWNER, 'com.tide', { platform: 'google' })).toMatchObject({
    platform: 'google',
    totalCountries: 2,
    topOpportunities: [],
    localeStatus: 'unknown',
    salesByCountry: [{ country: 'JP', downloads: 4 }, { country: 'DE' }],
  });
  expect(await buildLocalizationSignal(OWNER, '8')).toBeNull();
});

test('languages that somebody names are kept once, as far as they are any', () => {
  const named = [' de-DE ', 'DE-de', 'fr', 'x', 'zh-Hans', 5, 'en_US', 'pt-BR-extra1'];
  expect(sanitizeTargetLocales(named)).toEqual(['de-DE', 'fr', 'zh-Hans', 'pt-BR-extra1']);
  expect(sanitizeTargetLocales('de-DE')).toEqual([]);
});
