/**
 * The figures that years of syncs have left on the owner's machine, made at once. A process of its own
 * fills each file of the store. The company tells the newest weeks; earlier ones repeat them, since nothing
 * copies rows as fast as the database itself.
 */

import { spawn } from 'node:child_process';
import type { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import type { DbDomain } from '#common/datasets.ts';
import { sumOf } from '#common/figures.ts';
import {
  appleAdsInstallBreakdownDbFields,
  EMPTY_APPLE_ADS_INSTALL_BREAKDOWN,
} from '#integrations/apple-ads/install-counts.ts';
import type {
  AdsAdGroupRow,
  AdsCampaignRow,
  AdsCountryRow,
  AdsKeywordRow,
  AdsSearchTermRow,
} from '#integrations/apple-ads/stored-rows.ts';
import { REVENUECAT_SYNCED_CHARTS, rcChartRequest } from '#integrations/revenuecat/charts.ts';
import {
  type AdDay,
  type Campaign,
  type Company,
  type Country,
  campaignsOf,
  playDay,
  reviewsOf,
  searchTermDays,
  searchTermsOf,
  storeDay,
  subscriptionDay,
  visitsBySource,
} from './company.ts';
import { androidApps, reviewTime } from './google-play-reports.ts';
import { attributedRevenue, CHARTS, projectIdOf, REVENUE_TYPES } from './revenuecat-figures.ts';

const TOLD_DAYS = 28;

/** By the files' domains. */
const FILLED = {
  app_store_connect: fillAppStore,
  monetization: fillMonetization,
  google_play: fillGooglePlay,
  keyword: fillKeywordRanks,
};

export const hasSyncedFigures = (domain: DbDomain): boolean => domain in FILLED;

/** The instance must not run yet. */
export async function fillSyncedFigures(
  company: Company,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  await Promise.all(
    Object.keys(FILLED).map(async (domain) => {
      const child = spawn(process.execPath, [import.meta.filename, domain], {
        env: environment,
        stdio: ['pipe', 'ignore', 'pipe'],
      });
      child.stdin.end(JSON.stringify(company));
      const [output, exitCode] = await Promise.all([
        text(child.stderr),
        new Promise((resolve) => child.once('close', resolve)),
      ]);
      if (exitCode !== 0) throw new Error(`The store could not be filled:\n${output}`);
    }),
  );
}

/** For figures that nobody asks for by country. */
const everywhere = ({ countries }: Company): Country => ({
  ...(countries[0] as Country),
  weight: sumOf(countries.map(({ weight }) => weight)),
});

const cents = (amount: number) => Number(amount.toFixed(2));

// App Store Connect

async function fillAppStore(company: Company): Promise<void> {
  const store = await import('../src/main/datasets/app-store-connect/rows.ts');
  for (const day of company.days.slice(-TOLD_DAYS)) {
    const { daily, countries, visits } = appStoreRows(company, [day]);
    store.replaceAscMetricsForDates([day], daily, countries);
    store.replaceAscAnalyticsForDates([day], visits, visits);
    store.replaceAscSubscriptionMetricsForDates([day], subscriptionRows(company, day));
  }
}

export function appStoreRows(company: Company, days = company.days) {
  const appDays = days.flatMap((day) => company.apps.map((app) => ({ app, day })));
  const countries = appDays.flatMap(({ app, day }) =>
    company.countries.map((country) => {
      const { downloads } = storeDay(app, country, day);
      return {
        app_apple_id: app.appleId,
        metric_date: day,
        country: country.code,
        downloads,
        revenue: cents(downloads * 0.31),
      };
    }),
  );
  const daily = appDays.map(({ app, day }, place) => {
    const ofDay = countries.slice(
      place * company.countries.length,
      (place + 1) * company.countries.length,
    );
    const downloads = sumOf(ofDay.map((row) => row.downloads));
    return {
      app_apple_id: app.appleId,
      app_name: app.name,
      metric_date: day,
      downloads,
      revenue: cents(sumOf(ofDay.map((row) => row.revenue))),
      subscriptions: Math.round(downloads * 0.4),
      trials: Math.round(downloads * 0.03),
      iap_count: Math.round(downloads * 0.01),
    };
  });
  const everyone = everywhere(company);
  const visits = appDays.flatMap(({ app, day }) =>
    visitsBySource(storeDay(app, everyone, day)).map((visit) => ({
      app_apple_id: app.appleId,
      metric_date: day,
      source: visit.source,
      impressions_total: visit.impressions,
      impressions_unique: visit.impressionsUnique,
      page_views_total: visit.pageViews,
      page_views_unique: visit.pageViewsUnique,
    })),
  );
  return { countries, daily, visits };
}

function subscriptionRows(company: Company, day: string) {
  const everyone = everywhere(company);
  return company.apps.map((app) => {
    const sold = app.products.filter(({ period }) => period);
    const days = sold.map((product) => subscriptionDay(app, product, everyone, day));
    const sum = (figure: keyof (typeof days)[number]) => sumOf(days.map((one) => one[figure]));
    const monthly = days.map(({ active }, place) => {
      const { usdPrice = 0, period } = sold[place] ?? {};
      return (active * usdPrice * 0.85) / (period === 'year' ? 12 : 1);
    });
    const paying = sum('active');
    return {
      app_apple_id: app.appleId,
      metric_date: day,
      mrr_usd: cents(sumOf(monthly)),
      arpu_usd: cents(sumOf(monthly) / Math.max(paying, 1)),
      paying_subscribers: paying,
      new_subscriptions: sum('started') - sum('trialConversions'),
      canceled_subscriptions: sum('canceled'),
      refunded_subscriptions: sum('refunded'),
      reactivated_subscriptions: sum('reactivated'),
      trial_starts: sum('trialStarts'),
      trial_conversions: sum('trialConversions'),
      expired_subscriptions: sum('expired'),
      billing_retries: sum('expired') - sum('canceled'),
    };
  });
}

// Apple Ads and RevenueCat

async function fillMonetization(company: Company): Promise<void> {
  const { replaceProfitabilityCache } = await import('../src/main/datasets/apple-ads/rows.ts');
  const campaigns = campaignsOf(company);
  for (const day of company.days.slice(-TOLD_DAYS)) {
    const ads = campaigns.map((campaign) => adRowsOf(campaign, day));
    replaceProfitabilityCache(
      { from: day, to: day },
      {
        campaignRows: ads.map(({ campaignRow }) => campaignRow),
        adGroupRows: ads.flatMap(({ adGroupRows }) => adGroupRows),
        countryRows: ads.flatMap(({ countryRows }) => countryRows),
        keywordRows: ads.flatMap(({ keywordRows }) => keywordRows),
        searchTermRows: ads.flatMap(({ searchTermRows }) => searchTermRows),
        revenue: new Map(),
      },
    );
  }
  await fillRevenueCat(company);
}

/** People put the same wish in many words, some of them on each day. */
const WORDS = [
  ...['app', 'free', 'offline', 'pro', 'for beginners', 'widget', 'near me', 'with reminders'],
  ...['for ipad', 'simple', 'no ads', 'today', 'for families', 'lite', 'with sync', 'dark mode'],
];

const NO_KINDS = appleAdsInstallBreakdownDbFields(EMPTY_APPLE_ADS_INSTALL_BREAKDOWN);

/** A campaign's day; its figures and its keywords' are the sums of what people searched for. */
function adRowsOf(campaign: Campaign, day: string) {
  const base = { metric_date: day, campaign_id: campaign.id, campaign_name: campaign.name };
  const noFigures = () => ({
    ...{ impressions: 0, taps: 0, installs: 0, spend: 0, currency: 'USD' },
    ...NO_KINDS,
  });
  const campaignRow: AdsCampaignRow = {
    ...base,
    ...noFigures(),
    app_name: campaign.app.name,
    app_adam_id: campaign.app.appleId,
    status: campaign.status,
    display_status: campaign.status === 'PAUSED' ? 'PAUSED' : 'RUNNING',
    serving_status: campaign.status === 'PAUSED' ? 'NOT_RUNNING' : 'RUNNING',
    supply_sources: 'APPSTORE_SEARCH_RESULTS',
    countries_or_regions: campaign.countries.map(({ code }) => code).join(','),
    daily_budget: campaign.dailyBudget,
    campaign_start_date: campaign.startDay,
    campaign_end_date: null,
    bidding_strategy: null,
    target_cpa: null,
  };
  const word = WORDS[Number(day.slice(8)) % WORDS.length];
  const keywordRows: AdsKeywordRow[] = [];
  const adGroupRows: AdsAdGroupRow[] = [];
  const countryRows = campaign.countries.map(
    ({ code }): AdsCountryRow => ({ ...base, country_or_region: code, ...noFigures() }),
  );
  const searchTermRows = new Map<string, AdsSearchTermRow>();
  for (const group of campaign.adGroups) {
    const ofGroup = { ...base, ad_group_id: group.id, ad_group_name: group.name };
    const groupRow = { ...ofGroup, status: campaign.status, ...noFigures() };
    adGroupRows.push(groupRow);
    for (const keyword of group.keywords) {
      const ofKeyword = {
        ...ofGroup,
        keyword_id: keyword.id,
        keyword: keyword.text,
        default_bid: keyword.bid,
      };
      const { matchType } = keyword;
      const row = { ...ofKeyword, match_type: matchType, status: 'ACTIVE', ...noFigures() };
      keywordRows.push(row);
      for (const [place, country] of campaign.countries.entries()) {
        for (const { term, ...figures } of searchTermDays(campaign, keyword, country, day)) {
          for (const sum of [row, groupRow, campaignRow, countryRows[place]]) {
            if (sum) addFigures(sum, figures);
          }
          if (!term) continue;
          const termRow = searchTermRows.getOrInsertComputed(`${country.code}${term}`, () => ({
            ...ofKeyword,
            search_term: `${term} ${word}`,
            match_source: matchType === 'EXACT' ? 'TARGETED' : 'AUTO',
            country_or_region: country.code,
            ...noFigures(),
          }));
          addFigures(termRow, figures);
        }
      }
    }
  }
  const terms = [...searchTermRows.values()];
  return { campaignRow, adGroupRows, countryRows, keywordRows, searchTermRows: terms };
}

function addFigures(row: AdDay, { impressions, taps, installs, spend }: AdDay): void {
  row.impressions += impressions;
  row.taps += taps;
  row.installs += installs;
  row.spend = cents(row.spend + spend);
}

async function fillRevenueCat(company: Company): Promise<void> {
  const { rememberAppBundles } = await import('../src/main/datasets/revenuecat/attribution.ts');
  const { writeSnapshot } = await import('../src/main/datasets/revenuecat/sync.ts');
  const { revenueCatDb } = await import('../src/main/datasets/revenuecat/tables.ts');
  const bundles = company.apps.map(({ appleId, bundleId }) => [appleId, bundleId] as const);
  rememberAppBundles(new Map(bundles));
  const asOne = { ...company, countries: [everywhere(company)] };
  const days = company.days.slice(-TOLD_DAYS);
  const snapshots = company.apps.map((app) => {
    const project = { id: projectIdOf(app), name: app.name, icon_url: app.iconUrl };
    const chartPoints = REVENUECAT_SYNCED_CHARTS.flatMap((chartName) => {
      const chart = CHARTS[rcChartRequest(chartName).name];
      const measure = chart?.others?.find(({ unit }) => unit === '%') ?? chart;
      const scale = (REVENUE_TYPES[chartName] ?? 1) / (measure?.unit === '%' ? 100 : 1);
      return days.map((metricDate) => ({
        chartName,
        displayName: chart?.name ?? chartName,
        description: null,
        metricDate,
        value: (measure?.valueOn(asOne, app, metricDate) ?? 0) * scale,
        rawJson: '{}',
      }));
    });
    const own = { ...company, apps: [app] };
    const attributed = days.flatMap((day) =>
      (['campaign', 'keyword'] as const).flatMap((level) =>
        [...attributedRevenue(own, app, day, `attribution_${level}`)].map(([name, revenue]) => ({
          metric_date: day,
          segment_id: `${level}:${name}:${project.id}`,
          segment_name: name,
          revenue,
          currency: 'USD',
        })),
      ),
    );
    const totals = chartPoints
      .filter(({ chartName }) => chartName in REVENUE_TYPES)
      .map(({ chartName, metricDate, value }) => ({
        metric_date: metricDate,
        segment_id: `total:${chartName}:${project.id}`,
        segment_name: chartName,
        revenue: value,
        currency: 'USD',
      }));
    return {
      project,
      metrics: [],
      chartPoints,
      revenueRows: [],
      attribution: {
        rows: [...attributed, ...totals],
        bundleIds: [app.bundleId],
        currency: 'USD',
      },
      customers: [],
      transactions: [],
      unread: new Map(),
      failedCustomers: 0,
    };
  });
  const window = { from: company.firstDay, to: company.lastDay };
  for (const snapshot of snapshots) {
    writeSnapshot(revenueCatDb(), window, snapshot, new Date().toISOString());
  }
}

// Google Play

async function fillGooglePlay(company: Company): Promise<void> {
  const store = await import('../src/main/datasets/google-play/rows.ts');
  const apps = androidApps(company);
  const appDays = company.days
    .slice(-TOLD_DAYS)
    .flatMap((day) =>
      apps.map((app) => ({ app, key: { package_name: app.packageName, metric_date: day } })),
    );
  // All at once: reports tell whole months, so each takes the place of what was told of its months before.
  store.upsertGooglePlayCountryMetrics(
    appDays.flatMap(({ app, key }) =>
      company.countries.map((country) => {
        const played = playDay(app, country, key.metric_date);
        return {
          ...key,
          country: country.code,
          installs: played.installs,
          store_listing_acquisitions: played.listingAcquisitions,
          store_listing_visitors: played.listingVisitors,
          ratings_count: played.ratingsCount,
          average_rating: played.averageRating,
        };
      }),
    ),
  );
  const everyone = everywhere(company);
  const days = appDays.map(({ app, key }) => ({
    ...{ app, key },
    ...playDay(app, everyone, key.metric_date),
  }));
  store.upsertGooglePlayDailyMetrics(
    days.map(({ app, key, ...played }) => ({
      ...key,
      app_name: app.name,
      installs: played.installs,
      install_base: played.installBase,
      daily_device_uninstalls: played.uninstalls,
      crashes: played.crashes,
      anrs: played.anrs,
      ratings_count: played.ratingsCount,
      average_rating: played.averageRating,
    })),
  );
  store.upsertGooglePlayStorePerformanceDaily(
    days.map(({ key, listingAcquisitions, listingVisitors }) => ({
      ...key,
      store_listing_acquisitions: listingAcquisitions,
      store_listing_visitors: listingVisitors,
      store_listing_conversion_rate: listingAcquisitions / Math.max(listingVisitors, 1),
    })),
  );
  store.replaceGooglePlayVitals(
    days.map(({ key, crashes, anrs, activeUsers }) => ({
      ...key,
      crash_rate: crashes / activeUsers,
      user_perceived_crash_rate: (crashes / activeUsers) * 0.8,
      anr_rate: anrs / activeUsers,
      user_perceived_anr_rate: (anrs / activeUsers) * 0.8,
      distinct_users: activeUsers,
    })),
  );
  for (const app of apps) {
    store.upsertGooglePlayReviews(
      reviewsOf(company, app, 'google').map((review) => ({
        package_name: app.packageName,
        review_id: review.id,
        author_name: review.author,
        reviewer_language: review.country.language,
        star_rating: review.rating,
        review_title: review.title,
        review_text: review.text,
        review_last_modified_at: new Date(reviewTime(review)).toISOString(),
        app_version_name: review.version,
        developer_reply_text: review.reply,
      })),
    );
  }
}

// Keyword ranks

const CHECKS = 90;
const RANKED_APPS = 50;

async function fillKeywordRanks(company: Company): Promise<void> {
  const { addTrackedKeyword } = await import('#main/lookups/keyword-tracker.ts');
  const { getDb, inTransaction } = await import('#main/databases/connector-store.ts');
  const numbers = (last: number) =>
    `(WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${last})
      SELECT n FROM numbers)`;
  const add = () => {
    for (const app of company.apps) {
      const { appleId, name } = app;
      for (const { code } of company.countries.slice(0, 10)) {
        for (const keyword of searchTermsOf(app)) {
          const tracked = { keyword, country: code, appStoreId: appleId, appName: name };
          addTrackedKeyword({ ...tracked, platform: 'apple' });
        }
      }
    }
  };
  // Makes the tables too.
  addTrackedKeyword({ keyword: company.name, platform: 'apple' });
  const db = getDb('keyword');
  inTransaction(db, add);
  db.exec(`
    INSERT INTO local_keyword_rank_snapshots
      SELECT id || n, id, 1 + (tracked.rowid * 7 + n * (1 + tracked.rowid % 3)) % 60, 180,
        strftime('%Y-%m-%dT07:00:00.000Z', 'now', '-' || n || ' days')
      FROM local_tracked_keywords AS tracked, ${numbers(CHECKS)} ORDER BY tracked.id, n;
    INSERT INTO local_keyword_ranked_apps
      SELECT id, n, 1000000 + (tracked.rowid * 31 + n) % 5000, 'App ' || (tracked.rowid * 31 + n) % 5000,
        'Studio ' || n, NULL, 4.1, 900 * n
      FROM local_tracked_keywords AS tracked, ${numbers(RANKED_APPS)} ORDER BY tracked.id, n`);
}

// Earlier weeks

/** What doesn't grow with the company. */
const STEADY = /rate|rating|bid|budget|arpu|average|avg/;

async function repeatWeeks(db: DatabaseSync, company: Company): Promise<void> {
  const { watchWrittenDays } = await import('#main/databases/written-days.ts');
  const tables = db
    .prepare(
      `SELECT m.name FROM sqlite_master AS m JOIN pragma_table_info(m.name) AS c
       WHERE m.type = 'table' AND c.name = 'metric_date'`,
    )
    .all();
  const parts = Math.ceil(company.days.length / TOLD_DAYS);
  // What fails here is made anew, so nothing need be written twice.
  db.exec('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; BEGIN');
  const triggers = db.prepare("SELECT name FROM sqlite_master WHERE type = 'trigger'").all();
  for (const { name } of triggers) db.exec(`DROP TRIGGER ${name}`);
  for (const { name: table } of tables) {
    const columns = db.prepare(`SELECT name, type FROM pragma_table_info('${table}')`).all();
    const values = columns.map(({ name, type }) => {
      if (name === 'metric_date') return 'date(metric_date, :back)';
      if (type === 'TEXT' || STEADY.test(String(name))) return name;
      return type === 'INTEGER' ? `CAST(${name} * :size AS INTEGER)` : `${name} * :size`;
    });
    db.exec(`CREATE TEMP TABLE told AS SELECT * FROM ${table}; DELETE FROM ${table}`);
    const repeat = db.prepare(
      `INSERT INTO ${table} SELECT ${values.join(', ')} FROM told
       WHERE date(metric_date, :back) >= :firstDay`,
    );
    for (let part = parts - 1; part >= 0; part -= 1) {
      const back = `-${part * TOLD_DAYS} days`;
      repeat.run({ back, size: 1 - (0.6 * part) / parts, firstDay: company.firstDay });
    }
    db.exec('DROP TABLE told');
  }
  db.exec('COMMIT; PRAGMA journal_mode = WAL');
  watchWrittenDays(db);
}

if (import.meta.main) {
  const company = JSON.parse(await text(process.stdin));
  const { closeConnectorStore, getDb } = await import('#main/databases/connector-store.ts');
  const domain = process.argv[2] as keyof typeof FILLED;
  await FILLED[domain](company);
  await repeatWeeks(getDb(domain), company);
  closeConnectorStore();
}
