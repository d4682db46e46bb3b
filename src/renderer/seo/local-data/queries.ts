/** What the engine on this machine has stored, whichever side the workspace works with. */

import { onThisMachine } from '#common/api/route.ts';
import { seoKeywordRoutes as keywords, seoProjectRoutes as projects } from '#common/api/seo.ts';
import type { SeoProject } from '#common/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { LOCAL_DATA } from '#renderer/app-stores/store-analytics/queries.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { MOVERS } from '../data/projects.ts';
import { linkTo } from '../workspace/project-app.ts';

export const useLocalProjects = () =>
  useApiQuery(onThisMachine(projects.listProjects), {}, { select: (reply) => reply.projects });

/** As many as the engine tells at once. */
const MOST_KEYWORDS = 500;

export const useLocalKeywords = (project: string) =>
  useApiQuery(
    onThisMachine(keywords.listKeywords),
    { project, limit: MOST_KEYWORDS },
    { staleTime: MINUTE_MS / 3 },
  );

export const useLocalKeyword = (id: string) =>
  useApiQuery(onThisMachine(keywords.getKeyword), { id }, { select: ({ keyword }) => keyword });

export const useLocalVisibility = (id: string) =>
  useApiQuery(
    onThisMachine(projects.getVisibility),
    { id, days: 90 },
    { select: ({ series }) => series },
  );

export const useLocalMovers = (id: string) =>
  useApiQuery(onThisMachine(projects.getMovers), { id, ...MOVERS });

/** The newest check first. */
export const useLocalHistory = (id: string) =>
  useApiQuery(
    onThisMachine(keywords.getKeywordHistory),
    { id, days: 90 },
    { staleTime: MINUTE_MS, select: ({ history }) => history },
  );

export const useLinkApp = ({ id, appStoreUrl }: SeoProject) =>
  useApiChange(
    (app: UserApp | null) =>
      callApi(onThisMachine(projects.updateProject), { id, ...linkTo(app, appStoreUrl) }),
    ...LOCAL_DATA,
  );
