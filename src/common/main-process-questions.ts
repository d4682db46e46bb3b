/**
 * What the co-founder's worker and the local service ask the main process, which alone reads the
 * keychain and its own files. One line a question; the answers are put together in
 * `src/main/app/services.ts`.
 */

import type { Persona } from './persona.ts';
import type { StoreAccount, StoreConnection, StoreProvider } from './store-accounts.ts';
import type { NewClip, UgcClip } from './ugc-clip.ts';

export type MainProcessQuestions = {
  /** Fails while the keychain doesn't answer, and for anybody but the signed-in owner. */
  storeAccounts: (of: { provider: StoreProvider; ownerEmail: string }) => Promise<StoreAccount[]>;
  storeConnections: (of: { ownerEmail: string }) => Promise<StoreConnection[]>;
  /** The signed-in owner's, for the account's database and the web API. It lasts an hour at most. */
  accessToken: (of: { ownerEmail: string }) => Promise<string>;
  /** Reads a path of the SEO service on this machine; null where the hosted one has the projects. */
  seo: (of: { ownerEmail: string; path: string }) => Promise<unknown>;
  /** Calls the core API in the name of whoever is signed in. */
  coreApi: (request: CoreApiRequest) => Promise<CoreApiReply>;
  /** Whether in-app analytics come from anywhere. */
  hasAnalytics: (of: { ownerEmail: string }) => Promise<boolean>;
  /** Reads a path below the analytics' "/v1"; fails for anybody but the signed-in owner. */
  analytics: (of: { ownerEmail: string; path: string }) => Promise<CoreApiReply>;
  /** The creators of the video studio; null where the hosted service makes the videos. */
  ugcPersonas: (of: { ownerEmail: string }) => Promise<Persona[] | null>;
  /** The persona's, the newest first. */
  ugcClips: (of: { ownerEmail: string; personaId: string }) => Promise<UgcClip[]>;
  ugcInsertClip: (of: { ownerEmail: string; clip: NewClip }) => Promise<UgcClip>;
  /** Answers when the clip is made, or has failed. */
  ugcRenderClip: (of: { ownerEmail: string; clipId: string }) => Promise<void>;
};

export type CoreApiRequest = { method: string; path: string; body?: unknown };
export type CoreApiReply = { ok: boolean; status: number; data: unknown };

/** One pair of messages carries every question, beside whatever else two processes say to each other. */
export type QuestionMessage = { type: 'question'; requestId: string; name: string; input: unknown };

export type AnswerMessage = { type: 'answer'; requestId: string } & (
  | { ok: true; answer: unknown }
  | { ok: false; message: string; details: { code?: unknown; kind?: unknown } }
);
