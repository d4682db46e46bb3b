/** Answered turns: each is stored, and the latest are the history of the next one. */

import { unlessRefused } from '#common/database.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { askHistoryChannels } from '../../prompts/autonomous-messages.ts';
import type { HeldCall } from '../tool-rights.ts';
import type { AskMessage, AskParams } from './types.ts';

const MAX_HISTORY_TURNS = 6;

type AnsweredTurn = {
  answer: string;
  tokens: number;
  costUsd: number;
  /** The changes that stand under it with their buttons. */
  shown: readonly string[];
  /** Those that it only names, to be ended. */
  toEnd?: readonly string[];
  heldCalls?: readonly HeldCall[];
  /** The briefing that the prompt contained. */
  reportId: string | null;
};

/** The turn's id; null when it can't be stored, since the owner gets the answer all the same. */
export async function storeThread(
  params: AskParams,
  { answer, tokens, costUsd, reportId, ...turn }: AnsweredTurn,
): Promise<string | null> {
  const { ownerEmail, appId, appIds, scope, question, sourceChannel } = params;
  const { autonomous, specialistId } = params;
  const insertion = supabase
    .from('cofounder_ask_threads')
    .insert({
      owner_email: ownerEmail,
      app_id: autonomous && scope === 'portfolio' ? null : appId,
      report_id: reportId,
      question,
      answer,
      source_channel: sourceChannel,
      context_used: {
        proposed_action_ids: turn.shown,
        ...(turn.toEnd?.length && { action_ids_to_end: turn.toEnd }),
        ...(turn.heldCalls?.length && { held_calls: turn.heldCalls }),
        ...(autonomous && { autonomous }),
        ...(specialistId && { specialist_id: specialistId }),
        ...(appIds && { app_ids: appIds }),
      },
      llm_tokens: tokens,
      cost_usd: costUsd,
    })
    .select('id')
    .single();
  return (await optional('the stored turn', null, insertion))?.data.id ?? null;
}

/**
 * The owner's turns, or for a member of some apps those that were held within such a limit: an answer
 * to anybody else may tell of every app, whichever one was active.
 */
export function selectThreads(ownerEmail: string, appIds: readonly string[] | null) {
  const threads = supabase
    .from('cofounder_ask_threads')
    .select(
      'id, app_id, report_id, question, answer, source_channel, llm_tokens, cost_usd, created_at, context_used',
    )
    .eq('owner_email', ownerEmail);
  return appIds ? threads.containedBy('context_used->app_ids', JSON.stringify(appIds)) : threads;
}

/** Oldest first; `limit` counts turns, each a question with its answer. */
export async function loadRecentAskHistory(
  ownerEmail: string,
  sourceChannel: string,
  limit = MAX_HISTORY_TURNS,
  appIds: readonly string[] | null = null,
): Promise<AskMessage[]> {
  const channels = askHistoryChannels(sourceChannel);
  if (channels.length === 0) return [];
  const { data } = await selectThreads(ownerEmail, appIds)
    .in('source_channel', channels)
    .order('created_at', { ascending: false })
    .limit(limit);
  return messagesOf(data.toReversed());
}

/** The conversation as it stood when that turn ended, and its app; null when the turn is gone. */
export async function loadAskHistoryUntil(
  ownerEmail: string,
  threadId: string,
  limit = MAX_HISTORY_TURNS,
  appIds: readonly string[] | null = null,
): Promise<{ appId: string | null; history: AskMessage[] } | null> {
  const reading = selectThreads(ownerEmail, appIds).eq('id', threadId).maybeSingle();
  const last = (await unlessRefused('no such value', reading))?.data;
  if (!last) return null;
  const { data: earlier } = await selectThreads(ownerEmail, appIds)
    .in('source_channel', askHistoryChannels(last.source_channel ?? ''))
    .lt('created_at', last.created_at)
    .order('created_at', { ascending: false })
    .limit(limit - 1);
  return { appId: last.app_id, history: messagesOf([...earlier.toReversed(), last]) };
}

type Turn = { question: string | null; answer: string | null };

function messagesOf(turns: readonly Turn[]): AskMessage[] {
  const messages = turns.flatMap(({ question, answer }): AskMessage[] => [
    { role: 'user', content: question?.trim() ?? '' },
    { role: 'assistant', content: answer?.trim() ?? '' },
  ]);
  return messages.filter(({ content }) => content !== '');
}
