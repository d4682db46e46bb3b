/** Posts on Reddit that ask for what the company's first app offers, as the hosted service has found them. */

import type { growthRoutes } from '#common/api/growth.ts';
import { isoDaysAgo } from '#common/days.ts';
import { trimmedText } from '#common/loose-values.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import {
  getOpportunity,
  insertOpportunity,
  listOpportunities,
} from '#integrations/growth/community/opportunities.ts';
import { buildProjectStats, listProjects } from '#integrations/growth/community/projects.ts';
import {
  createScheduledPost,
  listScheduledPosts,
} from '#integrations/growth/community/scheduled-posts.ts';
import type { Handlers } from '#server/api/area.ts';
import { missing, ownerOf } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ok, type ServerContext } from '#server/http.ts';
import type { Company } from './company.ts';

const POSTS = [
  ['surfing', 'Which app do you trust for tides?', 91],
  ['sailing', 'Tide chart that works offline?', 88],
  ['Fishing', 'How do you plan around low tide?', 74],
  ['surfing', 'My forecast app got expensive, alternatives?', 69],
  ['kayaking', 'First sea trip, what do I need to know?', 47],
] as const;

export async function fillGrowthPosts({ apps: [app], ownerEmail }: Company): Promise<void> {
  const projects = supabase.from('growth_projects');
  const { data: known } = await projects.select('id').limit(1);
  if (!app || known.length > 0) return;
  const subreddits = [...new Set(POSTS.map(([subreddit]) => subreddit))];
  const { data: project } = await projects
    .insert({
      owner_email: ownerEmail,
      app_id: app.appleId,
      name: `${app.name} on Reddit`,
      product_description: app.subtitle,
      target_audience: 'Surfers, sailors and anglers',
      daily_llm_budget_cents: 50,
      last_scanned_at: timeDaysAgo(0),
      channel_config: { subreddits },
    })
    .select('id')
    .single();
  for (const [place, [subreddit, title, intentScore]] of POSTS.entries()) {
    await insertOpportunity({
      ...{ projectId: project.id, ownerEmail, channel: 'reddit', totalCostMicros: 4200 },
      post: {
        externalId: `t3_tide${place}`,
        url: `https://reddit.example/r/${subreddit}/tide${place}`,
        title,
        body: `${title} I have tried two, and neither knows my beach.`,
        author: `saltwater_${place}`,
        createdAt: `${isoDaysAgo(place + 1)}T09:00:00Z`,
        score: 40 - 6 * place,
        commentsCount: 12 + place,
        grouping: subreddit,
        channelData: { subreddit },
      },
      scoring: {
        intentScore,
        problemFitScore: intentScore - 4,
        buyingSignalScore: intentScore - 15,
        replyAppropriatenessScore: 80,
        buyerStage: intentScore > 70 ? 'comparing' : 'learning',
        urgency: intentScore > 80 ? 'high' : 'medium',
        offTopicFlags: [],
        reasoning: 'Asks for an app of this kind by name.',
      },
      draft: {
        replyMarkdown: `I make ${app.name}, so take this with salt: it has your beach, offline too.`,
        productMentioned: true,
        disclosureIncluded: true,
      },
    });
  }
  await createScheduledPost({
    ...{ ownerEmail, projectId: project.id, kind: 'post', subreddit: 'sailing' },
    title: 'How we read tide tables',
    body: 'A short guide, without an app.',
    scheduledFor: new Date(Date.now() + 2 * DAY_MS),
  });
}

async function projectOf(c: ServerContext, id: unknown) {
  const projects = await listProjects(ownerOf(c));
  return projects.find((project) => project.id === id) ?? missing('Project');
}

const textOf = (given: unknown) => trimmedText(given) ?? undefined;

export const growth: Handlers<typeof growthRoutes> = {
  getRedditStatus: async (c) => {
    const [project] = await listProjects(ownerOf(c));
    const account = project
      ? { username: 'lantern_row', lastScannedAt: project.lastScannedAt }
      : {};
    return ok(c, { connected: project !== undefined, ...account });
  },
  listProjects: async (c, { channel, enabled }) => {
    const filter = { channel: textOf(channel), enabled: enabled ? enabled === 'true' : undefined };
    return ok(c, { projects: await listProjects(ownerOf(c), filter) });
  },
  getProject: async (c, { projectId }) => ok(c, await projectOf(c, projectId)),
  getProjectStats: async (c, { projectId, days }) => {
    const { id, dailyLlmBudgetCents, minIntentScore } = await projectOf(c, projectId);
    return ok(
      c,
      await buildProjectStats({
        ...{ projectId: id, ownerEmail: ownerOf(c), windowDays: Number(days) || 30 },
        ...{ dailyBudgetCents: dailyLlmBudgetCents ?? 0, minIntentScore },
      }),
    );
  },
  listOpportunities: async (c, { status, projectId, limit, offset }) => {
    const { rows: opportunities, total } = await listOpportunities({
      ...{ ownerEmail: ownerOf(c), status: textOf(status), projectId: textOf(projectId) },
      ...{ limit: Number(limit) || 50, offset: Number(offset) || 0 },
    });
    return ok(c, { opportunities, total });
  },
  getOpportunity: async (c, { opportunityId }) =>
    ok(c, (await getOpportunity(ownerOf(c), String(opportunityId))) ?? missing('Opportunity')),
  listScheduledPosts: async (c, { projectId, status, limit }) => {
    const posts = await listScheduledPosts(ownerOf(c), textOf(status));
    const wanted = posts.filter((post) => !projectId || post.projectId === projectId);
    return ok(c, { posts: wanted.slice(0, Number(limit) || 25) });
  },
};
