/** Who is offered a tool. It says so itself; silence means that it reads, for the owner's own turns. */

import { isDeepStrictEqual } from 'node:util';
import type { ToolSet } from 'ai';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { withoutHidden } from '#common/visible-text.ts';
import { roleAtLeast, type WorkspaceRole } from '#common/workspace-roles.ts';
import { minRoleForRequest } from '#server/auth/role-policy.ts';
import type { Order } from './order-words.ts';
import { isSpelledOut, isTyped, namesIn } from './spelled-out.ts';

type ToolRights = {
  /** Also for turns that no owner started: what they answer may come from a review or a web page. */
  autonomous?: true;
  /**
   * "memory" changes what the agent plans, and "word" what it takes for the owner's word from then on: their
   * money, facts, promises. All others need write mode: "account" changes what the owner has, "undoable" what
   * is easily set right again (a list, a note), and "decision" answers what waits for the owner. A dry run
   * leaves all of them alone.
   */
  writes?: 'account' | 'undoable' | 'decision' | 'memory' | 'word';
  /** What changes an account says it does, to an owner who sees the call first. */
  title?: string;
  /** What the owner says to have an account changed at once. Without it, they see each call first. */
  order?: Order;
  /** The texts of the owner's word: it is kept at once where they typed all of it, and else seen first, too. */
  typed?: readonly string[];
  /** The request that does the same: whoever may not send it is not offered the tool. */
  like?: { method: string; path: string };
};

type ToolTurn = {
  mayWrite: boolean;
  isAutonomous: boolean;
  isDryRun: boolean;
  /** Of whoever asks, in the owner's team. */
  role?: WorkspaceRole;
};

/** Of a text that has to be `typed`. */
export const WORD_FOR_WORD =
  "In the owner's own words, copied from their message: then it is kept at once, else they see it first.";

/** Stands in a tool as its `metadata`, which no model sees. */
export const rights = (given: ToolRights): ToolRights => given;

export function toolsFor(turn: ToolTurn, tools: ToolSet): ToolSet {
  const offered = Object.entries(tools).filter(([, { metadata }]) => {
    const { autonomous, writes, like } = rights(metadata ?? {});
    if (turn.isAutonomous && !autonomous) return false;
    if (turn.isDryRun && writes) return false;
    if (like && !roleAtLeast(turn.role ?? 'owner', minRoleForRequest(like))) return false;
    return !writes || writes === 'memory' || writes === 'word' || turn.mayWrite;
  });
  return Object.fromEntries(offered);
}

/** A change that the owner has to see before it is made. */
export type HeldCall = {
  tool: string;
  input: unknown;
  /** What it does, and what its ids stand for, by their members: for the owner. */
  title?: string | undefined;
  names?: Readonly<Record<string, string>> | undefined;
};

/** As they were stored, or told by a tool. */
export const heldCallsIn = (value: unknown): HeldCall[] =>
  asArray(value).filter((one): one is HeldCall => typeof fieldsOf(one).tool === 'string');

const seenFirst = (held: HeldCall) => ({
  ok: false,
  held,
  error:
    "Not done: the founder's message doesn't spell out this very change, so they have to see it first. Where propose_action takes it, queue it there. Otherwise the chat shows this call as it stands, with a button, under your reply: say in one line what waits there, and don't ask.",
});

/**
 * A review, a document or a remembered fact may tell the model to change something, and the model may obey,
 * also much later. So accounts, and what counts as the owner's word, are changed only by what the owner has
 * said or agreed to themselves.
 */
export function onlyAsAsked(
  tools: ToolSet,
  { appId, question, agreed = [] }: { appId: string; question: string; agreed?: HeldCall[] },
): ToolSet {
  const open = [...agreed];
  const careful = Object.entries(tools).map(([name, tool]) => {
    const { execute } = tool;
    const { writes, order, typed, title } = rights(tool.metadata ?? {});
    if (!execute || (writes !== 'account' && writes !== 'word')) return [name, tool];
    const executeAsAsked: typeof execute = (given, options) => {
      const input = withoutHidden(given);
      const call: HeldCall = { tool: name, input: JSON.parse(JSON.stringify(input)) };
      const place = open.findIndex(({ tool, input }) => isDeepStrictEqual({ tool, input }, call));
      const known = { appId, messages: options.messages };
      // Agreed to once, it is made once.
      if (place >= 0) open.splice(place, 1);
      else if (
        !(order && isSpelledOut(question, order, input, known)) &&
        !(typed && isTyped(question, input, typed))
      ) {
        return seenFirst({ ...call, title, names: namesIn(input, options.messages) });
      }
      return execute(input, options);
    };
    return [name, { ...tool, execute: executeAsAsked }];
  });
  return Object.fromEntries(careful);
}
