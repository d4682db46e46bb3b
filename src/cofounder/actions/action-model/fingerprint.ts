/** Tells whether a proposal came before, however its reasons are worded this time. */

import { createHash } from 'node:crypto';
import type { ActionType } from '#common/action-providers.ts';
import type { ActionOf, ExternalAction } from './external-action.ts';
import { normalizeActionSubject } from './titles.ts';

/** What is changed, and into what. Messages are new with every new text. */
const IDENTITY: { [Type in ActionType]: (action: ActionOf<Type>) => unknown[] } = {
  slack_summary: ({ headline, bodyMarkdown }) => [headline, bodyMarkdown],
  webhook_post: ({ event, summary }) => [event, summary],
  notion_page: ({ title, bodyMarkdown }) => [title, bodyMarkdown],
  linear_issue: ({ title }) => [normalizeActionSubject(title)],
  github_issue: ({ title }) => [normalizeActionSubject(title)],
  engineering_delegate: ({ title }) => [normalizeActionSubject(title)],
  asc_metadata_update: ({ field, locale, proposedValue }) => [field, locale, proposedValue],
  asc_review_reply: ({ reviewId }) => [reviewId],
  asc_version_create: ({ versionString }) => [versionString],
  ppo_experiment_create: ({ name }) => [normalizeActionSubject(name)],
  google_play_metadata_update: ({ field, language, proposedValue }) => [
    field,
    language,
    proposedValue,
  ],
  revenuecat_experiment: ({ operation, offeringId }) => [operation, offeringId],
  lifecycle_campaign: ({ segment }) => [normalizeActionSubject(segment)],
  asa_campaign_update: ({ campaignId, operation, dailyBudgetAmount }) => [
    campaignId,
    operation,
    dailyBudgetAmount,
  ],
  asa_keyword_bid_update: ({ keywordId, proposedBid }) => [keywordId, proposedBid],
  asa_add_negative_keywords: ({ campaignId, keywords }) => [campaignId, keywords],
  meta_campaign_update: ({ objectId, operation, dailyBudgetMinor }) => [
    objectId,
    operation,
    dailyBudgetMinor,
  ],
  tiktok_campaign_update: ({ campaignId, operation, budget }) => [campaignId, operation, budget],
  ugc_clip: ({ personaId, script }) => [personaId, script],
};

export function computeActionFingerprint(
  ownerEmail: string,
  appId: string,
  action: ExternalAction,
): string {
  const identityOf = IDENTITY[action.type] as (action: ExternalAction) => unknown[];
  const identity = JSON.stringify([ownerEmail, appId, action.type, ...identityOf(action)]);
  return createHash('sha256').update(identity).digest('hex');
}
