import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { addDays, isoDaysAgo } from '#common/days.ts';
import { writeKeychain } from '#shell/keychain.ts';
import {
  type AppStoreLookupService,
  startAppStoreLookup,
} from '../../../../demo/app-store-lookup.ts';
import {
  type AppleAdsOptions,
  type AppleAdsService,
  startAppleAds,
} from '../../../../demo/apple-ads.ts';
import {
  type AdDay,
  type AdKeyword,
  adDay,
  adRevenue,
  type Campaign,
  campaignsOf,
  createCompany,
} from '../../../../demo/company.ts';
import { type RevenueCatService, startRevenueCat } from '../../../../demo/revenuecat.ts';

// The store's folder is settled when its module loads.
const home = mkdtempSync(path.join(tmpdir(), 'apple-ads-'));
vi.stubEnv('HOME', home);
vi.stubEnv('ORVANTA_USER_DATA', home);
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
const store = await import('#main/databases/connector-store.ts');
const { syncProfitability } = await import('./sync.ts');
const { computeLocalProfitability } = await import('./profitability.ts');

const company = createCompany({ days: 100, apps: 2, countries: 4 });
const campaigns = campaignsOf(company);
let apple: AppleAdsService;
let revenueCat: RevenueCatService;
let appStore: AppStoreLookupService;

async function connect(secretKey = revenueCat.accountKey): Promise<void> {
  const credentials = { appleSearchAds: apple.credentials, revenueCat: { apiKey: secretKey } };
  const blob = Buffer.from(JSON.stringify(credentials)).toString('base64');
  await writeKeychain(store.CREDENTIALS_SERVICE, store.CREDENTIALS_ACCOUNT, blob);
}

beforeAll(async () => {
  apple = await startAppleAds(company, { oldestDay: '' });
  revenueCat = await startRevenueCat(company, 1);
  appStore = await startAppStoreLookup(company);
  const variables = { ...apple.variables, ...revenueCat.variables, ...appStore.variables };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
});
afterEach(() => {
  apple.recover();
  revenueCat.recover();
});
afterAll(async () => {
  store.closeConnectorStore();
  vi.unstubAllEnvs();
  await apple.close();
  await revenueCat.close();
  await appStore.close();
});

const all = (sql: string) =>
  store
    .getDb()
    .prepare(sql)
    .all()
    .map((row) => ({ ...row }));
const sums = (table: string, where = '1') =>
  all(`SELECT SUM(impressions) AS impressions, SUM(taps) AS taps, SUM(installs) AS installs,
    ROUND(SUM(spend), 2) AS spend FROM apple_ads_${table}_daily_metrics WHERE ${where}`)[0];
const everything = () =>
  ['apple_ads_campaign', 'apple_ads_keyword', 'apple_ads_search_term'].map((table) =>
    all(`SELECT * FROM ${table}_daily_metrics ORDER BY 1, 2, 6, 7, 8, 9, 10, 11, 12`),
  );

type Cell = {
  campaign: Campaign;
  keyword: AdKeyword;
  day: string;
  country: string;
  figures: AdDay;
};

const cells: Cell[] = campaigns.flatMap((campaign) =>
  campaign.adGroups
    .flatMap((group) => group.keywords)
    .flatMap((keyword) =>
      campaign.countries.flatMap((country) =>
        company.days.map((day) => ({
          campaign,
          keyword,
          day,
          country: country.code,
          figures: adDay(campaign, keyword, country, day),
        })),
      ),
    ),
);

function expected(keep: (cell: Cell) => boolean = () => true): AdDay {
  const sum = { impressions: 0, taps: 0, installs: 0, spend: 0 };
  for (const { figures } of cells.filter(keep)) {
    for (const count of ['impressions', 'taps', 'installs', 'spend'] as const) {
      sum[count] += figures[count];
    }
  }
  return { ...sum, spend: Number(sum.spend.toFixed(2)) };
}

test('the store holds what the company spent, to the cent, and a second sync changes nothing', async () => {
  await connect();
  const summary = await syncProfitability({ days: 120 });
  expect(summary).toMatchObject({
    campaigns: 4,
    to: isoDaysAgo(1),
    from: isoDaysAgo(120),
    failures: [],
  });
  for (const table of ['campaign', 'ad_group', 'country', 'keyword', 'search_term']) {
    expect(sums(table)).toEqual(expected());
  }
  const day = addDays(company.lastDay, -95);
  const inGermany = `metric_date = '${day}' AND country_or_region = 'DE'`;
  for (const table of ['country', 'search_term']) {
    expect(sums(table, inGermany)).toEqual(
      expected((cell) => cell.day === day && cell.country === 'DE'),
    );
  }
  expect(all(`SELECT * FROM apple_ads_keyword_daily_metrics LIMIT 1`)[0]).toMatchObject({
    ad_group_name: expect.any(String),
    match_type: expect.any(String),
    default_bid: expect.any(Number),
  });
  expect(
    JSON.parse(
      String(all("SELECT value FROM local_meta WHERE key = 'last_sync_summary'")[0]?.value),
    ).window,
  ).toEqual({
    from: summary.from,
    to: summary.to,
  });

  const before = everything();
  await syncProfitability({ days: 120 });
  expect(everything()).toEqual(before);
});

