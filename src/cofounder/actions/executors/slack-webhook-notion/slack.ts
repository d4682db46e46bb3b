/** Posts to the owner's Slack: through an incoming webhook, or as the bot of the connected workspace. */

import { actionTypeName, type ProposedText, proposedTextLines } from '#common/action-types.ts';
import { periodInWords, weekOfDownloads } from '#common/briefed-week.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { grouped } from '#common/figures.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { lostChange, requestJson } from '#node/request.ts';
import { safePublicFetch, UnsafeFetchError } from '#server/safe-public-fetch.ts';
import { DECIDE_NOTE } from '../../../messaging/brief-email-content.ts';
import { escapeTelegramHtml, splitForTelegram } from '../../../messaging/telegram-text.ts';
import {
  type ActionExecutionResult,
  type ActionProvider,
  refusal,
  WRITE_TIMEOUT_MS,
} from '../../executor-interface.ts';

export type SlackMessage = {
  /** What notifications show. */
  text: string;
  blocks: LooseRecord[];
  /** Answers in the thread of the message with this id. */
  thread_ts?: string;
};

const WEBHOOK_HOST = 'hooks.slack.com';
const WEBHOOK_TIMEOUT_MS = 10_000;

/** Slack refuses longer ones, and empty ones too. */
const MAX_SECTION_CHARS = 3000;
/** Some signs grow on the way. */
const SECTION_CHARS = 2500;
const MAX_DESCRIPTION_CHARS = 500;
/** Two such texts and a warning fit into a section. */
const MAX_PROPOSED_CHARS = 1200;

export const SlackProvider: ActionProvider = {
  async execute(action, { webhookUrl, botToken, channelId }, { defaultChannel }) {
    if (action.type !== 'slack_summary') {
      return refusal(`SlackProvider does not handle action type: ${action.type}`);
    }
    const channel = action.channel || defaultChannel || channelId;
    if (!channel && !webhookUrl) return refusal('Slack: no channel or webhookUrl configured');
    const { headline, bodyMarkdown } = action;
    const message = { text: headline, blocks: buildSummaryBlocks(headline, bodyMarkdown) };
    // A webhook has a channel of its own.
    if (webhookUrl) return postViaWebhook(String(webhookUrl), message);
    if (botToken) return postViaBot(String(botToken), String(channel), message);
    return refusal('Slack: no valid credentials found');
  },
};

/**
 * Our own mark-up has none of these signs. In a text of others they would call everybody in the channel, or
 * show a link under another name. Slack wants the same three replaced as Telegram.
 */
const withoutCommands = escapeTelegramHtml;

/** Slack would open addresses in the text by itself: a hostile one could carry figures away. */
const asSent = (message: SlackMessage) => ({
  ...message,
  text: withoutCommands(message.text),
  unfurl_links: false,
  unfurl_media: false,
});

const section = (text: string) => ({
  type: 'section',
  text: {
    type: 'mrkdwn',
    // What is cut may end within a replacement.
    text: cutText(withoutCommands(text), MAX_SECTION_CHARS).replace(/&[a-z]*$/, ''),
  },
});

export function buildSummaryBlocks(headline: string, bodyMarkdown: string): LooseRecord[] {
  return [
    { type: 'header', text: { type: 'plain_text', text: 'Launchmate Daily Report' } },
    section(`*${cutText(headline, MAX_SECTION_CHARS - 2)}*`),
    { type: 'divider' },
    ...(bodyMarkdown.trim() ? splitForTelegram(bodyMarkdown, SECTION_CHARS).map(section) : []),
  ];
}

/** Without links the owner decides in the application. */
export function buildApprovalBlocks({
  actionId,
  actionType,
  title,
  description,
  text,
  approveUrl,
  rejectUrl,
}: {
  actionId: string;
  actionType: string;
  title: string;
  description: string;
  /** What the owner agrees to, word for word. */
  text: ProposedText | null;
  approveUrl: string | null;
  rejectUrl: string | null;
}): LooseRecord[] {
  const lines = [
    `*Action pending approval* · ${actionTypeName(actionType)}`,
    `*${title}*`,
    cutText(description, MAX_DESCRIPTION_CHARS),
  ];
  const button = (text: string, style: string, url: string) => ({
    type: 'button',
    text: { type: 'plain_text', text },
    style,
    url,
    action_id: `${text.toLowerCase()}_${actionId}`,
  });
  const decision =
    approveUrl && rejectUrl
      ? {
          type: 'actions',
          elements: [
            button('Approve', 'primary', approveUrl),
            button('Reject', 'danger', rejectUrl),
          ],
        }
      : section(DECIDE_NOTE);
  const change = proposedTextLines(text, MAX_PROPOSED_CHARS);
  return [section(lines.join('\n')), ...(change ? [section(change)] : []), decision];
}

