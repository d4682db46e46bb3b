/**
 * What the chat shows beside its stored answers: questions that are on their way or got no answer, and
 * what became of the answers' proposals.
 */

import type { ActionDecision } from '#common/api/actions.ts';
import type { AskResult, AskThread, ProposedAction } from '#common/api/ask.ts';

export type Turn = {
  /** Of the stored turn, once there is one. */
  id: string;
  question: string;
  answer: string | null;
  createdAt: string;
  /** Who was asked, if not the co-founder itself. */
  specialist?: string | undefined;
  pending?: boolean;
  error?: string;
  /** Only a key for a model helps. */
  needsKey?: boolean;
  /** The answer came, but isn't in the history: it goes with the window. */
  isUnsaved?: boolean;
  /** The application ended before the answer came, which may have been stored all the same. */
  isCutOff?: boolean;
};

/** One that was asked here. */
export type AskedTurn = Turn & {
  /** An `app_id` as text. */
  appId: string;
};

export type Review = {
  decision: ActionDecision;
  outcome: string | null;
  /** It came to nothing, and the change waits for another decision. */
  isOpen?: boolean;
};

/** What the answer of one turn leaves to decide. */
export type FollowUp = {
  turnId: string;
  offersAction: boolean;
  proposals: readonly ProposedAction[];
};

export type Conversation = {
  /** An `app_id` as text, once the owner has chosen one. */
  pickedAppId: string | null;
  input: string;
  isAsking: boolean;
  /** Of all apps: a question that got no answer waits until its owner comes back to the app. */
  turns: readonly AskedTurn[];
  /** Of the answers that came here, and of those decided on here. */
  followUps: readonly FollowUp[];
  /** What was decided here, by the id of the action. */
  reviews: Readonly<Record<string, Review>>;
};

export const NEW_CONVERSATION: Conversation = {
  pickedAppId: null,
  input: '',
  isAsking: false,
  turns: [],
  followUps: [],
  reviews: {},
};

export function asked(conversation: Conversation, turn: AskedTurn): Conversation {
  return {
    ...conversation,
    // What is typed beside a question that is only sent again stays.
    input: conversation.input.trim() === turn.question ? '' : conversation.input,
    isAsking: true,
    turns: [...conversation.turns, turn],
    // A "yes" would answer what stands last.
    followUps: conversation.followUps.map((one) => ({ ...one, offersAction: false })),
  };
}

export function answered(
  conversation: Conversation,
  turnId: string,
  { answer, threadId, offersAction, proposedActions }: AskResult,
): Conversation {
  const idle = { ...conversation, isAsking: false };
  // The window has another owner now.
  if (!conversation.turns.some(({ id }) => id === turnId)) return idle;
  const id = threadId ?? turnId;
  return {
    ...idle,
    turns: conversation.turns.map((turn) =>
      turn.id === turnId
        ? { ...turn, id, answer, pending: false, isUnsaved: threadId === null }
        : turn,
    ),
    followUps: [
      ...conversation.followUps,
      { turnId: id, offersAction: offersAction === true, proposals: proposedActions ?? [] },
    ],
  };
}

export function failed(
  conversation: Conversation,
  turnId: string,
  error: string,
  needsKey = false,
): Conversation {
  return {
    ...conversation,
    isAsking: false,
    turns: conversation.turns.map((turn) =>
      turn.id === turnId ? { ...turn, pending: false, error, ...(needsKey && { needsKey }) } : turn,
    ),
  };
}

/**
 * What an answer leaves to decide, and what came of that here. The history has only what is open still,
 * wherever the rest was decided.
 */
export function followUpOf(
  { followUps, reviews }: Pick<Conversation, 'followUps' | 'reviews'>,
  threads: readonly AskThread[],
  turnId: string,
): FollowUp | null {
  const known = followUps.find((one) => one.turnId === turnId);
  const open = threads.find(({ id }) => id === turnId)?.proposedActions;
  const isLeft = ({ id }: ProposedAction) =>
    id in reviews || !open || open.some((one) => one.id === id);
  // What one would replace may have been read again.
  const latest = (one: ProposedAction) => open?.find(({ id }) => id === one.id) ?? one;
  const proposals = (known?.proposals ?? open ?? []).filter(isLeft).map(latest);
  const offersAction = known?.offersAction === true;
  return offersAction || proposals.length > 0 ? { turnId, offersAction, proposals } : null;
}

/** The conversation keeps the proposals of the answer: the history drops what is decided. */
export function reviewed(
  { followUps, reviews }: Pick<Conversation, 'followUps' | 'reviews'>,
  followUp: FollowUp,
  actionId: string,
  review: Review,
): Pick<Conversation, 'followUps' | 'reviews'> {
  const isKept = followUps.some(({ turnId }) => turnId === followUp.turnId);
  return {
    followUps: isKept ? followUps : [...followUps, followUp],
    reviews: { ...reviews, [actionId]: review },
  };
}

/** Leaves out what the app's history has meanwhile. */
export function withoutStored(
  conversation: Conversation,
  appId: string | null,
  threads: readonly AskThread[],
): Conversation {
  const turns = conversation.turns.filter(
    (turn) => turn.appId !== appId || !isStored(turn, threads),
  );
  return turns.length === conversation.turns.length ? conversation : { ...conversation, turns };
}

function isStored(turn: Turn, threads: readonly AskThread[]): boolean {
  return threads.some(
    ({ id, question, created_at }) =>
      id === turn.id ||
      (turn.isCutOff && question === turn.question && isAfter(created_at, turn.createdAt)),
  );
}

/** The turn that a "yes" answers, as far as the history has it. */
export function seenTurnId(turns: readonly Turn[]): string | undefined {
  const seen = turns.findLast(({ answer }) => answer !== null);
  return seen?.isUnsaved ? undefined : seen?.id;
}

const isAfter = (one: string, other: string) => Date.parse(one) > Date.parse(other);

/** Oldest first. Questions that failed stand where they were asked, the latest one at the end. */
export function turnsToShow(threads: readonly AskThread[], own: readonly Turn[]): Turn[] {
  const stored = threads.map(({ id, question, answer, created_at, specialist }) => ({
    id,
    question,
    answer,
    createdAt: created_at,
    specialist,
  }));
  const open = own.filter((turn) => !isStored(turn, threads));
  const before = [...stored, ...open.filter(({ error }) => error !== undefined)].sort(
    (one, other) => Date.parse(one.createdAt) - Date.parse(other.createdAt),
  );
  return [...before, ...open.filter(({ error }) => error === undefined)];
}
