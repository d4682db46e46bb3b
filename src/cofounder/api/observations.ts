/** What the co-founder has noticed: in an app's figures, and which of its connections need the owner. */

import type { integrationHealthRoutes } from '#common/api/integrations.ts';
import type { observationRoutes } from '#common/api/observations.ts';
import type { signalRoutes } from '#common/api/signals.ts';
import { type RcaReport, WHY_TASK, type whyRoutes } from '#common/api/why.ts';
import { unlessRefused } from '#common/database.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import type { Handler } from '#server/api/area.ts';
import { sendJobError } from '#server/api/errors.ts';
import {
  appsOfSeat,
  isAppOfSeat,
  limitOf,
  ownerOf,
  refuseMissing,
  refuseSeat,
} from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok } from '#server/http.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { persistIntegrationLastError } from '../actions/executor-interface.ts';
import {
  listOpenIntegrationHealth,
  reconcileIntegrationHealth,
  resolveIntegrationIssue,
  snoozeIntegrationIssue,
} from '../actions/integration-health.ts';
import { dismissSignal as dismissSignalOf, getSignalsByIds } from '../automation/signals.ts';
import { buildEvalsSummary } from '../ledger/evals.ts';
import { closeHypothesis, findOwnHypothesis } from '../memory/hypotheses.ts';

const SIGNALS = 50;
const MAX_SIGNALS = 200;
const SNOOZE_DAYS = 30;
const MAX_SNOOZE_DAYS = 365;

export const listSignals: Handler<typeof signalRoutes.listSignals> = async (
  c,
  { appId, status = 'open', limit },
) => {
  const seat = appsOfSeat(c);
  const signals = supabase
    .from('cofounder_signals')
    .select(
      'id, app_id, kind, severity, metric_path, magnitude, summary, payload, status, resolved_at, resolution_note, created_at, expires_at',
    )
    .eq('owner_email', ownerOf(c))
    .match({ status: String(status), ...(appId ? { app_id: String(appId) } : {}) });
  const { data } = await (seat ? signals.in('app_id', seat) : signals)
    .order('created_at', { ascending: false })
    .limit(limitOf(limit, SIGNALS, MAX_SIGNALS));
  return ok(c, { signals: data });
};

export const dismissSignal: Handler<typeof signalRoutes.dismissSignal> = async (
  c,
  { signalId, note },
) => {
  const id = String(signalId);
  const [signal] = (await unlessRefused('no such value', getSignalsByIds([id]))) ?? [];
  if (signal?.ownerEmail !== ownerOf(c) || !isAppOfSeat(c, signal.appId)) {
    return error(c, 'NOT_FOUND', 'Signal not found', 404);
  }
  await dismissSignalOf(id, note ? String(note) : 'user dismissed');
  return ok(c, { dismissed: true });
};

export const listIntegrationHealth: Handler<
  typeof integrationHealthRoutes.listIntegrationHealth
> = async (c) => {
  const ownerEmail = ownerOf(c);
  await optional('the newest issues', undefined, reconcileIntegrationHealth(ownerEmail));
  const issues = await listOpenIntegrationHealth(ownerEmail);
  return ok(c, {
    issues: issues.map((issue) => ({ ...issue, providerLabel: providerLabel(issue.provider) })),
  });
};

export const snoozeIntegrationHealth: Handler<
  typeof integrationHealthRoutes.snoozeIntegrationHealth
> = async (c, { provider, days: asked = SNOOZE_DAYS }) => {
  const days = limitOf(asked, 1, MAX_SNOOZE_DAYS);
  if (await snoozeIntegrationIssue(ownerOf(c), String(provider), days)) {
    return ok(c, { snoozed: true, days });
  }
  return error(c, 'NOT_FOUND', 'No open connection issue for this provider', 404);
};

export const resolveIntegrationHealth: Handler<
  typeof integrationHealthRoutes.resolveIntegrationHealth
> = async (c, given) => {
  const [ownerEmail, provider] = [ownerOf(c), String(given.provider)];
  // Otherwise the next list would find the old error there, and open the issue again.
  await persistIntegrationLastError(ownerEmail, provider, null);
  await resolveIntegrationIssue(ownerEmail, provider);
  return ok(c, { resolved: true });
};

const ROWS = 50;
const MAX_ROWS = 200;
const RELEASES = 30;
const REPORTS = 20;
const MAX_REPORTS = 100;

export const listHypotheses: Handler<typeof observationRoutes.listHypotheses> = async (
  c,
  { appId, status = 'open', limit },
) => {
  const seat = appsOfSeat(c);
  const hypotheses = supabase
    .from('cofounder_hypotheses')
    .select()
    .eq('owner_email', ownerOf(c))
    .match({ status: String(status), ...(appId ? { app_id: String(appId) } : {}) });
  const own = seat ? hypotheses.in('app_id', seat) : hypotheses;
  const { data } = await (status === 'open'
    ? own.order('due_at')
    : own.order('closed_at', { ascending: false })
  ).limit(limitOf(limit, ROWS, MAX_ROWS));
  return ok(c, { hypotheses: data });
};

