/** A briefing on its way to the owner, and what every channel makes of it. */

import type { ExternalAction } from '#common/action-schemas.ts';
import type { ProposedText } from '#common/action-types.ts';

import type { KnowledgePatch } from '#common/api/knowledge-patches.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';

import type { OwnerIntegration } from '../actor/integrations.ts';
import { withoutAwaitingApprovalLines } from './actions-this-run.ts';

export type PendingAction = { id: string; action: ExternalAction };

export type Briefing = {
  ownerEmail: string;
  appId: string;
  appName: string;
  runId: string;
  reportId: string;
  report: DailyReport;
  agentMode: 'read' | 'write';
  /** What waits for the owner. */
  actions: readonly PendingAction[];
  /** What the owner has written that should change. */
  suggestions: readonly KnowledgePatch[];
};

/** Answers the ids of the suggestions that the owner now knows of; raises when nothing arrived. */
export type Channel = (
  briefing: Briefing,
  integration: OwnerIntegration,
) => Promise<readonly string[]>;

/** They stand before the first section, after the greeting; the headline may tell one already. */
function withAlerts(markdown: string, { alerts = [], headline }: DailyReport): string {
  if (!markdown || alerts.length === 0) return markdown;
  const lines = alerts.map(
    ({ title, detail }) => `• ${title === headline ? '' : `**${title}.** `}${detail}`,
  );
  const siren = alerts.some(({ isUrgent }) => isUrgent) ? '🚨 ' : '';
  const first = [`**${siren}First of all**`, ...lines].join('\n');
  const blocks = markdown.split(/\n\s*\n/);
  const isGreeted = !blocks[0]?.includes('\n');
  return blocks.toSpliced(isGreeted ? 1 : 0, 0, first).join('\n\n');
}

/** Decisions that come with buttons of their own aren't told twice. */
export function briefingTextOf({ report, actions }: Briefing): string {
  const { briefingMarkdown, headline, highlights } = report;
  const text =
    withAlerts(briefingMarkdown?.trim() ?? '', report) ||
    [`*${headline}*`, ...highlights.map(({ title, detail }) => `• *${title}* — ${detail}`)].join(
      '\n',
    );
  return actions.length > 0 ? withoutAwaitingApprovalLines(text) : text;
}

export const suggestedTextOf = ({
  operation,
  currentValue,
  proposedValue,
}: KnowledgePatch): ProposedText => ({
  ...(operation === 'replace' && currentValue && { before: currentValue }),
  after: proposedValue,
});
