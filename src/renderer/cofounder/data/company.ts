import { companyRoutes } from '#common/api/company.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

export const useCompanyProfile = () =>
  useCofounderQuery(cofounderKeys.company, companyRoutes.getCompanyProfile, {});

export const useUpdateCompanyProfile = () =>
  useShownChange(callCofounder(companyRoutes.updateCompanyProfile), cofounderKeys.company);

export const useUpdateAppProfile = () =>
  useShownChange(callCofounder(companyRoutes.updateAppProfile), cofounderKeys.company);

export const useConfirmCompanyProfile = () =>
  useShownChange(callCofounder(companyRoutes.confirmCompanyProfile), cofounderKeys.company);

/** Fills empty fields, and suggests changes to the others. */
export const useExtractCompanyProfile = () =>
  useShownChange(
    callCofounder(companyRoutes.extractCompanyProfile),
    cofounderKeys.company,
    cofounderKeys.patches,
  );
