/** Goes on with a briefing whose sending ended with its process, on the channels that were still to come. */

import { z } from 'zod';
import type { ExternalAction } from '#common/action-schemas.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { withoutExcludedFigures } from '../../../context/brief-topics.ts';
import { ensureCofounderPreferences } from '../../../context/preferences.ts';
import { listUnsurfacedPatches } from '../../../knowledge/patches.ts';
import { loadIntegrations } from '../actor/integrations.ts';
import { RunLogger } from '../run-event-log.ts';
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
  const { owner_email: ownerEmail, report } = written;
  const appId = written.app_id ?? report.appId;
  const { data: events } = await supabase
    .from('cofounder_run_events')
    .select('seq, metadata')
    .eq('run_id', runId)
    .order('seq', { ascending: false });
  // One that was under way may have arrived, and twice is worse than in the application alone.
  const tried = events.map(({ metadata }) => fieldsOf(metadata).channel);
  const { agentMode, enabledIntegrations, briefingExcludeTopics } =
    await ensureCofounderPreferences(ownerEmail);
  const integrations = await loadIntegrations(ownerEmail, enabledIntegrations);
  const { appName } = await resolveAppListing(ownerEmail, appId);
  const briefing = {
    ownerEmail,
    appId,
    appName: appName ?? `App ${appId}`,
    runId,
    reportId,
    report: withoutExcludedFigures(report, briefingExcludeTopics),
    agentMode,
    actions: await listWaitingActions(reportId),
    suggestions: await optional('suggestions', [], listUnsurfacedPatches(ownerEmail, appId)),
  };
  await deliverBriefing(
    briefing,
    integrations.filter(({ provider }) => !tried.includes(provider)),
    new RunLogger(runId, ownerEmail, events[0]?.seq),
  );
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
