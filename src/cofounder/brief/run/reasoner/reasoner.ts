/** The thinking of one briefing: research, writing, a critical second look, and the figures that are code's. */

import type { DailyReport } from '#common/daily-report-schemas.ts';
import type { ResolvedLlm } from '../../../models/llm-providers.ts';
import type { ProviderAttempt } from '../../../models/provider-failures.ts';
import {
  findExcludedTopicLines,
  stripTopicsFromContext,
} from '../../../preferences/brief-topics.ts';
import { formatAlerts } from '../../context/alerts.ts';
import { createRunFailover, formatTodayForPrompt } from '../model-failover.ts';
import { finishReport } from './finish.ts';
import { type Research, research } from './research.ts';
import { review } from './review.ts';
import { synthesise } from './synthesis.ts';
import type { ReasonInput, Thinking } from './thinking.ts';

export type ReasonResult = {
  report: DailyReport;
  /** Who served it in the end, and who failed before. */
  llm: Pick<ResolvedLlm, 'provider' | 'usingByok' | 'researchModelId' | 'synthesisModelId'> & {
    failovers: readonly ProviderAttempt[];
  };
  /** The research ended early; the briefing rests on what it had found. */
  degraded: Research['degraded'];
};

export async function reason(input: ReasonInput): Promise<ReasonResult> {
  const startedAt = Date.now();
  const { chain, preferences } = input;
  const failover = createRunFailover(chain, input);
  const { briefingExcludeTopics: topics } = preferences;
  const alerts = input.alerts.filter(
    ({ title, detail }) => findExcludedTopicLines(`${title} ${detail}`, topics).length === 0,
  );
  const thinking: Thinking = { ...input, alerts, failover, tokens: 0, toolCalls: 0, costUsd: 0 };
  const collected = [
    formatTodayForPrompt(new Date(), preferences.timezone).trim(),
    formatAlerts(alerts).trim(),
    input.context,
  ]
    .filter(Boolean)
    .join('\n\n');

  const { findings, degraded }: Research =
    preferences.analysisDepth === 'quick'
      ? { findings: '', degraded: null }
      : await research(thinking, collected);
  const data = collected + stripTopicsFromContext(findings, topics);
  const draft = await synthesise(thinking, data);
  const written = await review(thinking, data, draft);

  const report = await finishReport(thinking, data, written, Date.now() - startedAt);
  const { provider, usingByok, researchModelId, synthesisModelId } = failover.active();
  const llm = { provider, usingByok, researchModelId, synthesisModelId };
  return { report, llm: { ...llm, failovers: failover.attempts }, degraded };
}
