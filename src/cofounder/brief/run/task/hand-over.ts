/** What follows a written briefing: its proposals are dealt with, and the owner hears of it. */

import { getActionTitle } from '#common/action-types.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { writeDelegationSection } from '../../../actions/delegation/briefing-section.ts';
import { withoutExcludedFigures } from '../../../context/brief-topics.ts';
import { listUnsurfacedPatches } from '../../../knowledge/patches.ts';
import { recordGoalProgress } from '../../../ledger/goal-progress.ts';
import { pushActionsAwaitingApproval, pushBriefingReady } from '../../../messaging/mobile-push.ts';
import { publishToDiary } from '../../../messaging/public-diary.ts';
import { type ActorResult, runActor } from '../actor/actor.ts';
import type { ActorContext } from '../actor/actor-context.ts';
import { withActionsThisRun } from '../delivery/actions-this-run.ts';
import { deliverBriefing } from '../delivery/deliver.ts';
import type { RunForApp } from './payload.ts';

type RunResult = Partial<ActorResult> & {
  /** The channels on which it arrived. */
  delivered: string[];
};

/** Whatever fails here, the briefing stands. */
export async function handOver(
  context: ActorContext,
  { suppressTelegramPerApp, suppressEmailPerApp }: RunForApp,
): Promise<RunResult> {
  const { ownerEmail, appId, reportId, report, prefs, integrations, logger } = context;
  const acted = await optional(
    'the proposed actions',
    null,
    logger.phase('Preparing what it proposes…', () => runActor(context)),
  );
  const delegations = await optional(
    'the tasks of coding agents',
    '',
    writeDelegationSection(ownerEmail, appId),
  );
  const reportWith = (failures: readonly string[]) => ({
    ...report,
    ...(acted && { proposedExternalActions: acted.actions }),
    briefingMarkdown: withActionsThisRun(
      (report.briefingMarkdown ?? '') + delegations,
      acted?.outcomes ?? [],
      failures,
    ),
  });
  const store = (changed: typeof report) =>
    supabase.from('cofounder_reports').update({ report: changed }).eq('id', reportId);
  const handled = reportWith([]);
  await store(handled);
  await optional(
    'the progress of goals',
    undefined,
    recordGoalProgress({ ownerEmail, appId, report }),
  );

  const { briefingExcludeTopics: topics } = prefs;
  const briefing = {
    ...context,
    report: withoutExcludedFigures(handled, topics),
    agentMode: prefs.agentMode,
    actions: acted?.pending ?? [],
    suggestions: await optional('suggestions', [], listUnsurfacedPatches(ownerEmail, appId)),
  };
  const isTold = (provider: string) =>
    (provider === 'telegram' && suppressTelegramPerApp) ||
    (provider === 'email' && suppressEmailPerApp);
  const channels = integrations.filter(({ provider }) => !isTold(provider));
  const told = { ...context, report: withoutExcludedFigures(report, topics) };
  await optional('the public diary', null, publishToDiary(told));
  const { delivered, failures } = await deliverBriefing(briefing, channels, logger);
  if (failures.length > 0) await store(reportWith(failures));
  // With both left out, the owner gets all apps in one digest.
  if (!suppressTelegramPerApp || !suppressEmailPerApp) {
    await pushBriefingReady({ ...context, headline: report.headline });
  }
  const waiting = briefing.actions.map(({ id, action }) => ({ id, title: getActionTitle(action) }));
  await pushActionsAwaitingApproval({ ...context, actions: waiting });
  return { ...acted?.result, delivered };
}
