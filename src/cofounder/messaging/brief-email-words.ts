/** What both layouts of a briefing's e-mail and its plain text say alike. */

import { clipText } from '#common/short-text.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import type { BriefReview, PendingApproval } from './brief-email-content.ts';
import type { BriefKpi } from './brief-figures.ts';
import { parseCofounderBriefMarkdown, stripBriefInlineMarkdown } from './brief-markdown.ts';

export type BriefEmailProps = {
  appName: string;
  headline: string;
  briefingMarkdown: string;
  /** Empty where no web page shows the briefing. */
  dashboardUrl?: string;
  cadenceLabel?: string;
  periodLabel?: string | null;
  kpis: readonly BriefKpi[];
  reviews: readonly BriefReview[];
  agentMode?: 'read' | 'write';
  hasPendingActions?: boolean | undefined;
  pendingApprovals: readonly PendingApproval[];
  repliesReachCofounder?: boolean;
  /** Of the services that a briefing's end speaks of, those that the owner could still connect. */
  unconnected?: readonly Connectable[];
};

export type Connectable = 'Telegram' | 'Slack' | 'GitHub';

/** Sentences on them, each in three pieces: what stands before the names, the names, and the rest. */
export function connectionHints({ unconnected = [] }: Pick<BriefEmailProps, 'unconnected'>) {
  const channels = unconnected.filter((name) => name !== 'GitHub');
  const code = unconnected.filter((name) => name === 'GitHub');
  return [
    {
      before: 'Prefer briefings in another channel? Connect ',
      names: channels,
      after: ' in Orvanta.',
    },
    {
      before: 'Connect ',
      names: code,
      after:
        " to let your co-founder open issues in your repo when there's something to fix or ship.",
    },
  ].filter(({ names }) => names.length > 0);
}

export const DAILY_BRIEFING = 'Daily briefing';

export const MAX_DESCRIPTION_CHARS = 220;

export const titleOf = ({ appName, headline }: BriefEmailProps) => `${appName} — ${headline}`;

/** What the inbox shows beside the subject, which holds the headline already. */
export function buildCofounderBriefPreview({
  headline,
  briefingMarkdown,
}: BriefEmailProps): string {
  const { intro, sections } = parseCofounderBriefMarkdown(briefingMarkdown);
  const first = sections.find(({ title }) => !isHiddenBriefSection(title))?.items[0] ?? '';
  const text = stripBriefInlineMarkdown(`${intro ?? ''} ${first}`);
  return clipText(text.trim() || headline, 140);
}

/** What the briefing repeats of earlier ones stands in the application. */
export const isHiddenBriefSection = (title: string): boolean =>
  /since your last briefing|still waiting/i.test(title);

export function callToActionLabel(props: BriefEmailProps): string {
  const { hasPendingActions, agentMode, pendingApprovals } = props;
  const isAsking = hasPendingActions ?? agentMode === 'write';
  return isAsking && pendingApprovals.length === 0
    ? 'Review & approve in Orvanta'
    : 'Open briefing in Orvanta';
}

export const RECEIVING_REASON =
  "You're receiving this because Launchmate is enabled on your Orvanta account.";

export const REPLY_HINT = 'Reply to this email to ask your co-founder a follow-up';

/** What stands before the support address; empty without one. */
export function supportHint(repliesReachCofounder = false): string {
  if (!EMAIL_BRAND.supportEmail) return '';
  return repliesReachCofounder
    ? 'For anything else, a human on our team is at '
    : 'Reply if something looks off and a human on our team will jump in at ';
}

export const moreWaiting = (count: number) => `+${count} more waiting in the dashboard.`;
