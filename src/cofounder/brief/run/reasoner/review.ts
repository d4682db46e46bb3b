/** Has a report checked against its data and written anew, at most once. */

import { z } from 'zod';
import type { MemoryFact } from '#common/api/memory.ts';
import type { LlmDailyReport } from '#common/daily-report-schemas.ts';
import { errorMessage } from '#common/error-message.ts';
import { getDailyReportSchema } from '../../../actions/daily-report.ts';
import {
  describeExcludedTopicLines,
  findExcludedTopicLines,
} from '../../../preferences/brief-topics.ts';
import {
  describeUnsupportedAmounts,
  describeUnsupportedDownloads,
  findUnsupportedAmounts,
  findUnsupportedDownloads,
} from '../../context/briefing-amounts.ts';
import {
  describeApprovedItemAsks,
  describeNonOwnerTasks,
  describeUnqueuedWaitingLines,
  findApprovedItemAsks,
  findNonOwnerTasks,
  findUnqueuedWaitingLines,
} from '../../context/briefing-validators.ts';
import {
  describeNeedlessConnecting,
  findNeedlessConnecting,
} from '../../context/connection-advice.ts';
import { CRITIC_SYSTEM_PROMPT, MAX_REVISION_ISSUES } from './critic-prompt.ts';
import { type Thinking, writeObject } from './thinking.ts';

/** What a critic and a revision take at most, with the time that the run needs after them. */
const MIN_MS_LEFT = 200_000;
const RESERVED_MS = 30_000;

/** A revision that is shorter than this, or than this share of the draft, has lost the briefing. */
const MIN_BRIEF_CHARS = 400;
const MIN_KEPT_SHARE = 0.5;

const CritiqueSchema = z.object({
  issues: z
    .array(
      z.object({
        severity: z.enum(['high', 'medium', 'low']).catch('medium'),
        problem: z.string().describe('The words of the report, and what is wrong with them.'),
        fix: z.string().optional(),
      }),
    )
    .default([])
    .describe(`At most ${MAX_REVISION_ISSUES}, the most important first.`),
  verdict: z.enum(['ship', 'revise', 'reject']).catch('revise'),
});

/** Whatever goes wrong here, there is a finished report: it goes on as it was. */
export async function review(
  thinking: Thinking,
  data: string,
  draft: LlmDailyReport,
): Promise<LlmDailyReport> {
  const { logger, parentId } = thinking;
  const log = (name: string, metadata: object) =>
    logger.warn(`${name} — the draft goes on`, {
      metadata: { phase: 'critique', ...metadata },
      parentId,
    });
  const msLeft = thinking.endsAt - Date.now();
  if (msLeft < MIN_MS_LEFT) {
    await log('No time left for a review', { msLeft });
    return draft;
  }
  const deadline = AbortSignal.timeout(msLeft - RESERVED_MS);
  const signal = AbortSignal.any([thinking.signal, deadline]);
  const unless = async <Value>(failing: string, fallback: Value, work: Promise<Value>) => {
    try {
      return await work;
    } catch (error) {
      if (thinking.signal.aborted) throw error;
      await log(failing, { error: errorMessage(error) });
      return fallback;
    }
  };

  await logger.info('Reviewing the draft…', { metadata: { phase: 'critique' }, parentId });
  const critique = criticise(thinking, data, draft, signal);
  const requests = [
    ...(await unless('The critic failed', [], critique)),
    ...failedChecks(thinking, data, draft),
  ];
  if (requests.length === 0) return draft;
  await logger.info('Revising the briefing…', {
    metadata: { phase: 'revision', requests },
    parentId,
  });
  const revision = revise(thinking, data, draft, requests, signal);
  const revised = await unless('The revision failed', draft, revision);
  const collapse = revisionCollapse(draft, revised);
  if (!collapse) return revised;
  await log('The revision lost the briefing', { reason: collapse });
  return draft;
}

