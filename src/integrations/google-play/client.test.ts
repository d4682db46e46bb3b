import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createCompany } from '../../../demo/company.ts';
import { type GooglePlayService, startGooglePlay } from '../../../demo/google-play.ts';
import {
  type GooglePlayServiceAccount,
  getAccessTokenEntry,
  parseServiceAccountJson,
} from './access-token.ts';
import {
  createEdit,
  downloadReportObject,
  getListing,
  googleFetch,
  listReportObjects,
  listReviews,
  normalizeVitalsMetricSet,
  patchListing,
  queryVitalsMetricSet,
  replyToReview,
  resolveVitalsDailyEndDate,
  searchAccessibleApps,
} from './client.ts';
import { describeDisabledGoogleApi, isPermanentGooglePlayConnectError } from './errors.ts';

const company = createCompany({ days: 40 });
const app = company.apps.find((one) => one.packageName)?.packageName ?? '';
let google: GooglePlayService;
let account: GooglePlayServiceAccount;

beforeAll(async () => {
  google = await startGooglePlay(company);
  for (const [name, value] of Object.entries(google.variables)) vi.stubEnv(name, value);
  account = parseServiceAccountJson(google.serviceAccountJson);
});
afterEach(() => {
  google.recover();
  vi.useRealTimers();
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await google.close();
});

const tokenRequests = () => google.requests.filter((one) => one === 'POST /token').length;

test('reaches apps, reviews, vitals and report files with the signed key', async () => {
  const { apps } = await searchAccessibleApps(account, { pageSize: 100 });
  expect(apps).toEqual([
    { name: `apps/${app}`, packageName: app, displayName: company.apps[0]?.name },
  ]);

  const first = await listReviews(account, app, { maxResults: 1 });
  const pageToken = first.tokenPagination?.nextPageToken ?? '';
  const second = await listReviews(account, app, { maxResults: 1, pageToken });
  const reviewId = second.reviews?.[0]?.reviewId ?? '';
  expect(reviewId).not.toBe(first.reviews?.[0]?.reviewId);
  const reply = await replyToReview(account, app, reviewId, 'Thank you');
  expect(reply.result?.replyText).toBe('Thank you');

  const to = await resolveVitalsDailyEndDate(account, app, 'crashRate', '2999-01-01');
  expect(to).toBe(company.lastDay);
  expect(await resolveVitalsDailyEndDate(account, app, 'anrRate', '2020-01-01')).toBe('2020-01-01');

  const prefix = 'stats/installs/';
  const page = await listReportObjects(account, google.reportsBucket, { prefix, maxResults: 1 });
  const name = page.items?.[0]?.name ?? '';
  expect(page.nextPageToken).toBeTruthy();
  const file = await downloadReportObject(account, google.reportsBucket, name);
  expect(file.fileName).toBe(name.slice(prefix.length));
  expect([...file.body.subarray(0, 2)]).toEqual([0xff, 0xfe]);
});

test('a token serves until 30 seconds before its end, for its scopes and its key only', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const scopes = ['https://www.googleapis.com/auth/androidpublisher', 'openid'];
  const entry = await getAccessTokenEntry(account, scopes);
  const before = tokenRequests();
  vi.setSystemTime((entry.expiresAt - 31) * 1000);
  expect(await getAccessTokenEntry(account, [...scopes].reverse())).toBe(entry);
  expect(tokenRequests()).toBe(before);
  vi.setSystemTime((entry.expiresAt - 30) * 1000);
  expect((await getAccessTokenEntry(account, scopes)).token).not.toBe(entry.token);

  vi.useRealTimers();
  const other = JSON.parse((await startAndStop()).serviceAccountJson);
  const impostor = parseServiceAccountJson({ ...other, client_email: account.clientEmail });
  const refusal = await getAccessTokenEntry(impostor, scopes).catch((error) => error);
  expect(refusal).toMatchObject({ status: 400, code: 'invalid_grant' });
  expect(isPermanentGooglePlayConnectError(refusal)).toBe(true);
});

async function startAndStop(): Promise<GooglePlayService> {
  const service = await startGooglePlay(createCompany({ days: 1 }));
  await service.close();
  return service;
}

test('a key whose line breaks were lost on the way still signs', async () => {
  const file = JSON.parse(google.serviceAccountJson);
  for (const key of [
    file.private_key.replaceAll('\n', '\\n'),
    file.private_key.replaceAll('\n', ' '),
    `"${file.private_key.replaceAll('\n', '\r\n')}"`,
  ]) {
    const { token } = await getAccessTokenEntry({ ...account, privateKey: key }, [`scope-${key}`]);
    expect(token).toBeTruthy();
  }
});

test.each([
  [{ status: 401 }, 401, 'UNAUTHENTICATED', true],
  [{ status: 403 }, 403, 'PERMISSION_DENIED', true],
  [{ status: 404 }, 404, 'NOT_FOUND', false],
  [{ status: 429, times: 3 }, 429, 'RESOURCE_EXHAUSTED', false],
  [{ status: 503, times: 3 }, 503, 'UNAVAILABLE', false],
  [{ status: 502, body: '<html>', times: 3 }, 500, 'GOOGLE_PLAY_REQUEST_FAILED', false],
  [{ status: 200, body: '<html>' }, 500, 'GOOGLE_PLAY_REQUEST_FAILED', false],
  [{ delayMs: 400 }, 504, 'GOOGLE_PLAY_TIMEOUT', false],
])('%j ends as %i %s', async (failure, status, code, isPermanent) => {
  google.fail({ on: '/reviews', ...failure });
  const path = `/androidpublisher/v3/applications/${app}/reviews`;
  const error = await googleFetch(account, google.address, path, { timeoutMs: 200 }).catch(
    (caught) => caught,
  );
  expect(error).toMatchObject({ status, code });
  expect(isPermanentGooglePlayConnectError(error)).toBe(isPermanent);
});

