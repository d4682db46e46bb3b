/** Turns what the model wrote into the report that is stored: every figure that code knows is code's. */

import type { DailyReport, LlmDailyReport } from '#common/daily-report-schemas.ts';
import { rounded } from '#common/rounded.ts';
import { enforceActionBridge } from '../../../actions/daily-report.ts';
import { dropExcludedTopics, findExcludedTopicLines } from '../../../preferences/brief-topics.ts';
import { resolveLanguage } from '../../../prompts/system-prompt.ts';
import { rankActions } from '../../context/action-ranking.ts';
import { headlineWith } from '../../context/alerts.ts';
import { withoutInventedFigures } from '../../context/briefing-amounts.ts';
import { stripQueueRefs } from '../../context/briefing-validators.ts';
import { calibrationMultiplierForAction } from '../../context/calibration.ts';
import { scrubInternalIds } from '../../context/internal-ids.ts';
import { withoutEmptySections } from '../../context/kept-sentences.ts';
import type { Thinking } from './thinking.ts';
import { translateAlerts } from './translated-alerts.ts';

/** Where all that the model found worth a headline is about what the owner leaves out. */
const UNTOLD = 'Your briefing is here';

const REVENUE_METRICS = /revenue|mrr|subscri/i;

export async function finishReport(
  thinking: Thinking,
  data: string,
  draft: LlmDailyReport,
  durationMs: number,
): Promise<DailyReport> {
  const { preferences, logger, parentId, alerts, calibration } = thinking;
  const { enabledIntegrations, briefingExcludeTopics: topics } = preferences;
  const bridged = enforceActionBridge(draft, {
    hasEnabledIntegrations: enabledIntegrations.length > 0,
    hasSlack: enabledIntegrations.includes('slack'),
  });
  const { report: onTopic, dropped } = dropExcludedTopics(withoutInventions(bridged, data), topics);
  if (dropped > 0) {
    await logger.warn(`Dropped ${dropped} item(s) on a topic the owner excluded`, {
      metadata: { phase: 'topic_audit', topics },
      parentId,
    });
  }
  const { briefingMarkdown, highlights } = onTopic;
  // It goes into the subject of mails, where others may read it.
  const isHeadlineOff = findExcludedTopicLines(onTopic.headline, topics).length > 0;
  const written = isHeadlineOff ? (highlights[0]?.title ?? UNTOLD) : onTopic.headline;
  const language = resolveLanguage(preferences, thinking.memoryFacts);
  const isRevenueExcluded = topics.includes('revenue');
  return {
    ...onTopic,
    headline: headlineWith(alerts, written, language),
    alerts: await translateAlerts(
      thinking,
      alerts.map(({ title, detail, isUrgent }) => ({ title, detail, isUrgent })),
      language,
    ),
    briefingMarkdown:
      briefingMarkdown &&
      withoutEmptySections(scrubInternalIds(briefingMarkdown, thinking.hypothesisLabels)),
    prioritizedActions: rankActions(onTopic.prioritizedActions, (action) =>
      calibrationMultiplierForAction(calibration, action),
    ),
    health: healthOf(thinking),
    ...(thinking.retention && !isRevenueExcluded && { retention: thinking.retention }),
    forecasts: thinking.forecasts
      .filter(({ metricPath }) => !isRevenueExcluded || !REVENUE_METRICS.test(metricPath))
      .map(({ metricPath, label, horizonDays, expected, ifNothingChanges, confidence }) => ({
        metricPath,
        label,
        horizonDays,
        expected,
        ifNothingChanges,
        confidence,
      })),
    specialistReports: thinking.specialistReports,
    metrics: {
      llmTokens: thinking.tokens,
      costUsd: rounded(thinking.costUsd, 4),
      toolCalls: thinking.toolCalls,
      durationMs,
    },
  };
}

/** What is told as a fact, and no data has, goes when the revision has left it; the headline stays. */
function withoutInventions(report: LlmDailyReport, data: string): LlmDailyReport {
  const checked = (text: string) => withoutInventedFigures(text, data);
  const { highlights, briefingMarkdown } = report;
  return {
    ...report,
    highlights: highlights
      .map(({ detail, ...highlight }) => ({ ...highlight, detail: checked(detail) }))
      .filter(({ title, detail }) => detail && checked(title)),
    briefingMarkdown: briefingMarkdown && checked(stripQueueRefs(briefingMarkdown)),
  };
}

/** The tiles, the goals and the measured outcomes of actions rest on these. */
function healthOf({ week, aso, economics }: Thinking): DailyReport['health'] {
  return {
    asoScore: aso?.asoScore ?? null,
    grade: aso?.gradeLabel,
    ...week,
    ...(economics && { economics }),
  };
}
