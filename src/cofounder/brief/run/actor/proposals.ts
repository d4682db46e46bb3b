/** Which of a briefing's proposals are new to the owner, and how they enter the queue. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { type ActionStatus, isDraftReference } from '#common/action-types.ts';
import { unlessRefused } from '#common/database.ts';
import { DAY_MS } from '#common/times.ts';
import { withoutHidden } from '#common/visible-text.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { filterSemanticDuplicateActions } from '../../../actions/action-history.ts';
import {
  fileAway,
  filterDuplicateProposedActions,
  listPendingActionsForApp,
  type SkippedAction,
} from '../../../actions/action-model/action-queue.ts';
import { computeActionFingerprint } from '../../../actions/action-model/fingerprint.ts';
import {
  filterMetadataCooldownActions,
  loadMetadataExperimentState,
} from '../../../actions/metadata-cooldown.ts';
import { filterIgnoredRecommendations } from '../../../actions/recommendation-feedback.ts';

type BriefedApp = { ownerEmail: string; appId: string; country: string };

/** After so many days the same change may be proposed again. */
const COOLDOWN_DAYS: Readonly<Partial<Record<ActionStatus, number>>> = {
  rejected: 4,
  applied: 30,
  superseded: 0,
};

/** Leaves out what waits already, comes too early, was refused for good, or says the same again. */
export async function withoutRepetitions(
  { ownerEmail, appId, country }: BriefedApp,
  proposed: readonly ExternalAction[],
): Promise<{ kept: ExternalAction[]; skipped: SkippedAction[] }> {
  if (proposed.length === 0) return { kept: [], skipped: [] };
  const pending = filterDuplicateProposedActions(
    proposed,
    await listPendingActionsForApp(ownerEmail, appId),
  );
  const state = await loadMetadataExperimentState(ownerEmail, appId, country);
  const early = filterMetadataCooldownActions(pending.kept, state);
  const app = { ownerEmail, appId };
  const ignored = await filterIgnoredRecommendations({ ...app, actions: early.kept });
  const repeated = await optional(
    'a comparison with earlier proposals',
    { kept: ignored.kept, skipped: [] },
    filterSemanticDuplicateActions({ ...app, actions: ignored.kept }),
  );
  const skipped = [pending, early, ignored, repeated].flatMap((filter) => filter.skipped);
  return { kept: repeated.kept, skipped };
}

type Filing = { runId: string; reportId: string; ownerEmail: string; appId: string };

/** Answers the new proposal's id, or null for one that the owner has decided on a short while ago. */
export async function fileProposal(
  { runId, reportId, ownerEmail, appId }: Filing,
  given: ExternalAction,
): Promise<string | null> {
  const action = withoutHidden(given);
  const fingerprint = computeActionFingerprint(ownerEmail, appId, action);
  const row = {
    run_id: runId,
    report_id: reportId,
    owner_email: ownerEmail,
    app_id: appId,
    fingerprint,
    action_type: action.type,
    payload: action,
    status: 'proposed',
  };
  const { data: known } = await supabase
    .from('cofounder_actions')
    .select('id, status, reviewed_at, applied_at, external_id')
    .eq('fingerprint', fingerprint)
    .overrideTypes<{ status: ActionStatus }>()
    .maybeSingle();
  if (known) {
    const { id, status, applied_at, reviewed_at } = known;
    const days = isDraftReference(known.external_id) ? 0 : COOLDOWN_DAYS[status];
    const decidedAt = Date.parse(applied_at ?? reviewed_at ?? '');
    if (days === undefined || Date.now() - decidedAt < days * DAY_MS) return null;
    // The buttons of older messages belong to the text that stands there.
    await fileAway(id, fingerprint);
  }
  const insertion = supabase.from('cofounder_actions').insert(row).select('id').single();
  return (await unlessRefused('there already', insertion))?.data.id ?? null;
}

/** Apple's ids are at least so long; models make shorter ones up. */
const MIN_REVIEW_ID_CHARS = 16;

/** Whether the review is there, and nobody has answered it. */
export async function isReplyableReview(ownerEmail: string, reviewId: string): Promise<boolean> {
  if (reviewId.length < MIN_REVIEW_ID_CHARS) return false;
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return true;
  const { data } = await supabase
    .from('asc_reviews')
    .select('response_id')
    .eq('user_id', userId)
    .eq('id', reviewId)
    .maybeSingle();
  return data !== null && data.response_id === null;
}

/** Closes proposed replies to reviews that the owner has answered by hand; answers how many. */
export async function reconcileUserTasks(ownerEmail: string, appId: string): Promise<number> {
  const { data: replies } = await supabase
    .from('cofounder_actions')
    .select('id, payload')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('action_type', 'asc_review_reply')
    .in('status', ['proposed', 'approved'])
    .overrideTypes<{ payload: { reviewId: string } }>();
  const userId = replies.length > 0 ? await resolveWebUserIdByEmail(ownerEmail) : null;
  if (!userId) return 0;
  const { data: answered } = await supabase
    .from('asc_reviews')
    .select('id')
    .eq('user_id', userId)
    .in(
      'id',
      replies.map(({ payload }) => payload.reviewId),
    )
    .not('response_id', 'is', null);
  const closed = replies.filter(({ payload }) =>
    answered.some(({ id }) => id === payload.reviewId),
  );
  if (closed.length === 0) return 0;
  await supabase
    .from('cofounder_actions')
    .update({ status: 'superseded', reviewed_at: new Date().toISOString() })
    .in(
      'id',
      closed.map(({ id }) => id),
    );
  return closed.length;
}
