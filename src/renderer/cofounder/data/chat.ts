import { useMutation, useQueryClient } from '@tanstack/react-query';
import { actionRoutes } from '#common/api/actions.ts';
import { askRoutes } from '#common/api/ask.ts';
import { documentRoutes } from '#common/api/documents.ts';
import { knowledgePatchRoutes } from '#common/api/knowledge-patches.ts';
import { ledgerRoutes } from '#common/api/ledger.ts';
import { memoryRoutes } from '#common/api/memory.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';

/** Only a key for a model helps. */
export const needsModelKey = (error: unknown): boolean => isRefusal(error, 'MODEL_KEY_NEEDED');

/** Newest first; those of all apps without an id, and none for null. */
export const useAskThreads = (appId?: string | null, limit = 30) =>
  useApiQuery(askRoutes.listAskThreads, appId === null ? null : { limit, appId }, {
    staleTime: 10_000,
  });

export function useAskCofounder() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (question: {
      appId: string;
      question: string;
      seenTurnId: string | undefined;
      specialistId?: string;
    }) => callApi(askRoutes.askQuestion, { ...question, sourceChannel: 'desktop' }),
    // Nobody waits for it: the question would stand there twice, stored and still open.
    onSuccess: () => {
      void reload(
        queryClient,
        askRoutes.listAskThreads,
        // The answer may have queued some, and written down what the owner told.
        actionRoutes.listActions,
        documentRoutes,
        memoryRoutes.listMemoryFacts,
        knowledgePatchRoutes,
        ledgerRoutes.listCommitments,
        ledgerRoutes.getFinance,
      );
    },
  });
}
