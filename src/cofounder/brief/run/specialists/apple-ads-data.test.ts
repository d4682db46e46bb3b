import { expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { readAppleAdsKeywords, readAppleAdsTerms } from './apple-ads-data.ts';

const { db } = await testDatabase();

test('a small app’s keywords are found beside the thousands of another', async () => {
  const ownerEmail = 'ida@example.com';
  await db.exec(`
    insert into apple_ads_campaign_daily_metrics (owner_email, metric_date, campaign_id, app_adam_id)
      values ('${ownerEmail}', current_date - 1, 'c1', '1'), ('${ownerEmail}', current_date - 1, 'c2', '2');
    insert into apple_ads_keyword_daily_metrics
        (owner_email, metric_date, campaign_id, keyword_id, keyword, spend)
      select '${ownerEmail}', current_date - 1, 'c2', n::text, n::text, 90 from generate_series(1, 1000) n
      union all select '${ownerEmail}', current_date - 1, 'c1', 'k', 'tide', 5;
    insert into apple_ads_search_term_daily_metrics
        (owner_email, metric_date, campaign_id, search_term, match_source, country_or_region, spend)
      select '${ownerEmail}', current_date - 1, 'c2', n::text, 'AUTO', 'US', 90 from generate_series(1, 1000) n
      union all select '${ownerEmail}', current_date - 1, 'c1', 'tides', 'AUTO', 'US', 5`);
  const listing = { ownerEmail, userId: '', appId: '1', storeAppId: '1', appName: 'Tides' };
  const app = { ...listing, country: 'us', platform: 'apple' as const };
  expect(await readAppleAdsKeywords({ app })).toMatchObject([{ keyword: 'tide', spend: 5 }]);
  expect(await readAppleAdsTerms({ app })).toMatchObject([{ searchTerm: 'tides', spend: 5 }]);
});
