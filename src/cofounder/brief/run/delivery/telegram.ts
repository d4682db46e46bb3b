/** The briefing as a message of the bot, then a card with buttons for each decision. */

import { getActionTitle, proposedTextOf } from '#common/action-types.ts';
import { trimmedText } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { describePatchTarget } from '../../../knowledge/patches.ts';
import {
  deliverCofounderActionApproval,
  deliverCofounderBriefing,
} from '../../../messaging/telegram-delivery.ts';
import { getActionDescription } from './action-description.ts';
import { briefingTextOf, type Channel, suggestedTextOf } from './briefing.ts';

const log = createLogger('actor');

export const sendToTelegram: Channel = async (briefing, { config }) => {
  const { ownerEmail, appName, reportId, report, actions, suggestions } = briefing;
  const chatId = trimmedText(config.chatId);
  if (!chatId) throw new Error('No chat is linked to the bot yet.');
  const decisions = actions.length + suggestions.length;
  const sent = await deliverCofounderBriefing({
    ownerEmail,
    chatId,
    appName,
    reportId,
    heading: `${appName}: ${report.headline}`,
    briefingMarkdown: [briefingTextOf(briefing), pointerTo(decisions)].filter(Boolean).join('\n\n'),
  });
  if (!sent.ok) throw new Error(sent.error);

  const chat = { ownerEmail, chatId };
  for (const { id, action } of actions) {
    await sendCard({
      ...chat,
      appName,
      actionId: id,
      actionType: action.type,
      title: getActionTitle(action),
      description: getActionDescription(action),
      text: proposedTextOf(action),
    });
  }
  const known: string[] = [];
  for (const patch of suggestions) {
    const isSent = await sendCard({
      ...chat,
      appName: patch.appId ? appName : '',
      kind: 'suggestion',
      actionId: patch.id,
      actionType: 'knowledge_patch',
      title: describePatchTarget(patch),
      description: `Why: ${patch.rationale}`,
      text: suggestedTextOf(patch),
    });
    if (isSent) known.push(patch.id);
  }
  return known;
};

function pointerTo(decisions: number): string {
  if (decisions === 0) return '';
  return decisions === 1
    ? '⏳ *1 decision is waiting on you*, card below.'
    : `⏳ *${decisions} decisions are waiting on you*, cards below.`;
}

/** One that doesn't arrive is still in the application. */
async function sendCard(
  card: Parameters<typeof deliverCofounderActionApproval>[0],
): Promise<boolean> {
  const { ok, error } = await deliverCofounderActionApproval(card);
  if (!ok) log.warn(`telegram card not delivered: ${error}`);
  return ok;
}