export const closeHypothesisManually: Handler<
  typeof observationRoutes.closeHypothesisManually
> = async (c, { id, status, closedReason }) => {
  const found = await findOwnHypothesis(ownerOf(c), String(id));
  if (!found || !isAppOfSeat(c, found.appId)) {
    return error(c, 'NOT_FOUND', 'Hypothesis not found', 404);
  }
  const reason = String(closedReason || 'closed by user');
  return ok(c, { hypothesis: await closeHypothesis(found, String(status || 'abandoned'), reason) });
};

export const listExperiments: Handler<typeof observationRoutes.listExperiments> = async (
  c,
  { appId, status, limit },
) => {
  const seat = appsOfSeat(c);
  const experiments = supabase
    .from('cofounder_experiments')
    .select()
    .eq('owner_email', ownerOf(c))
    .match({
      ...(status ? { status: String(status) } : {}),
      ...(appId ? { app_id: String(appId) } : {}),
    });
  const { data } = await (seat ? experiments.in('app_id', seat) : experiments)
    .order('changed_at', { ascending: false })
    .limit(limitOf(limit, ROWS, MAX_ROWS));
  return ok(c, { experiments: data });
};

export const getEvals: Handler<typeof observationRoutes.getEvals> = async (c, { appId, days }) => {
  const named = appId ? [String(appId)].filter((id) => isAppOfSeat(c, id)) : appsOfSeat(c);
  return ok(c, await buildEvalsSummary(ownerOf(c), named, Number(days)));
};

export const listReleaseIntelligence: Handler<
  typeof observationRoutes.listReleaseIntelligence
> = async (c, { appId, limit }) => {
  const seat = appsOfSeat(c);
  const releases = supabase
    .from('cofounder_release_intelligence')
    .select()
    .eq('owner_email', ownerOf(c))
    .match(appId ? { app_id: String(appId) } : {});
  const { data } = await (seat ? releases.in('app_id', seat) : releases)
    .order('published_at', { ascending: false })
    .limit(limitOf(limit, RELEASES, MAX_REPORTS));
  return ok(c, { releases: data });
};

export const triggerWhyAgent: Handler<typeof whyRoutes.triggerWhyAgent> = async (
  c,
  { appId, metricPath, timeRange, userQuestion, signalId },
) => {
  const { from, to } = fieldsOf(timeRange);
  const isTime = (value: unknown) => !Number.isNaN(Date.parse(String(value ?? '')));
  if (!appId || !metricPath || !isTime(from) || !isTime(to)) {
    const message = 'appId, metricPath, timeRange.from, timeRange.to are required';
    return refuseMissing(c, message);
  }
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  try {
    const { id } = await cofounderJobs().trigger(WHY_TASK, {
      ownerEmail: ownerOf(c),
      appId: String(appId),
      metricPath: String(metricPath),
      timeRange: { from: String(from), to: String(to) },
      userQuestion: userQuestion ? String(userQuestion) : null,
      signalId: signalId ? String(signalId) : null,
    });
    return ok(c, { triggered: true, triggerRunId: id }, 202);
  } catch (failure) {
    return sendJobError(c, failure, 'Failed to trigger why-agent');
  }
};

export const listRcaReports: Handler<typeof whyRoutes.listRcaReports> = async (
  c,
  { appId, metricPath, limit },
) => {
  const seat = appsOfSeat(c);
  const reports = supabase
    .from('cofounder_rca_reports')
    .select(
      'id, app_id, metric_path, user_question, signal_id, llm_tokens, cost_usd, duration_ms, created_at, cache_until',
    )
    .eq('owner_email', ownerOf(c))
    .match({
      ...(appId ? { app_id: String(appId) } : {}),
      ...(metricPath ? { metric_path: String(metricPath) } : {}),
    });
  const { data } = await (seat ? reports.in('app_id', seat) : reports)
    .order('created_at', { ascending: false })
    .limit(limitOf(limit, REPORTS, MAX_REPORTS));
  return ok(c, { reports: data });
};

export const getRcaReport: Handler<typeof whyRoutes.getRcaReport> = async (c, { id }) => {
  const reading = supabase
    .from('cofounder_rca_reports')
    .select()
    .eq('owner_email', ownerOf(c))
    .eq('id', String(id))
    .maybeSingle();
  const report = (await unlessRefused('no such value', reading))?.data;
  if (!report || !isAppOfSeat(c, report.app_id)) {
    return error(c, 'NOT_FOUND', 'Report not found', 404);
  }
  return ok(c, { report: { ...report, report: report.report as RcaReport | null } });
};
