/**
 * Which changes the co-founder may make without asking. What isn't here spends money, reaches customers
 * or runs for weeks, and always waits for the owner.
 */

import type { ActionType, ExternalAction } from './action-schemas.ts';
import { proposedTextOf } from './action-types.ts';
import type { CofounderPreferences } from './cofounder-preferences.ts';

type Autopilot = Pick<CofounderPreferences, 'autopilotLevel' | 'autoApproveTypes'>;

type AutoApprovable = {
  type: ActionType;
  /** As the settings name them. */
  label: string;
  /** Without one it runs only where the owner has allowed the type. */
  fromLevel?: number;
};

export const AUTO_APPROVABLE: readonly AutoApprovable[] = [
  { type: 'linear_issue', label: 'Linear issues', fromLevel: 2 },
  { type: 'github_issue', label: 'GitHub issues', fromLevel: 2 },
  { type: 'notion_page', label: 'Notion pages', fromLevel: 2 },
  { type: 'webhook_post', label: 'Webhook events', fromLevel: 2 },
  { type: 'slack_summary', label: 'Slack messages' },
  { type: 'asc_metadata_update', label: 'App Store texts', fromLevel: 3 },
  { type: 'asc_version_create', label: 'App Store versions', fromLevel: 3 },
  { type: 'google_play_metadata_update', label: 'Google Play texts' },
  { type: 'asc_review_reply', label: 'Replies to reviews' },
  { type: 'engineering_delegate', label: 'Tasks for coding agents' },
];

export function shouldAutoApproveAction(
  { autopilotLevel, autoApproveTypes }: Autopilot,
  type: ActionType,
): boolean {
  const found = AUTO_APPROVABLE.find((one) => one.type === type);
  if (!found || autopilotLevel <= 0) return false;
  return autoApproveTypes.includes(type) || autopilotLevel >= (found.fromLevel ?? Infinity);
}

/** Several such may be approved at a stroke: none of the others, and none that comes with a warning. */
export const canBeApprovedWithOthers = (action: ExternalAction): boolean =>
  AUTO_APPROVABLE.some(({ type }) => type === action.type) && !proposedTextOf(action)?.warning;
