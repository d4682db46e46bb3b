/** Tells an owner whose chat is linked to the bot when a mission was proposed, and how it ended. */

import { errorMessage } from '#common/error-message.ts';
import { asArray, trimmedText } from '#common/loose-values.ts';
import type { Mission } from '#common/missions.ts';
import { cutText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { config } from '#server/config/config.ts';
import { botOf, sendMessage } from './telegram-bot.ts';
import { chatOfOwner } from './telegram-chats.ts';

const MAX_RATIONALE_CHARS = 300;
const MAX_SUMMARY_CHARS = 600;

const log = createLogger('mission');

export async function notifyMissionProposed(
  { ownerEmail, title, objective, params }: Mission,
  appName: string | null,
): Promise<void> {
  const locales = asArray(params.targetLocales);
  const rationale = trimmedText(params.rationale);
  const lines = [
    `🛰 *ASO mission proposed${appName ? ` — ${appName}` : ''}*`,
    '',
    `*${title}*`,
    objective,
    ...(locales.length > 0 ? [`Target locales: ${locales.join(', ')}`] : []),
    ...(rationale ? ['', `_${cutText(rationale, MAX_RATIONALE_CHARS)}_`] : []),
    '',
    'One approval covers the whole pipeline (translate → drafts → App Store Connect publish → verify).',
    linkOr('✅', 'Review & approve', 'Review and approve it in Orvanta Desktop, under Missions.'),
  ];
  await notify(ownerEmail, lines, 'proposal');
}

export async function notifyMissionFinished(
  { ownerEmail, title }: Mission,
  outcome: 'completed' | 'failed',
  summary: string,
): Promise<void> {
  const lines = [
    `${outcome === 'completed' ? '✅' : '⚠️'} *ASO mission ${outcome}*`,
    '',
    `*${title}*`,
    cutText(summary, MAX_SUMMARY_CHARS),
    '',
    linkOr('📄', 'Mission details', 'The details are in Orvanta Desktop, under Missions.'),
  ];
  await notify(ownerEmail, lines, 'finish');
}

/** An owner's own machine has no web site that a phone could open. */
function linkOr(icon: string, label: string, instead: string): string {
  const { cofounderUrl } = config.emailLinks;
  return cofounderUrl ? `${icon} [${label} →](${cofounderUrl}?tab=missions)` : `${icon} ${instead}`;
}

/** Never raises: the mission goes on without it. */
async function notify(ownerEmail: string, lines: string[], what: 'proposal' | 'finish') {
  try {
    const chatId = await chatOfOwner(ownerEmail);
    if (!chatId) return;
    const bot = await botOf(ownerEmail);
    const { ok, error } = await sendMessage(chatId, lines.join('\n'), {
      parseMode: 'rich',
      ...(bot && { bot }),
    });
    if (!ok) throw new Error(error);
  } catch (error) {
    log.warn(`${what} notification failed: ${errorMessage(error)}`);
  }
}
