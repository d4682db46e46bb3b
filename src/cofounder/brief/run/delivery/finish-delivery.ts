/** Goes on with a briefing whose sending ended with its process, on the channels that were still to come. */

import { z } from 'zod';
import type { ExternalAction } from '#common/action-schemas.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { pullAscLocalizations } from '#integrations/app-store-connect/listing/live-texts.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { withoutExcludedFigures } from '../../../context/brief-topics.ts';
import { ensureCofounderPreferences } from '../../../context/preferences.ts';
import { listUnsurfacedPatches } from '../../../knowledge/patches.ts';
import { runActor } from '../actor/actor.ts';
import type { ActorContext } from '../actor/actor-context.ts';
import { loadIntegrations } from '../actor/integrations.ts';
import { RunLogger } from '../run-event-log.ts';
import { withActionsThisRun } from './actions-this-run.ts';
import type { PendingAction } from './briefing.ts';
import { deliverBriefing } from './deliver.ts';

const Unfinished = z.object({ runId: z.uuid(), reportId: z.uuid() });

export async function finishDelivery(payload: JobPayload): Promise<void> {
  const { runId, reportId } = Unfinished.parse(payload);
  const { data: written } = await supabase
    .from('cofounder_reports')
    .select('owner_email, app_id, report')
    .eq('id', reportId)
    .overrideTypes<{ report: DailyReport }>()
    .single();
  const { owner_email: ownerEmail } = written;
  const appId = written.app_id ?? written.report.appId;
  const { data: events } = await supabase
    .from('cofounder_run_events')
    .select('seq, metadata')
    .eq('run_id', runId)
    .order('seq', { ascending: false });
  // One that was under way may have arrived, and twice is worse than in the application alone.
  const tried = events.flatMap(({ metadata }) => fieldsOf(metadata).channel ?? []);
  const prefs = await ensureCofounderPreferences(ownerEmail);
  const { appName, platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  const context = {
    ownerEmail,
    appId,
    appName: appName ?? `App ${appId}`,
    runId,
    reportId,
    country: written.report.country,
    prefs,
    integrations: await loadIntegrations(ownerEmail, prefs.enabledIntegrations),
    logger: new RunLogger(runId, ownerEmail, events[0]?.seq),
  };
  let { report } = written;
  // Its proposals are filed before anything is sent, so that they may be missing too.
  if (tried.length === 0) {
    const listing =
      platform === 'apple'
        ? await optional('the live texts', [], pullAscLocalizations(ownerEmail, storeAppId))
        : [];
    const filing = fileMissingProposals({ ...context, report, listing });
    report = await optional('the proposed actions', report, filing);
  }
  const briefing = {
    ...context,
    report: withoutExcludedFigures(report, prefs.briefingExcludeTopics),
    agentMode: prefs.agentMode,
    actions: await listWaitingActions(reportId),
    suggestions: await optional('suggestions', [], listUnsurfacedPatches(ownerEmail, appId)),
  };
  await deliverBriefing(
    briefing,
    context.integrations.filter(({ provider }) => !tried.includes(provider)),
    context.logger,
  );
}

/** Answers the report that tells of them. Those that are in the queue already stay as they are. */
async function fileMissingProposals(context: ActorContext): Promise<DailyReport> {
  const { report, reportId, prefs } = context;
  // Days may have passed: nothing is done unasked any more.
  const { outcomes } = await runActor({ ...context, prefs: { ...prefs, agentMode: 'read' } });
  if (outcomes.length === 0) return report;
  const briefingMarkdown = withActionsThisRun(report.briefingMarkdown ?? '', outcomes, []);
  const told = { ...report, briefingMarkdown };
  await supabase.from('cofounder_reports').update({ report: told }).eq('id', reportId);
  return told;
}

async function listWaitingActions(reportId: string): Promise<PendingAction[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, payload')
    .eq('report_id', reportId)
    .eq('status', 'proposed')
    .order('created_at')
    .overrideTypes<{ payload: ExternalAction }>();
  return data.map(({ id, payload }) => ({ id, action: payload }));
}
