import { beforeEach, expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { loadOwnerConversationsBlock } from './owner-conversations.ts';
import { loadOwnListingTimelineBlock, loadSecondTierContext } from './second-tier-blocks.ts';
import { findSpikeDays, loadServerNotifications, loadSpikeChecks } from './spike-checks.ts';

const { client, db, clear } = await testDatabase('hosted');
beforeEach(clear);

const app = {
  ownerEmail: 'ida@example.com',
  appId: '7',
  userId: '00000000-0000-4000-8000-000000000001',
};
const owner = { owner_email: app.ownerEmail };
const ofUser = { user_id: app.userId };
const at = `${isoDaysAgo(1)}T10:00:00Z`;
/** Without headings and rules. */
const facts = (text: string) => text.split('\n').filter((line) => /^(?:- | {2}|\d)/.test(line));

test('the owner’s words and the agent’s own reports are kept apart', async () => {
  expect(await loadOwnerConversationsBlock(app)).toBe('');
  const thread = { ...owner, app_id: '7', created_at: at };
  const marked = (marker: object) => ({ context_used: { autonomous: marker } });
  await client.from('cofounder_ask_threads').insert([
    { ...thread, question: 'Why the spike?', answer: 'A post.', source_channel: 'slack' },
    { ...thread, app_id: '8', question: 'Another app' },
    { ...thread, question: '', answer: 'Churn rose.', ...marked({ kind: 'alert' }) },
    { ...thread, question: 'Copy', answer: 'Same.', ...marked({ kind: 'routine', mirror: true }) },
  ]);
  const message = { ...ofUser, created_at: at };
  await client.from('ai_chat_messages').insert([
    { ...message, role: 'user', content: 'Is it the icon?' },
    { ...message, role: 'assistant', content: 'No.' },
  ]);
  expect(facts(await loadOwnerConversationsBlock(app))).toEqual([
    `- ${isoDaysAgo(1)} [slack] Owner: "Why the spike?"`,
    '  You answered: "A post."',
    `- ${isoDaysAgo(1)} [dashboard AI chat] Owner asked: "Is it the icon?"`,
    `- ${isoDaysAgo(1)} [alert]: "Churn rose."`,
  ]);
});

test('changes of the listing are told once, and gaps in what was read not at all', async () => {
  const event = { ...ofUser, user_app_id: app.userId, app_id: 7, kind: 'x', occurred_at: at };
  await client.from('app_timeline_events').insert([
    { ...event, field: 'price', summary: 'Price is now $3', after_value: '3' },
    { ...event, field: 'price', summary: 'Price is now $3', after_value: '3' },
    { ...event, field: 'subtitle', summary: 'Subtitle appeared', before_value: '' },
    { ...event, field: 'subtitle', title: 'New subtitle', before_value: 'a', after_value: 'b' },
  ]);
  expect(facts(await loadOwnListingTimelineBlock(app)).toSorted()).toEqual([
    `- ${isoDaysAgo(1)} New subtitle`,
    `- ${isoDaysAgo(1)} Price is now $3`,
  ]);
});

test('one block that can’t be read costs no other', async () => {
  expect(await loadSecondTierContext(app)).toBe('');
  const fix = { ...owner, app_id: '7' };
  await client
    .from('ai_visibility_fixes')
    .insert([...'abcde'].map((title) => ({ ...fix, title, status: 'open' })));
  const health = { ...owner, stream: 'metrics' };
  await client
    .from('integration_sync_health')
    .insert({ ...health, provider: 'asc', status: 'failing', caught_up_through: '2026-01-02' });
  await client.from('integration_sync_health').insert({ ...health, provider: 'revenuecat' });
  const alert = { ...ofUser, status: 'sent', sent_at: new Date().toISOString() };
  await client
    .from('user_alert_deliveries')
    .insert([{ ...alert, payload: { event: { keyword: 'tides', country: 'gb', newRank: null } } }]);
  await db.exec('alter table seo_outreach_threads rename to gone');
  try {
    expect(facts(await loadSecondTierContext(app))).toEqual([
      expect.stringMatching(/^- Open \(suggested, not shipped\): (?:"\w"(?:; )?){4} \(\+1 more\)$/),
      '- asc/metrics: failing; data through 2026-01-02',
      `- ${isoDaysAgo(0)} "tides" (GB) now unranked`,
    ]);
  } finally {
    await db.exec('alter table gone rename to seo_outreach_threads');
  }
});

test('purchases are told where it is certain whose they are', async () => {
  await client.from('asc_app_index').insert({ ...owner, apple_app_id: '7' });
  const product = { ...ofUser, is_live: true, cofounder_enabled: true };
  await client.from('user_apps').insert({ ...product, app_id: 7 });
  await client
    .from('asc_daily_metrics')
    .insert({ ...ofUser, app_apple_id: '7', metric_date: isoDaysAgo(1) });
  const sale = { ...owner, kind: 'subscription', purchased_date: isoDaysAgo(2), currency: 'EUR' };
  await client.from('revenuecat_transactions').insert([
    { ...sale, type: 'new', product_name: 'Yearly', country: 'de', revenue: 30 },
    { ...sale, type: 'renewal', product_id: 'monthly', country: 'de', revenue: 5 },
  ]);
  expect(facts(await loadSecondTierContext(app))).toEqual([
    '- 1 new subscriptions, 0 trial starts, 1 renewals, 0 one-time purchases',
    '- Top products by revenue: Yearly EUR 30.00, monthly EUR 5.00',
    '- Top countries: DE EUR 35.00',
  ]);
  await client.from('user_apps').insert({ ...product, app_id: 8 });
  expect(await loadSecondTierContext(app)).toBe('');
});

const series = (downloads: number[]) =>
  downloads.map((count, index) => ({
    date: isoDaysAgo(downloads.length - index),
    downloads: count,
  }));

test.each([
  ['six days', [1, 1, 1, 1, 1, 90], []],
  ['a few after none', [0, 0, 0, 0, 0, 9, 0, 10], [10]],
  ['less than three times as many', [50, 50, 50, 50, 50, 149, 50, 150], [150]],
  ['three of them', [50, 300, 50, 50, 200, 50, 400, 50], [400, 300]],
  ['two weeks before the last day', [...[90, 1], ...Array(13).fill(1)], []],
])('%s', (_, downloads, spikes) => {
  expect(findSpikeDays(series(downloads)).map((spike) => spike.downloads)).toEqual(spikes);
});

test('a spike is told with all that came together with it', async () => {
  const day = isoDaysAgo(3);
  const key = { ...ofUser, app_apple_id: '7' };
  await client.from('asc_daily_metrics').insert(
    series([20, 20, 20, 20, 20, 100, 20, 20]).map(({ date, downloads }) => ({
      ...key,
      metric_date: date,
      downloads,
    })),
  );
  await client.from('asc_country_metrics').insert([
    { ...key, metric_date: day, country: 'gb', downloads: 45 },
    { ...key, metric_date: day, country: 'us', downloads: 55 },
    { ...key, metric_date: isoDaysAgo(5), country: 'us', downloads: 10 },
    { ...key, metric_date: isoDaysAgo(5), country: 'gb', downloads: 90 },
  ]);
  const ads = { ...owner, app_adam_id: '7', currency: 'USD' };
  await db.exec(`
    insert into apple_ads_campaign_daily_metrics (owner_email, app_adam_id, metric_date, campaign_id)
    select '${owner.owner_email}', '7', '${isoDaysAgo(7)}', 'old ' || n from generate_series(1, 2000) n`);
  await client.from('apple_ads_campaign_daily_metrics').insert([
    { ...ads, metric_date: day, campaign_id: '1', spend: 30, installs: 12 },
    { ...ads, metric_date: isoDaysAgo(5), campaign_id: '1', spend: 5, installs: 2 },
    { ...ads, metric_date: isoDaysAgo(6), campaign_id: '1', spend: 5, installs: 2 },
  ]);
  const { data: post } = await client
    .from('social_media_posts')
    .insert({ ...owner, created_at: `${isoDaysAgo(8)}T10:00:00Z` })
    .select('id')
    .single();
  await client.from('social_media_platform_posts').insert({
    post_id: post.id,
    platform: 'x',
    status: 'published',
    published_at: `${day}T09:00:00Z`,
  });
  await client
    .from('chart_snapshots')
    .insert({ app_id: '7', country: 'us', chart_type: 'top-free', rank: 9, snapshot_date: day });
  expect(facts(await loadSpikeChecks(app))).toEqual([
    `${day}: 100 downloads vs a 30d median of 20`,
    '- Country: US was 55% of downloads that day (usually 33%)',
    `- Owner's x post published ${day}`,
    '- Apple Search Ads that day: $30.00 spend, 12 installs (median spend $5.00) — paid push lines up',
    `- Chart: #9 top-free (US) on ${day}`,
  ]);
});

test('notifications are counted by what they mean', async () => {
  const event = { ...owner, apple_app_id: '7' };
  await client.from('asc_notification_events').insert([
    { ...event, notification_type: 'DID_RENEW' },
    { ...event, notification_type: 'DID_RENEW', subtype: 'BILLING_RECOVERY' },
    { ...event, notification_type: 'DID_CHANGE_RENEWAL_STATUS', subtype: 'AUTO_RENEW_DISABLED' },
    { ...event, notification_type: 'TEST' },
  ]);
  expect(facts(await loadServerNotifications(app))).toEqual([
    '- 2 renewals, 1 auto-renew switched off',
  ]);
});
