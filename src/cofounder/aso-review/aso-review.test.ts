import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../demo/app-store-connect.ts';
import { createCompany } from '../../../demo/company.ts';
import { testApi } from '../api/test-api.ts';
import { type KeywordSignals, signalKey } from './keyword-signals.ts';
import { reviewKeywords } from './review.ts';

const { client, db, clear } = await testDatabase('hosted');
const owner = 'maya@lanternrow.example';
const userId = crypto.randomUUID();
const company = createCompany({ days: 2 });
/** Its next version is in preparation. */
const app = company.apps[1];
if (!app) throw new Error('The company has too few apps.');
const appId = app.appleId;
const { call, caller } = testApi(owner);

let service: AppStoreConnectService;
let userAppId = '';
beforeAll(async () => {
  service = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  const account = { ...service.credentials, savedAt: null, syncs: [] } as unknown as StoreAccount;
  setStoreAccountSource({
    storeAccounts: async ({ provider }) => (provider === 'app_store_connect' ? [account] : []),
    storeConnections: async () => [],
  });
});
afterAll(() => service.close());
beforeEach(async () => {
  await clear();
  cache.clear();
  caller.seat = null;
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, owner]);
  const row = { user_id: userId, app_id: Number(appId), app_name: app.name, platform: 'ios' };
  const { data } = await client.from('user_apps').insert(row).select('id').single();
  userAppId = data.id;
});

const live = (keywordField: string) => ({
  locale: 'en-US',
  countryCode: 'US',
  keywordField,
  title: 'Tidewatch: Tides',
  subtitle: 'Moon and sea',
});

const signals = (given: Partial<Record<keyof KeywordSignals, [string, number | null][]>>) => {
  const byKey = <Value>(entries: [string, Value][] = []) =>
    new Map(entries.map(([keyword, value]) => [signalKey('us', keyword), value]));
  return {
    volume: byKey(given.volume),
    rank: byKey(given.rank),
    tracked: new Set(byKey(given.tracked).keys()),
    competitorBrands: ['Harbor Tides'],
  } as KeywordSignals;
};

test('search terms are judged by what was measured, and proposals come before the judgement', () => {
  const locales = [live('tides,harbor tides,surf,sail,unmeasured,lost,coast')];
  const known = signals({
    volume: [['surf', 3]],
    rank: [
      ['sail', 4],
      ['lost', null],
      ['coast', 7],
    ],
    tracked: [
      ['unmeasured', 1],
      ['lost', 1],
    ],
  });
  const change = (id: string, proposedValue: string) => ({
    id,
    createdAt: '',
    change: {
      type: 'asc_metadata_update' as const,
      field: 'keywords' as const,
      locale: 'en-us',
      proposedValue,
      rationale: '',
    },
  });
  const proposals = [
    change('new', 'tides,harbor tides,surf,sail,unmeasured,lost,wind'),
    change('old', 'tides,harbor tides,sail,unmeasured,lost,coast,wind'),
  ];
  const { suggested, good } = reviewKeywords(locales, proposals, known, '');
  expect(suggested.map((one) => [one.op, one.keyword, one.reason, one.actionId])).toEqual([
    ['remove', 'coast', 'proposed', 'new'],
    ['remove', 'harbor tides', 'competitor_brand', null],
    ['remove', 'lost', 'low_visibility', null],
    ['remove', 'surf', 'not_searched', 'old'],
    ['remove', 'tides', 'duplicate_in_title', null],
    ['add', 'wind', 'proposed', 'new'],
  ]);
  expect(good.map(({ keyword, rank }) => [keyword, rank])).toEqual([['sail', 4]]);
});

test('the owner reads the live texts, drops a term, and hears no more of another', async () => {
  const review = await call('GET', `/aso-review?appId=${appId}`);
  const [{ keywordField }] = review.locales;
  expect(review).toMatchObject({ platform: 'apple', canWrite: false });
  const [first, second] = keywordField.split(',');
  const { data: stored } = await client.from('app_localizations').select('locale, status, source');
  expect(stored).toEqual([{ locale: 'en-US', status: 'published', source: 'import' }]);

  await client.from('app_store_keyword_ranks').insert(
    [first, second].map((keyword) => ({
      platform: 'apple',
      app_id: appId,
      country: 'us',
      device: 'iphone',
      keyword,
      rank: 120,
      scraped_at: isoDaysAgo(1),
    })),
  );
  const removals = async () => {
    const { suggestions } = await call('GET', `/aso-review?appId=${appId}`);
    return suggestions.keywords.map(({ keyword }: { keyword: string }) => keyword).sort();
  };
  expect(await removals()).toEqual([first, second].sort());
  const dismissal = { appId, locale: 'en-US', keyword: first };
  expect(await call('POST', '/aso-review/dismiss', dismissal)).toEqual({ dismissed: true });
  expect(await removals()).toEqual([second]);

  const pick = { appId, locale: 'en-us', add: ['x'.repeat(99), ' new term '], remove: [second] };
  expect(await call('POST', '/aso-review/apply', pick)).toEqual({
    results: [
      { kind: 'keywords', locale: 'en-US', actionId: expect.any(String), status: 'queued' },
    ],
    skipped: ['x'.repeat(99)],
  });
  const { data: action } = await client.from('cofounder_actions').select('payload').single();
  expect(action.payload).toMatchObject({
    currentValue: keywordField,
    proposedValue: `${keywordField.replace(`${second},`, '')},new term`,
    rationale: `Owner's picks in the ASO review (en-US): +new term; −${second}`,
  });
});

test('a draft of the owner stays, and its language is reviewed all the same', async () => {
  const draft = { user_app_id: userAppId, user_id: userId, locale: 'en-US', keywords: 'mine' };
  await client.from('app_localizations').insert({ ...draft, status: 'draft', source: 'user' });
  const { locales } = await call('GET', `/aso-review?appId=${appId}`);
  expect(locales).toMatchObject([{ locale: 'en-US', keywordField: expect.stringContaining(',') }]);
  expect((await client.from('app_localizations').select('keywords').single()).data.keywords).toBe(
    'mine',
  );
});

test("an app that isn't the account's own has no live texts, and that is no failure", async () => {
  await client.from('user_apps').insert({ user_id: userId, app_id: 12345, platform: 'ios' });
  expect(await call('GET', '/aso-review?appId=12345')).toMatchObject({ locales: [] });
});

test.each([
  ['POST', '/aso-review/apply', { appId, add: ['x'] }, 400, 'INVALID_INPUT'],
  [
    'POST',
    '/aso-review/apply',
    { appId, locale: 'xx', add: ['x'] },
    404,
    'ASO_REVIEW_APPLY_FAILED',
  ],
  ['POST', '/aso-review/dismiss', { appId, locale: 'en-US' }, 400, 'INVALID_INPUT'],
  ['GET', '/aso-review?appId=5', undefined, 403, 'WORKSPACE_APP_FORBIDDEN'],
] as const)('%s %s with %j is refused', async (method, path, body, status, code) => {
  caller.seat = [appId];
  expect(await call(method, path, body)).toMatchObject({ status, code });
});
