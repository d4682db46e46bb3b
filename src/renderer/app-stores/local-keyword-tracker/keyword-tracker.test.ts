import { expect, test } from 'vitest';
import { whyNoChart } from './keyword-detail.tsx';
import { toTrackableApps } from './trackable-apps.ts';

test('each build that is in a store can be tracked, once', () => {
  const app = { platform: 'ios', app_name: 'Lumen', app_icon_url: null, store_app_id: ' 7 ' };
  const apps = toTrackableApps([
    app,
    { ...app, app_name: 'Lumen again', store_app_id: '7' },
    { ...app, platform: 'android', app_name: '', store_app_id: 'com.lumen' },
    { ...app, store_app_id: ' ' },
  ]);
  expect(apps.map(({ key, name }) => [key, name])).toEqual([
    ['apple:7', 'Lumen'],
    ['google:com.lumen', 'com.lumen'],
  ]);
});

const check = (rank: number | null) => ({ checkedAt: '2026-05-01', rank, resultCount: 200 });

test.each([
  ['', [check(null)], 'No app is tracked for “notes” —'],
  ['7', [], 'Refresh to fetch the first rank for “notes”.'],
  ['7', [check(4), check(null)], 'Refresh again to build rank history for “notes”.'],
  ['7', [check(null)], '“notes” (US). It has been checked 1 time — try'],
  ['7', [check(null), check(null), check(null)], 'It has been checked 3 times — try'],
  ['7', [check(4), check(null), check(6)], null],
])('app "%s" with the checks %o has no chart: %s', (appStoreId, history, reason) => {
  const checks = history.length;
  const found = whyNoChart({ appStoreId, keyword: 'notes', country: 'us', history, checks });
  if (reason === null) expect(found).toBeNull();
  else expect(found).toContain(reason);
});
