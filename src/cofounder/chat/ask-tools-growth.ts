/** The chat's tools for the Reddit channel of Growth. They only read: the owner approves and posts. */

import { tool } from 'ai';
import { z } from 'zod';
import { growthRoutes as routes } from '#common/api/growth.ts';
import type { Route } from '#common/api/route.ts';
import { orvantaApiFetch } from '#server/web-api.ts';
import { rights } from './tool-rights.ts';

const projectInput = z.string().describe("The project's id.");

export function buildGrowthReadTools({ ownerEmail }: { ownerEmail: string }) {
  const ask = async <Input extends object>(
    route: Route<Input, unknown>,
    input: NoInfer<Input>,
    failure: string,
  ) => (await orvantaApiFetch(route, input, ownerEmail)) ?? { error: failure };
  return {
    growth_reddit_status: tool({
      metadata: rights({ autonomous: true }),
      description: 'Whether Reddit is connected for the Growth channels, and how that is doing.',
      inputSchema: z.object({}),
      execute: () => ask(routes.getRedditStatus, {}, 'Could not load Reddit connection status'),
    }),
    growth_projects_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Lists the Growth projects (settings of the Reddit inbox). Use it for which subreddits are watched and how Growth is set up.',
      inputSchema: z.object({
        channel: z.enum(['reddit']).optional(),
        enabled: z.boolean().optional(),
      }),
      execute: ({ channel, enabled }) =>
        ask(
          routes.listProjects,
          { channel, enabled: enabled === undefined ? enabled : `${enabled}` },
          'Could not list growth projects',
        ),
    }),
    growth_projects_get: tool({
      metadata: rights({ autonomous: true }),
      description: 'One Growth project: its subreddits, intent patterns and product context.',
      inputSchema: z.object({ project_id: projectInput }),
      execute: ({ project_id: projectId }) =>
        ask(routes.getProject, { projectId }, 'Project not found'),
    }),
    growth_projects_stats: tool({
      metadata: rights({ autonomous: true }),
      description:
        "A Growth project's figures over some days: posts scanned, replies and the like.",
      inputSchema: z.object({
        project_id: projectInput,
        days: z.number().min(1).max(90).default(30),
      }),
      execute: ({ project_id: projectId, days }) =>
        ask(routes.getProjectStats, { projectId, days }, 'Could not load project stats'),
    }),
    growth_opportunities_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Lists the opportunities in the Reddit inbox. You can neither approve them nor post replies.',
      inputSchema: z.object({
        status: z.enum(['pending', 'approved', 'dismissed', 'replied']).optional(),
        project_id: projectInput.optional(),
        limit: z.number().min(1).max(200).default(50),
        offset: z.number().min(0).default(0),
      }),
      execute: ({ status, project_id: projectId, limit, offset }) =>
        ask(
          routes.listOpportunities,
          { status, projectId, limit, offset },
          'Could not list opportunities',
        ),
    }),
    growth_opportunities_get: tool({
      metadata: rights({ autonomous: true }),
      description: 'One opportunity with its scores, their reasons and the drafted reply.',
      inputSchema: z.object({ opportunity_id: z.string() }),
      execute: ({ opportunity_id: opportunityId }) =>
        ask(routes.getOpportunity, { opportunityId }, 'Opportunity not found'),
    }),
    growth_scheduled_posts_list: tool({
      metadata: rights({ autonomous: true }),
      description: 'Lists the Growth posts that are scheduled for Reddit.',
      inputSchema: z.object({
        project_id: projectInput.optional(),
        status: z.string().optional(),
        limit: z.number().min(1).max(100).default(25),
      }),
      execute: ({ project_id: projectId, status, limit }) =>
        ask(
          routes.listScheduledPosts,
          { projectId, status, limit },
          'Could not list scheduled posts',
        ),
    }),
  };
}
