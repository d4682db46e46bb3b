/** What a research has found, told from its steps: it may have no summary of its own. */

import type { StepResult, ToolSet } from 'ai';
import { cutText } from '#common/short-text.ts';

type ResearchStep = Pick<StepResult<ToolSet>, 'text' | 'toolCalls' | 'toolResults'>;

const ARGUMENTS_CHARS = 200;
const PARTIAL_RESULT_CHARS = 1500;
const PARTIAL_RESEARCH_CHARS = 12_000;

const INTRODUCTION = `

## Partial research (time limit reached)
Research ran out of time before its summary. These are the tool results gathered so far: use them, and say plainly in the briefing what could not be verified.

`;

/** Empty when the steps hold nothing. */
export function formatPartialResearch(steps: readonly ResearchStep[]): string {
  const pieces = steps.flatMap(({ text, toolCalls, toolResults }) => {
    const remark = text.trim();
    const calls = toolCalls.map(({ toolCallId, toolName, input }) => {
      const result = toolResults.find((one) => one.toolCallId === toolCallId)?.output ?? null;
      const given = shortened(JSON.stringify(input ?? {}), ARGUMENTS_CHARS);
      const answer = shortened(JSON.stringify(result), PARTIAL_RESULT_CHARS);
      return `### ${toolName}(${given})\n${answer}`;
    });
    return remark && !isDraftReport(remark) ? [remark, ...calls] : calls;
  });
  if (pieces.length === 0) return '';
  return INTRODUCTION + shortened(pieces.join('\n\n'), PARTIAL_RESEARCH_CHARS);
}

const shortened = (text: string, max: number) =>
  text.length > max ? `${cutText(text, max)}…` : text;

/** Some models write the whole report while they should still look things up. */
export function isDraftReport(text: string): boolean {
  return (
    /"briefingMarkdown"\s*:/.test(text) ||
    /^\s*(?:```(?:json)?\s*)?\{[\s\S]*"headline"\s*:/.test(text)
  );
}
