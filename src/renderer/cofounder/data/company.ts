import { companyRoutes as routes } from '#common/api/company.ts';
import { knowledgePatchRoutes } from '#common/api/knowledge-patches.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useCompanyProfile = () => useApiQuery(routes.getCompanyProfile, {});

export const useUpdateCompanyProfile = () => useApiChange(routes.updateCompanyProfile, routes);

export const useUpdateAppProfile = () => useApiChange(routes.updateAppProfile, routes);

export const useConfirmCompanyProfile = () => useApiChange(routes.confirmCompanyProfile, routes);

/** Fills empty fields, and suggests changes to the others. */
export const useExtractCompanyProfile = () =>
  useApiChange(routes.extractCompanyProfile, routes, knowledgePatchRoutes);
