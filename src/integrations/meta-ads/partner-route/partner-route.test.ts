import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { createCompany } from '../../../../demo/company.ts';
import { type MetaGraphService, startMetaGraph } from '../../../../demo/meta-graph.ts';
import { startZernio, type ZernioService } from '../../../../demo/zernio.ts';
import { createMetaAdCreative, createMetaAdSet, createMetaCampaign } from '../creation.ts';
import {
  getMetaInsights,
  listMetaAdAccounts,
  listMetaAdSets,
  listMetaCampaigns,
  updateMetaBudget,
  updateMetaObjectStatus,
} from '../graph-operations.ts';
import { readAllPages } from '../transport.ts';
import { addMetaAudienceUsers } from './partner-only.ts';
import { graphTargetingToZernioFlat } from './words.ts';

// The settings are read with the first module that has them.
vi.hoisted(() => {
  process.env.ZERNIO_API_KEY = 'sk_lanternrow_0123456789';
});

const company = createCompany({ days: 12 });
let meta: MetaGraphService;
let partner: ZernioService;
beforeAll(async () => {
  meta = await startMetaGraph(company);
  partner = await startZernio(meta);
  for (const [name, value] of Object.entries(partner.variables)) vi.stubEnv(name, value);
});
beforeEach(() => {
  partner.requests.length = 0;
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await partner.close();
  await meta.close();
});

const token = () => ({ accessToken: partner.marker });
const own = () => meta.accounts[0] as MetaGraphService['accounts'][0];

test('lists and figures read as from Meta itself', async () => {
  const accounts = await listMetaAdAccounts(token());
  expect(accounts.data).toMatchObject([{ id: `act_${own().id}`, currency: 'USD' }]);

  const direct = await readAllPages((page) => listMetaCampaigns(token(), own().id, page));
  expect(direct.map(({ name }) => name)).toEqual(own().campaigns.map(({ name }) => name));
  expect(direct[0]).toMatchObject({
    status: 'ACTIVE',
    daily_budget: String((own().campaigns[0]?.budget ?? 0) * 100),
  });
  const [campaign] = own().campaigns;
  const adSets = await listMetaAdSets(token(), own().id, { campaignId: campaign?.id ?? '' });
  expect(adSets.data.map(({ id }) => id)).toEqual(campaign?.groups.map(({ id }) => id));

  const days = { since: isoDaysAgo(3), until: isoDaysAgo(1) };
  const insights = (limit: number) =>
    readAllPages(({ after }) =>
      getMetaInsights(token(), 'ad_account', own().id, {
        ...days,
        level: 'campaign',
        timeIncrement: 1,
        limit,
        after,
      }),
    );
  const rows = await insights(500);
  expect(rows).toHaveLength(own().campaigns.length * 3);
  expect(await insights(4)).toEqual(rows);
  expect((await getMetaInsights(token(), 'campaign', '12')).data).toEqual([]);
});

test('what belongs to another customer of the partner stays as it is', async () => {
  const [foreign] = meta.accounts[1]?.campaigns ?? [];
  const id = foreign?.id ?? '';
  await expect(updateMetaObjectStatus(token(), id, 'PAUSED')).rejects.toMatchObject({
    status: 404,
  });
  await expect(updateMetaBudget(token(), id, { dailyBudgetMinor: 100 })).rejects.toMatchObject({
    status: 404,
  });
  await expect(updateMetaObjectStatus(token(), '../accounts', 'PAUSED')).rejects.toMatchObject({
    status: 400,
  });
  expect(partner.requests.filter((request) => request.startsWith('PUT'))).toEqual([]);
});

test('status and budget change where the id belongs', async () => {
  const [, campaign] = own().campaigns;
  const [group] = campaign?.groups ?? [];
  const [ad] = group?.ads ?? [];
  for (const object of [campaign, group, ad]) {
    await updateMetaObjectStatus(token(), object?.id ?? '', 'PAUSED');
    expect(object?.status).toBe('PAUSED');
  }
  const change = () => updateMetaBudget(token(), campaign?.id ?? '', { dailyBudgetMinor: 2500 });
  // Without the currency no amount can be told.
  partner.fail({ on: 'GET /ads/accounts', status: 403 });
  await expect(change()).rejects.toMatchObject({ status: 403 });
  await change();
  expect(campaign?.budget).toBe(25);
  await expect(
    updateMetaBudget(token(), ad?.id ?? '', { dailyBudgetMinor: 2500 }),
  ).rejects.toMatchObject({ code: 'META_BUDGET_LEVEL_UNSUPPORTED' });
});

test('a campaign is made once, also when the partner first asks to wait', async () => {
  const before = own().campaigns.length;
  partner.fail({ on: 'POST /ads/campaigns', status: 429 });
  const made = await createMetaCampaign(token(), own().id, {
    name: 'Autumn',
    objective: 'OUTCOME_TRAFFIC',
    dailyBudgetMinor: 1200,
  });
  expect(made).toMatchObject({ id: expect.any(String), status: 'PAUSED' });
  expect(own().campaigns).toHaveLength(before + 1);
  expect(own().campaigns.at(-1)).toMatchObject({ id: made.id, name: 'Autumn', budget: 12 });
  await updateMetaObjectStatus(token(), String(made.id), 'ACTIVE');
});

test.each([
  ['META_PARTNER_UNSUPPORTED', () => createMetaAdCreative(token(), own().id, creative)],
  [
    'META_ADSET_CREATIVE_REQUIRED',
    () => createMetaAdSet(token(), own().id, { name: 'A', campaignId: '1', targeting: {} }),
  ],
  ['META_AUDIENCES_PARTNER_ONLY', () => addMetaAudienceUsers({ accessToken: 'EAA' }, '1', [])],
  ['META_AUDIENCE_USERS_REQUIRED', () => addMetaAudienceUsers(token(), '1', [])],
  ['META_PARTNER_TOKEN_INVALID', () => listMetaAdAccounts({ accessToken: 'zernio:' })],
])('%s', async (code, run) => {
  await expect(run()).rejects.toMatchObject({ code });
});

const creative = {
  name: 'Tides',
  pageId: '1',
  linkUrl: 'https://lanternrow.example',
  message: 'Know the tide',
  headline: 'Tidewatch',
};

test.each([
  [{ genders: [1, 2] }, {}],
  [{ genders: [2] }, { gender: 'female' }],
  [
    { geo_locations: { countries: ['DE'], cities: [{ key: 1, radius: 0 }, {}] }, age_min: 20 },
    { countries: ['DE'], cities: [{ key: '1' }], ageMin: 20 },
  ],
  [
    { interests: [{ id: 1, name: 'Sailing' }], flexible_spec: [{ interests: [{ id: 2 }] }] },
    {
      interests: [
        { id: '1', name: 'Sailing' },
        { id: '2', name: '2' },
      ],
    },
  ],
])('whom to reach: %o', (targeting, flat) => {
  expect(graphTargetingToZernioFlat(targeting)).toEqual(flat);
});
