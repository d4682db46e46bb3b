import { gunzipSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { addDays } from '#common/days.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { type Company, createCompany, reviewsOf, storeDay } from '../../../../demo/company.ts';
import {
  createAnalyticsReportRequest,
  createAppInfoLocalization,
  createAppStoreVersionLocalization,
  createAppVersion,
  createOrUpdateReviewResponse,
  deleteReviewResponse,
  getApp,
  getCustomerReview,
  listAllAscApps,
  listAnalyticsReportInstances,
  listAnalyticsReportSegments,
  listAppAnalyticsReportRequests,
  listAppInfoLocalizations,
  listAppInfos,
  listAppStoreVersionLocalizations,
  listApps,
  listAppVersions,
  listCustomerReviews,
  listEveryPage,
  listReportsForRequest,
  updateAppInfoLocalization,
  updateAppStoreVersionLocalization,
} from './resources.ts';

let company: Company;
let service: AppStoreConnectService;
let key: AppStoreConnectService['credentials'];
let appId: string;

beforeAll(async () => {
  company = createCompany({ apps: 450, days: 35, countries: 3 });
  service = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  key = service.credentials;
  appId = company.apps[0]?.appleId ?? '';
});
afterAll(() => service.close());
beforeEach(() => {
  service.requests.length = 0;
});

test('all apps come page by page, and once each when pages repeat', async () => {
  expect((await listAllAscApps(key)).map((app) => app.id)).toEqual(
    company.apps.map((app) => app.appleId),
  );
  expect(service.requests).toHaveLength(3);
  service.fail({ repeat: true, times: 50 });
  expect(await listAllAscApps(key)).toHaveLength(200);
  service.recover();
});

test('an app is found by bundle id and by id, and an id never leaves its place in the path', async () => {
  const { bundleId } = company.apps[0] ?? {};
  expect((await listApps(key, { bundleId })).data).toHaveLength(1);
  expect((await getApp(key, appId)).data?.attributes?.primaryLocale).toBe('en-US');
  await expect(getApp(key, '1/../../v1/apps?limit=1')).rejects.toMatchObject({ statusCode: 404 });
  expect(service.requests.at(-1)).toBe('GET /v1/apps/1%2F..%2F..%2Fv1%2Fapps%3Flimit%3D1');
});

test('store texts are written for the version and for the app', async () => {
  const [live] = (await listAppInfos(key, appId)).data ?? [];
  const [text] = (await listAppInfoLocalizations(key, live?.id ?? '')).data ?? [];
  const change = updateAppInfoLocalization(key, text?.id ?? '', { subtitle: 'New' });
  await expect(change).rejects.toThrow("'subtitle' can not be modified in the current state");

  const version = { appId, versionString: '9.0', platform: 'IOS' };
  const versionId = (await createAppVersion(key, version)).data?.id ?? '';
  const infoId = (await listAppInfos(key, appId)).data?.[1]?.id ?? '';
  const french = await createAppInfoLocalization(key, infoId, { locale: 'fr-FR', name: 'Marées' });
  await updateAppInfoLocalization(key, french.data?.id ?? '', { subtitle: 'Vent et vagues' });
  const names = (await listAppInfoLocalizations(key, infoId)).data ?? [];
  expect(names.map((one) => one.attributes)).toContainEqual({
    locale: 'fr-FR',
    name: 'Marées',
    subtitle: 'Vent et vagues',
  });

  const texts = { locale: 'fr-FR', keywords: 'marée' };
  const keywords = await createAppStoreVersionLocalization(key, versionId, texts);
  await updateAppStoreVersionLocalization(key, keywords.data?.id ?? '', { keywords: 'marée,vent' });
  const stored = await listAppStoreVersionLocalizations(key, versionId);
  expect(stored.data?.at(-1)?.attributes?.keywords).toBe('marée,vent');
  const versions = (await listAppVersions(key, appId, { platform: 'IOS' })).data ?? [];
  expect(versions.map((one) => one.attributes?.versionString)).toEqual(['2.1.0', '9.0']);
});

test('reviews come newest first with their responses, of which each has at most one', async () => {
  const [app] = company.apps;
  const known = app ? reviewsOf(company, app, 'apple') : [];
  const page = await listCustomerReviews(key, appId, { limit: 200, withResponse: true });
  expect(page.data?.map((review) => review.attributes?.createdDate)).toEqual(
    known.map((review) => expect.stringContaining(review.day)),
  );
  expect(page.included).toHaveLength(known.filter((review) => review.reply).length);
  expect((await listCustomerReviews(key, appId)).included).toBeUndefined();

  const reviewId = known.find((review) => !review.reply)?.id ?? '';
  await createOrUpdateReviewResponse(key, reviewId, 'Thank you!');
  const response = await createOrUpdateReviewResponse(key, reviewId, 'Thanks!');
  const { included } = await getCustomerReview(key, reviewId);
  expect(included?.map(({ id }) => id)).toEqual([response.data?.id]);
  const responseId = response.data?.id ?? '';
  expect(await deleteReviewResponse(key, responseId)).toEqual({});
  await expect(deleteReviewResponse(key, responseId)).rejects.toMatchObject({ statusCode: 404 });
});

test('an analytics request leads to reports, their days and the addresses of the files', async () => {
  const request = await createAnalyticsReportRequest(key, appId, 'ONGOING');
  const again = createAnalyticsReportRequest(key, appId, 'ONGOING');
  await expect(again).rejects.toMatchObject({ statusCode: 409 });
  const running = await listAppAnalyticsReportRequests(key, appId, { accessType: 'ONGOING' });
  expect(running.data?.map((one) => one.id)).toEqual([request.data?.id]);

  const category = 'APP_STORE_ENGAGEMENT';
  const reports = await listReportsForRequest(key, request.data?.id ?? '', { category });
  const report = reports.data?.find((one) => String(one.attributes?.name).endsWith('ent Standard'));
  const instances = await listEveryPage((cursor) =>
    listAnalyticsReportInstances(key, report?.id ?? '', 15, cursor, { granularity: 'DAILY' }),
  );
  expect(instances.map((one) => one.attributes?.processingDate)).toEqual(
    company.days.map((day) => addDays(day, 1)),
  );

  const segments = await listAnalyticsReportSegments(key, instances[1]?.id ?? '');
  const files = await Promise.all(
    (segments.data ?? []).map(async (segment) => {
      const file = await fetch(String(segment.attributes?.url));
      return gunzipSync(await file.arrayBuffer()).toString();
    }),
  );
  const impressions = files
    .flatMap((text) => text.split('\n').map((line) => line.split('\t')))
    .filter(([day, , , event]) => day === company.firstDay && event === 'Impression')
    .reduce((sum, cells) => sum + Number(cells[8]), 0);
  const [app] = company.apps;
  const expected = company.countries.map((country) =>
    app ? storeDay(app, country, company.firstDay).impressions : 0,
  );
  expect(impressions).toBe(expected.reduce((sum, count) => sum + count));
});
