/** What the main process and the local service tell each other. */

import type { AdNetwork } from './ad-connections.ts';
import type { AnswerMessage, QuestionMessage } from './main-process-questions.ts';
import type { StoreAccountKeys } from './store-accounts.ts';

/** What the main process asks the local service, which keeps the tokens of ad networks. */
export type LocalServiceQuestions = {
  /** One account or none. */
  adAccounts: (of: {
    provider: AdNetwork;
    ownerEmail: string;
  }) => Promise<StoreAccountKeys[AdNetwork][]>;
};

export type ToLocalService =
  /** With it comes the listening server that the service takes over. */
  | {
      type: 'start';
      /** Holds the service's settings and its database. */
      folder: string;
      /** The application's own pages: no other page is answered. */
      origins: string[];
      /** The only place to which a sign-in leads back. */
      callbackUrl: string;
      /** Known to the application alone: without it a sign-in yields no session. */
      clientKey: string;
    }
  /** With it comes the connection of somebody who called before the service was there. */
  | { type: 'caller' }
  /** Comes when the keychain has answered: it may ask the user first. */
  | { type: 'secret'; secret: string }
  | AnswerMessage
  | QuestionMessage;

export type StartLocalService = Omit<Extract<ToLocalService, { type: 'start' }>, 'type'>;

export type FromLocalService =
  /** A sentence that the user must see. */
  { type: 'notice'; sentence: string } | QuestionMessage | AnswerMessage;
