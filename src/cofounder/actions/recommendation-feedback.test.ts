import { beforeEach, expect, test } from 'vitest';
import { ExternalActionSchema } from '#common/action-schemas.ts';
import { DatabaseError } from '#common/database.ts';
import { testDatabase } from '#server/database/test-database.ts';
import {
  filterIgnoredRecommendations,
  type RecommendationFeedback,
  recordRecommendationFeedback,
} from './recommendation-feedback.ts';

const { client, clear, db } = await testDatabase();
beforeEach(clear);

const scope = { ownerEmail: 'maya@lanternrow.example', appId: '1' };
const budget = (dailyBudgetAmount: string) =>
  ExternalActionSchema.parse({
    type: 'asa_campaign_update',
    campaignId: '7',
    campaignName: 'Brand',
    operation: 'set_budget',
    dailyBudgetAmount,
    rationale: 'It runs dry by noon.',
  });
const reply = (reviewId: string) =>
  ExternalActionSchema.parse({
    type: 'asc_review_reply',
    reviewId,
    reviewTitle: 'Great app',
    reviewRating: 5,
    proposedReply: 'Thank you!',
    tone: 'warm',
  });

const answer = async (...kinds: RecommendationFeedback[]) => {
  for (const feedback of kinds) {
    await recordRecommendationFeedback({ ...scope, action: budget('40'), feedback });
  }
};
const reasons = async () => {
  const actions = [budget('60'), reply('14')];
  const { kept, skipped } = await filterIgnoredRecommendations({ ...scope, actions });
  expect(kept.length + skipped.length).toBe(2);
  return skipped.map(({ reason }) => reason);
};
const facts = async () => {
  const { data } = await client.from('cofounder_memory_facts').select('key, value, kind');
  return data ?? [];
};

const TITLE = 'Apple Ads budget → 40/day: Brand';
const refused = (times: number) => `User rejected this recommendation ${times} times: ${TITLE}`;
const ignored = `User ignored this recommendation forever: ${TITLE}`;

test.each<[RecommendationFeedback[], string[], string | null]>([
  [['rejected', 'rejected', 'approved'], [], null],
  [['rejected', 'approved', 'rejected', 'rejected'], [refused(3)], 'rejected this'],
  [['suppressed'], [ignored], 'ignored this recommendation forever'],
  [['suppressed', 'approved'], [ignored], 'ignored this recommendation forever'],
  [['suppressed', 'revived'], [], 'ignored this recommendation forever'],
  [['suppressed', 'revived', 'applied'], [], 'ignored this recommendation forever'],
  [['suppressed', 'revived', 'rejected'], [ignored], 'ignored this recommendation forever'],
  [['rejected', 'rejected', 'rejected', 'revived'], [], '3 times'],
])('after %j the next proposal is kept out by %j', async (kinds, expected, lesson) => {
  await answer(...kinds);
  expect(await reasons()).toEqual(expected);
  const remembered = await facts();
  expect(remembered).toHaveLength(lesson ? 1 : 0);
  if (lesson) expect(remembered[0]).toMatchObject({ kind: 'anti_pattern' });
  if (lesson) expect(remembered[0]?.value).toContain(lesson);
});

test('reviews that share a title are answered one by one', async () => {
  await recordRecommendationFeedback({ ...scope, action: reply('13'), feedback: 'suppressed' });
  expect(await reasons()).toEqual([]);
});

test('a database that can’t be read loses no refusal', async () => {
  await answer('suppressed');
  await db.exec('alter table cofounder_recommendation_feedback rename ignore_count to gone');
  const lost = answer('rejected');
  await expect(lost).rejects.toThrow(DatabaseError);
  await db.exec('alter table cofounder_recommendation_feedback rename gone to ignore_count');
  expect(await reasons()).toEqual([ignored]);
});