test('a short sync, or one of few campaigns, keeps the rest of the history', async () => {
  const before = everything();
  await syncProfitability({ days: 7 });
  await syncProfitability({ campaignLimit: 1, limit: 30 });
  expect(everything()).toEqual(before);
});

test('a sync that fails on its way changes nothing and says what to do', async () => {
  const before = everything();
  const failing = (failure: object) => {
    apple.fail({ on: 'searchterms', times: 99, ...failure });
    return syncProfitability({ days: 3, limit: 5 }).finally(apple.recover);
  };
  await expect(failing({ status: 403 })).rejects.toThrow('may not read this ad account');
  await expect(failing({ repeat: true })).rejects.toThrow('the same page again and again');
  const page = { status: 200, body: '<html>Please sign in to the network.</html>' };
  await expect(failing(page)).rejects.toThrow('Check your connection');
  for (const body of ['{}', '{"result":[]}']) {
    await expect(failing({ status: 200, body })).rejects.toThrow('without the rows');
  }
  apple.fail({ on: 'searchterms', status: 503, times: 2 });
  apple.fail({ on: 'keywords', cut: true });
  await syncProfitability({ days: 3 });
  expect(everything()).toEqual(before);
  await expect(syncProfitability({ from: 'x', to: 'y' })).rejects.toThrow('can be synced from');
});

test('campaigns without activity are listed, those of the Search tab have no keywords', async () => {
  const quiet = campaigns[3]?.id ?? '';
  apple.searchTabCampaigns.add(quiet);
  await syncProfitability({ from: isoDaysAgo(1), to: isoDaysAgo(1) });
  expect(
    all(`SELECT campaign_id, spend, currency, app_name, countries_or_regions
    FROM apple_ads_campaign_daily_metrics WHERE metric_date = '${isoDaysAgo(1)}'`),
  ).toHaveLength(4);
  await syncProfitability({ days: 5 });
  const recent = `campaign_id = '${quiet}' AND metric_date > '${isoDaysAgo(5)}'`;
  expect(sums('campaign', recent)?.impressions).toBeGreaterThan(0);
  expect(sums('keyword', recent)?.impressions).toBeNull();
  // Their spend is told by country and ad group all the same.
  for (const level of ['campaign', 'adgroup', 'country'] as const) {
    const { totals } = computeLocalProfitability({ days: 5, level });
    expect(totals.spend).toBe(expected((cell) => cell.day > addDays(company.lastDay, -5)).spend);
  }
  apple.searchTabCampaigns.clear();
  await syncProfitability({ days: 5 });
});

const window = { from: company.firstDay, to: company.lastDay };
const cents = (amount: number) => Number(amount.toFixed(2));

function earned(keep: (campaign: Campaign, keyword: AdKeyword) => boolean): number {
  let sum = 0;
  for (const campaign of campaigns) {
    for (const keyword of campaign.adGroups.flatMap((group) => group.keywords)) {
      if (!keep(campaign, keyword)) continue;
      for (const day of company.days) sum += adRevenue(campaign, keyword, day);
    }
  }
  return cents(sum);
}

