/** The owner's queue of proposed actions. */

import { asArray, type LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { reconcileStaleActionErrors } from '#server/stale-action-errors.ts';
import { reviewAction as review } from '../actions/action-review.ts';
import { recordRecommendationFeedback } from '../actions/recommendation-feedback.ts';
import { appsOfSeat, isAppOfSeat, pageOf } from './http/requests.ts';

const FILTERS = {
  appId: 'app_id',
  status: 'status',
  reportId: 'report_id',
  runId: 'run_id',
  id: 'id',
} as const;

const MAX_BULK = 50;

const log = createLogger('actions');

export async function listActions(c: ServerContext): Promise<Response> {
  const ownerEmail = ownerOf(c);
  void reconcileStaleActionErrors(ownerEmail);
  const actions = supabase
    .from('cofounder_actions')
    .select('*', { count: 'exact' })
    .eq('owner_email', ownerEmail);
  const seat = appsOfSeat(c);
  if (seat) actions.in('app_id', seat);
  for (const [parameter, column] of Object.entries(FILTERS)) {
    const value = c.req.query(parameter);
    if (value) actions.eq(column, value);
  }
  const { data, count, ...answer } = await actions
    .order('created_at', { ascending: false })
    .limit(pageOf(c).limit);
  if (isFailure(answer.error)) return databaseError(c, answer.error);
  const rows = (data ?? []).map((row: LooseRecord) => ({ ...row, lastError: row.last_error }));
  return ok(c, { actions: rows, total: count ?? 0 });
}

export async function getActionQueueStats(c: ServerContext): Promise<Response> {
  const ownerEmail = ownerOf(c);
  void reconcileStaleActionErrors(ownerEmail);
  const appId = c.req.query('appId') || null;
  // Null counts all apps at once.
  const apps = appId === null ? (appsOfSeat(c) ?? [null]) : isAppOfSeat(c, appId) ? [appId] : [];
  const byStatus: Record<string, number> = {};
  let failed = 0;
  for (const app of apps) {
    const stats = await supabase.rpc('cofounder_action_queue_stats', {
      p_owner_email: ownerEmail,
      p_app_id: app,
    });
    if (stats.error) return databaseError(c, stats.error);
    for (const { status, total, with_error } of stats.data) {
      byStatus[status] = (byStatus[status] ?? 0) + Number(total);
      failed += Number(with_error);
    }
  }
  const total = Object.values(byStatus).reduce((sum, count) => sum + count, 0);
  const { proposed = 0 } = byStatus;
  return ok(c, { total, byStatus, proposed, failed, blocked: proposed > 0 ? failed : 0 });
}

export async function bulkReviewActions(c: ServerContext): Promise<Response> {
  const { actionIds, decision } = c.get('body');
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
    const outcome = await reviewFor(c, actionId, decision);
    // An approval stands though its execution failed, and says so.
    const message = outcome.ok ? outcome.result.error : outcome.error;
    results.push({ actionId, ok: outcome.ok, error: message });
  }
  const succeeded = results.filter((result) => result.ok).length;
  const failed = results.length - succeeded;
  return ok(c, { decision, total: results.length, succeeded, failed, results });
}

export async function reviewAction(c: ServerContext): Promise<Response> {
  const { decision } = c.get('body');
  if (!isDecision(decision)) return refuseDecision(c);
  const actionId = actionIdOf(c);
  const outcome = await reviewFor(c, actionId, decision);
  if (!outcome.ok) {
    const code = { 404: 'NOT_FOUND', 409: 'INVALID_STATE', 500: 'DB_ERROR' }[outcome.status];
    return error(c, code, outcome.error, outcome.status);
  }
  const row = await supabase.from('cofounder_actions').select('*').eq('id', actionId).single();
  if (row.error) return databaseError(c, row.error);
  return ok(c, { ...row.data, executionResult: outcome.result });
}

export async function deleteAction(c: ServerContext): Promise<Response> {
  const id = actionIdOf(c);
  const removal = supabase
    .from('cofounder_actions')
    .delete()
    .eq('id', id)
    .eq('owner_email', ownerOf(c))
    .neq('status', 'applied');
  const seat = appsOfSeat(c);
  if (seat) removal.in('app_id', seat);
  const { data, ...answer } = await removal.select('id');
  if (isFailure(answer.error)) return databaseError(c, answer.error);
  if (!data?.length) {
    return error(c, 'NOT_FOUND', 'Action not found, already applied, or not yours', 404);
  }
  return ok(c, { id, deleted: true });
}

export async function restoreAction(c: ServerContext): Promise<Response> {
  const change = supabase
    .from('cofounder_actions')
    .update({ status: 'proposed', reviewed_at: null, last_error: null })
    .eq('id', actionIdOf(c))
    .eq('owner_email', ownerOf(c))
    .eq('status', 'rejected');
  const seat = appsOfSeat(c);
  if (seat) change.in('app_id', seat);
  const { data, ...answer } = await change.select('*');
  if (isFailure(answer.error)) return databaseError(c, answer.error);
  const row = data?.[0];
  if (!row) {
    const message = 'Action not found, not yours, or not in a rejected state';
    return error(c, 'INVALID_STATE', message, 409);
  }
  await recordRecommendationFeedback({
    ownerEmail: row.owner_email,
    appId: row.app_id,
    action: row.payload,
    feedback: 'revived',
  }).catch((failure) => log.warn('recommendation feedback failed', failure));
  return ok(c, row);
}

const ownerOf = (c: ServerContext) => c.get('orvantaWebUser').email;
const actionIdOf = (c: ServerContext) => c.req.param('actionId') ?? '';

type Decision = 'approved' | 'rejected';

const isDecision = (value: unknown): value is Decision =>
  value === 'approved' || value === 'rejected';

const refuseDecision = (c: ServerContext) =>
  error(c, 'INVALID_PARAM', "decision must be 'approved' or 'rejected'", 400);

const reviewFor = (c: ServerContext, actionId: string, decision: Decision) =>
  review({ ownerEmail: ownerOf(c), actionId, decision, appIds: appsOfSeat(c) });

type DatabaseError = { code: string; message: string };

/** A text that is no id at all names no row, which is nothing that failed. */
const isFailure = (failure: DatabaseError | null): failure is DatabaseError =>
  failure !== null && failure.code !== '22P02';

const databaseError = (c: ServerContext, failure: DatabaseError) =>
  error(c, 'DB_ERROR', failure.message, 500);
