import type { AskResult, ProposedAction } from '#cofounder/chat/ask/types.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

/** A question that was answered. */
export type AskThread = {
  id: string;
  app_id: string | null;
  question: string;
  answer: string | null;
  created_at: string;
  /** Those that still wait for a decision; a service may not tell. */
  proposedActions?: ProposedAction[];
};

/** Newest first; those of all apps without an id, and none for null. */
export const useAskThreads = (appId?: string | null, limit = 30) =>
  useCofounderQuery<{ threads: AskThread[] }>(
    [...cofounderKeys.askThreads, appId ?? 'all', limit],
    withParameters('/ask', { limit, appId }),
    { staleTime: 10_000, enabled: appId !== null },
  );

export const useAskCofounder = () =>
  useCofounderChange(
    (question: { appId: string; question: string }) =>
      apiSend<AskResult>('POST', '/ask', { ...question, sourceChannel: 'desktop' }),
    cofounderKeys.askThreads,
    // The answer may have queued some.
    cofounderKeys.actions,
  );
