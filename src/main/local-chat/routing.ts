/** Which of the local figures answer a question. */

import type { LocalChatAppContext, LocalChatMessage } from '#bridge/local-chat.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import {
  isAdsToolIntent,
  isAnalyticsTimeRangeIntent,
  isAnalyticsToolIntent,
  isFollowUpQuestion,
  isKeywordToolIntent,
  isLocalOverviewIntent,
  isMetaAdsIntent,
  isRevenueToolIntent,
  isReviewsToolIntent,
} from './intents.ts';
import { runRevenueSummaryTool } from './revenue-tool.ts';
import {
  META_ADS_UNAVAILABLE,
  runAdsSummaryTool,
  runAnalyticsSummaryTool,
  runKeywordListTool,
  runReviewsTool,
} from './tools.ts';

/** The finished answer; null when the model is to answer. */
export async function routeLocalTools(
  prompt: string,
  app: LocalChatAppContext | null,
  earlier: readonly LocalChatMessage[],
): Promise<string | null> {
  const text = normalizeIntentText(prompt);
  const isOtherPeriod = isAnalyticsTimeRangeIntent(text, prompt, earlier);
  if (earlier.length > 0 && isFollowUpQuestion(prompt) && !isOtherPeriod) return null;
  if (isMetaAdsIntent(text)) return META_ADS_UNAVAILABLE;

  const isAds = isAdsToolIntent(text);
  const isAnalytics = isAnalyticsToolIntent(text, prompt) || isOtherPeriod;
  const answers = [
    isKeywordToolIntent(text) && runKeywordListTool(app),
    isAnalytics && !isAds && runAnalyticsSummaryTool(app, prompt),
    isReviewsToolIntent(text) && (await runReviewsTool(app)),
    isAds && runAdsSummaryTool(app, prompt),
    isRevenueToolIntent(text) && runRevenueSummaryTool(app, prompt),
  ].filter((answer) => answer !== false);
  if (answers.length === 0 && app && isLocalOverviewIntent(text)) {
    answers.push(runAnalyticsSummaryTool(app, prompt), runRevenueSummaryTool(app, prompt));
  }
  return answers.length > 0 ? answers.join('\n\n') : null;
}
