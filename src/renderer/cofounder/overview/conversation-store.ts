/**
 * Keeps the conversation when its page goes, so that whoever leaves to mend a key finds the question
 * again. What was typed and the unanswered questions outlive the application too.
 */

import { create } from 'zustand';
import { asArray } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { getOwnerIdentity, onOwnerChange } from '#renderer/data/session.ts';
import { type AskedTurn, type Conversation, NEW_CONVERSATION, type Turn } from './conversation.ts';

const KEPT_KEY = 'orvanta-desktop:cofounder-questions';

function keepUnanswered({ pickedAppId, turns, input }: Conversation): void {
  const unanswered = turns.filter(({ answer }) => answer === null);
  if (unanswered.length === 0 && !input.trim()) {
    localStorage.removeItem(KEPT_KEY);
    return;
  }
  const { ownerUserId } = getOwnerIdentity();
  const appId = pickedAppId ?? unanswered.at(-1)?.appId ?? null;
  try {
    const kept = JSON.stringify({ ownerUserId, appId, turns: unanswered, input });
    localStorage.setItem(KEPT_KEY, kept);
  } catch (error) {
    console.warn('A question is too long to outlive the application:', error);
  }
}

function lastConversation(): Conversation {
  const kept = parseRecord(localStorage.getItem(KEPT_KEY) ?? '');
  if (!kept || kept.ownerUserId !== getOwnerIdentity().ownerUserId) return NEW_CONVERSATION;
  const turns = (asArray(kept.turns) as AskedTurn[]).map((turn) =>
    turn.pending
      ? {
          ...turn,
          pending: false,
          isCutOff: true,
          error: 'Orvanta was closed before the answer came.',
        }
      : turn,
  );
  const pickedAppId = typeof kept.appId === 'string' ? kept.appId : null;
  const input = typeof kept.input === 'string' ? kept.input : '';
  return { ...NEW_CONVERSATION, pickedAppId, turns, input };
}

export const useConversation = create<Conversation>()(lastConversation);

useConversation.subscribe((conversation, before) => {
  const { turns, input } = conversation;
  if (turns !== before.turns || input !== before.input) keepUnanswered(conversation);
});
onOwnerChange(() => useConversation.setState(NEW_CONVERSATION));

export const changeConversation = (step: (now: Conversation) => Partial<Conversation>): void =>
  useConversation.setState(step);

export const pickApp = (appId: string): void =>
  useConversation.setState({ pickedAppId: appId || null });

/** Puts a question that failed back into the box. */
export const editAgain = ({ id, question }: Turn): void =>
  useConversation.setState(({ turns }) => ({
    input: question,
    turns: turns.filter((turn) => turn.id !== id),
  }));

let followed: object | null = null;

/** Another page brought a question along: once, it takes the place of what was typed. */
export function takeUpLink(link: { app?: string; q?: string }): void {
  if (!link.q || link === followed) return;
  followed = link;
  useConversation.setState({ pickedAppId: null, input: link.q });
}
