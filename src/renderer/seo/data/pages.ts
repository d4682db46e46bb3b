/** Pages worth writing: what reviewers complain of, briefs for writers, and templates of many pages. */

import { seoPageRoutes as routes } from '#common/api/seo-outreach.ts';
import type { SeoComplaintMine } from '#common/seo-outreach.ts';
import { MINUTE_MS } from '#common/times.ts';
import { pollWhile, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { ALL_SEO } from './outdated.ts';

export const isMining = ({ status }: Pick<SeoComplaintMine, 'status'>): boolean =>
  status === 'queued' || status === 'running';

const POLL_MS = 4000;

export const useComplaintMines = (project: string) =>
  useApiQuery(
    routes.listMines,
    { project, limit: 20 },
    {
      select: ({ mines }) => mines,
      refetchInterval: pollWhile(POLL_MS, ({ mines }) => mines.some(isMining)),
    },
  );

export const useComplaintMine = (id: string) =>
  useApiQuery(
    routes.getMine,
    { id },
    {
      select: ({ mine }) => mine,
      refetchInterval: pollWhile(POLL_MS, ({ mine }) => isMining(mine)),
    },
  );

export const useStartComplaintMine = () => useApiChange(routes.startMine, routes.listMines);
export const useTrackComplaintQueries = () =>
  useApiChange(routes.trackComplaintQueries, ...ALL_SEO);

export const usePageBriefs = (project: string) =>
  useApiQuery(
    routes.listBriefs,
    { project, limit: 100 },
    { staleTime: MINUTE_MS / 4, select: ({ briefs }) => briefs },
  );

export const usePageBriefMarkdown = (id: string) =>
  useApiQuery(routes.getBrief, { id, format: 'markdown' }, { staleTime: MINUTE_MS });

export const useCreatePageBrief = () => useApiChange(routes.createBrief, routes.listBriefs);
export const usePublishPageBrief = () =>
  useApiChange(routes.updateBrief, routes.listBriefs, routes.getBrief);
export const useDeletePageBrief = () => useApiChange(routes.deleteBrief, routes.listBriefs);

export const useTemplatePresets = (project: string) =>
  useApiQuery(routes.listTemplatePresets, { project }, { select: ({ presets }) => presets });

export const useExpandTemplate = () => useApiChange(routes.expandTemplate);
export const useTrackTemplateKeywords = () =>
  useApiChange(routes.trackTemplateKeywords, ...ALL_SEO);
