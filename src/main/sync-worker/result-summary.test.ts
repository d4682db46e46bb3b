import { expect, test } from 'vitest';
import { AppStoreConnectError } from '#integrations/app-store-connect/client/error.ts';
import { failureSentence, summarizeSync } from './result-summary.ts';

const appStore = { provider: 'app_store_connect', capability: 'analytics' };
const appleAds = { provider: 'apple_search_ads', capability: 'ads' };
const vitals = { provider: 'google_play', capability: 'vitals' };

const sales = { ok: true, dailyRows: 80, countryRows: 400, errorsSample: [] };

test.each([
  {
    what: 'nothing but success',
    input: appStore,
    result: { metrics: sales, subscriptions: { ok: true, rows: 5, errorsSample: [] } },
    summary: 'app_store_connect:analytics sync completed on this Mac.',
  },
  {
    what: 'steps that failed beside one that did not',
    input: appStore,
    result: {
      metrics: sales,
      subscriptions: { ok: false, error: 'Apple took too long.' },
      analytics: { ok: false, errorsSample: ['1600204000: Apple took a break'] },
    },
    summary:
      'app_store_connect:analytics sync completed on this Mac. Not everything could be read: Apple took too long; 1600204000: Apple took a break.',
  },
  {
    what: 'counts in words',
    input: appleAds,
    result: { campaigns: 1, campaignRows: 2, keywordRows: 0, searchTermRows: 1 },
    summary:
      'Synced Apple Search Ads (1 campaign, 2 campaign rows, 0 keyword rows, 1 search term row, 0 revenue segments).',
  },
])('$what is a success', ({ input, result, summary }) => {
  expect(summarizeSync(input, result, 700)).toEqual({
    status: 'success',
    rowsImported: 700,
    message: summary,
  });
});

test('rows are estimated while the store holds none', () => {
  const result = { metrics: sales, imported: [{ count: 2 }, { rowCount: Number.NaN }] };
  expect(summarizeSync(appStore, result, 0).rowsImported).toBe(482);
});

test('a sync that brought nothing because something failed has failed', () => {
  const result = { ok: false, rows: 0, errorsSample: ['com.a: refused', 'com.b: refused'] };
  expect(summarizeSync(vitals, { ...result, message: 'Checked 2 apps' }, 300)).toEqual({
    status: 'error',
    rowsImported: 0,
    message: 'com.a: refused',
  });
});

test('a failed sync says why before it says what is missing', () => {
  const metrics = { ok: false, dailyRows: 0, errorsSample: ['2026-01-01: FORBIDDEN_ERROR'] };
  const result = { metrics, errorsSample: ['The subscriptions of 90 days could not be read'] };
  expect(summarizeSync(appStore, result, 0).message).toContain('Admin role');
});

test.each([
  [new Error('No App Store Connect vendor number configured.'), 'Copy the numeric Vendor #'],
  [new Error('No App Store Connect credentials found. Run `x` first.'), 'Enter it again in Set'],
  [new AppStoreConnectError(401, 'NOT_AUTHORIZED', 'Provide a token'), 'Check it in Settings'],
  [new AppStoreConnectError(403, 'FORBIDDEN_ERROR', 'does not allow this request'), 'Admin role'],
  [new AppStoreConnectError(503, 'X', '<html><title>Down</title></html>'), 'Down'],
  [null, 'Local sync failed'],
])('%s is said so that the user can act', (error, words) => {
  expect(failureSentence(appStore, error)).toContain(words);
});
