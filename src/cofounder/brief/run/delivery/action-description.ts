/** Why an action is proposed, for messages that show its title and its text already. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { describeDroppedRankingTerms, type RankingTerm } from '../../../actions/ranking-risk.ts';
import { starCount } from '../../../messaging/brief-email-content.ts';

export function getActionDescription(action: ExternalAction): string {
  const lines = [
    ...particularsOf(action),
    'rationale' in action && action.rationale,
    'expectedImpact' in action && action.expectedImpact && `Expected: ${action.expectedImpact}`,
    'rankingTermsAtRisk' in action && rankingRiskLine(action.rankingTermsAtRisk),
  ];
  return lines.filter(Boolean).join('\n');
}

const rankingRiskLine = (terms: readonly RankingTerm[] = []) =>
  terms.length > 0 && `⚠️ ${describeDroppedRankingTerms(terms)}`;

function particularsOf(action: ExternalAction): (string | undefined)[] {
  switch (action.type) {
    case 'asc_review_reply':
      return [`${'★'.repeat(starCount(action.reviewRating))} review`];
    case 'ppo_experiment_create':
      return [
        `${action.trafficProportion}% of the visitors see a variant.`,
        `Hypothesis: ${action.hypothesis}`,
      ];
    case 'lifecycle_campaign':
      return [action.suggestedAction];
    case 'engineering_delegate':
      return [
        `For ${action.provider}${action.repo ? ` in ${action.repo}` : ''}`,
        action.featureGap && `Gap: ${action.featureGap}`,
      ];
    default:
      return [];
  }
}
