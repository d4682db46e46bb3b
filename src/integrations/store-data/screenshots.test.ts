import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import {
  type GooglePlayStoreService,
  startGooglePlayStore,
} from '../../../demo/google-play-store.ts';
import * as appStore from './app-store-screenshots.ts';
import * as googlePlay from './google-play-screenshots.ts';

await testDatabase('hosted');
const company = createCompany({ days: 2 });
const [own] = company.apps;
if (!own?.packageName) throw new Error('The company has no app in both stores.');
const { appleId, packageName, name } = own;
let apple: AppStoreLookupService;
let google: GooglePlayStoreService;

beforeAll(async () => {
  apple = await startAppStoreLookup(company);
  google = await startGooglePlayStore(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'screenshots-')));
  for (const [variable, value] of Object.entries({ ...apple.variables, ...google.variables })) {
    vi.stubEnv(variable, value);
  }
});
afterEach(() => apple.recover());
afterAll(() => Promise.all([apple.close(), google.close()]));

test('App Store pictures come from the product page where the record has none', async () => {
  const all = await appStore.getAppScreenshots(appleId);
  expect(all).toMatchObject({ appId: appleId, title: name, totalCount: 6 });
  expect(all?.screenshots.iphone).toHaveLength(4);
  const tablet = await appStore.getAppScreenshots(appleId, 'us', 'ipad');
  expect(tablet).toMatchObject({ screenshots: { iphone: [] }, totalCount: 2 });
  expect(await appStore.getAppScreenshots('7')).toBeNull();

  const beside = await appStore.getCompetitorScreenshots(appleId, 'us', 2);
  expect(beside?.apps.map(({ title }) => title)).toEqual([name, 'Harbor Tides', 'Swell Almanac']);
  const asked = apple.requests.length;
  expect(await appStore.getCompetitorScreenshots(appleId, 'us', 2)).toEqual(beside);
  expect(apple.requests).toHaveLength(asked);
});

test('Google Play shows those of phones, the app itself first', async () => {
  const beside = await googlePlay.getCompetitorScreenshots(packageName, 'US', 2);
  expect(beside?.apps.map(({ title }) => title)).toEqual([name, 'Harbor Tides', 'Swell Almanac']);
  expect(beside?.apps[0]).toMatchObject({
    appId: packageName,
    screenshots: { phone: { length: 4 }, tablet: [] },
    screenshotCount: 4,
  });
  expect(await googlePlay.getCompetitorScreenshots('com.nobody.here')).toBeNull();
});

test('a store that cannot be asked is not one without pictures', async () => {
  apple.fail({ on: '/app/id', status: 404, times: 9 });
  const asked = appStore.getAppScreenshots(appleId, 'gb');
  await expect(asked).rejects.toThrow("can't be read just now");
});
