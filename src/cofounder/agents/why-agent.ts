/** Finds out why one figure of an app moved. A report answers the same question for a while. */

import { createHash } from 'node:crypto';
import {
  extractJsonMiddleware,
  generateText,
  isStepCount,
  NoObjectGeneratedError,
  Output,
  wrapLanguageModel,
} from 'ai';
import { z } from 'zod';
import type { RcaReport } from '#common/api/why.ts';
import { rounded } from '#common/rounded.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { createFailover } from '../models/failover-model.ts';
import { costOfSteps } from '../models/llm-prices.ts';
import { type ResolvedLlm, resolveLlmForRun } from '../models/llm-providers.ts';
import { LlmProviderError } from '../models/provider-failures.ts';
import { summarizeNoObjectIssues } from '../models/unusable-answer.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';
import { buildWhyTools, type WhyToolContext } from './why-tools.ts';

export type WhyAgentInput = {
  ownerEmail: string;
  appId: string;
  metricPath: string;
  /** ISO times. */
  timeRange: { from: string; to: string };
  userQuestion?: string | null | undefined;
  signalId?: string | null | undefined;
};

export type WhyAgentResult = {
  /** Empty when the report couldn't be kept. */
  reportId: string;
  fromCache: boolean;
  report: RcaReport;
  costUsd: number;
  durationMs: number;
};

const log = createLogger('cofounder:why-agent');

const RESEARCH_MAX_STEPS = 6;
const HYPOTHESIS_MAX_STEPS = 2;
const CALL_TIMEOUT_MS = 150_000;
const ATTEMPTS = 2;
const BUCKET_MS = 300_000;
const KEY_CHARS = 24;

const shortText = z.string().max(200);

export const RcaReportSchema: z.ZodType<RcaReport> = z.object({
  schemaVersion: z.literal(1),
  metricPath: z.string(),
  observation: z
    .string()
    .max(400)
    .describe(
      'One sentence on what was observed, such as "Downloads in Germany fell by 23% from 4 May on."',
    ),
  candidateCauses: z
    .array(
      z.object({
        summary: shortText,
        evidenceFor: z.array(shortText).max(4),
        evidenceAgainst: z.array(shortText).max(3).default([]),
        likelihood: z.enum(['unlikely', 'possible', 'likely', 'very_likely']),
      }),
    )
    .min(1)
    .max(5),
  topPick: z.object({
    summary: shortText,
    confidence: z.number().min(0).max(1),
    nextStep: z.string().max(300),
    openHypothesisId: z.string().nullable().default(null),
  }),
  analystNotes: z.string().max(800).optional().describe('Free notes for later analyses.'),
});

const SYSTEM_PROMPT = `You are a forensic analyst who looks for the root cause of a move in one metric of one app. You answer only why the metric moved.

- Each candidate cause lists specific evidence that you saw through your tools. A cause without evidence either way is "unlikely"; don't add one to fill the list.
- Name exactly one top pick, with a calibrated confidence between 0 and 1. Below 0.8 also call open_hypothesis.
- Your tools are your only means: there is no web search, and beyond opening a hypothesis you change nothing that is remembered.
- Explain what happened. Don't propose a plan.
- Be brief: a candidate cause has at most 200 characters, the observation 400, the next step 300.
- Every number comes from a tool's result. Never invent one.`;

/** The body of the task: nobody but the stored report tells the owner of its end. */
export async function runWhyJob(
  payload: JobPayload,
  _jobId: string,
  signal: AbortSignal,
): Promise<void> {
  const { reportId } = await runWhyAgent(payloadOf.parse(payload), signal);
  if (!reportId) throw new Error("The analysis is done, but its report couldn't be stored.");
}

const payloadOf = z.object({
  ownerEmail: z.string(),
  appId: z.string(),
  metricPath: z.string(),
  timeRange: z.object({ from: z.string(), to: z.string() }),
  userQuestion: z.string().nullish(),
  signalId: z.string().nullish(),
});

