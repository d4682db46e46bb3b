import { companyRoutes } from '#common/api/company.ts';
import { documentRoutes } from '#common/api/documents.ts';
import { knowledgePatchRoutes as routes } from '#common/api/knowledge-patches.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** Those that wait for the owner: the app's, and the company's. */
export const useKnowledgePatches = (appId: string | null) =>
  useApiQuery(routes.listKnowledgePatches, { status: 'open', appId }, { staleTime: 30_000 });

export const useApplyKnowledgePatch = () =>
  useApiChange(routes.applyKnowledgePatch, routes, companyRoutes, documentRoutes);

export const useRejectKnowledgePatch = () => useApiChange(routes.rejectKnowledgePatch, routes);
