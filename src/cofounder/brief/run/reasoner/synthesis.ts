/** Has the report written, and mended when it doesn't follow the schema. */

import type { LlmDailyReport } from '#common/daily-report-schemas.ts';
import { errorMessage } from '#common/error-message.ts';
import { cutText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { getDailyReportSchema } from '../../../actions/daily-report.ts';
import { LlmProviderError } from '../../../models/provider-failures.ts';
import {
  type AnswerIssues,
  summarizeNoObjectIssues,
  UnusableAnswers,
} from '../../../models/unusable-answer.ts';
import { type Thinking, writeObject } from './thinking.ts';

const ATTEMPTS = 3;
const QUOTED_CHARS = 4000;

const log = createLogger('cofounder:reasoner');

export async function synthesise(thinking: Thinking, data: string): Promise<LlmDailyReport> {
  const { logger, parentId, failover, appId, country, systemPrompt } = thinking;
  const { synthesisModelId: model, provider } = failover.active();
  await logger.info('Drafting the structured briefing…', {
    metadata: { phase: 'synthesis', model, provider },
    parentId,
  });
  const prompt = `${data}\n\nNow produce the structured report.`;
  const schema = getDailyReportSchema({ appId, country });
  const write = (request = '') =>
    writeObject(thinking, {
      role: 'synthesis',
      functionId: 'cofounder-synthesis',
      schema,
      instructions: systemPrompt,
      prompt: prompt + request,
    });

  let issues: AnswerIssues = { summary: '', rawText: null };
  for (let attempt = 1; attempt < ATTEMPTS; attempt += 1) {
    try {
      return await write();
    } catch (error) {
      if (error instanceof LlmProviderError || thinking.signal.aborted) throw error;
      issues = summarizeNoObjectIssues(error);
      log.warn(`synthesis attempt ${attempt} failed:\n${issues.summary || '(no issues)'}`);
      await logger.warn('ai.generateObject retry', {
        metadata: { reason: 'schema_validation', attempt, ...metadataOf(issues) },
        parentId,
      });
    }
  }
  try {
    const report = await write(repairRequest(issues));
    await logger.warn('ai.generateObject recovered', {
      metadata: { reason: 'repair_attempt_succeeded', attempt: ATTEMPTS },
      parentId,
    });
    return report;
  } catch (error) {
    if (error instanceof LlmProviderError || thinking.signal.aborted) throw error;
    const last = summarizeNoObjectIssues(error);
    log.error(`synthesis attempt ${ATTEMPTS} (repair) failed:\n${last.summary || '(no issues)'}`);
    const schemaIssues = last.summary ? `\n\nSchema issues:\n${last.summary}` : '';
    await logger.errorEvent('ai.generateObject failed', errorMessage(error) + schemaIssues, {
      metadata: { attempts: ATTEMPTS, ...metadataOf(last) },
      parentId,
    });
    throw new UnusableAnswers(failover.active().synthesisModelId, error);
  }
}

function metadataOf({ summary, rawText }: AnswerIssues) {
  return { ...(summary && { issues: summary }), ...(rawText && { rawOutput: rawText }) };
}

function repairRequest({ summary, rawText }: AnswerIssues): string {
  const problem = summary
    ? `Your earlier attempts failed the schema's validation with these issues:\n${summary}`
    : 'Your earlier attempts failed, and no issues were captured: the output was likely not valid JSON.';
  const previous = rawText
    ? `\n\nYour previous output was:\n\`\`\`json\n${cutText(rawText, QUOTED_CHARS)}\n\`\`\``
    : '';
  return `

---
${problem}${previous}

Produce a corrected response that resolves every issue. Stay faithful to your earlier reasoning and change only what the schema requires:
- Shorten a text that is longer than its maximum.
- Where every critical or high action needs a proposed external action, add the matching entries or lower the priority to medium or low.
- Replace a wrong value of a fixed choice by the closest valid one.
- Add a required member that is missing, with a sensible value.`;
}
