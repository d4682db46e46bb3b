/**
 * What follows a written briefing: its proposals are dealt with, and the owner hears of it. Its process may
 * end in between, so what is done is noted in the run's timeline before anybody is told.
 */

import type { ExternalAction } from '#common/action-schemas.ts';
import { type ActionStatus, getActionTitle } from '#common/action-types.ts';
import { METRIC_LABELS } from '#common/api/ledger.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { localDay } from '#common/time-zones.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { writeDelegationSection } from '../../../actions/delegation/briefing-section.ts';
import { loadBriefedApps } from '../../../automation/briefed-apps.ts';
import { listUnsurfacedPatches } from '../../../knowledge/patches.ts';
import { writeDueCommitments } from '../../../ledger/commitments.ts';
import { recordGoalProgress } from '../../../ledger/goal-progress.ts';
import { pushActionsAwaitingApproval, pushBriefingReady } from '../../../messaging/mobile-push.ts';
import { publishToDiary } from '../../../messaging/public-diary.ts';
import {
  findExcludedTopicLines,
  withoutExcludedFigures,
} from '../../../preferences/brief-topics.ts';
import { withoutCoveredTodos } from '../../context/covered-todos.ts';
import { type ActorResult, runActor } from '../actor/actor.ts';
import type { ActorContext, RunActionOutcome } from '../actor/actor-context.ts';
import { withActionsThisRun, withDeliveryFailures } from '../delivery/actions-this-run.ts';
import type { PendingAction } from '../delivery/briefing.ts';
import { deliverBriefing } from '../delivery/deliver.ts';

/** The phase that begins when the stored briefing says what became of its proposals. */
export const DELIVERING = 'Delivering the briefing…';

const PHONE = 'phone';

type RunResult = Partial<ActorResult> & {
  /** The channels on which it arrived. */
  delivered: string[];
};

/** Whatever fails here, the briefing stands. `digests` are the channels on which a digest tells of the app. */
export async function handOver(
  context: ActorContext,
  digests: readonly string[],
): Promise<RunResult> {
  const { report, result } = await dealWithProposals(context);
  return { ...result, delivered: await tellOwner({ ...context, report }, digests) };
}

const bullet = (line: string) => `• ${line}`;

const isOnTopic = (line: string, { briefingExcludeTopics }: ActorContext['prefs']) =>
  findExcludedTopicLines(line, briefingExcludeTopics).length === 0;

/** Answers the briefing that tells of them. */
export async function dealWithProposals(
  context: ActorContext,
): Promise<{ report: DailyReport; result?: ActorResult }> {
  const { ownerEmail, appId, reportId, report, prefs, logger } = context;
  const earlier = await optional('the actions so far', [], loadHandledActions(reportId));
  const acted = await optional(
    'the proposed actions',
    null,
    logger.phase('Preparing what it proposes…', () => runActor(context)),
  );
  const delegations = await optional(
    'the tasks of coding agents',
    '',
    writeDelegationSection(ownerEmail, appId, reportId),
  );
  const promises = await optional('what the owner promised', '', remindOfPromises(context));
  const progress = recordGoalProgress({ ownerEmail, appId, report });
  const drifting = (await optional('the progress of goals', [], progress))
    .filter(({ metric, summary }) => isOnTopic(`${METRIC_LABELS[metric]}: ${summary}`, prefs))
    .map(({ summary }) => summary);
  const undone = await optional('what failed before', [], loadUndone(ownerEmail, appId, reportId));
  const actions = [...earlier.map(({ action }) => action), ...(acted?.actions ?? [])];
  const goals = drifting.length > 0 ? ['', '', '**📉 Your goals**', ...drifting.map(bullet)] : [];
  const briefing = [report.briefingMarkdown, goals.join('\n'), promises, delegations].join('');
  const handled = {
    ...report,
    ...(acted && { proposedExternalActions: actions }),
    prioritizedActions: withoutCoveredTodos(report.prioritizedActions, actions),
    briefingMarkdown: withActionsThisRun(briefing, [
      ...earlier.map(({ outcome }) => outcome),
      ...(acted?.outcomes ?? []),
      ...undone,
    ]),
  };
  const told = { ...context, report: withoutExcludedFigures(report, prefs.briefingExcludeTopics) };
  await optional('the public diary', null, publishToDiary(told));
  await storeReport(reportId, handled);
  return { report: handled, ...(acted && { result: acted.result }) };
}

