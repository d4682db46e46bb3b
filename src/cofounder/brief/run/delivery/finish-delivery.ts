/** Goes on with a briefing whose delivery ended with its process, from where that was. */

import { z } from 'zod';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { pullAppPages } from '#integrations/app-store-connect/listing/pages.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import type { RunMarks } from '../../../automation/runs-of-today.ts';
import { ensureCofounderPreferences } from '../../../preferences/preferences.ts';
import type { ActorContext } from '../actor/actor-context.ts';
import { loadIntegrations } from '../actor/integrations.ts';
import { RunLogger } from '../run-event-log.ts';
import { DELIVERING, dealWithProposals, tellOwner } from '../task/hand-over.ts';

const Unfinished = z.object({ runId: z.uuid(), reportId: z.uuid() });

export async function finishDelivery(payload: JobPayload): Promise<void> {
  const { runId, reportId } = Unfinished.parse(payload);
  const [{ data: written }, { data: run }, { data: events }] = await Promise.all([
    supabase
      .from('cofounder_reports')
      .select('owner_email, app_id, report')
      .eq('id', reportId)
      .overrideTypes<{ report: DailyReport }>()
      .single(),
    supabase.from('cofounder_runs').select('metrics').eq('id', runId).single(),
    supabase
      .from('cofounder_run_events')
      .select('seq, name, metadata')
      .eq('run_id', runId)
      .order('seq', { ascending: false }),
  ]);
  const { owner_email: ownerEmail, report } = written;
  const appId = written.app_id ?? report.appId;
  const prefs = await ensureCofounderPreferences(ownerEmail);
  const { appName, platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  const context = {
    ownerEmail,
    appId,
    appName: appName ?? `App ${appId}`,
    runId,
    reportId,
    report,
    country: report.country,
    prefs,
    integrations: await loadIntegrations(ownerEmail, prefs.enabledIntegrations),
    listing: [],
    logger: new RunLogger(runId, ownerEmail, events[0]?.seq),
  };
  const wasDelivering = events.some(({ name }) => name === DELIVERING);
  const dealt = wasDelivering ? { report } : await dealWithProposals(await unattended());
  // One that was under way may have arrived, and twice is worse than in the application alone.
  const tried = events.flatMap(({ metadata }) => trimmedText(fieldsOf(metadata).channel) ?? []);
  const { undelivered: _, ...marks } = fieldsOf(run.metrics) as RunMarks;
  await tellOwner({ ...context, report: dealt.report }, marks.digests, tried);
  await supabase.from('cofounder_runs').update({ metrics: marks }).eq('id', runId);

  /** Days may have passed: nothing is done unasked any more. */
  async function unattended(): Promise<ActorContext> {
    const unasked = { ...context, prefs: { ...prefs, agentMode: 'read' as const } };
    if (platform !== 'apple') return unasked;
    const reading = pullAppPages(ownerEmail, storeAppId);
    const pages = await optional('the texts of the store page', null, reading);
    return { ...unasked, listing: pages?.latest ?? [] };
  }
}
