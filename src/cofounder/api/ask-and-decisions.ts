/** Questions to the co-founder, and those that it answered. */

import { asArray, fieldsOf } from '#common/loose-values.ts';
import { storableText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import {
  askCofounder,
  loadRecentAskHistory,
  recordAskFailure,
  selectThreads,
} from '../chat/ask/ask.ts';
import { loadOpenProposals } from '../chat/ask-tools-proposals.ts';
import { appsOfSeat, pageOf } from './http/requests.ts';

const CHANNELS = ['web', 'slack', 'telegram', 'api', 'desktop'] as const;
const HISTORY_TURNS = 4;

const log = createLogger('cofounder-ask');

export async function askQuestion(c: ServerContext): Promise<Response> {
  const { email: ownerEmail } = c.get('orvantaWebUser');
  const body = c.get('body');
  const appId = String(body.appId ?? '');
  const question = storableText(String(body.question ?? ''));
  if (!appId || !question.trim()) {
    return error(c, 'MISSING_PARAM', 'appId and question are required', 400);
  }
  const sourceChannel = CHANNELS.find((channel) => channel === body.sourceChannel) ?? 'api';
  const isConversation = sourceChannel === 'web' || sourceChannel === 'desktop';
  const appIds = appsOfSeat(c);
  try {
    const result = await askCofounder({
      ownerEmail,
      appId,
      appIds,
      question,
      reportId: body.reportId ? String(body.reportId) : undefined,
      sourceChannel,
      conversationHistory: isConversation
        ? await loadRecentAskHistory(ownerEmail, sourceChannel, HISTORY_TURNS, appIds)
        : undefined,
      scope: body.scope === 'portfolio' ? 'portfolio' : undefined,
    });
    return ok(c, result);
  } catch (failure) {
    log.error('ask failed', failure);
    await recordAskFailure({
      ownerEmail,
      appId,
      sourceChannel: typeof body.sourceChannel === 'string' ? body.sourceChannel : 'api',
      question,
      error: failure,
    });
    return error(c, 'ASK_FAILED', failureMessage(failure), 500);
  }
}

function failureMessage(failure: unknown): string {
  const message = (failure instanceof Error && failure.message) || 'Ask failed';
  return /invalid arguments for tool/i.test(message)
    ? 'The co-founder hit a temporary tool validation error. Please try again — this has been fixed on our side.'
    : message;
}

/** Newest first, each with the changes it proposed that still wait for a decision. */
export async function listAskThreads(c: ServerContext): Promise<Response> {
  const appId = c.req.query('appId');
  const { email: ownerEmail } = c.get('orvantaWebUser');
  const selected = selectThreads(
    'id, app_id, report_id, question, answer, source_channel, llm_tokens, cost_usd, created_at, context_used',
    ownerEmail,
    appsOfSeat(c),
  );
  const { data, error: failure } = await (appId ? selected.eq('app_id', appId) : selected)
    .order('created_at', { ascending: false })
    .limit(pageOf(c).limit)
    .overrideTypes<{ context_used: unknown }[], { merge: false }>();
  if (failure) return error(c, 'DB_ERROR', failure.message, 500);
  const threads = data.map(({ context_used, ...thread }) => ({
    thread,
    actionIds: asArray(fieldsOf(context_used).proposed_action_ids),
  }));
  const open = await loadOpenProposals(
    ownerEmail,
    threads.flatMap(({ actionIds }) => actionIds),
  );
  return ok(c, {
    threads: threads.map(({ thread, actionIds }) => ({
      ...thread,
      proposedActions: actionIds.flatMap((id) => open.filter((action) => action.id === id)),
    })),
  });
}
