/** The tools of one chat turn. */

import type { ToolSet } from 'ai';
import { normalizeIntentText } from '#common/intent-text.ts';
import { createLogger } from '#node/logger.ts';
import type { AskToolContext } from '../ask/types.ts';
import { recordingChanges } from '../recorded-changes.ts';
import { onlyAsAsked, toolsFor } from '../tool-rights.ts';
import { leanReplies } from './lean-replies.ts';
import { selectAskTools } from './select-tools.ts';
import { withFailures } from './tool-failures.ts';
import { buildAskToolGroups } from './tool-groups.ts';
import { isForeign } from './topics.ts';

const log = createLogger('cofounder-ask');

/** `routingText` may say more than the question what it is about; null offers every topic. */
export function buildAskTools(
  ctx: AskToolContext,
  question: string,
  routingText: string | null = question,
): ToolSet {
  const turn = {
    mayWrite: ctx.prefs.agentMode === 'write',
    isAutonomous: ctx.autonomous !== undefined,
    isDryRun: ctx.dryRun === true,
    role: ctx.role ?? 'owner',
  };
  const groups = buildAskToolGroups(ctx).map((group) => {
    const tools = toolsFor(turn, group.tools);
    return { ...group, tools: group.namesPictures ? tools : leanReplies(tools) };
  });
  const text = normalizeIntentText(routingText ?? '');
  const { tools, trimmed } = selectAskTools(groups, {
    enabledIntegrations: ctx.prefs.enabledIntegrations,
    question,
    routingText: routingText === null || isForeign(text) ? null : text,
  });
  if (trimmed.length > 0) {
    log.info('no room for all tools, trimmed', { trimmed, ownerEmail: ctx.ownerEmail });
  }
  // Where no owner speaks, the tools that are offered change nothing of theirs.
  const careful = ctx.autonomous
    ? tools
    : onlyAsAsked(recordingChanges(tools, ctx), { ...ctx, question });
  return withFailures(careful);
}
