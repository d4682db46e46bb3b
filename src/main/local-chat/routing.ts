/** Which of the local figures answer a question. */

import type { LocalChatAppContext, LocalChatMessage } from '#bridge/local-chat.ts';
import { readAskedPeriods } from '#common/asked-periods.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import type { PeriodQuery } from '#common/periods.ts';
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
  if (!isPlainlyAsked(prompt, app?.appName)) return null;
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
  const periods = periodsAskedFor(prompt, earlier);
  const answerOf = async (tool: (typeof chosen)[number], period: PeriodQuery) => {
    if (tool === 'reviews') return runReviewsTool(app, prompt, period);
    const found = await answer(tool, app, prompt, period);
    if (tool !== 'keywords') return found;
    return paragraphs(describeKeywords(await readKeywords(app)), found) || NO_KEYWORDS;
  };
  const answers = await Promise.all(
    chosen.flatMap((tool) =>
      (tool === 'keywords' ? [{}] : periods).map((period) => answerOf(tool, period)),
    ),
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
  const last = earlier.findLast(
    ({ role, content }) => role === 'user' && hasSubject(normalizeIntentText(content)),
  );
  return last && isPlainlyAsked(last.content, app?.appName)
    ? normalizeIntentText(last.content)
    : '';
}

const GOES_ON = /^(?:and|ve|peki|(?:what|how) about)\b/;

/** One that names no days is about those before, unless it begins something new. */
export function periodsAskedFor(
  prompt: string,
  earlier: readonly LocalChatMessage[],
): readonly PeriodQuery[] {
  let last: readonly PeriodQuery[] = [];
  for (const { role, content, createdAt } of earlier) {
    if (role !== 'user') continue;
    const { periods } = readAskedPeriods(content, { now: new Date(createdAt), earlier: last });
    if (periods.length > 0 || isNewSubject(content)) last = periods;
  }
  const { periods } = readAskedPeriods(prompt, { earlier: last });
  if (periods.length > 0) return periods;
  return isNewSubject(prompt) || last.length === 0 ? [{}] : last;
}

function isNewSubject(prompt: string): boolean {
  const text = normalizeIntentText(prompt);
  return hasSubject(text) && !GOES_ON.test(text);
}
