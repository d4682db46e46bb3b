/** Answered turns: each is stored, and the latest are the history of the next one. */

import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { askHistoryChannels } from '../../context/system-prompt/autonomous-messages.ts';
import type { AskMessage, AskParams, ProposedAction } from './types.ts';

const MAX_HISTORY_TURNS = 6;

const log = createLogger('cofounder-ask');

export type AnsweredTurn = {
  answer: string;
  tokens: number;
  costUsd: number;
  proposedActions: readonly ProposedAction[];
  /** The briefing that the prompt contained. */
  reportId: string | null;
};

/** The turn's id; null when the database refuses, since the owner gets the answer all the same. */
export async function storeThread(
  { ownerEmail, appId, scope, question, sourceChannel, autonomous }: AskParams,
  { answer, tokens, costUsd, proposedActions, reportId }: AnsweredTurn,
): Promise<string | null> {
  const { data, error } = await supabase
    .from('cofounder_ask_threads')
    .insert({
      owner_email: ownerEmail,
      app_id: autonomous && scope === 'portfolio' ? null : appId,
      report_id: reportId,
      question,
      answer,
      source_channel: sourceChannel,
      context_used: {
        proposed_action_ids: proposedActions.map(({ id }) => id),
        ...(autonomous && { autonomous }),
      },
      llm_tokens: tokens,
      cost_usd: costUsd,
    })
    .select('id')
    .single<{ id: string }>();
  if (error) log.error('the turn could not be stored', { error: error.message });
  return data?.id ?? null;
}

/** Oldest first; `limit` counts turns, each a question with its answer. */
export async function loadRecentAskHistory(
  ownerEmail: string,
  sourceChannel: string,
  limit = MAX_HISTORY_TURNS,
): Promise<AskMessage[]> {
  const channels = askHistoryChannels(sourceChannel);
  if (channels.length === 0) return [];
  const { data } = await supabase
    .from('cofounder_ask_threads')
    .select('question, answer, created_at')
    .eq('owner_email', ownerEmail)
    .in('source_channel', channels)
    .order('created_at', { ascending: false })
    .limit(limit)
    .overrideTypes<{ question: string | null; answer: string | null }[], { merge: false }>();
  const messages = (data ?? []).toReversed().flatMap(({ question, answer }): AskMessage[] => [
    { role: 'user', content: question?.trim() ?? '' },
    { role: 'assistant', content: answer?.trim() ?? '' },
  ]);
  return messages.filter(({ content }) => content !== '');
}
