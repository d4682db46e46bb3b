/** From a model's answer to a report that can be stored. */

import { z } from 'zod';
import { type ExternalAction, ExternalActionSchema } from '#common/action-schemas.ts';
import { counted } from '#common/counted.ts';
import {
  type LlmDailyReport,
  LlmDailyReportObjectSchema,
  type PrioritizedAction,
} from '#common/daily-report-schemas.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';

/** Models like to put their answer into a record of one member. */
const REPORT_WRAPPER_KEYS = ['json', 'report', 'output', 'object', 'data'];

/**
 * The schema that a model's answer is asked for and read with. What is known of the report needn't be
 * right in the answer.
 */
export function getDailyReportSchema(known: { appId?: string; country?: string } = {}) {
  const read = (answer: unknown) => {
    const report = normalizeLlmReport(answer);
    return asRecord(report) ? { ...asRecord(report), ...known } : report;
  };
  return z.preprocess(read, LlmDailyReportObjectSchema);
}

function normalizeLlmReport(value: unknown): unknown {
  const answer = asRecord(stripNullLeaves(value));
  if (!answer) return value;
  const report = unwrapped(answer);
  const { health = {}, highlights = [], proposedExternalActions: actions } = report;
  return {
    ...report,
    health,
    highlights,
    // One malformed action is no reason to lose the report.
    ...(Array.isArray(actions) && {
      proposedExternalActions: actions.filter(
        (action) => ExternalActionSchema.safeParse(action).success,
      ),
    }),
  };
}

function unwrapped(answer: LooseRecord): LooseRecord {
  const [only, ...others] = Object.entries(answer);
  const isWrapper = only && others.length === 0 && REPORT_WRAPPER_KEYS.includes(only[0]);
  return (isWrapper && asRecord(only[1])) || answer;
}

/** Models write null for what they leave out. */
export function stripNullLeaves(value: unknown): unknown {
  if (value === null) return undefined;
  if (Array.isArray(value)) return value.map(stripNullLeaves);
  const record = asRecord(value);
  if (!record) return value;
  const members = Object.entries(record).filter(([, member]) => member !== null);
  return Object.fromEntries(members.map(([name, member]) => [name, stripNullLeaves(member)]));
}

/** What matters most reaches the owner in their channel in Slack, also when the model proposed no change at all. */
export function enforceActionBridge(
  report: LlmDailyReport,
  options: {
    hasEnabledIntegrations: boolean;
    hasSlack: boolean;
  },
): LlmDailyReport {
  const urgent = report.prioritizedActions.filter(
    ({ priority }) => priority === 'critical' || priority === 'high',
  );
  const isBridged =
    options.hasEnabledIntegrations &&
    options.hasSlack &&
    urgent.length > 0 &&
    report.proposedExternalActions.length === 0;
  if (!isBridged) return report;
  const entries = urgent.map(
    ({ priority, action, rationale }, index) =>
      `${index + 1}. *${priority.toUpperCase()}* — ${action}\n   _${rationale}_`,
  );
  const summary: ExternalAction = {
    type: 'slack_summary',
    headline: `${counted(urgent.length, 'high-priority action')} need your attention`,
    bodyMarkdown: entries.join('\n\n'),
    ...commonActionSource(urgent),
  };
  return { ...report, proposedExternalActions: [summary] };
}

type Provenance = Pick<
  PrioritizedAction,
  'sourceAgentId' | 'sourceAgentTitle' | 'sourceAgentProfileImageUrl'
>;

/** The specialist agent that all of them came from, if one did. */
function commonActionSource(actions: readonly Provenance[]): Provenance {
  const { sourceAgentId, sourceAgentTitle, sourceAgentProfileImageUrl } = actions[0] ?? {};
  if (!sourceAgentId || actions.some((action) => action.sourceAgentId !== sourceAgentId)) return {};
  return {
    sourceAgentId,
    ...(sourceAgentTitle && { sourceAgentTitle }),
    ...(sourceAgentProfileImageUrl !== undefined && { sourceAgentProfileImageUrl }),
  };
}
