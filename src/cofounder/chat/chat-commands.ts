/** Short messages that tell the agent to go ahead, in English and Turkish. */

import { normalizeIntentText } from '#common/intent-text.ts';

const MAX_GO_AHEAD_CHARS = 60;

const words = (...alternatives: string[]) => new RegExp(`\\b(?:${alternatives.join('|')})\\b`);

/** A "don't do it" is no "do it". */
const REJECTION = words(
  'reject\\w*',
  'declin\\w*',
  'dismiss\\w*',
  'no',
  'nope',
  'not',
  'dont',
  'never',
  'stop',
  'cancel',
  'wait',
  'reddet\\w*',
  'hayir',
  'iptal',
  'yapma',
);
const APPROVAL = words('approved?', 'apply', 'ship', 'publish', 'onayla', 'uygula');
const AFFIRMATION = /^(?:go|go ahead|go for it|proceed|please do|sounds good|lgtm)(?: please)?$/;
const OPENING = /^(?:yes|yep|yeah|yup|sure|ok|okay|evet|tamam|olur|hadi|haydi)\b/;
const MAX_OPENING_WORDS = 4;
const ORDER = words(
  'do (?:it|them|these|those|that|all|both)',
  'yes to all',
  'i said do',
  'hepsini(?: yap)?',
  'yap bunlari',
  'yapsana',
);

/** Whether the owner accepts what the agent offered last. */
export function isExecuteIntent(question: string): boolean {
  const typed = question.trim();
  if (typed.length > MAX_GO_AHEAD_CHARS || typed.includes('?')) return false;
  const text = normalizeIntentText(typed);
  if (REJECTION.test(text)) return false;
  return (
    typed === '👍' ||
    AFFIRMATION.test(text) ||
    APPROVAL.test(text) ||
    (OPENING.test(text) && text.split(' ').length <= MAX_OPENING_WORDS) ||
    ORDER.test(text)
  );
}
