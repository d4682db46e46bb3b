/** Who is offered a tool. It says so itself; silence means that it reads, for the owner's own turns. */

import type { ToolSet } from 'ai';

type ToolRights = {
  /** Also for turns that no owner started: what they answer may come from a review or a web page. */
  autonomous?: true;
  /**
   * "account" changes what the owner has, and needs write mode; "memory" changes what the agent knows
   * and plans. A dry run leaves both alone.
   */
  writes?: 'account' | 'memory';
};

type ToolTurn = { mayWrite: boolean; isAutonomous: boolean; isDryRun: boolean };

/** Stands in a tool as its `metadata`, which no model sees. */
export const rights = (given: ToolRights): ToolRights => given;

export function toolsFor(turn: ToolTurn, tools: ToolSet): ToolSet {
  const offered = Object.entries(tools).filter(([, { metadata }]) => {
    const { autonomous, writes } = rights(metadata ?? {});
    if (turn.isAutonomous && !autonomous) return false;
    if (turn.isDryRun && writes) return false;
    return writes !== 'account' || turn.mayWrite;
  });
  return Object.fromEntries(offered);
}
