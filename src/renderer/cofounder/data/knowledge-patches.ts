import { knowledgePatchRoutes } from '#common/api/knowledge-patches.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

/** Those that wait for the owner: the app's, and the company's. */
export const useKnowledgePatches = (appId: string | null) =>
  useCofounderQuery(
    cofounderKeys.patches,
    knowledgePatchRoutes.listKnowledgePatches,
    { status: 'open', appId },
    { staleTime: 30_000 },
  );

export const useApplyKnowledgePatch = () =>
  useShownChange(
    callCofounder(knowledgePatchRoutes.applyKnowledgePatch),
    cofounderKeys.patches,
    cofounderKeys.company,
    cofounderKeys.documents,
  );

export const useRejectKnowledgePatch = () =>
  useShownChange(callCofounder(knowledgePatchRoutes.rejectKnowledgePatch), cofounderKeys.patches);