/** Raises what the owner should hear when no report came about. */
export async function runWhyAgent(
  input: WhyAgentInput,
  signal?: AbortSignal,
): Promise<WhyAgentResult> {
  const startedAt = new Date();
  const { ownerEmail, appId, metricPath } = input;
  const known = await optional('an earlier report', null, loadCachedRca(input));
  if (known) return { ...known, fromCache: true, costUsd: 0, durationMs: 0 };

  const userId = await optional('the figures', null, resolveWebUserIdByEmail(ownerEmail));
  const context: WhyToolContext = {
    ownerEmail,
    appId,
    metricPath,
    userId,
    openedHypothesisId: null,
  };
  const preferences = await loadCofounderPreferences(ownerEmail);
  const llm = resolveLlmForRun(preferences ?? {}, preferences?.analysisDepth);
  const analyst = createAnalyst(llm, context, startedAt, signal);
  const written = await analyst.write(await investigate(analyst, input, context));
  const report: RcaReport = {
    ...written,
    metricPath,
    topPick: { ...written.topPick, openHypothesisId: context.openedHypothesisId },
  };
  const { tokens, costUsd } = analyst.spent;
  const result = {
    report,
    costUsd: rounded(costUsd, 4),
    durationMs: Date.now() - startedAt.getTime(),
  };
  return {
    ...result,
    fromCache: false,
    reportId: await optional('the stored report', '', persistRca(input, { ...result, tokens })),
  };
}

/** Looks for causes, opens a hypothesis where none is certain, and says what the report is written from. */
async function investigate(
  analyst: Analyst,
  { appId, metricPath, timeRange, userQuestion }: WhyAgentInput,
  context: WhyToolContext,
): Promise<string> {
  const subject = [
    `Metric: ${metricPath} of the app ${appId}`,
    `Window: ${timeRange.from} → ${timeRange.to}`,
  ];
  const question = userQuestion ? [`User's specific question: ${userQuestion}`] : [];
  const findings = await analyst.look('research', {
    use: 'research',
    instructions: SYSTEM_PROMPT,
    prompt: blocks(...subject, RESEARCH_TASK, ...question),
    steps: RESEARCH_MAX_STEPS,
  });
  const evidence = blocks(
    ...subject,
    ...question,
    '## Research findings',
    findings || '(no research findings — be honest about uncertainty in candidateCauses)',
    SYNTHESIS_TASK,
  );
  const preamble = await analyst.look('pre-synthesis', {
    use: 'synthesis',
    instructions: blocks(SYSTEM_PROMPT, HYPOTHESIS_TASK),
    prompt: evidence,
    steps: HYPOTHESIS_MAX_STEPS,
  });
  const { openedHypothesisId } = context;
  return blocks(
    evidence,
    '## Hypothesis link (resolved)',
    openedHypothesisId
      ? `An open hypothesis was created: ${openedHypothesisId}. Use this id in topPick.openHypothesisId.`
      : 'No hypothesis was opened. topPick.openHypothesisId must be null.',
    preamble && `## Preamble notes\n${preamble}`,
    'Return the structured RcaReport object now.',
  );
}

type Look = { use: 'research' | 'synthesis'; instructions: string; prompt: string; steps: number };

type Analyst = ReturnType<typeof createAnalyst>;

/** The model, with what it has cost since the start. */
function createAnalyst(
  llm: ResolvedLlm,
  context: WhyToolContext,
  startedAt: Date,
  signal: AbortSignal | undefined,
) {
  const failover = createFailover([llm]);
  const tools = buildWhyTools(context);
  const spent = { tokens: 0, costUsd: 0 };
  const shared = { maxRetries: 1, ...(signal && { abortSignal: signal }) };
  const modelFor = (use: Look['use']) =>
    failover.model({ use, timeoutMs: CALL_TIMEOUT_MS, anthropicOutputTokens: 8000 });
  const count = ({ steps }: { steps: Parameters<typeof costOfSteps>[0] }) => {
    spent.costUsd += costOfSteps(steps, startedAt);
    for (const { usage } of steps) spent.tokens += usage.totalTokens ?? 0;
  };

  /** Empty after a failure; but a provider that refuses will refuse the report as well. */
  async function look(what: string, { use, steps, ...asked }: Look): Promise<string> {
    try {
      const result = await generateText({
        ...asked,
        ...shared,
        model: modelFor(use),
        tools,
        stopWhen: isStepCount(steps),
        // Else the last step may be a call whose result nobody sums up.
        prepareStep: ({ stepNumber }) => (stepNumber === steps - 1 ? { toolChoice: 'none' } : {}),
      });
      count(result);
      return result.text.trim();
    } catch (error) {
      const explained = failover.explain(error);
      if (signal?.aborted || explained instanceof LlmProviderError) throw explained;
      log.warn(`[why-agent] ${what} failed`, error);
      return '';
    }
  }

  async function write(asked: string): Promise<RcaReport> {
    const model = wrapLanguageModel({
      model: modelFor('synthesis'),
      middleware: extractJsonMiddleware(),
    });
    let complaint = '';
    for (let attempt = 1; ; attempt += 1) {
      try {
        const answer = await generateText({
          ...shared,
          model,
          output: Output.object({ schema: RcaReportSchema }),
          instructions: SYSTEM_PROMPT,
          prompt: blocks(asked, complaint),
        });
        count(answer);
        return answer.output;
      } catch (error) {
        if (!NoObjectGeneratedError.isInstance(error)) throw failover.explain(error);
        if (attempt === ATTEMPTS) {
          const message = "The model's report didn't have the form that was asked for. Try again.";
          throw new Error(message, { cause: error });
        }
        complaint = `Your last answer was refused:\n${summarizeNoObjectIssues(error).summary}`;
      }
    }
  }

  return { look, write, spent };
}

