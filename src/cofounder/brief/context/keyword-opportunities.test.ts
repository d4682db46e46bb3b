import { expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { formatOpportunitiesForBrief, loadOpportunitiesForBrief } from './keyword-opportunities.ts';

const { client } = await testDatabase('hosted');

const ownerEmail = 'ida@example.com';
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();

test('what rises comes first, and what was won long ago no more', async () => {
  const app = { owner_email: ownerEmail, app_id: '1', platform: 'apple' };
  const found = { first_seen_at: '2026-05-04T10:00:00Z', first_rank: 40, last_rank: 40 };
  await client.from('cofounder_keyword_opportunities').insert([
    { ...app, ...found, keyword: 'moon', status: 'watching', opportunity_score: 90 },
    { ...app, ...found, keyword: 'surf', status: 'won', last_checked_at: daysAgo(13) },
    { ...app, ...found, keyword: 'boat', status: 'won', last_checked_at: daysAgo(15) },
    { ...app, ...found, keyword: 'reef', status: 'lost', opportunity_score: 99 },
    {
      ...app,
      ...found,
      keyword: 'tide table',
      status: 'rising',
      source: 'competitor_gap',
      competitor_rank: 3,
      first_rank: null,
      last_rank: 18,
      volume_score: 44,
      difficulty: 31,
    },
    { ...app, ...found, keyword: 'knots', status: 'rising', platform: 'google' },
  ]);
  const rows = await loadOpportunitiesForBrief(ownerEmail, '1', 'apple');
  expect(formatOpportunitiesForBrief(rows)?.split('\n').slice(2)).toEqual([
    '[rising] "tide table" unranked → #18 | vol:44 diff:31 | a competitor ranks #3 | found 2026-05-04',
    '[watching] "moon" #40 | found 2026-05-04',
    '[won] "surf" #40 | found 2026-05-04',
  ]);
  expect(await loadOpportunitiesForBrief(ownerEmail, '1', 'apple', 1)).toHaveLength(1);
  expect(formatOpportunitiesForBrief([])).toBeNull();
});
