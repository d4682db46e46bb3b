import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { createCompany } from '../../../demo/company.ts';
import {
  type MetaGraphService,
  startMetaGraph,
  TOO_MANY_REQUESTS,
} from '../../../demo/meta-graph.ts';
import { exchangeMetaLongLivedToken, exchangeMetaMarketingCode } from './authorization.ts';
import {
  createMetaAdCreative,
  createMetaStandaloneAd,
  uploadMetaAdImageBytes,
} from './creation.ts';
import {
  getMetaInsights,
  listMetaAdSets,
  listMetaCampaigns,
  listMetaPages,
  updateMetaBudget,
  updateMetaObjectStatus,
} from './graph-operations.ts';
import { readAllPages } from './transport.ts';

// The settings are read with the first module that has them.
vi.hoisted(() => {
  process.env.META_APP_ID = '502417';
  process.env.META_APP_SECRET = 'meta-secret';
});

const company = createCompany({ days: 12 });
let meta: MetaGraphService;
beforeAll(async () => {
  meta = await startMetaGraph(company);
  for (const [name, value] of Object.entries(meta.variables)) vi.stubEnv(name, value);
});
beforeEach(() => {
  meta.recover();
  meta.requests.length = 0;
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await meta.close();
});

const token = () => ({ accessToken: meta.accessToken });
const dollars = () => meta.accounts[0]?.id ?? '';

test('lists are read to their last page, of which a failure is no shorter list', async () => {
  const read = () =>
    readAllPages(({ after }) => listMetaAdSets(token(), `act_${dollars()}`, { limit: 5, after }));
  const adSets = await read();
  expect(adSets).toHaveLength(13);
  expect(meta.requests).toHaveLength(3);

  meta.fail({ on: 'after=', status: 500, times: 3 });
  await expect(read()).rejects.toMatchObject({ code: 'META_2', kind: 'unavailable' });
  meta.fail({ on: 'after=', repeat: true, times: 9 });
  await expect(read()).rejects.toMatchObject({ kind: 'unreadable' });
});

test('where Meta finds a page too large, it is asked for half of it', async () => {
  const page = await listMetaAdSets(token(), dollars(), { limit: 200 });
  expect(page.data.length).toBeGreaterThan(5);
  const limits = () => meta.requests.map((request) => /limit=(\d+)/.exec(request)?.[1]);
  expect(limits()).toEqual(['200', '100', '50']);
  await listMetaAdSets(token(), dollars(), { limit: 200 });
  expect(limits().slice(3)).toEqual(['50']);
});

test('no answer carries a token', async () => {
  const answers = [
    await listMetaCampaigns(token(), dollars(), { limit: 2 }),
    await listMetaPages(token()),
  ];
  expect(answers[0]?.paging).toMatchObject({ next: expect.stringContaining('limit=2') });
  expect(JSON.stringify(answers)).not.toContain(meta.accessToken);
});

test('insights cover the days between, or Meta’s own range', async () => {
  const since = isoDaysAgo(3);
  const [row] = (
    await getMetaInsights(token(), 'ad_account', dollars(), {
      level: 'campaign',
      since,
      until: isoDaysAgo(1),
    })
  ).data;
  expect(row).toMatchObject({ account_currency: 'USD', date_start: since });
  await getMetaInsights(token(), 'ad_account', dollars(), { since });
  expect(meta.requests.at(-1)).toContain('date_preset=last_30d');
});

test.each([
  ['a rate limit in a 400 is waited for', { status: 400, body: TOO_MANY_REQUESTS }, null],
  ['a limit that stays', { status: 400, body: TOO_MANY_REQUESTS, times: 9 }, 'rate_limit'],
  ['a page of a hotel', { status: 200, body: '<html>', times: 9 }, 'intercepted'],
])('%s', async (_, failure, kind) => {
  meta.fail(failure);
  const answer = await listMetaCampaigns(token(), dollars()).catch((error) => error);
  if (kind) expect(answer).toMatchObject({ name: 'MetaMarketingError', kind });
  else expect(answer.data).toHaveLength(7);
});

test('what is changed is named by its digits, and yen have no cents', async () => {
  const [campaign] = meta.accounts[1]?.campaigns ?? [];
  const id = campaign?.id ?? '';
  await updateMetaBudget(token(), id, { dailyBudgetMinor: 5000.9 });
  await updateMetaObjectStatus(token(), id, 'PAUSED');
  expect(campaign).toMatchObject({ budget: 5000, status: 'PAUSED' });
  await expect(updateMetaBudget(token(), id, {})).rejects.toThrow('is required');
  meta.requests.length = 0;
  await expect(updateMetaObjectStatus(token(), '1/../2', 'PAUSED')).rejects.toThrow('has the id');
  expect(meta.requests).toEqual([]);
  await expect(updateMetaObjectStatus(token(), '12', 'PAUSED')).rejects.toMatchObject({
    kind: 'not_found',
  });
});

test('an ad is made with all that stands above it, and starts paused', async () => {
  const made = await createMetaStandaloneAd(token(), dollars(), {
    name: 'Autumn tides',
    budgetLevel: 'campaign',
    dailyBudgetMinor: 2500,
    headline: 'Know the tide',
    body: 'Before you go.',
    linkUrl: 'https://lanternrow.example/tidewatch',
    pageId: '770204417',
  });
  const campaign = meta.accounts[0]?.campaigns.at(-1);
  expect(campaign).toMatchObject({
    id: made.campaign_id,
    name: 'Autumn tides - Campaign',
    status: 'PAUSED',
    budget: 25,
    groups: [{ id: made.adset_id, ads: [{ id: made.id, status: 'PAUSED' }] }],
  });
  const creative = { name: 'A', linkUrl: 'https://a.example', message: 'B', headline: 'C' };
  await expect(createMetaAdCreative(token(), dollars(), creative)).rejects.toMatchObject({
    code: 'META_PUBLISHER_IDENTITY_REQUIRED',
  });
});

test.each([
  ['data:image/png;base64, aGVs bG8=', null],
  ['not base64!', 'META_IMAGE_BYTES_INVALID'],
  [' ', 'META_IMAGE_BYTES_REQUIRED'],
  ['A'.repeat(4 * Math.ceil((5 * 1024 * 1024 + 1) / 3)), 'META_IMAGE_TOO_LARGE'],
])('an image of %.20s…', async (image, code) => {
  const answer = await uploadMetaAdImageBytes(token(), dollars(), image).catch((error) => error);
  expect(answer).toMatchObject(code ? { code } : { images: expect.anything() });
});

test('a token whose time is over is refused without being told', async () => {
  meta.expireToken();
  const failure = await listMetaCampaigns(token(), dollars()).catch((error) => error);
  expect(failure).toMatchObject({ code: 'META_190', kind: 'auth' });
  expect(failure.message).toContain('Session has expired');
});

test('a sign-in ends with a token for two months, and a refusal tells no secret', async () => {
  const redirectUri = 'https://orvanta.example/callback';
  const short = await exchangeMetaMarketingCode({ redirectUri, code: meta.app.code });
  expect(await exchangeMetaLongLivedToken(short.accessToken)).toMatchObject({
    accessToken: meta.accessToken,
    expiresIn: 5_184_000,
  });
  const body = JSON.stringify({ error: { code: 1, message: `no token ${short.accessToken}` } });
  meta.fail({ status: 400, body, times: 3 });
  await expect(exchangeMetaLongLivedToken(short.accessToken)).rejects.toThrow(/^no token …$/);
});
