/** The records of a chat turn that its tools and callers share. */

import type { AskChannel } from '#common/api/ask.ts';
import type { CofounderPreferences, SpecialistAgentId } from '#common/cofounder-preferences.ts';
import type { WorkspaceRole } from '#common/workspace-roles.ts';
import type { PortfolioApp } from '../app-context.ts';
import type { HeldCall } from '../tool-rights.ts';

/** Where a question came from; "routine" and "alert" are turns that no owner started. */
export type AskSourceChannel = AskChannel | 'routine' | 'alert';

export type AskMessage = { role: 'user' | 'assistant'; content: string };

/** What made the agent speak on its own. */
export type AutonomousMarker = {
  kind: 'routine' | 'alert';
  /** Of the routine or the alert. */
  refId: string;
  /** The message only repeats what was sent elsewhere. */
  mirror?: boolean;
};

/** What whoever asks may see and do; the owner everything. */
type Seat = {
  /** The apps that they may see, by every identifier; null means all of the owner's. */
  appIds?: readonly string[] | null | undefined;
  role?: WorkspaceRole | undefined;
};

export type AskParams = Seat & {
  ownerEmail: string;
  /** The active app. */
  appId: string;
  question: string;
  /** Goes to the model with the question, and nowhere else. */
  note?: string | undefined;
  /** In whose place the co-founder answers. */
  specialistId?: SpecialistAgentId | undefined;
  /** The briefing that the question refers to; otherwise the app's latest. */
  reportId?: string | undefined;
  sourceChannel: AskSourceChannel;
  /** The turn that whoever asks has before them: what they agree to stands there, or nowhere. */
  seenTurnId?: string | null | undefined;
  /** Oldest first. */
  conversationHistory?: readonly AskMessage[] | undefined;
  /** Every listed app is in scope, not only the active one. */
  scope?: 'portfolio' | undefined;
  appName?: string | undefined;
  /** The owner's apps, when the caller has them already. */
  portfolioApps?: readonly PortfolioApp[] | undefined;
  autonomous?: AutonomousMarker | undefined;
  /** Leaves the agent's memory and plans alone, and isn't stored. */
  dryRun?: boolean | undefined;
};

/** What every family of chat tools is built from. */
export type AskToolContext = Seat & {
  ownerEmail: string;
  /** Stands in wherever a tool call names no app. */
  appId: string;
  /** The app's product has a build there, whichever build the app itself is. */
  isOnGooglePlay?: boolean;
  /** In-app analytics come from somewhere. */
  hasAnalytics?: boolean;
  /** AI assistants were asked about an app of the owner. */
  hasAiVisibility?: boolean;
  /** Storefront of the turn. */
  country: string;
  prefs: CofounderPreferences;
  /** Whether the owner's own message says so, of a change that they have seen. */
  isDecided?: (actionId: string, decision: 'approved' | 'rejected') => Promise<boolean>;
  /** The changes that the owner has seen, and agreed to with this message. */
  agreed?: HeldCall[];
  autonomous?: AutonomousMarker | undefined;
  dryRun?: boolean | undefined;
};
