/** The owner's queue of proposed actions. */

import type { ExternalAction } from '#common/action-schemas.ts';
import type { ActionStatus } from '#common/action-types.ts';
import type { ActionDecision, actionRoutes } from '#common/api/actions.ts';
import { unlessRefused } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import { sumOf } from '#common/figures.ts';
import { asArray } from '#common/loose-values.ts';
import type { Handler } from '#server/api/area.ts';
import { appsOfSeat, isAppOfSeat, ownerOf, pageOf } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import {
  markCutOffActions,
  notBeingExecuted,
  reconcileStaleActionErrors,
} from '#server/stale-action-errors.ts';
import { getOutcomesForActions } from '../actions/action-outcomes.ts';
import { confirmAction as confirm, reviewAction as review } from '../actions/action-review.ts';
import { keepDelegationRunsCurrent, pollDelegationRuns } from '../actions/delegation/polling.ts';
import { recordRecommendationFeedback } from '../actions/recommendation-feedback.ts';

const FILTERS = [
  ['appId', 'app_id'],
  ['status', 'status'],
  ['reportId', 'report_id'],
  ['runId', 'run_id'],
  ['id', 'id'],
] as const;

const MAX_BULK = 50;
const MAX_POLLED = 50;

type ActionRow = { status: ActionStatus; payload: ExternalAction };

const shown = <Row extends { last_error: string | null }>(row: Row) => ({
  ...row,
  lastError: row.last_error,
});

export const listActions: Handler<typeof actionRoutes.listActions> = async (c, given) => {
  const ownerEmail = ownerOf(c);
  void reconcileStaleActionErrors(ownerEmail);
  void keepDelegationRunsCurrent(ownerEmail);
  await markCutOffActions(ownerEmail);
  const actions = supabase
    .from('cofounder_actions')
    .select('*', { count: 'exact' })
    .eq('owner_email', ownerEmail);
  const seat = appsOfSeat(c);
  if (seat) actions.in('app_id', seat);
  for (const [parameter, column] of FILTERS) {
    const value = given[parameter];
    if (value) actions.eq(column, String(value));
  }
  const answer = await unlessRefused(
    'no such value',
    actions
      .order('created_at', { ascending: false })
      .limit(pageOf(given).limit)
      .overrideTypes<ActionRow>(),
  );
  const rows = answer?.data ?? [];
  const outcomes = await getOutcomesForActions(
    ownerEmail,
    rows.map(({ id }) => id),
  );
  return ok(c, {
    actions: rows.map((row) => ({ ...shown(row), outcome: outcomes.get(row.id) ?? null })),
    total: answer?.count ?? 0,
  });
};

export const getActionQueueStats: Handler<typeof actionRoutes.getActionQueueStats> = async (
  c,
  given,
) => {
  const ownerEmail = ownerOf(c);
  void reconcileStaleActionErrors(ownerEmail);
  await markCutOffActions(ownerEmail);
  const appId = given.appId ? String(given.appId) : null;
  // Null counts all apps at once.
  const apps = appId === null ? (appsOfSeat(c) ?? [null]) : isAppOfSeat(c, appId) ? [appId] : [];
  const byStatus: Record<string, number> = {};
  let failed = 0;
  for (const app of apps) {
    const { data: stats } = await supabase
      .rpc('cofounder_action_queue_stats', { p_owner_email: ownerEmail, p_app_id: app })
      .overrideTypes<{ status: string; total: number; with_error: number }>();
    for (const { status, total, with_error } of stats) {
      byStatus[status] = (byStatus[status] ?? 0) + total;
      failed += with_error;
    }
  }
  const total = sumOf(Object.values(byStatus));
  const { proposed = 0 } = byStatus;
  return ok(c, { total, byStatus, proposed, failed, blocked: proposed > 0 ? failed : 0 });
};

export const bulkReviewActions: Handler<typeof actionRoutes.bulkReviewActions> = async (
  c,
  { actionIds, decision },
) => {
  const ids = asArray(actionIds).map(String);
  if (ids.length === 0) {
    return error(c, 'INVALID_PARAM', 'actionIds must be a non-empty array', 400);
  }
  if (!isDecision(decision)) return refuseDecision(c);
  if (ids.length > MAX_BULK) {
    return error(c, 'INVALID_PARAM', `Maximum ${MAX_BULK} actions per bulk request`, 400);
  }
  const results: { actionId: string; ok: boolean; error?: string }[] = [];
  for (const actionId of ids) {
    // What was decided before a failure stays decided, so each action tells how it went.
    const outcome = await reviewFor(c, actionId, decision).catch((failure) => ({
      ok: false as const,
      error: errorMessage(failure),
    }));
    // An approval stands though its execution failed, and says so.
    const message = outcome.ok ? outcome.result.error : outcome.error;
    results.push({ actionId, ok: outcome.ok, error: message });
  }
  const succeeded = results.filter((result) => result.ok).length;
  const failed = results.length - succeeded;
  return ok(c, { decision, total: results.length, succeeded, failed, results });
};

