/** What the owner has set out to do, has promised, and can spend. */

import { keepPreviousData } from '@tanstack/react-query';
import type { LooseRecord } from '#common/loose-values.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

type Filter = { appId?: string; status?: string };

const WHILE_FILTERING = { staleTime: 30_000, placeholderData: keepPreviousData } as const;

export const useGoals = ({ appId, status }: Filter = {}) =>
  useCofounderQuery<{ goals: LooseRecord[] }>(
    [...cofounderKeys.goals, appId, status],
    withParameters('/goals', { appId, status }),
    WHILE_FILTERING,
  );

type NewGoal = {
  scope: string;
  appId?: string | null;
  label?: string | null;
  metric: string;
  targetValue: number;
  baselineValue?: number | null;
  deadline: string;
};

type GoalPatch = {
  label?: string | null;
  targetValue?: number;
  baselineValue?: number | null;
  currentValue?: number | null;
  deadline?: string;
};

export const useCreateGoal = () =>
  useCofounderChange((goal: NewGoal) => apiSend('POST', '/goals', goal), cofounderKeys.goals);

export const useUpdateGoal = () =>
  useCofounderChange(
    ({ id, patch }: { id: string; patch: GoalPatch }) => apiSend('PATCH', `/goals/${id}`, patch),
    cofounderKeys.goals,
  );

export const useArchiveGoal = () =>
  useCofounderChange((id: string) => apiSend('DELETE', `/goals/${id}`), cofounderKeys.goals);

export const useCommitments = ({ appId, status }: Filter = {}) =>
  useCofounderQuery<{ commitments: LooseRecord[] }>(
    [...cofounderKeys.commitments, appId, status],
    withParameters('/commitments', { appId, status }),
    WHILE_FILTERING,
  );

type NewCommitment = {
  body: string;
  appId?: string | null;
  dueAt?: string | null;
  source?: 'briefing' | 'manual';
};

export const useCreateCommitment = () =>
  useCofounderChange(
    (commitment: NewCommitment) => apiSend('POST', '/commitments', commitment),
    cofounderKeys.commitments,
  );

export const useUpdateCommitment = () =>
  useCofounderChange(
    ({ id, patch }: { id: string; patch: { status: string } }) =>
      apiSend('PATCH', `/commitments/${id}`, patch),
    cofounderKeys.commitments,
  );

export const useDeleteCommitment = () =>
  useCofounderChange(
    (id: string) => apiSend('DELETE', `/commitments/${id}`),
    cofounderKeys.commitments,
  );

export const useFinance = () =>
  useCofounderQuery<{ finance: LooseRecord | null; costs: LooseRecord[] }>(
    cofounderKeys.finance,
    '/finance',
  );

export const useUpdateFinance = () =>
  useCofounderChange(
    (finance: { cashOnHand: number | null; currency: string }) =>
      apiSend('PUT', '/finance', finance),
    cofounderKeys.finance,
  );

type Cost = { label: string; monthlyAmount: number; appId?: string | null };

export const useCreateCost = () =>
  useCofounderChange(
    (cost: Cost) => apiSend('POST', '/finance/costs', cost),
    cofounderKeys.finance,
  );

export const useUpdateCost = () =>
  useCofounderChange(
    ({ id, patch }: { id: string; patch: Partial<Cost> }) =>
      apiSend('PATCH', `/finance/costs/${id}`, patch),
    cofounderKeys.finance,
  );

export const useDeleteCost = () =>
  useCofounderChange(
    (id: string) => apiSend('DELETE', `/finance/costs/${id}`),
    cofounderKeys.finance,
  );
