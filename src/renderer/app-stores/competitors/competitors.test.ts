import { expect, test } from 'vitest';
import { starFill } from './stars.tsx';
import { eventBadgeLabel, offsetOf, placeEvents, TIMELINE_WIDTH } from './timeline.ts';
import { type Competitor, competitorFrom, isWatched } from './watch-list.ts';

test.each([
  ['version_release', null, '2.3.1', '2.3.1'],
  ['metadata_update', 'subtitle', 'Subtitle updated', 'subtitle'],
  ['metadata_update', null, 'Subtitle updated', 'Meta'],
  ['promotional_content', 'promotional_text', 'Promotional text updated', 'Promo'],
  ['apple_ads', 'apple_ads', 'Running Apple Ads', 'Apple Ads'],
  ['description_rewrite', 'description', 'Description rewrite', 'Description '],
])('a %s of %s stands as "%s" → "%s"', (kind, field, title, label) => {
  expect(eventBadgeLabel({ kind, field, title })).toBe(label);
});

test('changes of one day stand on two levels, and old ones aren’t drawn', () => {
  const now = Date.parse('2026-06-30T12:00:00Z');
  const at = (daysAgo: number) => ({
    occurred_at: new Date(now - daysAgo * 86_400_000).toISOString(),
  });
  const placed = placeEvents([at(1), at(1), at(60), at(140)], now);
  expect(placed.map(({ level }) => level)).toEqual([0, 0, 1]);
  expect(placed.every(({ x }) => x > 0 && x < TIMELINE_WIDTH)).toBe(true);
  expect(offsetOf(new Date(now - 120 * 86_400_000), now)).toBe(0);
});

test.each([
  [4, 'full full full full empty'],
  [4.1, 'full full full full half'],
  [4.9, 'full full full full half'],
  [0, 'empty empty empty empty empty'],
])('a rating of %d', (rating, stars) => {
  expect([0, 1, 2, 3, 4].map((place) => starFill(rating, place)).join(' ')).toBe(stars);
});

test('a competitor is known by the store’s id, whichever column has it', () => {
  const found = { storeId: 'com.tide', title: 'Tide', developer: 'T', iconUrl: null };
  expect(competitorFrom(found, 'google', 1234)).toMatchObject({
    competitorAppId: 1234,
    competitorStoreAppId: 'com.tide',
    competitorPlatform: 'android',
  });
  expect(competitorFrom({ ...found, storeId: '99' }, 'apple').competitorAppId).toBe(99);
  const watched = [{ competitor_app_id: 99, competitor_store_app_id: 'com.tide' } as Competitor];
  expect(['99', 'com.tide', '7'].map((id) => isWatched(watched, id))).toEqual([true, true, false]);
});
