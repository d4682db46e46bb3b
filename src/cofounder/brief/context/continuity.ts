/**
 * What a briefing builds on: the last one, what the owner has done since, what was filed for them, and
 * what they keep refusing.
 */

import type { ActionType, ExternalAction } from '#common/action-schemas.ts';
import { actionTypeName, getActionTitle, isDraftReference } from '#common/action-types.ts';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import type { ProductWeek } from './product-week.ts';

type PreviousBriefing = {
  reportId: string;
  createdAt: string;
  headline: string | null;
  /** The advice that stood first. */
  requestedActions: string[];
  /** The last day that each source had told then. */
  newestDays: LooseRecord;
};

type InterimActivity = {
  applied: string[];
  drafted: string[];
  approved: string[];
  /** Approved too: the owner reads why below the briefing's text. */
  failed: string[];
  rejected: string[];
  /** Each with how far it is. */
  delegated: string[];
  filedTickets: string[];
};

const REQUESTED_ACTIONS = 4;
const FILED_TICKETS_WINDOW_DAYS = 30;

const TICKETS: readonly ActionType[] = ['linear_issue', 'github_issue'];

/** Null for an app that has none yet. */
export async function getPreviousBriefing(
  ownerEmail: string,
  appId: string,
): Promise<PreviousBriefing | null> {
  const { data } = await supabase
    .from('cofounder_reports')
    .select('id, report, created_at')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .order('created_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!data) return null;
  const { headline, prioritizedActions, health } = fieldsOf(data.report);
  return {
    reportId: data.id,
    createdAt: data.created_at,
    headline: trimmedText(headline),
    requestedActions: asArray(prioritizedActions)
      .slice(0, REQUESTED_ACTIONS)
      .flatMap((one) => trimmedText(fieldsOf(one).action) ?? []),
    newestDays: fieldsOf(fieldsOf(health).newestDays),
  };
}

/** Since when no source has told a newer day, in words; null when one has, or when the last briefing is of today. */
export function unchangedSince(
  previous: Pick<PreviousBriefing, 'createdAt' | 'newestDays'> | null,
  { newestDays = {} }: Pick<ProductWeek, 'newestDays'>,
  now = Date.now(),
): string | null {
  const days = Object.entries(newestDays);
  const age = (now - Date.parse(previous?.createdAt ?? '')) / DAY_MS;
  const isSame = days.every(([source, day]) => previous?.newestDays[source] === day);
  if (days.length === 0 || !isSame || !(age > 0.5)) return null;
  return age < 1.5 ? 'yesterday' : 'the last briefing';
}

/** Without a time only the tickets, which are those of the last month. */
export async function getInterimActivity(
  ownerEmail: string,
  appId: string,
  since: string | null,
): Promise<InterimActivity> {
  const actions = () =>
    supabase
      .from('cofounder_actions')
      .select('action_type, payload, status, last_error, external_id, run_status')
      .eq('owner_email', ownerEmail)
      .eq('app_id', appId)
      .overrideTypes<{ payload: ExternalAction }>();
  const ticketsSince = timeDaysAgo(FILED_TICKETS_WINDOW_DAYS);
  const [decisions, tickets] = await Promise.all([
    since
      ? actions()
          .or(`reviewed_at.gte."${since}",applied_at.gte."${since}"`)
          .order('updated_at', { ascending: false })
          .limit(25)
      : { data: [] },
    actions()
      .eq('status', 'applied')
      .in('action_type', TICKETS)
      .gte('applied_at', ticketsSince)
      .order('applied_at', { ascending: false })
      .limit(10),
  ]);
  // Handed over isn't done.
  const isDelegated = (row: { payload: ExternalAction; status: string }) =>
    row.payload.type === 'engineering_delegate' && row.status === 'applied';
  const hasFailed = (row: { status: string; last_error: string | null }) =>
    row.status === 'approved' && row.last_error !== null;
  const titlesOf = (status: string, isDraft = false) =>
    decisions.data
      .filter((row) => !isDelegated(row) && !hasFailed(row))
      .filter(({ external_id }) => isDraftReference(external_id) === isDraft)
      // One that was refused with an error was refused by the system.
      .filter((row) => row.status === status && !(status === 'rejected' && row.last_error))
      .map(({ payload }) => getActionTitle(payload));
  return {
    applied: titlesOf('applied'),
    drafted: titlesOf('applied', true),
    approved: titlesOf('approved'),
    failed: decisions.data.filter(hasFailed).map(({ payload }) => getActionTitle(payload)),
    rejected: titlesOf('rejected'),
    delegated: decisions.data
      .filter(isDelegated)
      .map(({ payload, run_status }) => `${getActionTitle(payload)} (${run_status ?? 'queued'})`),
    filedTickets: tickets.data.map(({ payload, action_type: type, external_id: id }) => {
      const label = actionTypeName(type);
      return `${getActionTitle(payload)} — ${id ? `${label} #${id}` : label}`;
    }),
  };
}

/** The prompt's block; empty for an app without briefing and tickets. */
export function formatContinuityForContext(
  previous: PreviousBriefing | null,
  interim: InterimActivity,
  now = new Date(),
): string {
  return (previous ? sinceLastBriefing(previous, interim, now) : '') + ticketsPart(interim);
}

function ticketsPart({ filedTickets }: InterimActivity): string {
  if (filedTickets.length === 0) return '';
  const lines = filedTickets.map((ticket) => `- ${ticket}`);
  return `

## 🎫 Already filed for the owner (last 30d)
${lines.join('\n')}
These tickets exist. Refer to them by number; never ask the owner to draft, file or re-file them. The work itself may still be open.`;
}

function sinceLastBriefing(
  { createdAt, headline, requestedActions }: PreviousBriefing,
  { applied, drafted, approved, failed, rejected, delegated }: InterimActivity,
  now: Date,
): string {
  const days = Math.max(Math.floor((now.getTime() - Date.parse(createdAt)) / DAY_MS), 0);
  const done = [
    ['Applied / done', applied] as const,
    ['Approved, but only saved as drafts: the store has none of these', drafted] as const,
    ["Approved (Orvanta still has to apply these — not the owner's to-do)", approved] as const,
    ['Approved, but it failed: the owner reads why below your text', failed] as const,
    ['Handed to a coding agent, with what it says of it', delegated] as const,
    ['Rejected', rejected] as const,
  ].flatMap(([what, titles]) => (titles.length > 0 ? `  - ${what}: ${titles.join('; ')}` : []));
  return [
    '',
    '',
    `## 🔗 Since your last briefing (${days}d ago)`,
    ...(headline ? [`Last headline: "${headline}"`] : []),
    ...(requestedActions.length > 0
      ? [
          'Your advice last time (free-text suggestions, NOT tracked tasks):',
          ...requestedActions.map((action) => `  - ${action}`),
        ]
      : []),
    ...(done.length > 0
      ? ['Since then, the owner:', ...done]
      : ['Since then, the owner has taken no tracked action on your requests.']),
    CLOSE_THE_LOOP,
  ].join('\n');
}

const CLOSE_THE_LOOP =
  'Close the loop in one short line: what was done (✅) or declined. Last time\'s advice is not a task list of the owner\'s: never list it under "⏰ Still waiting on you" or as "Still open". Only the items of the Unaddressed Actions section are the owner\'s tasks. Never ask again for what is done already.';

export type Resistance = {
  title: string;
  actionType: string | null;
  rejectCount: number;
  /** For good. */
  dismissed: boolean;
};

/** What the owner refused twice or more, the most refused first. */
export async function getRecurringResistance(
  ownerEmail: string,
  appId: string,
  limit = 5,
): Promise<Resistance[]> {
  const { data } = await supabase
    .from('cofounder_recommendation_feedback')
    .select('title, action_type, reject_count, ignore_count, feedback')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('status', 'active')
    .order('reject_count', { ascending: false })
    .limit(20);
  return data
    .map((row) => ({
      title: row.title ?? row.action_type ?? '',
      actionType: row.action_type,
      rejectCount: row.reject_count,
      dismissed: row.feedback === 'suppressed' || row.ignore_count > 0,
    }))
    .filter(({ dismissed, rejectCount }) => dismissed || rejectCount >= 2)
    .slice(0, limit);
}

export function formatResistanceForContext(items: readonly Resistance[]): string {
  if (items.length === 0) return '';
  const lines = items.map(({ title, dismissed, rejectCount }) =>
    dismissed
      ? `  - "${title}" — dismissed for good.`
      : `  - "${title}" — rejected ${rejectCount}× already.`,
  );
  return `

## 🔁 Recurring resistance (meta-awareness)
The owner has repeatedly declined these. Do NOT re-propose them the same way — either take a materially different angle or acknowledge the pattern out loud instead of re-nagging:
${lines.join('\n')}`;
}
