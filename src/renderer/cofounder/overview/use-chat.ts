/** The chat about one app: what was said, and how to say more. */

import { useEffect } from 'react';
import type { AskThread } from '#common/api/ask.ts';
import { type UserApp, useProductApps } from '#renderer/data/user-apps.ts';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { needsModelKey, useAskCofounder, useAskThreads } from '../data/chat.ts';
import {
  type AskedTurn,
  answered,
  asked,
  type FollowUp,
  failed,
  followUpOf,
  type Review,
  reviewed,
  seenTurnId,
  type Turn,
  turnsToShow,
  withoutStored,
} from './conversation.ts';
import { changeConversation, useConversation } from './conversation-store.ts';

const NO_THREADS: readonly AskThread[] = [];

export function useChat(userId: string | null, linkedAppId: string | undefined) {
  const apps = useProductApps(userId);
  const conversation = useConversation();
  const appId = findApp(apps.data ?? [], conversation.pickedAppId, linkedAppId);
  const history = useAskThreads(appId);
  const { mutateAsync: ask } = useAskCofounder();
  const threads = history.data?.threads ?? NO_THREADS;
  useEffect(() => {
    changeConversation((now) => withoutStored(now, appId, threads));
  }, [appId, threads]);
  const own = conversation.turns.filter((turn) => turn.appId === appId);
  const turns = turnsToShow(threads, own);

  /** A button answers its own turn, whatever was said below it meanwhile. */
  async function send(text: string, answeredTurnId = seenTurnId(turns)): Promise<void> {
    const question = text.trim();
    if (!question || !appId || useConversation.getState().isAsking) return;
    const turn: AskedTurn = {
      id: `local-${Date.now()}`,
      appId,
      question,
      answer: null,
      createdAt: new Date().toISOString(),
      pending: true,
    };
    changeConversation((now) => asked(now, turn));
    try {
      const result = await ask({ appId, question, seenTurnId: answeredTurnId });
      changeConversation((now) => answered(now, turn.id, result));
    } catch (error) {
      const reason = getErrorMessage(error) ?? 'Ask failed';
      changeConversation((now) => failed(now, turn.id, reason, needsModelKey(error)));
    }
  }

  function retry({ id, question }: Turn): void {
    if (useConversation.getState().isAsking) return;
    changeConversation(({ turns }) => ({ turns: turns.filter((turn) => turn.id !== id) }));
    void send(question);
  }

  /** Hears of each decision twice: when it is made, and when something has come of it. */
  const review = (followUp: FollowUp, actionId: string, decision: Review) =>
    changeConversation((now) => reviewed(now, followUp, actionId, decision));

  return {
    apps,
    appId,
    history,
    turns,
    reviews: conversation.reviews,
    followUpOf: (turnId: string) => followUpOf(conversation, threads, turnId),
    isAsking: conversation.isAsking,
    send,
    retry,
    review,
  };
}

/** An app that was removed meanwhile gives way to the next choice. */
function findApp(apps: readonly UserApp[], ...choices: (string | null | undefined)[]) {
  const ids = apps.map((app) => String(app.app_id));
  return choices.find((choice) => choice && ids.includes(choice)) ?? ids[0] ?? null;
}
