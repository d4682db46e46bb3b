/** What the engine on this machine has stored, whichever side the workspace works with. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { SeoProject, SeoReplies } from '#bridge/seo.ts';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { callLocal } from '../request-routing.ts';
import { linkTo } from '../workspace/project-app.ts';

const keys = {
  all: [...localDataKeys.all, 'seo-growth'],
  project: (id: string, part: string) => [...localDataKeys.all, 'seo-growth', id, part],
};

export const useLocalProjects = () =>
  useQuery({
    queryKey: [...keys.all, 'projects'],
    queryFn: async () =>
      (await callLocal<SeoReplies['GET /projects']>('GET', '/projects')).projects,
  });

/** As many as the engine tells at once. */
const MOST_KEYWORDS = 500;

type Keywords =
  SeoReplies['GET /keywords?project&band&sort&direction&search&tag&active&limit&offset'];

export const useLocalKeywords = (project: string) =>
  useQuery({
    queryKey: keys.project(project, 'keywords'),
    queryFn: async () => {
      const path = withQuery('/keywords', { project, limit: MOST_KEYWORDS });
      return (await callLocal<Keywords>('GET', path)).keywords;
    },
    staleTime: 20_000,
  });

export const useLocalVisibility = (id: string) =>
  useQuery({
    queryKey: keys.project(id, 'visibility'),
    queryFn: async () => {
      const path = withQuery(`/projects/${id}/visibility`, { days: 90 });
      return (await callLocal<SeoReplies['GET /projects/:id/visibility?days']>('GET', path)).series;
    },
  });

export const useLocalMovers = (id: string) =>
  useQuery({
    queryKey: keys.project(id, 'movers'),
    queryFn: () =>
      callLocal<SeoReplies['GET /projects/:id/movers?days&limit']>(
        'GET',
        withQuery(`/projects/${id}/movers`, { limit: 6 }),
      ),
  });

/** The newest check first. */
export const useLocalHistory = (projectId: string, keywordId: string) =>
  useQuery({
    queryKey: [...keys.project(projectId, 'history'), keywordId],
    queryFn: async () => {
      const path = withQuery(`/keywords/${keywordId}/history`, { days: 90 });
      return (await callLocal<SeoReplies['GET /keywords/:id/history?days']>('GET', path)).history;
    },
    staleTime: 60_000,
  });

export function useLinkApp({ id, appStoreUrl }: SeoProject) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (app: UserApp | null) =>
      callLocal<SeoReplies['PATCH /projects/:id']>(
        'PATCH',
        `/projects/${id}`,
        linkTo(app, appStoreUrl),
      ),
    // The workspace may show the same project.
    onSuccess: () => queryClient.invalidateQueries({ queryKey: localDataKeys.all }),
  });
}
