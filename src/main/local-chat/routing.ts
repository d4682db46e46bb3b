/** Which of the local figures answer a question. */

import type { LocalChatAppContext, LocalChatMessage } from '#bridge/local-chat.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { paragraphs } from './figures.ts';
import {
  isAdsToolIntent,
  isAnalyticsToolIntent,
  isKeywordToolIntent,
  isLocalOverviewIntent,
  isPlainlyAsked,
  isRevenueToolIntent,
  isReviewsToolIntent,
  isSocialAdsIntent,
} from './intents.ts';
import { describeKeywords, type ReadKeywords } from './keywords.ts';
import {
  answerFromFigures,
  type FigureTool,
  NO_KEYWORDS,
  runReviewsTool,
  SOCIAL_ADS_UNAVAILABLE,
} from './tools.ts';

export type AnswerFromFigures = (
  ...asked: Parameters<typeof answerFromFigures>
) => string | null | Promise<string | null>;

type Services = { answer?: AnswerFromFigures | undefined; readKeywords?: ReadKeywords };

/** The finished answer, where one holds exactly what was asked for; null when the model is to answer. */
export async function routeLocalTools(
  prompt: string,
  app: LocalChatAppContext | null,
  earlier: readonly LocalChatMessage[],
  { answer = answerFromFigures, readKeywords = async () => [] }: Services = {},
): Promise<string | null> {
  const asked = normalizeIntentText(prompt);
  if (!isPlainlyAsked(asked, app?.appName)) return null;
  const text = hasSubject(asked) ? asked : lastSubject(earlier, app);
  if (isSocialAdsIntent(text)) return SOCIAL_ADS_UNAVAILABLE;
  const isAds = isAdsToolIntent(text);
  const tools: (FigureTool | 'reviews' | false)[] = [
    isKeywordToolIntent(text) && 'keywords',
    isAnalyticsToolIntent(text) && !isAds && 'analytics',
    isReviewsToolIntent(text) && 'reviews',
    isAds && 'ads',
    isRevenueToolIntent(text) && 'revenue',
  ];
  const chosen = tools.filter((tool) => tool !== false);
  if (chosen.length === 0 && app && isLocalOverviewIntent(text)) {
    chosen.push('analytics', 'revenue');
  }
  const answers = await Promise.all(
    chosen.map(async (tool) => {
      if (tool === 'reviews') return runReviewsTool(app, prompt);
      if (tool !== 'keywords') return answer(tool, app, prompt);
      const lists = [describeKeywords(await readKeywords(app)), await answer(tool, app, prompt)];
      return paragraphs(...lists) || NO_KEYWORDS;
    }),
  );
  return answers.length > 0 && !answers.includes(null) ? answers.join('\n\n') : null;
}

const SUBJECTS = [
  isKeywordToolIntent,
  isAnalyticsToolIntent,
  isReviewsToolIntent,
  isAdsToolIntent,
  isRevenueToolIntent,
  isLocalOverviewIntent,
];

const hasSubject = (text: string) => SUBJECTS.some((isIt) => isIt(text));

/** "And in November?" is about what was asked before, unless that was the model's to answer. */
function lastSubject(earlier: readonly LocalChatMessage[], app: LocalChatAppContext | null) {
  const last = earlier
    .filter(({ role }) => role === 'user')
    .map(({ content }) => normalizeIntentText(content))
    .findLast(hasSubject);
  return last && isPlainlyAsked(last, app?.appName) ? last : '';
}
