import { expect, test } from 'vitest';
import {
  classifyMetaCampaign,
  type MetaAdSetScopeRow,
  namesMatch,
  scopeMetaInsightRows,
  storeReferenceMatchesObjectStoreUrl,
} from './campaign-attribution.ts';

test.each([
  ['1600204000', 'ios', 'http://itunes.apple.com/app/id1600204000', true],
  ['160020400', 'ios', 'http://itunes.apple.com/app/id1600204000', false],
  ['1600204000', 'ios', 'https://apps.apple.com/us/app/tides/id1600204000?mt=8', true],
  ['com.tides', 'android', 'http://play.google.com/store/apps/details?id=com.tides&hl=de', true],
  ['com.tides', 'android', 'http://play.google.com/store/apps/details?id=com.tides.pro', false],
  ['com.Tides', 'android', 'http://play.google.com/store/apps/details?hl=de&id=com.tides', true],
])('%s (%s) and %s: %s', (id, platform, url, isSame) => {
  expect(storeReferenceMatchesObjectStoreUrl(id, platform, url)).toBe(isSame);
});

test.each([
  ['Tidewatch', 'tidewatch', true],
  ['Tidewatch', 'Tidewatch — Surf', true],
  ['Tidewatch: Surf', 'Tidewatch', true],
  ['Tidewatch Pro', 'Tidewatch Kids', true],
  ['Photo Lab', 'Photo Grid', false],
  ['Tide', 'Tidewatch', false],
  ['Sun', 'Sun', false],
  ['Sun Clock', 'Sun', true],
])('the names %s and %s: %s', (left, right, isSame) => {
  expect(namesMatch(left, right)).toBe(isSame);
});

const listing = (appId: string, appName: string) => ({
  appId,
  storeAppId: appId,
  appName,
  platform: 'ios',
});
const adSet = (campaignId: string, appId: string | null, name = ''): MetaAdSetScopeRow => ({
  id: `${campaignId}1`,
  campaignId,
  name,
  promotedObject: appId
    ? { application_id: null, object_store_url: `https://apps.apple.com/app/id${appId}` }
    : null,
});
const sources = {
  thisListings: [listing('11', 'Tidewatch')],
  otherListings: [listing('22', 'Pocket Orchard')],
  advertisableApps: [{ applicationId: '900', name: 'Tidewatch', objectStoreUrls: {} }],
  adSets: [
    adSet('1', '22'),
    adSet('1', '11'),
    adSet('2', '22'),
    adSet('3', null, 'Orchard buyers'),
    { ...adSet('4', null), promotedObject: { application_id: '900', object_store_url: null } },
  ],
};

test.each([
  ['1', null, 'this_app', 'promoted_object'],
  ['2', 'Tidewatch retargeting', 'other_app', 'promoted_object'],
  ['3', 'Pocket Orchard spring', 'other_app', 'name'],
  ['4', null, 'this_app', 'promoted_object'],
  ['5', 'Tidewatch: surfers', 'this_app', 'name'],
  ['5', 'For id 112', 'unknown', null],
  ['5', null, 'unknown', null],
])('campaign %s "%s" is %s by %s', (id, name, scope, matchedBy) => {
  expect(classifyMetaCampaign(id, name, sources)).toMatchObject({ scope, matchedBy });
});

test.each([
  ['6', null, 'promoted_object'],
  ['7', 'Copper Market spring', 'name'],
])('campaign %s "%s" is for the other of two apps that begin alike', (id, name, matchedBy) => {
  const promotedObject = { application_id: '901', object_store_url: null };
  const objectStoreUrls = { itunes: 'https://apps.apple.com/app/id44' };
  const alike = {
    thisListings: [listing('33', 'Copper Timer')],
    otherListings: [listing('44', 'Copper Market')],
    advertisableApps: [{ applicationId: '901', name: 'Copper Market', objectStoreUrls }],
    adSets: [{ ...adSet('6', null), promotedObject }],
  };
  expect(classifyMetaCampaign(id, name, alike)).toMatchObject({ scope: 'other_app', matchedBy });
});

test('rows are divided by their campaigns, each of which is told once', () => {
  const rows = [
    { campaign_id: '1', spend: '2' },
    { campaign_id: '2' },
    { campaign_id: '2' },
    { campaignId: 7 },
    { spend: '9' },
  ];
  const scoped = scopeMetaInsightRows(rows, sources, new Map([['7', 'Newsletter']]));
  expect(scoped.thisAppRows).toEqual([
    {
      campaign_id: '1',
      spend: '2',
      scoped_app_id: '11',
      scoped_app_name: 'Tidewatch',
      scoped_by: 'promoted_object',
    },
  ]);
  expect(scoped.otherAppCampaigns).toMatchObject([{ attributedAppName: 'Pocket Orchard' }]);
  expect(scoped.unscopedCampaigns).toMatchObject([{ campaignId: '7', campaignName: 'Newsletter' }]);
});
