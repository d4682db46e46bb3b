/** What an action is called, and what it is about. */

import type { ActionType } from '#common/action-providers.ts';
import { cutText } from '#common/short-text.ts';
import type { ActionOf } from './external-action.ts';

const SCRIPT_CHARS = 60;

/** Null when a member that the title names is missing, as in rows of other versions. */
function words(texts: TemplateStringsArray, ...values: unknown[]): string | null {
  if (values.some((value) => value === undefined || value === null)) return null;
  return String.raw({ raw: texts }, ...values);
}

const TITLES: { [Type in ActionType]: (action: ActionOf<Type>) => string | null } = {
  slack_summary: ({ headline }) => words`${headline}`,
  linear_issue: ({ title }) => words`${title}`,
  github_issue: ({ title }) => words`${title}`,
  notion_page: ({ title }) => words`${title}`,
  engineering_delegate: ({ title }) => words`${title}`,
  webhook_post: ({ event }) => words`${event}`,
  asc_metadata_update: ({ field, locale }) => words`Update ${field} (${locale})`,
  asc_review_reply: ({ reviewTitle }) => words`Reply to review: ${reviewTitle}`,
  asc_version_create: ({ versionString }) => words`Create version ${versionString}`,
  revenuecat_experiment: ({ offeringName }) => words`Promote offering: ${offeringName}`,
  lifecycle_campaign: ({ segment }) => words`Winback: ${segment}`,
  ppo_experiment_create: ({ assetType, name }) => words`PPO ${assetType} experiment: ${name}`,
  google_play_metadata_update: ({ field, language }) =>
    words`Update Google Play ${field} (${language})`,
  asa_campaign_update: ({ operation, campaignName, dailyBudgetAmount, currency }) =>
    operation === 'set_budget'
      ? (words`ASA budget → ${dailyBudgetAmount ?? '?'} ${currency ?? ''}/day: ${campaignName}`?.trim() ??
        null)
      : words`ASA ${operation} campaign: ${campaignName}`,
  asa_keyword_bid_update: ({ proposedBid, currency, keywordText }) =>
    words`ASA bid → ${proposedBid} ${currency}: "${keywordText}"`,
  asa_add_negative_keywords: ({ keywords, campaignName }) =>
    words`ASA +${keywords?.length} negative keywords: ${campaignName}`,
  meta_campaign_update: ({ operation, objectName, dailyBudgetMinor }) =>
    operation === 'set_budget'
      ? words`Meta budget → ${((dailyBudgetMinor ?? 0) / 100).toFixed(2)}/day: ${objectName}`
      : words`Meta ${operation}: ${objectName}`,
  tiktok_campaign_update: ({ operation, campaignName, budget }) =>
    operation === 'set_budget'
      ? words`TikTok budget → ${budget ?? '?'}: ${campaignName}`
      : words`TikTok ${operation}: ${campaignName}`,
  ugc_clip: ({ personaName, episode, title, script }) =>
    words`UGC ${personaName}${episode ? ` ep ${episode}` : ''}: ${title || (script && cutText(script, SCRIPT_CHARS))}`,
};

/** An action without a title of its own goes by its type. */
export function getActionTitle(action: { type: string }): string {
  const titles: Readonly<Record<string, (action: never) => string | null>> = TITLES;
  const title = Object.hasOwn(titles, action.type) ? titles[action.type]?.(action as never) : null;
  return title ?? action.type;
}

/** The same for titles that differ in letter case, in white space, or in the amount after an arrow. */
export function normalizeActionSubject(title: string): string {
  return title
    .toLowerCase()
    .replace(/→[^:]*(?=:)/, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Two actions of one type and subject are about the same thing. Many reviews share a title. */
export function actionSubject(action: { type: string; reviewId?: unknown }): string {
  const subject = normalizeActionSubject(getActionTitle(action));
  return action.type === 'asc_review_reply' ? `${subject} (${action.reviewId})` : subject;
}
