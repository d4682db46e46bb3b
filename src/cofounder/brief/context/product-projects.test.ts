import { beforeEach, expect, test } from 'vitest';
import { timeDaysAgo } from '#common/times.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { collectGrowthSummary, formatGrowthSummary } from './community-summary.ts';
import { loadProductScope, selectProjectsForProduct } from './product-projects.ts';
import { collectSeoSummary, formatSeoSummary } from './seo-summary.ts';

const { client, db, clear } = await testDatabase('hosted');
const ownerEmail = 'maya@lanternrow.example';
const owner = { owner_email: ownerEmail };
const scope = { productIds: new Set(['7']), ownerProductCount: 2 };

beforeEach(clear);

test('a product is all its builds, and projects of other apps are none of its own', async () => {
  expect(await loadProductScope(ownerEmail, '7', '70')).toEqual({
    productIds: new Set(['7', '70']),
    ownerProductCount: null,
  });
  const userId = crypto.randomUUID();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const group = { user_id: userId, product_group_id: crypto.randomUUID() };
  await client.from('user_apps').insert([
    { ...group, app_id: 7, store_app_id: '70', app_name: 'Tidewatch' },
    { ...group, app_id: 8, store_app_id: 'com.tidewatch', app_name: 'Tidewatch' },
    { user_id: userId, app_id: 9, store_app_id: '90', app_name: 'Notes' },
  ]);
  const product = await loadProductScope(ownerEmail, '7', '70');
  expect(product).toEqual({
    productIds: new Set(['7', '70', '8', 'com.tidewatch']),
    ownerProductCount: 2,
  });
  const projects = ['com.tidewatch', '90', null].map((appId) => ({ appId }));
  expect(selectProjectsForProduct(projects, product)).toEqual([projects[0], projects[2]]);
});

test('the briefing knows how the website is found', async () => {
  const { data: project } = await client
    .from('seo_projects')
    .insert({ ...owner, name: 'Tidewatch', website_domain: 'tidewatch.example', app_id: '7' })
    .select()
    .single();
  await client.from('seo_projects').insert({ ...owner, name: 'Empty' });
  const keyword = {
    ...owner,
    project_id: project.id,
    country: 'us',
    language_code: 'en',
    device: 'x',
    last_checked_at: timeDaysAgo(0),
  };
  const { data: keywords } = await client
    .from('seo_keywords')
    .insert([
      {
        ...{ ...keyword, keyword: 'tide chart', ai_overview_present: true },
        ...{ latest_website_position: 1, previous_website_position: 3 },
      },
      {
        ...keyword,
        keyword: 'surf',
        ai_overview_present: false,
        latest_website_position: null,
        previous_website_position: 8,
      },
      { ...keyword, keyword: 'new', ai_overview_present: false, last_checked_at: null },
    ])
    .select();
  await client
    .from('seo_keyword_metrics')
    .insert({ keyword: 'tide chart', country: 'us', language_code: 'en', search_volume: 3 });
  const [first, second] = keywords;
  const check = (
    keyword_id: string | undefined,
    days: number,
    website_position: number | null,
  ) => ({
    ...{ ...owner, project_id: project.id, keyword_id: keyword_id ?? '' },
    ...{ checked_at: timeDaysAgo(days), website_position },
  });
  await client
    .from('seo_rank_checks')
    .insert([
      check(first?.id, 8, 3),
      check(first?.id, 1, 1),
      check(second?.id, 8, 8),
      check(second?.id, 1, null),
    ]);
  await client.from('seo_backlinks').insert({ ...owner, project_id: project.id, status: 'live' });
  expect(
    formatSeoSummary(await collectSeoSummary(ownerEmail, scope))
      .split('\n')
      .slice(1),
  ).toEqual([
    '- "Tidewatch" (tidewatch.example): visibility 75% (prev 35.3%) | avg position 1 (prev 5.5) | top-10 1/2 keywords | 1 up, 1 down',
    '  7d movers: up "tide chart" #3→#1; down "surf" #8→unranked',
    '  Backlinks 1 live | Google AI Overviews cite us on 0/1 keywords that show one',
  ]);
});

test('the briefing knows what waits in communities', async () => {
  const { data: project } = await client
    .from('growth_projects')
    .insert({ ...owner, name: 'Surfers', daily_llm_budget_cents: 50 })
    .select()
    .single();
  const ofProject = { ...owner, project_id: project.id };
  await client.from('growth_opportunities').insert({
    ...{ ...ofProject, channel: 'reddit', post_external_id: 'a', post_title: 'Which tide app?' },
    ...{ channel_grouping: 'r/surf', intent_score: 88 },
  });
  const post = { ...ofProject, kind: 'post', subreddit: 'r/tides', body: 'Hi' };
  await client.from('growth_scheduled_posts').insert([
    { ...post, scheduled_for: '2031-02-03T10:00:00Z', status: 'pending' },
    { ...post, scheduled_for: '2026-02-03T10:00:00Z', status: 'failed' },
  ]);
  const text = formatGrowthSummary(await collectGrowthSummary(ownerEmail, scope));
  expect(text.split('\n').slice(1)).toEqual([
    '- "Surfers" (reddit) — owner-level project: 1 opportunities waiting for review | last 7d: 1 found, 0 replied, 0 dismissed',
    '  Top pending: "Which tide app?" (r/surf) intent 88',
    '  Scheduled posts: 1 pending — next r/tides on 2031-02-03 | 1 failed in 7d',
  ]);
});
