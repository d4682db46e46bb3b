import { ledgerRoutes } from '#common/api/ledger.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

export const useActiveGoals = () =>
  useCofounderQuery(cofounderKeys.goals, ledgerRoutes.listGoals, { status: 'active' });

export const useCreateGoal = () =>
  useShownChange(callCofounder(ledgerRoutes.createGoal), cofounderKeys.goals);

export const useUpdateGoal = () =>
  useShownChange(callCofounder(ledgerRoutes.updateGoal), cofounderKeys.goals);

export const useArchiveGoal = () =>
  useShownChange(callCofounder(ledgerRoutes.deleteGoal), cofounderKeys.goals);

/** Of one app, or of all. */
export const useOpenCommitments = (appId?: string) =>
  useCofounderQuery(cofounderKeys.commitments, ledgerRoutes.listCommitments, {
    ...(appId && { appId }),
    status: 'open',
  });

export const useCreateCommitment = () =>
  useShownChange(callCofounder(ledgerRoutes.createCommitment), cofounderKeys.commitments);

export const useUpdateCommitment = () =>
  useShownChange(callCofounder(ledgerRoutes.updateCommitment), cofounderKeys.commitments);

export const useDeleteCommitment = () =>
  useShownChange(callCofounder(ledgerRoutes.deleteCommitment), cofounderKeys.commitments);

export const useFinance = () =>
  useCofounderQuery(cofounderKeys.finance, ledgerRoutes.getFinance, {});

export const useUpdateFinance = () =>
  useShownChange(callCofounder(ledgerRoutes.updateFinance), cofounderKeys.finance);

export const useCreateCost = () =>
  useShownChange(callCofounder(ledgerRoutes.createCost), cofounderKeys.finance);

export const useUpdateCost = () =>
  useShownChange(callCofounder(ledgerRoutes.updateCost), cofounderKeys.finance);

export const useDeleteCost = () =>
  useShownChange(callCofounder(ledgerRoutes.deleteCost), cofounderKeys.finance);
