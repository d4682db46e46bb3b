/** Briefings and decisions as messages of the bot. */

import { type ProposedText, proposedTextLines } from '#common/action-types.ts';
import { errorMessage } from '#common/error-message.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { shortText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { requestJson } from '#node/request.ts';
import { config } from '#server/config/config.ts';
import { WHOLE_BRIEFING_NOTE } from './brief-email-content.ts';
import { cofounderReportUrl } from './brief-email-delivery.ts';
import {
  botOf,
  type InlineButton,
  sendMessage,
  signTelegramCallback,
  type TelegramBot,
} from './telegram-bot.ts';
import { escapeTelegramHtml } from './telegram-text.ts';

type TelegramBriefing = {
  ownerEmail: string;
  chatId: string;
  appName: string;
  briefingMarkdown: string;
  reportId: string;
  heading?: string;
};

type BriefingSent = {
  ok: boolean;
  messageId?: number;
  error?: string;
  channel: 'direct' | 'api';
};

const log = createLogger('telegram');

/** Without a bot the web API sends it, where the process may ask for that. */
export async function deliverCofounderBriefing(briefing: TelegramBriefing): Promise<BriefingSent> {
  const bot = await botOf(briefing.ownerEmail);
  if (bot) return sendBriefing(bot, briefing);
  const { data, error } = await postInternally('briefing', briefing);
  const messageId = Number(data?.messageId);
  return error === null
    ? { ok: true, channel: 'api', ...(messageId && { messageId }) }
    : { ok: false, channel: 'api', error };
}

async function sendBriefing(bot: TelegramBot, briefing: TelegramBriefing): Promise<BriefingSent> {
  const text = buildTelegramBriefingText(briefing);
  const sent = await sendMessage(briefing.chatId, text, { parseMode: 'rich', bot });
  if (sent.ok) return { ...sent, channel: 'direct' };
  log.error(`sendBriefing failed: ${sent.error}`);
  return { ok: false, channel: 'direct', error: sent.error ?? 'sendMessage failed' };
}

export function buildTelegramBriefingText(briefing: TelegramBriefing): string {
  const { appName, briefingMarkdown, reportId } = briefing;
  const { heading = `${appName} — Co-founder briefing` } = briefing;
  const report = cofounderReportUrl(reportId);
  return [
    `*${heading}*`,
    condenseBriefingForTelegram(briefingMarkdown),
    report ? `📄 [Full report →](${report})` : WHOLE_BRIEFING_NOTE,
  ].join('\n\n');
}

/** What one needn't read on the way: proof, and what comes as cards of its own. */
const TELEGRAM_VERBOSE_SECTION_MARKERS = [
  "What's working",
  'Since your last briefing',
  'Actions this run',
  'Still waiting on you',
];

export function condenseBriefingForTelegram(markdown: string): string {
  const blocks = markdown.trim().split(/\n\s*\n/);
  const kept = blocks.filter((block) => {
    const [firstLine = ''] = block.split('\n');
    return !TELEGRAM_VERBOSE_SECTION_MARKERS.some((marker) => firstLine.includes(marker));
  });
  return (kept.length > 0 ? kept : blocks).join('\n\n');
}

type TelegramApproval = {
  ownerEmail: string;
  chatId: string;
  actionId: string;
  actionType: string;
  title: string;
  description: string;
  /** What the owner agrees to, word for word: `proposedTextOf` has it for an action. */
  text: ProposedText | null;
  appName: string;
  /** Of something that the agent would change in the owner's documents. */
  kind?: 'suggestion';
  heading?: string;
};

export async function deliverCofounderActionApproval(
  approval: TelegramApproval,
): Promise<{ ok: boolean; error?: string }> {
  const bot = await botOf(approval.ownerEmail);
  if (!bot) {
    const { error } = await postInternally('action-approval', approval);
    return error === null ? { ok: true } : { ok: false, error };
  }
  const { chatId } = approval;
  const { ok, error } = await sendMessage(chatId, buildActionApprovalCard(approval), {
    parseMode: 'HTML',
    inlineKeyboard: [decisionButtons(bot, approval)],
    bot,
  });
  return ok ? { ok } : { ok, error: error ?? 'send failed' };
}

const CARD_DESCRIPTION_MAX = 600;
/** Two such texts and the rest fit into a message. */
const CARD_TEXT_MAX = 1500;

export function buildActionApprovalCard(approval: TelegramApproval): string {
  const { kind, title, description, text: change, appName } = approval;
  const usual = kind === 'suggestion' ? '📝 Suggested update' : '⏳ Needs your approval';
  const heading = escapeTelegramHtml(approval.heading ?? usual);
  return [
    `<b>${heading}</b>${appName ? ` · ${escapeTelegramHtml(appName)}` : ''}`,
    `<b>${escapeTelegramHtml(title)}</b>`,
    escapeTelegramHtml(shortText(description, CARD_DESCRIPTION_MAX)),
    escapeTelegramHtml(proposedTextLines(change, CARD_TEXT_MAX)),
  ]
    .filter(Boolean)
    .join('\n');
}

function decisionButtons(
  bot: TelegramBot,
  { kind, actionId: id, chatId }: TelegramApproval,
): InlineButton[] {
  const button = (text: string, verb: 'a' | 'r' | 'pa' | 'pr') => ({
    text,
    callback_data: signTelegramCallback(bot, { verb, id, chatId }),
  });
  return kind === 'suggestion'
    ? [button('✅ Apply', 'pa'), button('Dismiss', 'pr')]
    : [button('✅ Approve', 'a'), button('🚫 Reject', 'r')];
}

async function postInternally(route: 'briefing' | 'action-approval', body: object) {
  const { baseUrl, webInternalSecret } = config.cofounder;
  const address = baseUrl || config.oauth.baseUrl.replace(/\/+$/, '');
  if (!webInternalSecret || !address) {
    const error =
      'TELEGRAM_BOT_TOKEN missing on worker and ORVANT_WEB_INTERNAL_SECRET not set for API fallback';
    return { data: null, error };
  }
  try {
    const service = { name: 'The web service', address };
    const reply = await requestJson(service, `/v1/internal/cofounder/telegram/${route}`, {
      method: 'POST',
      headers: { 'x-internal-secret': webInternalSecret },
      body,
      toError: ({ body: answer, status, message }) => {
        const said = fieldsOf(answer?.error).message;
        const returned = `internal ${route} route returned ${status}`;
        return new Error(status === null ? message : String(said || returned));
      },
    });
    return { data: fieldsOf(reply.data), error: null };
  } catch (error) {
    return { data: null, error: errorMessage(error) };
  }
}
