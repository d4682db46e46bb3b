/** What was wrong with a structured answer, in words that help the model to mend it. */

import { NoObjectGeneratedError } from 'ai';
import { errorMessage } from '#common/error-message.ts';
import { asArray, asRecord, fieldsOf } from '#common/loose-values.ts';

const MAX_CAUSES = 4;
const MAX_ISSUES = 12;

/** Every try of a model was in vain. */
export class UnusableAnswers extends Error {
  override readonly name = 'UnusableAnswers';
  readonly modelId: string;

  constructor(modelId: string, cause: unknown) {
    super(
      `${modelId} wrote nothing that can be read as a report. Another try today asks another model.`,
      { cause },
    );
    this.modelId = modelId;
  }
}

export type AnswerIssues = {
  /** A line an issue; empty for an error of another kind. */
  summary: string;
  /** What the model wrote. */
  rawText: string | null;
};

export function summarizeNoObjectIssues(error: unknown): AnswerIssues {
  if (!NoObjectGeneratedError.isInstance(error)) return { summary: '', rawText: null };
  const rawText = error.text ?? null;
  let cause = error.cause;
  for (let depth = 0; depth < MAX_CAUSES && cause; depth += 1) {
    const issues = issuesOf(cause);
    if (issues.length > 0) return { summary: issues.join('\n'), rawText };
    cause = fieldsOf(cause).cause;
  }
  const reason = error.cause === undefined ? 'unknown' : errorMessage(error.cause);
  return { summary: `(no schema issues) ${reason}`, rawText };
}

function issuesOf(cause: unknown): string[] {
  return asArray(fieldsOf(cause).issues)
    .map(asRecord)
    .filter((issue) => typeof issue?.message === 'string')
    .slice(0, MAX_ISSUES)
    .map((issue) => {
      const { path, message, code } = fieldsOf(issue);
      return `- ${asArray(path).join('.') || '(root)'}: ${message}${code ? ` [${code}]` : ''}`;
    });
}