export const reviewAction: Handler<typeof actionRoutes.reviewAction> = async (
  c,
  { actionId, decision },
) => {
  if (!isDecision(decision)) return refuseDecision(c);
  return answerFor(c, actionId, await reviewFor(c, String(actionId), decision));
};

export const confirmAction: Handler<typeof actionRoutes.confirmAction> = async (
  c,
  { actionId },
) => {
  const action = { ownerEmail: ownerOf(c), actionId: String(actionId), appIds: appsOfSeat(c) };
  return answerFor(c, actionId, await confirm(action));
};

async function answerFor(
  c: ServerContext,
  actionId: unknown,
  outcome: Awaited<ReturnType<typeof review>>,
) {
  if (!outcome.ok) {
    const code = { 404: 'NOT_FOUND', 409: 'INVALID_STATE' }[outcome.status];
    return error(c, code, outcome.error, outcome.status);
  }
  const { data } = await supabase
    .from('cofounder_actions')
    .select('*')
    .eq('id', String(actionId))
    .overrideTypes<ActionRow>()
    .single();
  return ok(c, { ...shown(data), executionResult: outcome.result });
}

export const deleteAction: Handler<typeof actionRoutes.deleteAction> = async (c, { actionId }) => {
  const id = String(actionId);
  const removal = supabase
    .from('cofounder_actions')
    .delete()
    .eq('id', id)
    .eq('owner_email', ownerOf(c))
    .neq('status', 'applied')
    .or(notBeingExecuted());
  const seat = appsOfSeat(c);
  if (seat) removal.in('app_id', seat);
  const answer = await unlessRefused('no such value', removal.select('id'));
  if (answer?.data.length) return ok(c, { id, deleted: true });
  if (answer && (await isApproved(c, id))) {
    return error(c, 'INVALID_STATE', 'Action is being carried out right now', 409);
  }
  return error(c, 'NOT_FOUND', 'Action not found, already applied, or not yours', 404);
};

async function isApproved(c: ServerContext, id: string): Promise<boolean> {
  const rows = supabase
    .from('cofounder_actions')
    .select('id')
    .eq('id', id)
    .eq('owner_email', ownerOf(c))
    .eq('status', 'approved');
  const seat = appsOfSeat(c);
  const { data } = await (seat ? rows.in('app_id', seat) : rows);
  return data.length > 0;
}

export const restoreAction: Handler<typeof actionRoutes.restoreAction> = async (
  c,
  { actionId },
) => {
  const change = supabase
    .from('cofounder_actions')
    .update({ status: 'proposed', reviewed_at: null, last_error: null })
    .eq('id', String(actionId))
    .eq('owner_email', ownerOf(c))
    .eq('status', 'rejected');
  const seat = appsOfSeat(c);
  if (seat) change.in('app_id', seat);
  const restored = change.select('*').overrideTypes<ActionRow & { app_id: string }>().maybeSingle();
  const row = (await unlessRefused('no such value', restored))?.data;
  if (!row) {
    const message = 'Action not found, not yours, or not in a rejected state';
    return error(c, 'INVALID_STATE', message, 409);
  }
  const feedback = recordRecommendationFeedback({
    ownerEmail: row.owner_email,
    appId: row.app_id,
    action: row.payload,
    feedback: 'revived',
  });
  await optional('recommendation feedback', null, feedback);
  return ok(c, shown(row));
};

export const refreshDelegationRun: Handler<typeof actionRoutes.refreshDelegationRun> = async (
  c,
  { actionId },
) => {
  const id = String(actionId);
  const ownerEmail = ownerOf(c);
  const rows = supabase
    .from('cofounder_actions')
    .select('app_id, action_type')
    .eq('id', id)
    .eq('owner_email', ownerEmail);
  const seat = appsOfSeat(c);
  if (seat) rows.in('app_id', seat);
  const action = (await unlessRefused('no such value', rows.maybeSingle()))?.data;
  if (!action) return error(c, 'NOT_FOUND', 'Action not found', 404);
  if (action.action_type !== 'engineering_delegate') {
    return error(c, 'INVALID_STATE', 'Action is not an engineering delegation', 400);
  }
  const runs = await pollDelegationRuns({ ownerEmail, appId: action.app_id, limit: MAX_POLLED });
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, run_status, run_status_checked_at, run_output, external_id')
    .eq('id', id)
    .single();
  return ok(c, { ...data, polled: runs.find((run) => run.actionId === id) ?? null });
};

const isDecision = (value: unknown): value is ActionDecision =>
  value === 'approved' || value === 'rejected';

const refuseDecision = (c: ServerContext) =>
  error(c, 'INVALID_PARAM', "decision must be 'approved' or 'rejected'", 400);

const reviewFor = (c: ServerContext, actionId: string, decision: ActionDecision) =>
  review({ ownerEmail: ownerOf(c), actionId, decision, appIds: appsOfSeat(c) });
