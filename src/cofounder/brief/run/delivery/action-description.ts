/** Why an action is proposed, for messages that show its title and its text already. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { starCount } from '../../../messaging/brief-email-content.ts';

export function getActionDescription(action: ExternalAction): string {
  const lines = [
    ...particularsOf(action),
    'rationale' in action && action.rationale,
    'expectedImpact' in action && action.expectedImpact && `Expected: ${action.expectedImpact}`,
  ];
  return lines.filter(Boolean).join('\n');
}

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
