import { expect, test, vi } from 'vitest';
import { groupsOf, matchingGroups } from './command-palette.tsx';
import type { Shell } from './shell.ts';
import { navItems } from './views.tsx';

vi.hoisted(() => {
  const hostedService = { isLocal: true };
  Object.assign(globalThis, {
    window: Object.assign(new EventTarget(), { orvantaDesktop: { hostedService } }),
    localStorage: { getItem: () => null },
  });
});

const entry = (search: string) => ({ key: search, search, text: search, run: () => undefined });
const groups = [
  { heading: 'Navigation', entries: ['local data', 'ai visibility chatgpt', 'reviews'].map(entry) },
  { heading: 'Local Data', entries: ['local RevenueCat'].map(entry) },
  { heading: 'Actions', entries: ['add app', 'settings'].map(entry) },
];

test.each([
  ['', 'local data'],
  ['add', 'add app'],
  ['chatgpt', 'ai visibility chatgpt'],
  ['revenue', 'local RevenueCat'],
  ['zzz', undefined],
])('"%s" finds "%s" first', (typed, first) => {
  expect(matchingGroups(groups, typed)[0]?.entries[0]?.search).toBe(first);
});

test('an app is found by its name before one of a maker of that name', () => {
  const app = (app_name: string, developer_name: string) => ({
    id: app_name,
    app_name,
    developer_name,
  });
  const apps = [app('Tidewatch', 'Lantern Row'), app('Lantern Notes', 'Lantern Row')];
  const offered = groupsOf({ apps: apps as unknown } as Shell);
  expect(matchingGroups(offered, 'lantern')[0]?.entries.map(({ text }) => text)).toEqual([
    'Lantern Notes',
    'Tidewatch',
  ]);
});

test('everything is found by its name, as it stands here and in the sidebar', () => {
  const offered = groupsOf({ apps: [] as Shell['apps'] } as Shell);
  const found = (typed: string) =>
    matchingGroups(offered, typed).flatMap(({ entries }) => entries.map(({ text }) => text));
  for (const { text } of offered.flatMap(({ entries }) => entries)) {
    expect(found(text)).toContain(text);
  }
  for (const { label } of navItems) expect(found(label)).not.toEqual([]);
});

test.each([
  ['mrr', 'RevenueCat'],
  ['approve', 'Co-founder actions'],
  ['pending', 'Co-founder actions'],
  ['briefing', 'Co-founder settings: Briefings'],
  ['daily brief', 'Co-founder reports'],
  ['localization', 'Tidewatch: Localizations'],
  ['languages', 'Tidewatch: Localizations'],
  ['release', 'Tidewatch: Releases'],
  ['download', 'ASC Store Analytics'],
  ['goals', 'Co-founder settings: Goals'],
  ['api key', 'Co-founder settings: Models'],
  ['api key', 'Connections'],
  ['disconnect', 'Connections'],
  ['undo', 'Co-founder decisions'],
  ['mail', 'Co-founder integrations'],
  ['notifications', 'Co-founder integrations'],
  ['timezone', 'Co-founder settings: General'],
  ['export', 'Ads Intelligence'],
  ['budget', 'Ads Intelligence'],
  ['bad reviews', 'Reviews'],
  ['help', 'Contact'],
  ['price', 'App Intelligence'],
  ['currency', 'Co-founder settings: Finance'],
  ['tidewatch reviews', 'Tidewatch: Reviews'],
])('who types "%s" is offered "%s" in one of the first groups', (typed, wanted) => {
  const apps = [{ id: 'tidewatch', app_name: 'Tidewatch', platform: 'ios', is_live: true }];
  const offered = matchingGroups(groupsOf({ apps: apps as unknown } as Shell), typed);
  const first = offered.slice(0, 3).flatMap(({ entries }) => entries.slice(0, 3));
  expect(first.map(({ text }) => text)).toContain(wanted);
});