test('revenue finds its keywords, campaigns and countries', () => {
  const total = earned(() => true);
  for (const level of ['keyword', 'campaign', 'adgroup', 'country'] as const) {
    const result = computeLocalProfitability({ ...window, level });
    expect(result.totals.spend).toBeCloseTo(expected().spend, 1);
    expect(result.totals.revenue).toBeCloseTo(total, 0);
    expect(result.meta).toMatchObject({ revenueAttributionAvailable: true });
    expect(result.totals.profit).toBeCloseTo(total * 0.85 - expected().spend, 0);
    expect(result.meta.warnings.slice(1).every((one) => one.includes('estimated'))).toBe(true);
  }
  const countries = computeLocalProfitability({ ...window, level: 'country' });
  expect(countries.campaigns).toEqual([]);
  expect(countries.rows.map((row) => row.id).sort()).toEqual(['DE', 'GB', 'JP', 'US']);

  const name = company.apps[0]?.name.toLowerCase() ?? '';
  const keywords = computeLocalProfitability({ ...window, includeInsights: false });
  const own = keywords.rows.find((row) => row.keyword === name);
  const revenue = earned((_, keyword) => keyword.text === name);
  expect(own?.revenue).toBe(revenue);
  const cost = expected((cell) => cell.keyword.text === name).spend;
  expect(own?.profit).toBeCloseTo(revenue * 0.85 - cost, 1);
  expect(keywords).not.toHaveProperty('insights');

  const terms = computeLocalProfitability({ ...window, level: 'search_term' });
  expect(terms.rows.find((row) => row.name === 'free apps')?.sourceRows).toBeGreaterThan(100);
  expect(terms.totals.revenue).toBeNull();
  const nothing = computeLocalProfitability({ from: '2001-01-01', to: '2001-01-02' });
  expect(nothing).toMatchObject({
    currency: 'USD',
    totals: { spend: null, revenue: null, profit: null, installs: null },
    insights: [{ type: 'needs_more_data' }],
    meta: { warnings: expect.arrayContaining([expect.stringContaining('unknown (not zero)')]) },
  });
});

test('revenue that can not be read stays as it was, and the totals of projects always', async () => {
  store.getDb().exec(`INSERT INTO revenuecat_revenue_daily
    (metric_date, segment_id, segment_name, revenue)
    VALUES ('${company.lastDay}', 'proj1:revenue', 'Tidewatch', 5)`);
  const revenue = () => all('SELECT * FROM revenuecat_revenue_daily ORDER BY 1, 2');
  const before = revenue();
  revenueCat.fail({ on: '/charts/revenue', status: 500, times: 6 });
  const summary = await syncProfitability({ days: 3 });
  expect(summary.failures).toMatchObject([
    {
      message: expect.stringMatching(/^The revenue of .+ stays as it was: /),
      kind: 'unavailable',
    },
  ]);
  expect(revenue()).toEqual(before);
  await syncProfitability({ days: 3 });
  expect(revenue()).toEqual(before);
});

test('what a sync of RevenueCat has just read of ads is not asked for again', async () => {
  const { syncRevenueCat } = await import('#main/datasets/revenuecat/sync.ts');
  const asked = async (days: number) => {
    revenueCat.requests.length = 0;
    const { revenueSegments, failures } = await syncProfitability({ days });
    expect([revenueSegments > 0, failures]).toEqual([true, []]);
    return revenueCat.requests.some((path) => path.includes('/charts/'));
  };
  const revenue = () => all('SELECT * FROM revenuecat_revenue_daily ORDER BY 1, 2');
  expect(await asked(90)).toBe(true);
  await syncRevenueCat([revenueCat.accountKey], () => undefined);
  const before = revenue();
  expect(await asked(90)).toBe(false);
  expect(revenue()).toEqual(before);
  // It told of one year.
  expect(await asked(400)).toBe(true);
  const projects = 'UPDATE revenuecat_projects SET';
  store.getDb().exec(`${projects} ads_currency = 'EUR'`);
  expect(await asked(90)).toBe(true);
  const hourAgo = new Date(Date.now() - 3_600_000).toISOString();
  store.getDb().exec(`${projects} ads_currency = 'USD', last_synced_at = '${hourAgo}'`);
  expect(await asked(90)).toBe(true);
});

async function withAppleAds(options: AppleAdsOptions, run: () => Promise<void>): Promise<void> {
  const usual = apple;
  apple = await startAppleAds(company, options);
  for (const [name, value] of Object.entries(apple.variables)) vi.stubEnv(name, value);
  await connect();
  await run();
  await apple.close();
  apple = usual;
}

test('a sync ends where the reports of Apple end, and keeps what it has from before', async () => {
  const before = everything();
  await withAppleAds({}, async () => {
    expect(await syncProfitability()).toMatchObject({ from: isoDaysAgo(89) });
    expect(everything()).toEqual(before);
  });
});

test('spend and revenue meet in the currency of the ad account', async () => {
  await withAppleAds({ currency: 'EUR', oldestDay: '' }, async () => {
    await syncProfitability({ days: 120 });
    const { currency, totals } = computeLocalProfitability(window);
    expect(currency).toBe('EUR');
    expect(totals.revenue).toBeLessThan(earned(() => true) * 0.97);
    expect(totals.profit).toBeCloseTo((totals.revenue ?? 0) * 0.85 - (totals.spend ?? 0), 0);
  });
});
