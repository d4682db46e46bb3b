/** What the thinking of one briefing works from, and the model calls that it is made of. */

import { extractJsonMiddleware, generateText, Output, type ToolSet, wrapLanguageModel } from 'ai';
import type { z } from 'zod';
import type { MemoryFact } from '#common/api/memory.ts';
import type { AsoAudit } from '#common/aso-audit.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type {
  Forecast,
  Retention,
  SpecialistAgentReport,
  UnitEconomics,
} from '#common/daily-report-schemas.ts';
import type { FailedRun } from '../../../models/billing-alert.ts';
import type { Failover } from '../../../models/failover-model.ts';
import { costOfSteps } from '../../../models/llm-prices.ts';
import type { ResolvedLlm } from '../../../models/llm-providers.ts';
import type { Cadence } from '../../../prompts/presets.ts';
import type { Alert } from '../../context/alerts.ts';
import type { CalibrationProfile } from '../../context/calibration.ts';
import type { ProductWeek } from '../../context/product-week.ts';
import { MODEL_ROLES } from '../model-failover.ts';
import type { RunLogger } from '../run-event-log.ts';

export type ReasonInput = FailedRun & {
  country: string;
  cadence: Cadence;
  preferences: Pick<
    CofounderPreferences,
    | 'analysisDepth'
    | 'enabledIntegrations'
    | 'briefingExcludeTopics'
    | 'briefingLanguage'
    | 'timezone'
  >;
  /** The integrations that are, whether or not actions go through them. */
  connected: readonly string[];
  chain: readonly [ResolvedLlm, ...ResolvedLlm[]];
  logger: RunLogger;
  /** The phase of the run that all events hang under. */
  parentId: string | null;
  /** Ends the run. */
  signal: AbortSignal;
  /** When that happens by itself, in milliseconds. */
  endsAt: number;
  systemPrompt: string;
  /** Everything that was collected, as the models read it. */
  context: string;
  tools: ToolSet;
  /** The report's own figures. */
  week: ProductWeek;
  /** What the owner must know before anything else. */
  alerts: readonly Alert[];
  aso: Pick<AsoAudit, 'asoScore' | 'gradeLabel'> | null;
  economics: UnitEconomics | null;
  retention: Retention | null;
  forecasts: readonly Forecast[];
  specialistReports: SpecialistAgentReport[];
  calibration: CalibrationProfile;
  memoryFacts: readonly MemoryFact[];
  /** By the first six digits of their ids. */
  hypothesisLabels: ReadonlyMap<string, string>;
  /** "[Q1]", "[Q2]": the actions that wait for the owner. */
  queueRefs: readonly string[];
  approvedTitles: readonly string[];
};

/** One briefing being thought out. The figures grow with every call. */
export type Thinking = ReasonInput & {
  failover: Failover;
  tokens: number;
  toolCalls: number;
  costUsd: number;
};

/** Whoever asks a model within a run. */
export type Asking = Pick<
  Thinking,
  'failover' | 'logger' | 'parentId' | 'signal' | 'tokens' | 'costUsd'
>;

type ObjectCall<Value> = {
  role: 'synthesis' | 'critique';
  /** What the call is for, in the timeline. */
  functionId: string;
  schema: z.ZodType<Value>;
  instructions: string;
  prompt: string;
  signal?: AbortSignal;
};

/** A structured answer; raises what the owner should hear, or what was wrong with the answer. */
export async function writeObject<Value>(
  thinking: Asking,
  { role, functionId, schema, instructions, prompt, signal = thinking.signal }: ObjectCall<Value>,
): Promise<Value> {
  const startedAt = new Date();
  const model = wrapLanguageModel({
    model: thinking.failover.model(MODEL_ROLES[role]),
    middleware: extractJsonMiddleware(),
  });
  try {
    const result = await generateText({
      model,
      output: Output.object({ schema }),
      instructions,
      prompt,
      abortSignal: signal,
      maxRetries: 1,
    });
    const { output, finishReason } = result;
    await recordCall(thinking, {
      name: 'ai.generateObject',
      functionId,
      startedAt,
      result: { ...result, finishReason },
      input: { system: instructions, prompt },
      output,
    });
    return output;
  } catch (error) {
    throw thinking.failover.explain(error);
  }
}

type CallResult = {
  steps: Parameters<typeof costOfSteps>[0];
  finishReason: string;
};

/** Counts a call and writes it into the timeline; answers its event's id. */
export async function recordCall(
  thinking: Asking,
  call: {
    name: string;
    functionId: string;
    startedAt: Date;
    result: CallResult;
    input: unknown;
    output: unknown;
  },
): Promise<string | null> {
  const { name, functionId, startedAt, result, input, output } = call;
  const { steps, finishReason } = result;
  const sum = (kind: 'inputTokens' | 'outputTokens' | 'totalTokens') =>
    steps.reduce((total, { usage }) => total + (usage[kind] ?? 0), 0);
  const costUsd = costOfSteps(steps, startedAt);
  thinking.tokens += sum('totalTokens');
  thinking.costUsd += costUsd;
  return thinking.logger.aiCall({
    name,
    functionId,
    model: steps.at(-1)?.response.modelId ?? '',
    durationMs: Date.now() - startedAt.getTime(),
    tokensInput: sum('inputTokens'),
    tokensOutput: sum('outputTokens'),
    tokensTotal: sum('totalTokens'),
    finishReason,
    costUsd,
    input,
    output,
    parentId: thinking.parentId,
  });
}
