/** Questions that the user types or speaks into the notch window, and how the main window answers. */

export type NotchQuestion = { requestId: string; question: string };

export type ProposedAction = { id: string; title: string };

export type NotchAskStatus = { requestId: string } & (
  | { state: 'thinking' }
  | {
      state: 'done';
      answer: string;
      /** Of the co-founder's chat. */
      threadId: string;
      offersAction: boolean;
      proposedActions: ProposedAction[];
    }
  | { state: 'error'; error: string; code?: 'needs-signin' | 'no-app' }
);

export type NotchAskRequests = {
  /** The main window takes questions from now on. */
  notchAskReady: () => Promise<void>;
  notchAskStatus: (status: NotchAskStatus) => Promise<void>;
};
