/**
 * Which waiting changes a message of the owner decides on: those that it names by their id, and those that
 * the chat has just shown. Reviews and web pages stand in the chat too, and a model may obey them; what
 * the owner means follows from their own words and from what stood there with buttons, never from an answer.
 */

import type { ExternalAction } from '#common/action-schemas.ts';
import { actionTypesMeantBy } from '#common/action-types.ts';
import { unlessRefused } from '#common/database.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { offersChange } from './ask/offers.ts';
import { selectThreads } from './ask/threads.ts';
import type { AskParams } from './ask/types.ts';
import {
  type Decision,
  decisionIn,
  extractExplicitActionRef,
  hasQuestionMark,
  meansAll,
} from './chat-intents.ts';
import { type HeldCall, heldCallsIn } from './tool-rights.ts';

export type WaitingChange = {
  id: string;
  app_id: string | null;
  action_type: string;
  payload: ExternalAction;
};

/** Whose changes a message can reach. */
type Reach = Pick<AskParams, 'ownerEmail' | 'appIds'> & { appId?: string };

export type Verdict = Decision['verdict'];

/** The one that whoever writes has before them. */
export type SeenTurn = {
  answer: string;
  /** The changes of accounts that it showed and left to the owner. */
  heldCalls: readonly HeldCall[];
  /** The changes that stood there with their buttons. */
  shown: readonly string[];
  /** Those that it only named, to be ended. */
  toEnd: readonly string[];
  /** What the owner had said when they were asked whether it is the one that was shown. */
  toConfirm: Verdict | null;
  /** It asked something else, which a mere yes may answer. */
  asksElse: boolean;
  /** It offered to do something that isn't in the queue. */
  offersElse: boolean;
};

const MAX_OPEN = 100;

/** A "yes" to it carries out what the owner said before. */
export const IS_IT_THIS = 'Do you mean this one? Reply `yes` if so:';

/** Null where there is none, or only one about another app: its changes would be made to this one. */
export async function loadSeenTurn({
  ownerEmail,
  appId,
  appIds = null,
  seenTurnId,
}: Pick<AskParams, 'ownerEmail' | 'appId' | 'appIds' | 'seenTurnId'>): Promise<SeenTurn | null> {
  if (!seenTurnId) return null;
  const reading = selectThreads(ownerEmail, appIds)
    .eq('id', seenTurnId)
    .eq('app_id', appId)
    .maybeSingle();
  const turn = (await unlessRefused('no such value', reading))?.data;
  if (!turn) return null;
  const answer = turn.answer ?? '';
  const isToConfirm = answer.startsWith(IS_IT_THIS);
  const {
    proposed_action_ids: shown,
    action_ids_to_end: toEnd,
    held_calls: held,
  } = fieldsOf(turn.context_used);
  const heldCalls = heldCallsIn(held);
  return {
    answer,
    heldCalls,
    shown: asArray(shown).map(String),
    toEnd: asArray(toEnd).map(String),
    toConfirm: isToConfirm ? (decisionIn(turn.question ?? '')?.verdict ?? null) : null,
    asksElse: !isToConfirm && hasQuestionMark(answer),
    offersElse: heldCalls.length > 0 || offersChange(answer),
  };
}

/** Those that still wait, of whichever app: a chat shows changes of others than its own, too. */
export const loadWaitingOf = async (
  { ownerEmail, appIds }: Reach,
  verdict: Verdict,
  ids: readonly string[],
): Promise<WaitingChange[]> =>
  ids.length > 0 ? loadWaiting({ ownerEmail, appIds }, verdict, ids) : [];

/** The newest first. */
export async function loadWaiting(
  { ownerEmail, appId, appIds }: Reach,
  verdict: Verdict,
  ids: readonly string[] | null = null,
): Promise<WaitingChange[]> {
  const waiting = supabase
    .from('cofounder_actions')
    .select('id, app_id, action_type, payload')
    .eq('owner_email', ownerEmail)
    .in('status', verdict === 'approve' ? ['proposed'] : ['proposed', 'approved'])
    .order('created_at', { ascending: false })
    .limit(MAX_OPEN)
    .overrideTypes<{ payload: ExternalAction }>();
  if (ids) waiting.in('id', ids);
  const ofSeat = appIds ? waiting.in('app_id', appIds) : waiting;
  const { data } = await (appId ? ofSeat.eq('app_id', appId) : ofSeat);
  return data;
}

/** None where anything is in doubt: then the owner presses a button. */
export async function changesDecidedOn(
  reach: Reach,
  message: string,
  turn: SeenTurn | null,
): Promise<(Decision & { changes: WaitingChange[] }) | null> {
  const decision = decisionIn(message);
  if (!decision) return null;
  const { said } = decision;
  const isConfirmed = said === 'as an answer' && decision.verdict === 'approve';
  const verdict = (isConfirmed && turn?.toConfirm) || decision.verdict;
  const ref = extractExplicitActionRef(message);
  if (ref) {
    const named = (await loadWaiting(reach, verdict)).filter(({ id }) => id.startsWith(ref));
    return { said, verdict, changes: named.length === 1 ? named : [] };
  }
  if (!turn || said === 'as a note' || (said === 'as an answer' && turn.asksElse)) {
    return { said, verdict, changes: [] };
  }
  const text = normalizeIntentText(message);
  const wanted: readonly string[] = actionTypesMeantBy(text);
  const seen = verdict === 'approve' ? turn.shown : [...turn.shown, ...turn.toEnd];
  const meant = (await loadWaitingOf(reach, verdict, seen)).filter(
    ({ action_type }) => wanted.length === 0 || wanted.includes(action_type),
  );
  return { said, verdict, changes: meant.length === 1 || meansAll(text) ? meant : [] };
}

/** Whether the owner's message says so of that change, whatever a model makes of it. */
export async function isDecidedBy(
  params: AskParams,
  turn: SeenTurn | null,
  actionId: string,
  decision: 'approved' | 'rejected',
): Promise<boolean> {
  const { ownerEmail, appIds, question, autonomous } = params;
  if (autonomous) return false;
  const decided = await changesDecidedOn({ ownerEmail, appIds }, question, turn);
  const wanted = decision === 'approved' ? 'approve' : 'reject';
  return decided?.verdict === wanted && decided.changes.some(({ id }) => id === actionId);
}
