/** What a screen waits for: payloads from a year of stored data of 20 apps in 60 countries. */

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { OwnedReview } from '#bridge/reviews.ts';
import { mapMetaInsightsToAdsPayload } from '#common/ads-payloads.ts';
import { isoDaysAgo } from '#common/days.ts';
import type { Figure } from '../scripts/bench.ts';

const LIMIT_MS = 40;

/** In a process of its own: the store's folder is settled when its module loads. */
export default async function payloads(): Promise<Figure[]> {
  const home = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  try {
    const output = execFileSync(process.execPath, [import.meta.filename], {
      env: { ...process.env, HOME: home, USERPROFILE: home },
      encoding: 'utf8',
    });
    return JSON.parse(output);
  } finally {
    rmSync(home, { recursive: true });
  }
}

const count = (name: string, size: number) =>
  `${name}(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM ${name} WHERE n < ${size - 1})`;

/** Days, apps and countries as numbers; app 7's id is 1007. */
const SEQUENCES = `WITH RECURSIVE ${count('day', 365)}, ${count('app', 20)}, ${count('country', 60)},
  ${count('campaign', 40)}, ${count('keyword', 12)}, ${count('term', 14)}, ${count('source', 4)}`;
const DAY = "date('now', '-' || day.n || ' days')";
const APP = '1000 + app.n';
const COUNTRY = 'char(65 + country.n / 26, 65 + country.n % 26)';

const APP_STORE = `
INSERT INTO asc_daily_metrics (app_apple_id, metric_date, downloads, revenue)
  ${SEQUENCES} SELECT ${APP}, ${DAY}, 900 + day.n, 70.5 FROM app, day;
INSERT INTO asc_country_metrics (app_apple_id, metric_date, country, downloads, revenue)
  ${SEQUENCES} SELECT ${APP}, ${DAY}, ${COUNTRY}, 15, 1.1 FROM app, day, country;
INSERT INTO asc_analytics_source_metrics
    (app_apple_id, metric_date, source, impressions_unique, page_views_unique)
  ${SEQUENCES} SELECT ${APP}, ${DAY},
    CASE source.n WHEN 0 THEN 'App Store search' WHEN 1 THEN 'App Store browse' ELSE source.n END,
    5000, 800 FROM app, day, source;
INSERT INTO asc_analytics_daily_metrics (app_apple_id, metric_date, impressions_unique)
  ${SEQUENCES} SELECT ${APP}, ${DAY}, 20000 FROM app, day;`;

/** A hundred search terms lead to each campaign, fourteen on a day. */
const TERM = "'term ' || ((day.n * 7 + term.n * 31) % 100)";

const MONETIZATION = `
INSERT INTO apple_ads_campaign_daily_metrics (metric_date, campaign_id, campaign_name, app_adam_id,
    countries_or_regions, impressions, taps, installs, spend)
  ${SEQUENCES} SELECT ${DAY}, campaign.n, 'Campaign ' || campaign.n, 1000 + campaign.n / 2,
    'US,DE,FR', 9000, 700, 300, 410.5 FROM day, campaign;
INSERT INTO apple_ads_keyword_daily_metrics (metric_date, campaign_id, campaign_name, ad_group_id,
    ad_group_name, keyword_id, keyword, impressions, taps, installs, spend)
  ${SEQUENCES} SELECT ${DAY}, campaign.n, 'Campaign ' || campaign.n, campaign.n || '-1', 'Group',
    campaign.n * 100 + keyword.n, 'word ' || keyword.n, 750, 60, 25, 34.2 FROM day, campaign, keyword;
INSERT INTO apple_ads_search_term_daily_metrics (metric_date, campaign_id, campaign_name, search_term,
    match_source, country_or_region, impressions, taps, installs, spend)
  ${SEQUENCES} SELECT ${DAY}, campaign.n, 'Campaign ' || campaign.n, ${TERM}, term.n,
    ${COUNTRY}, 640, 50, 21, 29.3 FROM day, campaign, term, country
    WHERE country.n = (campaign.n + term.n) % 60;
INSERT INTO revenuecat_revenue_daily (metric_date, segment_id, segment_name, revenue, project_id)
  ${SEQUENCES} SELECT ${DAY}, 'keyword:word ' || keyword.n || ':p', 'word ' || keyword.n, 90.5, 'p'
    FROM day, keyword;`;

/** One every two hours, told of by reports without ids. */
const REVIEWS = `
INSERT INTO google_play_reviews (package_name, review_id, author_name, star_rating, review_text,
    review_last_modified_at)
  WITH RECURSIVE ${count('review', 20_000)} SELECT 'com.a.b', 'com.a.b:x:' || n, 'Google Play user', 4,
    n || ' days in a row without a single fault, and the widget is the best that I have had so far',
    strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || (2 * n) || ' hours') FROM review;`;

const META_ADS = Array.from({ length: 2000 }, (_, n) => ({
  ...{ account_id: '1', account_currency: 'USD', campaign_id: `${n % 40}`, adset_id: `${n % 200}` },
  ...{ campaign_name: `Campaign ${n % 40}`, adset_name: `Lookalike ${n % 200}` },
  ...{ ad_id: `${n}`, ad_name: `Video ${n}`, impressions: '90000', clicks: '900', spend: '512.4' },
  actions: [{ action_type: 'omni_app_install', value: '80' }],
}));