/** Leaves out where it was `tried` before. Answers the channels on which it arrived. */
export async function tellOwner(
  context: ActorContext,
  digests: readonly string[] = [],
  tried: readonly string[] = [],
): Promise<string[]> {
  const { ownerEmail, appId, reportId, report, prefs, integrations, logger } = context;
  const briefing = {
    ...context,
    report: withoutExcludedFigures(report, prefs.briefingExcludeTopics),
    agentMode: prefs.agentMode,
    actions: await optional('what waits for approval', [], listWaitingActions(reportId)),
    suggestions: await optional('suggestions', [], listUnsurfacedPatches(ownerEmail, appId)),
  };
  const channels = integrations.filter(
    ({ provider }) => !digests.includes(provider) && !tried.includes(provider),
  );
  return logger.phase(DELIVERING, async () => {
    const { delivered, failures } = await deliverBriefing(briefing, channels, logger);
    if (failures.length > 0) {
      const briefingMarkdown = withDeliveryFailures(report.briefingMarkdown ?? '', failures);
      await storeReport(reportId, { ...report, briefingMarkdown });
    }
    if (tried.includes(PHONE) || digests.includes(PHONE)) return delivered;
    await logger.info('The briefing is ready', { metadata: { channel: PHONE } });
    await pushBriefingReady({ ...context, headline: report.headline });
    const waiting = briefing.actions.map(({ id, action }) => ({
      id,
      title: getActionTitle(action),
    }));
    await pushActionsAwaitingApproval({ ...context, actions: waiting });
    return delivered;
  });
}

const storeReport = (reportId: string, report: DailyReport) =>
  supabase.from('cofounder_reports').update({ report }).eq('id', reportId);

const actionsOf = (reportId: string) =>
  supabase
    .from('cofounder_actions')
    .select('id, payload, status, external_id, result_detail, last_error')
    .eq('report_id', reportId)
    .order('created_at')
    .overrideTypes<{ payload: ExternalAction; status: ActionStatus }>();

async function listWaitingActions(reportId: string): Promise<PendingAction[]> {
  const { data } = await actionsOf(reportId).eq('status', 'proposed');
  return data.map(({ id, payload }) => ({ id, action: payload }));
}

async function remindOfPromises(context: ActorContext): Promise<string> {
  const { ownerEmail, appId, reportId, prefs } = context;
  const [first] = await loadBriefedApps(ownerEmail);
  const { data: before } = await supabase
    .from('cofounder_reports')
    .select('created_at')
    .match({ owner_email: ownerEmail, app_id: appId })
    .neq('id', reportId)
    .order('created_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  return writeDueCommitments(ownerEmail, appId, {
    today: localDay(new Date(), prefs.timezone),
    lastDay: before ? localDay(new Date(before.created_at), prefs.timezone) : undefined,
    isFirstApp: first === undefined || first === appId,
  });
}

const MAX_UNDONE = 5;
/** What they leave lying longer they have read of often enough. */
const UNDONE_DAYS = 7;

/** The owner has approved these, and nobody tries again unless they do. */
async function loadUndone(
  ownerEmail: string,
  appId: string,
  reportId: string,
): Promise<RunActionOutcome[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('payload, last_error')
    .match({ owner_email: ownerEmail, app_id: appId, status: 'approved' })
    .not('last_error', 'is', null)
    .or(`report_id.is.null,report_id.neq.${reportId}`)
    .gte('reviewed_at', timeDaysAgo(UNDONE_DAYS))
    .order('reviewed_at', { ascending: false })
    .limit(MAX_UNDONE)
    .overrideTypes<{ payload: ExternalAction }>();
  return data.map(({ payload, last_error: error }) => ({
    type: payload.type,
    title: getActionTitle(payload),
    status: 'failed',
    detail: error?.startsWith(OUTCOME_UNKNOWN)
      ? error
      : `${error?.replace(/\.?$/, '.')} You approved it: try it again under Actions.`,
  }));
}

/** By a process that was cut off before it could tell of them. */
async function loadHandledActions(
  reportId: string,
): Promise<{ action: ExternalAction; outcome: RunActionOutcome }[]> {
  const { data } = await actionsOf(reportId);
  return data.flatMap(({ payload: action, status, last_error: error, ...row }) => {
    const told = { type: action.type, title: getActionTitle(action) };
    const outcomeOf = (): RunActionOutcome | null => {
      if (status === 'proposed') return { ...told, status: 'awaiting_approval' };
      if (status === 'applied') {
        const [externalId, detail] = [row.external_id ?? undefined, row.result_detail ?? undefined];
        return { ...told, status, externalId, detail };
      }
      return error === null ? null : { ...told, status: 'failed', detail: error };
    };
    const outcome = outcomeOf();
    return outcome ? { action, outcome } : [];
  });
}
