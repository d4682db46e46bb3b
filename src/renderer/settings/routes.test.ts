import { expect, test } from 'vitest';
import type { RoutingPreference, SyncRun } from '#bridge/sync.ts';
import type { DataMode } from '#common/providers.ts';
import {
  countRoutes,
  getSyncableRoutesForProvider,
  sortRoutingPreferences,
  syncProvidersInOverview,
} from './routes.ts';

const stored = (provider: string, capability: string, mode: DataMode, scopeId = '') =>
  ({ provider, capability, mode, scopeId }) as RoutingPreference;

test('of the stored choices each capability shows one, in the order of the list', () => {
  const choices = [
    stored('apple_search_ads', 'ads', 'local'),
    stored('dataforseo', 'seo', 'cloud'),
    stored('dataforseo', 'seo', 'local', 'app-2'),
    stored('app_store_connect', 'reviews', 'cloud'),
    stored('somebody', 'else', 'local'),
  ];
  expect(sortRoutingPreferences(choices)).toEqual([choices[3], choices[2]]);
  expect(countRoutes(choices)).toEqual({ local: 1, cloud: 1 });
});

test('a provider offers its syncs with or without a choice, and keeps its tab for its history', () => {
  const choices = [
    stored('google_play', 'vitals', 'local'),
    stored('google_play', 'reviews', 'local'),
  ];
  expect(getSyncableRoutesForProvider('google_play', choices)).toMatchObject([
    { provider: 'google_play', capability: 'reports', mode: 'cloud' },
    { provider: 'google_play', capability: 'vitals', mode: 'local' },
  ]);
  expect(getSyncableRoutesForProvider('fal', choices)).toEqual([]);

  const offered = syncProvidersInOverview([]);
  const stores = ['app_store_connect', 'google_play', 'apple_search_ads', 'revenuecat'];
  expect(offered).toEqual([...stores, 'meta_ads', 'tiktok_ads', 'dataforseo']);
  const runs = [{ provider: 'fal' }, { provider: 'somebody' }] as SyncRun[];
  expect(syncProvidersInOverview(runs)).toEqual([...offered, 'fal']);
});
