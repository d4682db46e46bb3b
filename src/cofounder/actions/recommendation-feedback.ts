/** What the owner answered to each recommendation, so that the agent stops repeating what was refused. */

import { createHash } from 'node:crypto';
import type { LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { upsertFact } from '../memory/facts-and-episodes/facts.ts';
import type { SkippedAction } from './action-model/action-queue.ts';
import type { ExternalAction } from './action-model/external-action.ts';
import { actionSubject, getActionTitle } from './action-model/titles.ts';

/** `suppressed` means never again; `revived` takes all refusals back until the next one. */
export type RecommendationFeedback = 'approved' | 'applied' | 'rejected' | 'suppressed' | 'revived';

const COUNTERS = {
  approved: 'approve_count',
  applied: 'applied_count',
  rejected: 'reject_count',
  suppressed: 'ignore_count',
  revived: null,
} as const;

const NO_FEEDBACK = {
  ignore_count: 0,
  reject_count: 0,
  approve_count: 0,
  applied_count: 0,
  status: 'active',
};

const MAX_REJECTIONS = 3;

const log = createLogger('recommendation-feedback');

const rowsOf = (ownerEmail: string, appId: string, columns: string) =>
  supabase
    .from('cofounder_recommendation_feedback')
    .select(columns)
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId);

/** The same for every proposal of one recommendation, however often its words and amounts change. */
function recommendationKey(appId: string, action: ExternalAction): string {
  const subject = `${appId}:${action.type}:${actionSubject(action)}`;
  return `${action.type}_${createHash('sha256').update(subject).digest('hex').slice(0, 16)}`;
}

/** Raises when the database refuses: counters written on top of unread ones would forget refusals. */
export async function recordRecommendationFeedback(params: {
  ownerEmail: string;
  appId: string;
  action: ExternalAction;
  feedback: RecommendationFeedback;
  impactSnapshot?: LooseRecord;
}): Promise<void> {
  const { ownerEmail, appId, action, feedback } = params;
  const key = recommendationKey(appId, action);
  const title = getActionTitle(action);
  const { data, error } = await rowsOf(
    ownerEmail,
    appId,
    'ignore_count, reject_count, approve_count, applied_count, status',
  )
    .eq('recommendation_key', key)
    .maybeSingle<typeof NO_FEEDBACK>();
  if (error) throw new Error(error.message);

  const { status, ...counters } = data ?? NO_FEEDBACK;
  const counter = COUNTERS[feedback];
  if (counter) counters[counter] += 1;
  const isPositive = feedback === 'approved' || feedback === 'applied';
  const now = new Date().toISOString();
  const written = await supabase.from('cofounder_recommendation_feedback').upsert(
    {
      owner_email: ownerEmail,
      app_id: appId,
      recommendation_key: key,
      action_type: action.type,
      title,
      feedback,
      ...counters,
      last_feedback_at: now,
      ...(isPositive && { last_positive_at: now }),
      impact_snapshot: params.impactSnapshot ?? {},
      status: isPositive ? status : feedback === 'revived' ? 'superseded' : 'active',
    },
    { onConflict: 'owner_email,app_id,recommendation_key' },
  );
  if (written.error) throw new Error(written.error.message);

  const lesson = lessonOf(feedback, counters.reject_count, `[${action.type}] ${title}`);
  if (!lesson) return;
  await upsertFact({
    ownerEmail,
    appId,
    key: `anti_pattern_recommendation_${key}`,
    value: lesson,
    source: 'user',
    kind: 'anti_pattern',
    confidence: 1,
    importance: 0.95,
    status: 'active',
  });
}

function lessonOf(
  feedback: RecommendationFeedback,
  rejections: number,
  name: string,
): string | null {
  if (feedback === 'suppressed') {
    return `User explicitly ignored this recommendation forever: ${name}. Do not recommend it again unless the expected impact materially changes.`;
  }
  if (feedback !== 'rejected' || rejections < MAX_REJECTIONS) return null;
  return `User rejected this recommendation ${rejections} times: ${name}. Stop repeating it unless new evidence materially changes the expected impact.`;
}

type Refusal = {
  recommendation_key: string;
  feedback: RecommendationFeedback;
  ignore_count: number;
  reject_count: number;
  title: string;
};

/** Leaves out what the owner ignored for good or refused three times. */
export async function filterIgnoredRecommendations(params: {
  ownerEmail: string;
  appId: string;
  actions: readonly ExternalAction[];
}): Promise<{ kept: ExternalAction[]; skipped: SkippedAction[] }> {
  const { ownerEmail, appId, actions } = params;
  const kept: ExternalAction[] = [];
  const skipped: SkippedAction[] = [];
  if (actions.length === 0) return { kept, skipped };
  const { data, error } = await rowsOf(
    ownerEmail,
    appId,
    'recommendation_key, feedback, ignore_count, reject_count, title',
  )
    .eq('status', 'active')
    .in(
      'recommendation_key',
      actions.map((action) => recommendationKey(appId, action)),
    )
    .overrideTypes<Refusal[], { merge: false }>();
  if (error) log.warn(`feedback on ${appId}: ${error.message}`);
  const reasons = new Map(
    (data ?? []).map((row) => [row.recommendation_key, reasonToSkip(row)] as const),
  );
  for (const action of actions) {
    const reason = reasons.get(recommendationKey(appId, action));
    if (reason) skipped.push({ action, reason });
    else kept.push(action);
  }
  return { kept, skipped };
}

function reasonToSkip(row: Refusal): string | null {
  if (row.feedback === 'suppressed' || row.ignore_count > 0) {
    return `User ignored this recommendation forever: ${row.title}`;
  }
  if (row.reject_count < MAX_REJECTIONS) return null;
  return `User rejected this recommendation ${row.reject_count} times: ${row.title}`;
}
