import { expect, test } from 'vitest';
import {
  canonicalAppIdsFor,
  dedupeAppIdsByProductGroup,
  listingGroupKey,
  pickCanonicalListing,
  pickGooglePlayPackageName,
} from './product-groups.ts';

const listing = (appId: string, productGroupId: string | null, platform: string | null) => ({
  appId,
  productGroupId,
  platform,
});
const listings = [
  listing('1', 'tides', 'android'),
  listing('2', 'tides', 'ios'),
  listing('3', 'tides', null),
  listing('4', null, 'android'),
];

test('the first App Store listing stands for a product', () => {
  expect(pickCanonicalListing(listings)?.appId).toBe('2');
  expect(pickCanonicalListing(listings.slice(3))?.appId).toBe('4');
  expect(pickCanonicalListing([])).toBeNull();
});

test.each([
  { ids: ['1'], deduped: ['1'], canonical: ['2'] },
  { ids: ['9', '3', '1', '4', '9'], deduped: ['9', '3', '4'], canonical: ['9', '2', '4'] },
])('$ids reduces to one id a product', ({ ids, deduped, canonical }) => {
  expect(dedupeAppIdsByProductGroup(listings, ids)).toEqual(deduped);
  expect(canonicalAppIdsFor(listings, ids)).toEqual(canonical);
});

test('a product group named like a lone app stays apart from it', () => {
  expect(listingGroupKey(listing('1', 'solo:4', 'ios'))).not.toBe('solo:4');
  expect(listingGroupKey(listing('4', null, 'ios'))).toBe('solo:4');
});

test.each([
  ['17', 'com.a.default', { platform: 'android', storeAppId: 'com.a.own' }, null, 'com.a.own'],
  ['17', 'com.a.default', { platform: 'ios', storeAppId: '17' }, 'com.a.sibling', 'com.a.sibling'],
  ['com.a.id', 'com.a.default', null, 'nonsense', 'com.a.id'],
  ['17', ' com.a.default ', { platform: 'android', storeAppId: '17' }, null, 'com.a.default'],
  ['17', 'com..default', null, null, null],
])('%s with default %j is a package', (appId, fallback, own, sibling, expected) => {
  const google = sibling === null ? null : { storeAppId: sibling };
  expect(pickGooglePlayPackageName(appId, fallback, own, google)).toBe(expected);
});
