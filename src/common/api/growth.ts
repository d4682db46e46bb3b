/**
 * The hosted service's search of online communities for posts that ask for what a product offers. What it
 * answers goes to a model as it comes.
 */

import { webRoute } from './route.ts';

type OfProject = { projectId: string };

export const growthRoutes = {
  getRedditStatus: webRoute<object, unknown>()('GET', '/growth/connect/reddit/status'),
  listProjects: webRoute<{ channel?: string; enabled?: 'true' | 'false' }, unknown>()(
    'GET',
    '/growth/projects',
  ),
  getProject: webRoute<OfProject, unknown>()('GET', '/growth/projects/:projectId'),
  getProjectStats: webRoute<OfProject & { days: number }, unknown>()(
    'GET',
    '/growth/projects/:projectId/stats',
  ),
  listOpportunities: webRoute<
    Partial<OfProject> & { status?: string; limit: number; offset: number },
    unknown
  >()('GET', '/growth/opportunities'),
  getOpportunity: webRoute<{ opportunityId: string }, unknown>()(
    'GET',
    '/growth/opportunities/:opportunityId',
  ),
  listScheduledPosts: webRoute<Partial<OfProject> & { status?: string; limit: number }, unknown>()(
    'GET',
    '/growth/scheduled-posts',
  ),
};
