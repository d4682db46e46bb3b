/** Questions to the co-founder and those that it answered, and what became of its proposals. */

import { ASK_CHANNELS, type askRoutes } from '#common/api/ask.ts';
import { DECISIONS_AT_ONCE, type decisionRoutes } from '#common/api/decisions.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { storableText } from '#common/short-text.ts';
import { within } from '#common/within.ts';
import { createLogger } from '#node/logger.ts';
import type { Handler } from '#server/api/area.ts';
import { appsOfSeat, isAppOfSeat, ownerOf, pageOf, refuseMissing } from '#server/api/requests.ts';
import { error, ok } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { buildScorecard } from '../actions/action-history.ts';
import { measureDueExperiments } from '../actions/experiment-measurement.ts';
import { askCofounder } from '../chat/ask/ask.ts';
import { recordAskFailure } from '../chat/ask/failures.ts';
import { loadAskHistoryUntil, loadRecentAskHistory, selectThreads } from '../chat/ask/threads.ts';
import { asShownTo, loadOpenProposals } from '../chat/ask-tools-proposals.ts';
import { loadDecisionLog } from '../ledger/decision-log.ts';
import { isKeyMissing } from '../models/llm-providers.ts';
import { canonicalizeSpecialistAgentId } from '../preferences/specialist-agents.ts';
import { SPECIALIST_AGENT_REGISTRY } from '../preferences/specialist-registry.ts';

const HISTORY_TURNS = 4;

const log = createLogger('cofounder-ask');

export const askQuestion: Handler<typeof askRoutes.askQuestion> = async (c, given) => {
  const ownerEmail = ownerOf(c);
  const appId = String(given.appId ?? '');
  const question = storableText(String(given.question ?? ''));
  if (!appId || !question.trim()) {
    return refuseMissing(c, 'appId and question are required');
  }
  const sourceChannel = ASK_CHANNELS.find((channel) => channel === given.sourceChannel) ?? 'api';
  const isConversation = sourceChannel === 'web' || sourceChannel === 'desktop';
  const seenTurnId = isConversation && given.seenTurnId ? String(given.seenTurnId) : null;
  const appIds = appsOfSeat(c);
  /** As it stands on the screen, whatever was said elsewhere since. */
  const loadHistory = async () => {
    const turns = [HISTORY_TURNS, appIds] as const;
    const seen = seenTurnId && (await loadAskHistoryUntil(ownerEmail, seenTurnId, ...turns));
    return seen ? seen.history : loadRecentAskHistory(ownerEmail, sourceChannel, ...turns);
  };
  try {
    const result = await askCofounder({
      ownerEmail,
      appId,
      appIds,
      role: c.get('workspace').role,
      question,
      specialistId: canonicalizeSpecialistAgentId(given.specialistId) ?? undefined,
      reportId: given.reportId ? String(given.reportId) : undefined,
      sourceChannel,
      seenTurnId,
      conversationHistory: isConversation ? await loadHistory() : undefined,
      scope: given.scope === 'portfolio' ? 'portfolio' : undefined,
    });
    return ok(c, result);
  } catch (failure) {
    log.error('ask failed', failure);
    await recordAskFailure({
      ownerEmail,
      appId,
      sourceChannel: typeof given.sourceChannel === 'string' ? given.sourceChannel : 'api',
      question,
      error: failure,
    });
    const code = isKeyMissing(failure) ? 'MODEL_KEY_NEEDED' : 'ASK_FAILED';
    return error(c, code, failureMessage(failure), 500);
  }
};

function failureMessage(failure: unknown): string {
  const message = (failure instanceof Error && failure.message) || 'Ask failed';
  return /invalid arguments for tool/i.test(message)
    ? 'The co-founder hit a temporary tool validation error. Please try again — this has been fixed on our side.'
    : message;
}

/** Newest first, each with the changes it proposed that still wait for a decision. */
export const listAskThreads: Handler<typeof askRoutes.listAskThreads> = async (c, given) => {
  const { appId } = given;
  const ownerEmail = ownerOf(c);
  const selected = selectThreads(ownerEmail, appsOfSeat(c));
  const { data } = await (appId ? selected.eq('app_id', String(appId)) : selected)
    .order('created_at', { ascending: false })
    .limit(pageOf(given).limit)
    .overrideTypes<{ question: string }>();
  const threads = data.map(({ context_used, ...thread }) => ({
    thread: { ...thread, specialist: specialistOf(context_used) },
    actionIds: asArray(fieldsOf(context_used).proposed_action_ids).map(String),
  }));
  const open = await loadOpenProposals(
    ownerEmail,
    threads.flatMap(({ actionIds }) => actionIds),
    appsOfSeat(c),
  );
  return ok(c, {
    threads: threads.map(({ thread, actionIds }) => ({
      ...thread,
      proposedActions: actionIds
        .flatMap((id) => open.filter(({ proposal }) => proposal.id === id))
        .map(asShownTo(thread.app_id)),
    })),
  });
};

function specialistOf(context: unknown): string | undefined {
  const id = canonicalizeSpecialistAgentId(fieldsOf(context).specialist_id);
  return id ? SPECIALIST_AGENT_REGISTRY[id].title : undefined;
}

const LOG_DAYS = { default: 60, max: 365 };
const SCORECARD_DAYS = 30;

export const getDecisionLog: Handler<typeof decisionRoutes.getDecisionLog> = async (c, given) => {
  const appId = String(given.appId ?? '');
  if (!appId) return refuseMissing(c, 'appId is required');
  if (!isAppOfSeat(c, appId)) return ok(c, { decisions: [] });
  const { offset } = pageOf(given);
  if (offset === 0) await measureWhatIsDue(ownerOf(c), appId);
  const lookbackDays = Math.min(daysOf(given.lookbackDays, LOG_DAYS.default), LOG_DAYS.max);
  const asked = { limit: DECISIONS_AT_ONCE, offset, lookbackDays };
  const decisions = await loadDecisionLog(ownerOf(c), appId, asked);
  return ok(c, { decisions });
};

export const getScorecard: Handler<typeof decisionRoutes.getScorecard> = async (c, given) => {
  const appId = given.appId ? String(given.appId) : null;
  await measureWhatIsDue(ownerOf(c), appId);
  const scorecard = await buildScorecard({
    ownerEmail: ownerOf(c),
    appIds: appId === null ? appsOfSeat(c) : isAppOfSeat(c, appId) ? [appId] : [],
    windowDays: daysOf(given.days, SCORECARD_DAYS),
  });
  return ok(c, scorecard);
};

const daysOf = (given: unknown, usual: number): number =>
  /^\d{1,4}$/.test(String(given)) ? Number(given) : usual;

const MAX_WAIT_MS = 2000;

/** A store that takes long to tell of a release holds up no page: the next reading has it. */
async function measureWhatIsDue(ownerEmail: string, appId: string | null): Promise<void> {
  const measured = optional('what is due', undefined, measureDueExperiments(ownerEmail, appId));
  await within(MAX_WAIT_MS, measured);
}
