/** Which of the local figures answer a question. */

import type { LocalChatAppContext, LocalChatMessage } from '#bridge/local-chat.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import {
  asksForFigures,
  isAdsToolIntent,
  isAnalyticsTimeRangeIntent,
  isAnalyticsToolIntent,
  isFollowUpQuestion,
  isKeywordToolIntent,
  isLocalOverviewIntent,
  isRevenueToolIntent,
  isReviewsToolIntent,
  isSocialAdsIntent,
  wantsWords,
} from './intents.ts';
import {
  answerFromFigures,
  type FigureTool,
  runReviewsTool,
  SOCIAL_ADS_UNAVAILABLE,
} from './tools.ts';

export type AnswerFromFigures = (
  ...asked: Parameters<typeof answerFromFigures>
) => string | Promise<string>;

/** The finished answer; null when the model is to answer. */
export async function routeLocalTools(
  prompt: string,
  app: LocalChatAppContext | null,
  earlier: readonly LocalChatMessage[],
  answer: AnswerFromFigures = answerFromFigures,
): Promise<string | null> {
  const asked = normalizeIntentText(prompt);
  if (wantsWords(asked)) return null;
  const isOtherPeriod = isAnalyticsTimeRangeIntent(asked, prompt, earlier);
  if (!isOtherPeriod && !asksForFigures(asked)) return null;
  if (earlier.length > 0 && isFollowUpQuestion(prompt) && !isOtherPeriod) return null;

  const text = hasSubject(asked) || !isOtherPeriod ? asked : lastSubject(earlier);
  if (isSocialAdsIntent(text)) return SOCIAL_ADS_UNAVAILABLE;
  const isAds = isAdsToolIntent(text);
  const isAnalytics = isAnalyticsToolIntent(text) || (isOtherPeriod && !hasSubject(text));
  const tools: (FigureTool | 'reviews' | false)[] = [
    isKeywordToolIntent(text) && 'keywords',
    isAnalytics && !isAds && 'analytics',
    isReviewsToolIntent(text) && 'reviews',
    isAds && 'ads',
    isRevenueToolIntent(text) && 'revenue',
  ];
  const chosen = tools.filter((tool) => tool !== false);
  if (chosen.length === 0 && app && isLocalOverviewIntent(text)) {
    chosen.push('analytics', 'revenue');
  }
  const answers = await Promise.all(
    chosen.map((tool) => (tool === 'reviews' ? runReviewsTool(app) : answer(tool, app, prompt))),
  );
  return answers.length > 0 ? answers.join('\n\n') : null;
}

const SUBJECTS = [
  isKeywordToolIntent,
  isAnalyticsToolIntent,
  isReviewsToolIntent,
  isAdsToolIntent,
  isRevenueToolIntent,
];

const hasSubject = (text: string) => SUBJECTS.some((isIt) => isIt(text));

/** "And in November?" is about what was asked before. */
const lastSubject = (earlier: readonly LocalChatMessage[]): string =>
  earlier
    .filter(({ role }) => role === 'user')
    .map(({ content }) => normalizeIntentText(content))
    .findLast(hasSubject) ?? '';
