/** Brings the owner what a routine found out: by Telegram, on the phone and by e-mail, where these are connected. */

import type { AskResult } from '#common/api/ask.ts';
import type { Routine } from '#common/api/routines.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { PORTFOLIO } from '../messaging/brief-email-content.ts';
import { deliverCofounderBriefingEmail } from '../messaging/brief-email-delivery.ts';
import { stripBriefInlineMarkdown } from '../messaging/brief-markdown.ts';
import { signedActionDecisionUrls } from '../messaging/decision-links-and-slack.ts';
import { sendCategorizedPush } from '../messaging/mobile-push.ts';
import { botOf } from '../messaging/telegram-bot.ts';
import { chatOfOwner } from '../messaging/telegram-chats.ts';
import { sendAnswer } from '../telegram/telegram-conversation.ts';

/** Where it arrived, and what went wrong elsewhere. */
export async function deliverRoutineResult(
  routine: Routine,
  result: AskResult,
): Promise<{ channels: string[]; error: string | null }> {
  const ways = { telegram: sendByTelegram, push: sendByPush, email: sendByEmail };
  const channels: string[] = [];
  const errors: string[] = [];
  for (const [channel, send] of Object.entries(ways)) {
    const sent = await send(routine, result);
    if (sent?.ok) channels.push(channel);
    else if (sent) errors.push(`It didn't arrive by ${channel}: ${sent.error}`);
  }
  return { channels, error: errors.join('\n') || null };
}

type Sent = { ok: boolean; error?: string };

/** Null where it isn't connected. */
async function sendByTelegram(routine: Routine, result: AskResult): Promise<Sent | null> {
  const { ownerEmail, title } = routine;
  const [bot, chatId] = [await botOf(ownerEmail), await chatOfOwner(ownerEmail)];
  if (!bot || !chatId) return null;
  const answer = `*${title}*\n\n${result.answer}`;
  // "Do it" would be an answer to the chat's own last turn.
  return sendAnswer(bot, chatId, { ...result, answer, offersAction: false });
}

async function sendByPush(
  { id, ownerEmail, title }: Routine,
  { answer }: AskResult,
): Promise<Sent | null> {
  const result = await sendCategorizedPush(ownerEmail, 'cofounder_alert', {
    title,
    body: stripBriefInlineMarkdown(answer),
    data: { type: 'cofounder_routine', routineId: id },
  });
  if (!result || result.sent + result.failed === 0) return null;
  return result.sent > 0 ? { ok: true } : { ok: false, error: 'No phone could be reached.' };
}

async function sendByEmail(routine: Routine, result: AskResult): Promise<Sent | null> {
  const { ownerEmail, appId, title } = routine;
  const { data: connection } = await supabase
    .from('cofounder_integrations')
    .select('enabled')
    .eq('owner_email', ownerEmail)
    .eq('provider', 'email')
    .maybeSingle();
  if (!connection?.enabled) return null;
  const app = appId ? await resolveAppListing(ownerEmail, appId) : null;
  return deliverCofounderBriefingEmail({
    ownerEmail,
    // An app's briefings end in its latest reviews.
    appId: PORTFOLIO,
    appName: app?.appName ?? 'Your apps',
    headline: title,
    briefingMarkdown: result.answer,
    cadenceLabel: 'Routine',
    pendingApprovals: result.proposedActions.map((action) => ({
      title: action.title,
      text: action.text,
      ...signedActionDecisionUrls({ actionId: action.id, ownerEmail, channel: 'email' }),
    })),
  });
}
