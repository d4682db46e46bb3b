/** Questions to the co-founder, and those that it answered. */

import type { ProposedText } from '../action-types.ts';
import { coreRoute } from './route.ts';

export type ProposedAction = {
  id: string;
  title: string;
  type: string;
  /** What the owner agrees to, word for word; null where the title says it all. */
  text: ProposedText | null;
  /** Why, where that is known. */
  reason: string | null;
};

export type AskResult = {
  /** Markdown. */
  answer: string;
  /** What waits for the owner's approval since this turn. */
  proposedActions: ProposedAction[];
  /** The stored turn, or null when it could not be stored. */
  threadId: string | null;
  /** The answer offers to make a change, and a short "Do it" accepts. */
  offersAction: boolean;
};

/** A question that was answered. */
export type AskThread = {
  id: string;
  app_id: string | null;
  question: string;
  answer: string | null;
  created_at: string;
  /** The specialist that was asked. */
  specialist?: string | undefined;
  /** Those that still wait for a decision; a service may not tell. */
  proposedActions?: ProposedAction[];
};

/** Where somebody can ask. */
export const ASK_CHANNELS = ['web', 'slack', 'telegram', 'api', 'desktop'] as const;
export type AskChannel = (typeof ASK_CHANNELS)[number];

type Question = {
  appId: string;
  question: string;
  /** The briefing that it refers to. */
  reportId?: string;
  /** The latest answered turn that whoever asks sees: a "yes" answers that one, and no other. */
  seenTurnId?: string | undefined;
  sourceChannel: AskChannel;
  /** The specialist that answers in the co-founder's place, by its id. */
  specialistId?: string;
  /** Every app of the owner is in scope. */
  scope?: 'portfolio';
};

export const askRoutes = {
  askQuestion: coreRoute<Question, AskResult>()('POST', '/cofounder/ask'),
  listAskThreads: coreRoute<{ appId?: string | null; limit?: number }, { threads: AskThread[] }>()(
    'GET',
    '/cofounder/ask',
  ),
};
