/** Changes that wait for the owner's word: the chat shows the very calls, and makes no others. */

import { normalizeIntentText } from '#common/intent-text.ts';
import { asRecord, fieldsOf } from '#common/loose-values.ts';
import { literalMarkdown } from '#common/visible-text.ts';
import { describeCron } from '../../automation/routine-schedules.ts';
import { decisionIn, namesChange } from '../chat-intents.ts';
import type { SeenTurn } from '../decided-changes.ts';
import { type HeldCall, heldCallsIn } from '../tool-rights.ts';

type Steps = readonly { toolResults: readonly { output: unknown }[] }[];

export const heldCalls = (steps: Steps): HeldCall[] =>
  heldCallsIn(
    steps.flatMap(({ toolResults }) => toolResults.map(({ output }) => fieldsOf(output).held)),
  );

const inWords = (name: string) =>
  name.replaceAll('_', ' ').replace(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

/** Such as PAUSED: a choice of the service's, where all else is the owner's text. */
const isChoice = (text: string) => /^[A-Z]{4,}(?:_[A-Z]+)*$/.test(text);

function valueInWords(value: unknown): string {
  if (typeof value === 'string') return isChoice(value) ? inWords(value.toLowerCase()) : value;
  if (Array.isArray(value)) return value.map(valueInWords).join('; ');
  const record = asRecord(value);
  if (!record) return String(value);
  return Object.entries(record)
    .map(([name, member]) => `${inWords(name)}: ${valueInWords(member)}`)
    .join(', ');
}

/** Written here: what a model says of a call may be what a stranger told it to say. */
export function showCalls(calls: readonly HeldCall[], appId: string): string {
  const lines = calls.flatMap(({ tool, input, title = inWords(tool), names = {} }) => [
    `- **${title}**`,
    ...Object.entries(asRecord(input) ?? {}).flatMap(([member, value]) => {
      // The open app goes without saying.
      if (/^app_?id$/i.test(member) && value === appId) return [];
      const name = names[member];
      if (member === 'cron') return [`  - ${describeCron(String(value))}`];
      const [what, told] = name ? [member.replace(/_?id$/i, ''), name] : [member, value];
      const lines = literalMarkdown(valueInWords(told)).replaceAll('\n', '\n    ');
      return `  - ${inWords(what)}: ${lines}`;
    }),
  ]);
  return ['Say "do it", and I make this change, exactly so:', ...lines].join('\n');
}

/** Those that the answer showed. Where it also asks something, a mere "yes" may answer that. */
export function agreedCalls(question: string, seen: SeenTurn | null): HeldCall[] {
  const decision = decisionIn(question);
  if (!seen || decision?.verdict !== 'approve' || decision.said === 'as a note') return [];
  // The queue has others.
  if (namesChange(question)) return [];
  const isClear = /\b(?:do (?:it|this|that|them|all|both)|mach (?:es|das|alles|beide)|yap)\b/.test(
    normalizeIntentText(question),
  );
  return isClear || !seen.asksElse ? [...seen.heldCalls] : [];
}

export const agreedNote = (calls: readonly HeldCall[]): string =>
  `[The owner has seen these calls and agreed to them. Make them now, exactly as they stand, and reply with the outcome only: ${JSON.stringify(calls)}]`;