const blocks = (...texts: string[]) => texts.filter(Boolean).join('\n\n');

const RESEARCH_TASK = `Find what changed in or around this window that could explain a move of this metric.

Work in this order: get_metric_history, to see the actual shape of the change; then list_changes_in_window from about 7 days before the point of change until now; finally search_episodes_by_metric and search_memory_by_metric, for similar cases in the past.

Then sum up your findings in plain prose. Don't write structured output yet.`;

const SYNTHESIS_TASK =
  'Produce the structured RcaReport. If the confidence of your top pick is below 0.8, call open_hypothesis first, so that its id can stand in topPick.openHypothesisId.';

const HYPOTHESIS_TASK =
  "Don't return structured output yet. If a hypothesis is to be opened, open it now and say briefly how it is linked to the findings.";

export function buildCacheKey({
  metricPath,
  timeRange,
  userQuestion,
}: Pick<WhyAgentInput, 'metricPath' | 'timeRange' | 'userQuestion'>): string {
  const bucket = (time: string) => Math.floor(Date.parse(time) / BUCKET_MS);
  const { from, to } = timeRange;
  const text = `${metricPath}:${bucket(from)}:${bucket(to)}:${userQuestion ?? ''}`;
  return createHash('sha1').update(text).digest('hex').slice(0, KEY_CHARS);
}

async function loadCachedRca(
  input: WhyAgentInput,
): Promise<Pick<WhyAgentResult, 'reportId' | 'report'> | null> {
  // Whoever asks again a moment later may do so in the next bucket.
  const before = (time: string) => new Date(Date.parse(time) - BUCKET_MS).toISOString();
  const { from, to } = input.timeRange;
  const earlier = { ...input, timeRange: { from: before(from), to: before(to) } };
  const { data } = await supabase
    .from('cofounder_rca_reports')
    .select('id, report')
    .eq('owner_email', input.ownerEmail)
    .eq('app_id', input.appId)
    .eq('metric_path', input.metricPath)
    .in('time_range_hash', [buildCacheKey(input), buildCacheKey(earlier)])
    .gt('cache_until', new Date().toISOString())
    .order('created_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  return data && { reportId: data.id, report: data.report as RcaReport };
}

async function persistRca(
  input: WhyAgentInput,
  run: Pick<WhyAgentResult, 'report' | 'costUsd' | 'durationMs'> & { tokens: number },
): Promise<string> {
  const { data } = await supabase
    .from('cofounder_rca_reports')
    .insert({
      owner_email: input.ownerEmail,
      app_id: input.appId,
      metric_path: input.metricPath,
      time_range_hash: buildCacheKey(input),
      time_range_from: input.timeRange.from,
      time_range_to: input.timeRange.to,
      user_question: input.userQuestion || null,
      signal_id: input.signalId || null,
      report: run.report,
      llm_tokens: run.tokens,
      cost_usd: run.costUsd,
      duration_ms: run.durationMs,
    })
    .select('id')
    .single();
  return data.id;
}
