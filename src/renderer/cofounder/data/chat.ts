import { askRoutes } from '#common/api/ask.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery } from './requests.ts';

/** Newest first; those of all apps without an id, and none for null. */
export const useAskThreads = (appId?: string | null, limit = 30) =>
  useCofounderQuery(
    cofounderKeys.askThreads,
    askRoutes.listAskThreads,
    { limit, appId },
    { staleTime: 10_000, enabled: appId !== null },
  );

export const useAskCofounder = () =>
  useCofounderChange(
    (question: { appId: string; question: string; specialistId?: string }) =>
      callCofounder(askRoutes.askQuestion)({ ...question, sourceChannel: 'desktop' }),
    cofounderKeys.askThreads,
    // The answer may have queued some, and written down what the owner told.
    cofounderKeys.actions,
    cofounderKeys.documents,
    cofounderKeys.memoryFacts,
    cofounderKeys.patches,
    cofounderKeys.commitments,
    cofounderKeys.finance,
  );
