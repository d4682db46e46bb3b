import { expect, test, vi } from 'vitest';
import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { exportAdsRowsCsv } from './csv-export.ts';
import type { AdsLevel, AdsProvider } from './levels.ts';
import { adsDisplayStatus } from './row-texts.ts';

const files: string[][] = [];
vi.mock(import('#renderer/ui/csv.ts'), async (original) => ({
  ...(await original()),
  downloadCsv: (name, lines) => void files.push([name, ...lines]),
}));

test.each([
  ['ENABLED', 'RUNNING', 'RUNNING', 'Active success'],
  ['ENABLED', 'ON_HOLD', null, 'On hold warning'],
  ['ENABLED', null, 'NOT_RUNNING', 'Not Running warning'],
  ['ACTIVE', 'CAMPAIGN_PAUSED', null, 'Campaign Paused warning'],
  ['ACTIVE', 'DISAPPROVED', null, 'Rejected destructive'],
  ['ENABLE', 'CAMPAIGN_STATUS_ENABLE', null, 'Enabled success'],
  ['ENABLE', 'AD_STATUS_AUDIT_DENY', null, 'Rejected destructive'],
  [null, null, 'NOT_RUNNING', 'Not Running warning'],
  [null, 'ENABLE', null, 'Enabled success'],
  ['ENABLED', 'PAUSED', 'RUNNING', 'Paused warning'],
  ['DISABLE', null, null, 'Disabled warning'],
  [null, null, null, '— muted'],
])('status %s, display %s, serving %s', (status, displayStatus, servingStatus, expected) => {
  const { label, tone } = adsDisplayStatus({ status, displayStatus, servingStatus });
  expect(`${label} ${tone}`).toBe(expected);
});

const row = {
  name: '=cmd("x"), surf',
  campaignName: 'Tides',
  countriesOrRegions: ['US', 'GB'],
  status: 'PAUSED',
  defaultBid: 1.5,
  spend: 12.5,
  taps: 25,
  impressions: 1000,
  installs: 5,
  avgCpa: 2.5,
  avgCpt: 0.5,
  revenue: null,
  roas: null,
  currency: 'USD',
} as AdsPerformanceRow;

test.each<[AdsProvider, AdsLevel, string, string, string]>([
  [
    'apple',
    'keyword',
    'apple-ads-keywords',
    'Countries,Name,Campaign,Status,Max CPT,Spend,Taps,Installs,CPA,RC Revenue,ROAS,Estimated,Currency',
    `US|GB,"'=cmd(""x""), surf",Tides,Paused,$1.50,12.5,25,5,2.5,,,no,USD`,
  ],
  [
    'apple',
    'country',
    'apple-ads-countries',
    'Country,Spend,Installs,Revenue,ROAS,Estimated,Currency',
    `"'=cmd(""x""), surf",12.5,5,,,no,USD`,
  ],
  [
    'meta',
    'adset',
    'meta-ads-ad-sets',
    'Name,Campaign,Status,CPC,Spend,Clicks,Impressions,Results,CPA,CTR,Currency',
    `"'=cmd(""x""), surf",Tides,Paused,0.5,12.5,25,1000,5,2.5,2.5,USD`,
  ],
])('the file of %s by %s', (provider, level, name, titles, line) => {
  exportAdsRowsCsv([row], level, provider, { from: '2026-05-01', to: '2026-05-30' });
  expect(files.at(-1)).toEqual([`${name}-2026-05-01-to-2026-05-30.csv`, titles, line]);
});
