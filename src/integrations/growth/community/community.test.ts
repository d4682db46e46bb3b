import { beforeEach, expect, test } from 'vitest';
import { timeDaysAgo } from '#common/times.ts';
import { testDatabase } from '#server/database/test-database.ts';
import {
  getOpportunity,
  insertOpportunity,
  listOpportunities,
  markReplied,
  recordCitation,
  reviewOpportunity,
  updateOpportunityDraft,
} from './opportunities.ts';
import { buildProjectStats } from './projects.ts';
import * as posts from './scheduled-posts.ts';

const { client, db, clear } = await testDatabase('hosted');
beforeEach(clear);

const ownerEmail = 'maya@lanternrow.example';
const projectId = crypto.randomUUID();

const found = (externalId: string, intentScore: number, grouping: string | null = 'r/surf') =>
  insertOpportunity({
    projectId,
    ownerEmail,
    channel: 'reddit',
    post: {
      externalId,
      url: `https://forum.example/${externalId}`,
      title: 'T'.repeat(600),
      body: 'Which tide app?',
      author: 'ann',
      createdAt: timeDaysAgo(1),
      score: 4,
      commentsCount: 2,
      grouping,
      channelData: { flair: 'help' },
    },
    scoring: {
      intentScore,
      problemFitScore: 80,
      buyingSignalScore: 60,
      replyAppropriatenessScore: 70,
      buyerStage: 'looking',
      urgency: 'high',
      offTopicFlags: [],
      reasoning: 'Asks for one.',
    },
    totalCostMicros: 1500,
  });

const idOf = async (...args: Parameters<typeof found>) => {
  const opportunity = await found(...args);
  if (!opportunity) throw new Error('there already');
  return opportunity.id;
};

test('an opportunity goes its way once, and only its owner moves it', async () => {
  const id = await idOf('a', 90);
  expect(await found('a', 10)).toBeNull();
  const own = { ownerEmail, id };
  const draft = { replyDraft: 'Try it.', lintIssues: [], hasWarnings: false };
  const flags = { productMentioned: true, disclosureIncluded: true };
  expect(
    await updateOpportunityDraft({ ...own, ...draft, ...flags, extraCostMicros: 700 }),
  ).toMatchObject({ replyDraft: 'Try it.', llmCostMicros: 2200, channelData: { flair: 'help' } });
  expect(
    await reviewOpportunity({ ...own, ownerEmail: 'b@x.example', decision: 'approved' }),
  ).toBeNull();
  expect(await reviewOpportunity({ ...own, decision: 'approved', editedDraft: '' })).toMatchObject({
    status: 'approved',
    replyDraft: '',
    reviewedBy: ownerEmail,
  });
  expect(await reviewOpportunity({ ...own, decision: 'dismissed' })).toBeNull();

  const replyUrl = 'https://forum.example/a/1';
  expect(await markReplied({ ...own, replyUrl })).toMatchObject({ status: 'replied' });
  expect(await markReplied({ ...own, replyUrl })).toBeNull();
  await recordCitation(id);
  expect(await getOpportunity(ownerEmail, id)).toMatchObject({ aiCitationsCount: 1 });
  expect((await client.from('growth_reply_log').select()).data).toMatchObject([
    { reply_text: '', reply_url: replyUrl, posted_via: 'manual' },
  ]);
  expect((await client.from('growth_tracked_citations').select()).data).toHaveLength(1);
});

test('what came of a project', async () => {
  const [kept, , dropped] = [await idOf('a', 90), await idOf('b', 70), await idOf('c', 20, null)];
  await markReplied({ ownerEmail, id: kept, replyUrl: 'https://forum.example/r' });
  await reviewOpportunity({ ownerEmail, id: dropped, decision: 'dismissed' });
  const open = await listOpportunities({
    ownerEmail,
    status: 'pending',
    minIntentScore: 0,
    limit: 1,
  });
  expect(open).toMatchObject({ total: 1, rows: [{ intentScore: 70 }] });
  await client.from('growth_llm_budget_ledger').insert([
    { project_id: projectId, spent_micros: 5000, created_at: new Date().toISOString() },
    { project_id: projectId, spent_micros: 90_000, created_at: timeDaysAgo(2) },
  ]);
  const asked = { projectId, ownerEmail, windowDays: 7, dailyBudgetCents: 1 };
  expect(await buildProjectStats(asked)).toMatchObject({
    funnel: { scored: 3, aboveThreshold: 2, approved: 1, replied: 1, dismissed: 1 },
    byGrouping: [
      { grouping: 'r/surf', scored: 2, approvalRate: 0.5, avgIntentScore: 80 },
      { grouping: '(unknown)', approvalRate: 0 },
    ],
    budget: { spentCentsTotal: 10, spentCentsToday: 1, pausedDueToBudget: false },
  });
});

test('a planned post is published by one, and waits again when that one dies', async () => {
  const plan = {
    ownerEmail: ' Maya@LanternRow.example ',
    kind: 'post',
    subreddit: 'surf',
    body: 'Hi',
  };
  const due = await posts.createScheduledPost({
    ...plan,
    scheduledFor: new Date(Date.now() - 1000),
  });
  const later = await posts.createScheduledPost({
    ...plan,
    scheduledFor: new Date(Date.now() + 60_000),
  });
  expect(await posts.listDueScheduledPosts()).toMatchObject([{ id: due.id, postType: 'text' }]);
  expect(await posts.markScheduledPostProcessing(due.id)).toBe(true);
  expect(await posts.markScheduledPostProcessing(due.id)).toBe(false);
  expect(await posts.cancelScheduledPost(ownerEmail, due.id)).toBe(false);
  expect(await posts.reclaimStuckScheduledPosts()).toBe(0);
  await db.query(`alter table growth_scheduled_posts disable trigger user`);
  await db.query(`update growth_scheduled_posts set updated_at = now() - interval '16 minutes'`);
  await db.query(`alter table growth_scheduled_posts enable trigger user`);
  expect(await posts.reclaimStuckScheduledPosts()).toBe(1);

  await posts.markScheduledPostFailed(due.id, 'x'.repeat(800));
  const [failed] = await posts.listScheduledPosts(ownerEmail, 'failed');
  expect(failed?.lastError).toHaveLength(500);
  expect(await posts.retryScheduledPost(ownerEmail, later.id)).toBeNull();
  const retried = await posts.retryScheduledPost(ownerEmail, due.id);
  expect(Date.parse(retried?.scheduledFor ?? '')).toBeGreaterThan(Date.now() + 50_000);
  await posts.markScheduledPostFailed(due.id, 'again');
  const reset = await posts.resetFailedScheduledPostForDispatch(ownerEmail, due.id);
  expect(reset).toMatchObject({ status: 'pending', lastError: null });
  await posts.markScheduledPostPosted({ id: due.id, postedUrl: 'https://forum.example/p' });
  expect(await posts.getScheduledPost(ownerEmail, due.id)).toMatchObject({ status: 'posted' });
  expect(await posts.cancelScheduledPost(ownerEmail, later.id)).toBe(true);
  const day = [new Date(Date.now() - 86_400_000), new Date(Date.now() + 86_400_000)] as const;
  expect(await posts.listScheduledPostsInRange(ownerEmail, ...day)).toHaveLength(1);
});
