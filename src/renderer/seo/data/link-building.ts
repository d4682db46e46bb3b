/** Pages that could link to the project, the letters to their owners, and the links that came of it. */

import { keepPreviousData } from '@tanstack/react-query';
import { seoProjectRoutes } from '#common/api/seo.ts';
import { seoLinkRoutes as routes } from '#common/api/seo-outreach.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** The overview counts them. */
const LINKS = [routes.listBacklinks, seoProjectRoutes.getStats];
const PROSPECTS = [routes.listOpportunities, seoProjectRoutes.getStats];

/** An empty status is any. */
export const useSeoBacklinks = (project: string, status: string) =>
  useApiQuery(
    routes.listBacklinks,
    { project, status, limit: 200 },
    { staleTime: MINUTE_MS, select: ({ backlinks }) => backlinks },
  );

export const useAddBacklink = () => useApiChange(routes.addBacklink, ...LINKS);
export const useVerifyBacklink = () => useApiChange(routes.verifyBacklink, ...LINKS);
export const useRemoveBacklink = () => useApiChange(routes.removeBacklink, ...LINKS);

export const useSeoOpportunities = (project: string, status: string) =>
  useApiQuery(
    routes.listOpportunities,
    { project, status, limit: 100 },
    {
      staleTime: MINUTE_MS / 2,
      placeholderData: keepPreviousData,
      select: ({ opportunities }) => opportunities,
    },
  );

export const useDiscoverOpportunities = () =>
  useApiChange(routes.discoverOpportunities, ...PROSPECTS);
export const useAddOpportunity = () => useApiChange(routes.addOpportunity, ...PROSPECTS);
export const useUpdateOpportunity = () => useApiChange(routes.updateOpportunity, ...PROSPECTS);
export const useDraftPitch = () =>
  useApiChange(routes.draftPitch, ...PROSPECTS, routes.listThreads);

export const useSeoThreads = (project: string, status: string) =>
  useApiQuery(
    routes.listThreads,
    { project, status, limit: 100 },
    {
      staleTime: MINUTE_MS / 3,
      placeholderData: keepPreviousData,
      select: ({ threads }) => threads,
    },
  );

export const useSeoThread = (id: string) => useApiQuery(routes.getThread, { id });

export const useUpdateThread = () =>
  useApiChange(routes.updateThread, routes.getThread, routes.listThreads);

export const useThreadAction = () =>
  useApiChange(routes.changeThread, routes, seoProjectRoutes.getStats);