async function criticise(
  thinking: Thinking,
  data: string,
  draft: LlmDailyReport,
  signal: AbortSignal,
): Promise<string[]> {
  const rules = formatOwnerRulesForCritic(thinking.memoryFacts);
  const { issues, verdict } = await writeObject(thinking, {
    role: 'critique',
    functionId: 'cofounder-critique',
    schema: CritiqueSchema,
    instructions: CRITIC_SYSTEM_PROMPT,
    prompt: `${rules}Original data:\n${data}\n\nReport:\n${JSON.stringify(draft)}`,
    signal,
  });
  if (verdict === 'ship') return [];
  return issues
    .filter(({ severity }) => severity !== 'low')
    .slice(0, MAX_REVISION_ISSUES)
    .map(({ severity, problem, fix }) => `[${severity}] ${problem}${fix ? ` Fix: ${fix}` : ''}`);
}

/** A report that breaks a rule of the owner is wrong even when it is true. */
export function formatOwnerRulesForCritic(
  facts: readonly Pick<MemoryFact, 'key' | 'value' | 'kind' | 'source'>[],
): string {
  const rules = facts.filter(
    ({ kind, source }) => kind === 'constraint' || (kind === 'anti_pattern' && source === 'user'),
  );
  if (rules.length === 0) return '';
  const lines = rules.map(({ key, value }) => `- ${key}: ${value}`);
  return `Owner's standing rules:\n${lines.join('\n')}\n\n`;
}

/** What code can tell without a critic. */
function failedChecks(
  { approvedTitles, connected, queueRefs, preferences }: Thinking,
  data: string,
  { headline, highlights, prioritizedActions, briefingMarkdown }: LlmDailyReport,
): string[] {
  const brief = briefingMarkdown ?? '';
  const { briefingExcludeTopics: topics } = preferences;
  const texts = [headline, ...highlights.flatMap(({ title, detail }) => [title, detail]), brief];
  const amounts = findUnsupportedAmounts(texts.join('\n'), data);
  const downloads = findUnsupportedDownloads(texts.join('\n'), data);
  const advice = [...texts, ...prioritizedActions.map(({ action }) => action)];
  const connecting = findNeedlessConnecting(advice.join('\n'), connected);
  const tasks = findNonOwnerTasks(brief);
  const asks = findApprovedItemAsks(brief, approvedTitles);
  const waiting = findUnqueuedWaitingLines(brief, queueRefs);
  const excluded = findExcludedTopicLines(brief, topics);
  return [
    ...(amounts.length > 0 ? [describeUnsupportedAmounts(amounts)] : []),
    ...(downloads.length > 0 ? [describeUnsupportedDownloads(downloads)] : []),
    ...(connecting.length > 0 ? [describeNeedlessConnecting(connecting)] : []),
    ...(tasks.length > 0 ? [describeNonOwnerTasks(tasks)] : []),
    ...(asks.length > 0 ? [describeApprovedItemAsks(asks)] : []),
    ...(waiting.length > 0 ? [describeUnqueuedWaitingLines(waiting, queueRefs)] : []),
    ...(excluded.length > 0 ? [describeExcludedTopicLines(excluded, topics)] : []),
  ];
}

function revise(
  thinking: Thinking,
  data: string,
  draft: LlmDailyReport,
  requests: readonly string[],
  signal: AbortSignal,
): Promise<LlmDailyReport> {
  const { appId, country, systemPrompt } = thinking;
  const list = requests.map((request, index) => `${index + 1}. ${request}`).join('\n');
  return writeObject(thinking, {
    role: 'synthesis',
    functionId: 'cofounder-revision',
    schema: getDailyReportSchema({ appId, country }),
    instructions: systemPrompt,
    prompt: `${data}

Your report:
${JSON.stringify(draft)}

An editor found these problems:
${list}

Now produce the whole report again. Solve each problem where it stands and keep everything else as it is, word for word.`,
    signal,
  });
}

type Briefed = Pick<LlmDailyReport, 'briefingMarkdown' | 'highlights'>;

/** Why the revision can't take the draft's place, or null when it can. */
export function revisionCollapse(draft: Briefed, revised: Briefed): string | null {
  const lengthOf = ({ briefingMarkdown }: Briefed) => (briefingMarkdown ?? '').trim().length;
  const [before, after] = [lengthOf(draft), lengthOf(revised)];
  if (before >= MIN_BRIEF_CHARS && after < Math.max(MIN_BRIEF_CHARS, before * MIN_KEPT_SHARE)) {
    return `briefingMarkdown shrank from ${before} to ${after} chars`;
  }
  const { length } = draft.highlights;
  return length > 0 && revised.highlights.length === 0
    ? `highlights went from ${length} to 0`
    : null;
}
