/** Answers that offer to make a change, and the owner's go-ahead. */

import { normalizeIntentText } from '#common/intent-text.ts';
import { isExecuteIntent } from '../chat-intents.ts';

/** Looking something up is no change: nothing waits for a "Do it" there. */
const CHANGES = [
  ...['go ahead', 'proceed', 'do (?:it|that|this|so|all|both)', 'add', 'adjust', 'apply'],
  ...[
    'change',
    'create',
    'cut',
    'delete',
    'draft',
    'enable',
    'file',
    'fix',
    'increase',
    'localize',
  ],
  ...['lower', 'make', 'open', 'pause', 'post', 'prepare', 'publish', 'put', 'queue', 'raise'],
  ...[
    'reduce',
    'remove',
    'rename',
    'replace',
    'reply',
    'resume',
    'schedule',
    'send',
    'set',
    'ship',
  ],
  ...['start', 'stop', 'submit', 'swap', 'switch', 'translate', 'turn', 'update', 'write'],
].join('|');
const CHANGE = `(?:\\w+ ){0,2}?(?:${CHANGES})\\b`;

const OFFER = new RegExp(
  [
    `\\b(?:want me to|like me to|should i|shall i) ${CHANGE}`,
    `\\b(?:i can|ill) ${CHANGE}.*\\bif you(?:d)? (?:like|want|say so|agree)\\b`,
    `\\b(?:if you(?:d)? (?:like|want)|say the word and) (?:i can|ill) ${CHANGE}`,
    '\\b(?!bak|kontrol)\\w+[ae]yim mi\\b',
  ].join('|'),
);

/** The offer stands at the end of an answer. */
export function offersChange(answer: string): boolean {
  const sentences = answer.trim().split(/(?<=[.!?])\s+|\n+/);
  return sentences.slice(-2).some((sentence) => OFFER.test(normalizeIntentText(sentence)));
}

/** Follows the question when it accepts the last answer's offer. */
export const EXECUTE_NOTE = `[The owner has just given the go-ahead for what you proposed last in this chat. Carry it out now with the matching write tool or tools, every item when the owner said all. Then reply with the outcome only, a line for each step, beginning "✅ Done" or "⚠️ Blocked" with the reason. A change that you have no write tool for isn't done: queue it for approval and say that it waits.]`;

export const acceptsOffer = (question: string, answer: string): boolean =>
  offersChange(answer) && isExecuteIntent(question);
