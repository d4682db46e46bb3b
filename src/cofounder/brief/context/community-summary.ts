/** Posts in communities that wait for the owner's answer. */

import { clipText } from '#common/short-text.ts';
import { timeDaysAgo } from '#common/times.ts';
import {
  listOpportunities,
  type Opportunity,
} from '#integrations/growth/community/opportunities.ts';
import {
  buildProjectStats,
  type GrowthProject,
  type GrowthProjectStats,
  listProjects,
} from '#integrations/growth/community/projects.ts';
import {
  type GrowthScheduledPost,
  listScheduledPosts,
} from '#integrations/growth/community/scheduled-posts.ts';
import { optional } from '#server/optional.ts';
import { type ProductScope, selectProjectsForProduct } from './product-projects.ts';

export type GrowthProjectSummary = {
  name: string;
  channel: string;
  linkedToApp: boolean;
  pendingReviewCount: number;
  topPending: Pick<Opportunity, 'postTitle' | 'channelGrouping' | 'intentScore'>[];
  funnel7d: Pick<GrowthProjectStats['funnel'], 'scored' | 'replied' | 'dismissed'>;
  scheduledPending: number;
  nextScheduled: Pick<GrowthScheduledPost, 'subreddit' | 'scheduledFor'> | null;
  failedPosts7d: number;
};

const WEEK = 7;
const TOP = 2;
const MAX_NAME = 40;
const MAX_TITLE = 80;

export async function collectGrowthSummary(
  ownerEmail: string,
  scope: ProductScope,
): Promise<GrowthProjectSummary[]> {
  const enabled = await listProjects(ownerEmail, { enabled: true });
  const projects = selectProjectsForProduct(enabled, scope);
  if (projects.length === 0) return [];
  const posts = (status: string) =>
    optional(`${status} posts`, [], listScheduledPosts(ownerEmail, status));
  const [pending, failed] = await Promise.all([posts('pending'), posts('failed')]);
  const summaries = await Promise.all(
    projects.map((project) => summaryOf(project, pending, failed)),
  );
  return summaries.filter(
    ({ pendingReviewCount, funnel7d, scheduledPending, failedPosts7d }) =>
      pendingReviewCount + funnel7d.scored + scheduledPending + failedPosts7d > 0,
  );
}

async function summaryOf(
  project: GrowthProject,
  pending: readonly GrowthScheduledPost[],
  failed: readonly GrowthScheduledPost[],
): Promise<GrowthProjectSummary> {
  const { id: projectId, ownerEmail, name, channel, appId, minIntentScore } = project;
  const [open, { funnel }] = await Promise.all([
    listOpportunities({ ownerEmail, projectId, status: 'pending', limit: TOP }),
    buildProjectStats({
      projectId,
      ownerEmail,
      windowDays: WEEK,
      dailyBudgetCents: project.dailyLlmBudgetCents ?? 0,
      minIntentScore,
    }),
  ]);
  const planned = pending.filter((post) => post.projectId === projectId);
  return {
    name,
    channel,
    linkedToApp: appId !== null,
    pendingReviewCount: open.total,
    topPending: open.rows,
    funnel7d: funnel,
    scheduledPending: planned.length,
    nextScheduled: planned[0] ?? null,
    failedPosts7d: failed.filter(
      (post) =>
        post.projectId === projectId && Date.parse(post.updatedAt) >= Date.parse(timeDaysAgo(WEEK)),
    ).length,
  };
}

/** The prompt's block. */
export function formatGrowthSummary(projects: readonly GrowthProjectSummary[]): string {
  if (projects.length === 0) return '';
  return [
    '## Growth — Reddit inbox (Orvanta Growth project; AUTHORITATIVE counts. Replies are approved and posted by the founder in Growth; never claim you posted)',
    ...projects.flatMap((project) => [
      projectLine(project),
      ...pendingLine(project),
      ...postsLine(project),
    ]),
  ].join('\n');
}

function projectLine(project: GrowthProjectSummary): string {
  const { name, channel, linkedToApp, pendingReviewCount, funnel7d } = project;
  const owner = linkedToApp ? '' : ' — owner-level project';
  const { scored, replied, dismissed } = funnel7d;
  return (
    `- "${clipText(name, MAX_NAME)}" (${channel})${owner}: ` +
    `${pendingReviewCount} opportunities waiting for review | ` +
    `last 7d: ${scored} found, ${replied} replied, ${dismissed} dismissed`
  );
}

const community = (name: string) => `r/${name.replace(/^r\//, '')}`;

function pendingLine({ topPending }: GrowthProjectSummary): string[] {
  if (topPending.length === 0) return [];
  const entries = topPending.map(({ postTitle, channelGrouping, intentScore }) => {
    const where = channelGrouping ? ` (${community(channelGrouping)})` : '';
    return `"${clipText(postTitle ?? '', MAX_TITLE)}"${where} intent ${intentScore}`;
  });
  return [`  Top pending: ${entries.join('; ')}`];
}

function postsLine(project: GrowthProjectSummary): string[] {
  const { scheduledPending, nextScheduled, failedPosts7d } = project;
  if (scheduledPending + failedPosts7d === 0) return [];
  const next = nextScheduled
    ? ` — next ${community(nextScheduled.subreddit)} on ${nextScheduled.scheduledFor.slice(0, 10)}`
    : '';
  const failed = failedPosts7d > 0 ? ` | ${failedPosts7d} failed in 7d` : '';
  return [`  Scheduled posts: ${scheduledPending} pending${next}${failed}`];
}