test('a hiccup of a moment costs no answer, and a used-up quota no account', async () => {
  google.fail({ on: '/token', status: 503 });
  google.fail({ on: '/reviews', status: 503 });
  google.fail({ on: '/reviews', status: 429 });
  const fresh = { ...account, privateKey: `${account.privateKey} ` };
  expect((await listReviews(fresh, app)).reviews).not.toHaveLength(0);
  const body = '{"error":{"code":403,"message":"Quota exceeded for quota metric"}}';
  google.fail({ on: '/reviews', status: 403, body });
  const refusal = await listReviews(account, app).catch((error) => error);
  expect(refusal).toMatchObject({ status: 403, kind: 'rate_limit' });
  expect(isPermanentGooglePlayConnectError(refusal)).toBe(false);
  const broken = listReviews({ ...account, privateKey: 'nothing' }, app);
  await expect(broken).rejects.toThrow('Save its whole key file again.');
});

test('a listing changes only when its edit is committed, and no edit stays open', async () => {
  const title = 'Tidewatch: tides';
  const tried = await patchListing(account, app, 'en-US', { title }, { validateOnly: true });
  expect(tried).toMatchObject({ result: { title }, validatedOnly: true });
  expect((await getListing(account, app, 'en-US')).title).toBe(company.apps[0]?.name);

  const tooLong = patchListing(account, app, 'en-US', { title: 'x'.repeat(31) });
  await expect(tooLong).rejects.toMatchObject({ status: 400, code: 'INVALID_ARGUMENT' });

  expect((await patchListing(account, app, 'en-US', { title })).validatedOnly).toBe(false);
  expect((await getListing(account, app, 'en-US')).title).toBe(title);
  expect(google.openEdits()).toBe(0);
});

test('changes and looks at once end none of each other, whoever else opens an edit', async () => {
  const titles = { 'de-DE': 'Gezeiten', 'en-US': 'Tides', 'fr-FR': 'Marées' };
  google.fail({ on: 'PATCH', delayMs: 200 });
  const changes = Object.entries(titles).map(([language, title]) =>
    patchListing(account, app, language, { title }),
  );
  const look = getListing(account, app, 'en-US');
  // As another process does.
  await vi.waitFor(() => expect(google.requests.at(-1)).toContain('PATCH'));
  await createEdit(account, app);
  await Promise.all([...changes, look]);
  for (const [language, title] of Object.entries(titles)) {
    expect(await getListing(account, app, language)).toMatchObject({ title });
  }
});

test('after an update that Google refused, changes wait for the owner to send them', async () => {
  const change = (title: string) => patchListing(account, app, 'en-US', { title });
  google.setRejected(app, true);
  expect(await change('Tides')).toMatchObject({ isHeldBack: true });
  expect((await getListing(account, app, 'en-US')).title).toBe('Tides');
  google.setRejected(app, false);
  expect(await change('Tidewatch')).toMatchObject({ isHeldBack: false });
});

test('a refusal without words is told by its status', async () => {
  google.fail({
    on: 'reviews',
    status: 400,
    body: '{"error":{"code":{},"message":{"text":"No"}}}',
  });
  const asked = listReviews(account, app);
  await expect(asked).rejects.toMatchObject({
    message: 'Google Play API error (400)',
    code: 'GOOGLE_PLAY_API_ERROR',
  });
});

test('a package name cannot lead a request elsewhere', async () => {
  const query = queryVitalsMetricSet(account, '../x?y', 'crashRate', {});
  await expect(query).rejects.toMatchObject({ status: 403 });
  expect(google.requests.at(-1)).toBe('POST /v1beta1/apps/..%2Fx%3Fy/crashRateMetricSet:query');
});

test('metric sets are found by their aliases', () => {
  expect(normalizeVitalsMetricSet(' Crash Rate ')).toBe('crashRate');
  expect(normalizeVitalsMetricSet('slowStartRate')).toBe('slowStartRate');
  expect(() => normalizeVitalsMetricSet(' to String')).toThrow(
    'Unsupported vitals metric set:  to String',
  );
});

test('a disabled interface is described with where to enable it', () => {
  const advice = (name: string, project: string, page: string) =>
    `${name} is not enabled for Google Cloud project ${project}. Enable it at https://console.cloud.google.com/apis/library${page}, wait a few minutes, then try again.`;
  const metadata = {
    service: 'playdeveloperreporting.googleapis.com',
    consumer: 'projects/8520',
  };
  expect(describeDisabledGoogleApi({ details: [{ reason: 'SERVICE_DISABLED', metadata }] })).toBe(
    advice(
      'Google Play Developer Reporting API',
      '8520',
      '/playdeveloperreporting.googleapis.com?project=8520',
    ),
  );
  const message = 'Some Other API has not been used in project 77 before or it is disabled.';
  expect(describeDisabledGoogleApi({ message })).toBe(advice('Some Other API', '77', ''));
  expect(describeDisabledGoogleApi({ message: 'Quota exceeded', details: 'none' })).toBeNull();
});
