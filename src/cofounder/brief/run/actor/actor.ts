/** The last phase of a briefing: what it proposes is queued for the owner, or done where that is allowed. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { changesNothing, getActionTitle, resolveProviderId } from '#common/action-types.ts';
import { createLogger } from '#node/logger.ts';
import { optional } from '#server/optional.ts';
import { reviewAction } from '../../../actions/action-review.ts';
import { withBudgets } from '../../../actions/ad-budgets.ts';
import { isConnectionError } from '../../../actions/integration-health.ts';
import { withLiveText } from '../../../actions/live-texts.ts';
import { PROVIDER_MAP } from '../../../actions/providers.ts';
import { withRankingTermsAtRisk } from '../../../actions/ranking-risk.ts';
import { withTrueNames } from '../../../actions/true-names.ts';
import { evaluateActionPolicies, runsUnasked } from '../../../preferences/policy-rules.ts';
import type { PendingAction } from '../delivery/briefing.ts';
import type { ActorContext, RunActionOutcome } from './actor-context.ts';
import type { OwnerIntegration } from './integrations.ts';
import { checkedListingChange } from './listing-changes.ts';
import {
  fileProposal,
  isReplyableReview,
  reconcileUserTasks,
  withoutRepetitions,
} from './proposals.ts';

/** What became of the run's proposals, for its row. */
export type ActorResult = {
  actionsApplied: number;
  actionsProposed: number;
  /** Why proposals were left out. */
  skipped: string[];
  closedReviewReplies: number;
};

const log = createLogger('actor');

/** Only through these can a change be carried out; everything else stays advice. */
export const usableIntegrations = (integrations: readonly OwnerIntegration[]): OwnerIntegration[] =>
  integrations.filter(({ enabled, provider }) => enabled && PROVIDER_MAP.has(provider));

export async function runActor(context: ActorContext): Promise<{
  /** Of the proposals, those that the run has dealt with. */
  actions: ExternalAction[];
  outcomes: RunActionOutcome[];
  pending: PendingAction[];
  result: ActorResult;
}> {
  const { ownerEmail, appId } = context;
  const closedReviewReplies = await optional(
    'the reviews that the owner has answered',
    0,
    reconcileUserTasks(ownerEmail, appId),
  );
  const feasible = await feasibleActions(context);
  const { kept, skipped } = await withoutRepetitions(context, feasible);
  const handled: (PendingAction & { outcome: RunActionOutcome })[] = [];
  for (const action of kept) {
    const filed = await handle(context, action);
    if (filed) handled.push({ action, ...filed });
  }
  const outcomes = handled.map(({ outcome }) => outcome);
  const count = (status: RunActionOutcome['status']) =>
    outcomes.filter((outcome) => outcome.status === status).length;
  const reasons = skipped.map(({ reason }) => reason);
  if (reasons.length > 0) log.info('proposals left out', { appId, reasons });
  return {
    actions: handled.map(({ action }) => action),
    outcomes,
    pending: handled.filter(({ outcome }) => outcome.status === 'awaiting_approval'),
    result: {
      actionsApplied: count('applied'),
      actionsProposed: count('awaiting_approval'),
      skipped: reasons,
      closedReviewReplies,
    },
  };
}

async function feasibleActions(context: ActorContext) {
  const { ownerEmail, appId, report, integrations, listing } = context;
  const usable = usableIntegrations(integrations).map(({ provider }) => provider);
  const actions = report.proposedExternalActions
    .filter((action) => usable.includes(resolveProviderId(action) ?? ''))
    .flatMap((action) => checkedListingChange(action, listing) ?? []);
  const isFeasible = await Promise.all(
    actions.map(
      (action) =>
        action.type !== 'asc_review_reply' || isReplyableReview(ownerEmail, action.reviewId),
    ),
  );
  const feasible = await Promise.all(
    actions
      .filter((_, place) => isFeasible[place])
      .map(async (action) => {
        const named = await withTrueNames(ownerEmail, action);
        // The run has read the App Store's texts already.
        const isRead = action.type === 'asc_metadata_update';
        const change = withBudgets(ownerEmail, named).then((found) =>
          isRead ? found : withLiveText(ownerEmail, appId, found),
        );
        return optional('a change that nobody could carry out', null, change);
      }),
  );
  const changes = await Promise.all(
    feasible
      .filter((action) => action !== null)
      .map((change) => withRankingTermsAtRisk(ownerEmail, appId, change)),
  );
  return changes.filter((change) => !changesNothing(change));
}

/** Null for a proposal that the owner never gets to see. */
async function handle(
  context: ActorContext,
  action: ExternalAction,
): Promise<{ id: string; outcome: RunActionOutcome } | null> {
  const { ownerEmail, prefs, logger } = context;
  const title = getActionTitle(action);
  const rule = evaluateActionPolicies(action, prefs.policyRules);
  if (rule) {
    await logger.info(`Your rule "${rule.label}" applies to "${title}"`, {
      metadata: { phase: 'actions', effect: rule.effect, ruleId: rule.id },
    });
  }
  if (rule?.effect === 'block') return null;
  const id = await fileProposal(context, action);
  if (!id) return null;
  const told = runsUnasked(action, prefs)
    ? await carryOut(ownerEmail, id)
    : { status: 'awaiting_approval' as const };
  return { id, outcome: { type: action.type, title, ...told } };
}

async function carryOut(
  ownerEmail: string,
  actionId: string,
): Promise<Omit<RunActionOutcome, 'type' | 'title'>> {
  const decision = await reviewAction({ ownerEmail, actionId, decision: 'approved' });
  if (!decision.ok) return { status: 'failed', detail: decision.error };
  const { status, externalId, detail, error } = decision.result;
  if (status === 'applied') return { status, externalId, detail: error ?? detail };
  // What it would replace has changed since the run has read it.
  if (status === 'proposed') return { status: 'awaiting_approval' };
  return { status: isConnectionError(error) ? 'blocked' : 'failed', detail: error };
}
