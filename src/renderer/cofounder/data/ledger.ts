import { ledgerRoutes as routes } from '#common/api/ledger.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useActiveGoals = () => useApiQuery(routes.listGoals, { status: 'active' });

export const useCreateGoal = () => useApiChange(routes.createGoal, routes.listGoals);

export const useUpdateGoal = () => useApiChange(routes.updateGoal, routes.listGoals);

export const useArchiveGoal = () => useApiChange(routes.archiveGoal, routes.listGoals);

/** Of one app, or of all. */
export const useOpenCommitments = (appId?: string) =>
  useApiQuery(routes.listCommitments, { ...(appId && { appId }), status: 'open' });

export const useCreateCommitment = () =>
  useApiChange(routes.createCommitment, routes.listCommitments);

export const useUpdateCommitment = () =>
  useApiChange(routes.updateCommitment, routes.listCommitments);

export const useCancelCommitment = () =>
  useApiChange(routes.cancelCommitment, routes.listCommitments);

export const useFinance = () => useApiQuery(routes.getFinance, {});

export const useUpdateFinance = () => useApiChange(routes.updateFinance, routes.getFinance);

export const useCreateCost = () => useApiChange(routes.createCost, routes.getFinance);

export const useUpdateCost = () => useApiChange(routes.updateCost, routes.getFinance);

export const useDeleteCost = () => useApiChange(routes.deleteCost, routes.getFinance);