const liveReview = (_: unknown, n: number): OwnedReview => ({
  id: `gp:${n}`,
  platform: 'google',
  rating: 4,
  title: null,
  body: `${n} days in a row without a single fault, and the widget is the best that I have had so far`,
  author: 'Kaya',
  createdAt: new Date(Date.now() - n * 7_200_000).toISOString(),
  hasReply: false,
  replyText: null,
  replyAt: null,
  appVersion: null,
  territory: 'en',
  replyable: true,
});

async function measure(): Promise<Figure[]> {
  const { closeConnectorStore } = await import('#main/databases/connector-store.ts');
  const { appStoreDb } = await import('#main/datasets/app-store-connect/tables.ts');
  const { appleAdsDb } = await import('#main/datasets/apple-ads/tables.ts');
  const { googlePlayDb } = await import('#main/datasets/google-play/tables.ts');
  const { revenueCatDb } = await import('#main/datasets/revenuecat/tables.ts');
  appStoreDb().exec(`BEGIN; ${APP_STORE} COMMIT`);
  googlePlayDb().exec(`BEGIN; ${REVIEWS} COMMIT`);
  revenueCatDb();
  appleAdsDb().exec(`BEGIN; ${MONETIZATION} COMMIT`);
  const attribution = await import('#main/datasets/revenuecat/attribution.ts');
  const appIds = Array.from({ length: 20 }, (_, place) => String(1000 + place));
  attribution.rememberAppBundles(new Map(appIds.map((id) => [id, id])));
  attribution.rememberProjectBundles(new Map([['p', appIds]]));
  closeConnectorStore();

  const analytics = await import('#main/datasets/app-store-connect/analytics.ts');
  const ads = await import('../src/main/datasets/apple-ads/keyword-intelligence.ts');
  const year = { from: isoDaysAgo(364), to: isoDaysAgo(0) };
  const figures = [
    await quickest('one app’s year of store analytics', (round) =>
      analytics.getAppStoreAnalyticsPayload({ appId: String(1000 + round), ...year }),
    ),
  ];
  for (const level of ['country', 'campaign', 'adgroup', 'keyword', 'search_term']) {
    const read = () => ads.getKeywordIntelligencePayload({ level, days: 28 });
    figures.push(await quickest(`28 days of Apple Ads by ${level.replace('_', ' ')}`, read));
  }
  const { getRoasWorkflowPayload } = await import('#main/datasets/apple-ads/playbook.ts');
  const everything = { hasConnectedCredential: () => true };
  const playbook = await quickest('the Apple Ads playbook', async () => ({
    cacheAvailable: (await getRoasWorkflowPayload(everything, { days: 28 })).playbook.ready,
  }));
  figures.push({ ...playbook, limit: 60 });
  const snapshots = await import('#main/datasets/paid-social/snapshots.ts');
  const table = 'meta_ads_level_snapshots';
  const insights = mapMetaInsightsToAdsPayload({ data: META_ADS }, 'ad', {
    from: isoDaysAgo(365),
    to: isoDaysAgo(1),
  });
  snapshots.writeSnapshot(table, 365, insights);
  figures.push(
    await quickest('a year of 2,000 Meta ads', () => ({
      cacheAvailable: snapshots.readSnapshot(table, 'ad')?.rows.length === META_ADS.length,
    })),
  );
  const { readReviewsPage } = await import('#main/lookups/google-play-reviews.ts');
  const live = Array.from({ length: 300 }, liveReview);
  figures.push(
    await quickest('a page of 20,000 reviews, 300 of them live', () => ({
      cacheAvailable:
        readReviewsPage('com.a.b', live, { offset: 0, limit: 50 }).reviews.length === 50,
    })),
  );
  const { routeLocalTools } = await import('#main/local-chat/routing.ts');
  const app = { rowId: '', appName: 'App', platform: 'apple', appStoreId: '1000' } as const;
  const answer = await quickest('an answer of the local chat', async () => {
    const question = 'App analytics and revenue of all time';
    const text = await routeLocalTools(question, { ...app, packageName: null, bundleId: null }, []);
    return { cacheAvailable: text?.includes('Downloads') ?? false };
  });
  figures.push({ ...answer, limit: 40 });
  return figures;
}

type Available = { cacheAvailable: boolean };

/** The quickest is the one that nothing else on the machine slowed down. */
async function quickest(
  name: string,
  read: (round: number) => Available | Promise<Available>,
): Promise<Figure> {
  const times: number[] = [];
  for (let round = 0; round < 15; round += 1) {
    const start = performance.now();
    if (!(await read(round)).cacheAvailable) throw new Error(`${name}: there is nothing to read`);
    times.push(performance.now() - start);
  }
  return { name, value: Math.min(...times), unit: 'ms', limit: LIMIT_MS };
}

if (import.meta.main) console.log(JSON.stringify(await measure()));
