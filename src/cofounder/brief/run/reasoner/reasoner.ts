/** The thinking of one briefing: research, writing, a critical second look, and the figures that are code's. */

import type { DailyReport } from '#common/daily-report-schemas.ts';
import type { ResolvedLlm } from '../../../models/llm-providers.ts';
import type { ProviderAttempt } from '../../../models/provider-failures.ts';
import { stripTopicsFromContext } from '../../../preferences/brief-topics.ts';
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
  const thinking: Thinking = { ...input, failover, tokens: 0, toolCalls: 0, costUsd: 0 };
  const collected = formatTodayForPrompt(new Date(), preferences.timezone) + input.context;

  const { findings, degraded }: Research =
    preferences.analysisDepth === 'quick'
      ? { findings: '', degraded: null }
      : await research(thinking, collected);
  const data = collected + stripTopicsFromContext(findings, preferences.briefingExcludeTopics);
  const draft = await synthesise(thinking, data);
  const written = await review(thinking, data, draft);

  const report = await finishReport(thinking, data, written, Date.now() - startedAt);
  const { provider, usingByok, researchModelId, synthesisModelId } = failover.active();
  const llm = { provider, usingByok, researchModelId, synthesisModelId };
  return { report, llm: { ...llm, failovers: failover.attempts }, degraded };
}