const IMPACT_ICONS: Readonly<Record<string, string>> = {
  positive: '✅',
  negative: '⚠️',
  opportunity: '💡',
};
const MAX_HIGHLIGHTS = 5;
const MAX_ACTIONS = 3;

/** A briefing in a few lines, below the headline, which tells the worst already. */
export function formatReportForSlack({
  headline,
  alerts = [],
  health,
  highlights,
  prioritizedActions,
}: Pick<
  DailyReport,
  'headline' | 'alerts' | 'health' | 'highlights' | 'prioritizedActions'
>): string {
  const { asoScore, grade } = health;
  const week = weekOfDownloads(health);
  const lines = [
    ...alerts.map(
      ({ title, detail, isUrgent }) =>
        `${isUrgent ? '🚨' : 'ℹ️'} ${title === headline ? '' : `*${title}.* `}${detail}`,
    ),
    ...(asoScore == null ? [] : [`*Health:* ASO ${asoScore}/100 (${grade || '—'})`]),
  ];
  if (week.value !== null) {
    const change = week.change === null ? '' : ` (${week.change >= 0 ? '+' : ''}${week.change}%)`;
    lines.push(`*${week.label} ${periodInWords(week)}:* ${grouped(week.value)}${change}`);
  }
  if (highlights.length > 0) {
    const shown = highlights.slice(0, MAX_HIGHLIGHTS);
    lines.push(
      '\n*Highlights:*',
      ...shown.map(({ impact, title }) => `${IMPACT_ICONS[impact] ?? 'ℹ️'} ${title}`),
    );
  }
  if (prioritizedActions.length > 0) {
    const shown = prioritizedActions.slice(0, MAX_ACTIONS);
    lines.push(
      '\n*Top actions:*',
      ...shown.map(
        ({ priority, action }, place) => `${place + 1}. [${priority.toUpperCase()}] ${action}`,
      ),
    );
  }
  return lines.join('\n');
}

export async function postViaWebhook(
  webhookUrl: string,
  message: SlackMessage,
): Promise<ActionExecutionResult> {
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(asSent(message)),
    signal: AbortSignal.timeout(WEBHOOK_TIMEOUT_MS),
  };
  try {
    const target = { requireHttps: true, allowedHosts: [WEBHOOK_HOST] };
    const { ok, status, body } = await safePublicFetch(webhookUrl, request, target);
    await body?.cancel();
    return ok
      ? { success: true, externalId: 'webhook' }
      : refusal(`Slack webhook error: ${status}`);
  } catch (error) {
    if (error instanceof UnsafeFetchError) return refusal(`Slack: ${error.message}`);
    throw lostChange('Slack', error);
  }
}

export async function postViaBot(
  botToken: string,
  channel: string,
  message: SlackMessage,
): Promise<ActionExecutionResult> {
  const { ok, error, ts } = await requestJson('slack', '/chat.postMessage', {
    method: 'POST',
    headers: { Authorization: `Bearer ${botToken}` },
    body: { ...asSent(message), channel },
    timeoutMs: WRITE_TIMEOUT_MS,
  });
  if (!ok) return refusal(`Slack API error: ${error}`);
  return { success: true, externalId: String(ts), ts: String(ts) };
}

export function postToThread({
  botToken,
  channelId,
  threadTs,
  text,
  blocks,
}: {
  botToken: string;
  channelId: string;
  threadTs?: string | null;
  text: string;
  blocks: LooseRecord[];
}): Promise<ActionExecutionResult> {
  return postViaBot(botToken, channelId, {
    text,
    blocks,
    ...(threadTs && { thread_ts: threadTs }),
  });
}
