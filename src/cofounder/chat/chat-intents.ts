/** What short messages ask for, in English and Turkish. */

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

/** Beside "yes" or "ok" it says that a change is meant, and not an answer to a question. */
export const hasApprovingVerb = (text: string): boolean => APPROVAL.test(text);

/** Only an order begins so: "downloads decline" rejects nothing. */
const REJECTION_ORDER = /^(?:no )?(?:please )?(?:reject|decline|dismiss)\b|\breddet$/;

export const isRejectIntent = (text: string): boolean => REJECTION_ORDER.test(text);

const WHY = /\b(?:why|neden|niye|nicin)\b/;
const MOVE = words(
  'drop\\w*',
  'fell',
  'fall\\w*',
  'declin\\w*',
  'decreas\\w*',
  'down',
  'rose',
  'ris\\w*',
  'grow\\w*',
  'grew',
  'increas\\w*',
  'jump\\w*',
  'spik\\w*',
  'up',
  'mov\\w*',
  'chang\\w*',
  'dus\\w*',
  'azal\\w*',
  'art\\w*',
);

/** The metric path whose move is to be explained; null for any other message. */
export function metricAskedWhy(text: string): 'asc.revenue' | 'asc.downloads' | null {
  if (!WHY.test(text) || !MOVE.test(text)) return null;
  if (words('revenue', 'gelir\\w*').test(text)) return 'asc.revenue';
  return words('downloads?', 'indirme\\w*').test(text) ? 'asc.downloads' : null;
}

const FOREVER = words('forever', 'always', 'permanently');
const SILENCING = words('ignore', 'suppress', 'mute', 'dismiss');
const NEVER_AGAIN = words(
  'never recommend',
  'dont recommend',
  'do not recommend',
  'stop recommending',
);
const AGAIN_TR = words('bir daha', 'artik', 'tekrar', 'asla', 'kalici');
const DONT_SHOW_TR = words('onerme', 'gosterme');

export function isIgnoreForeverIntent(text: string): boolean {
  return (
    (SILENCING.test(text) && FOREVER.test(text)) ||
    NEVER_AGAIN.test(text) ||
    (AGAIN_TR.test(text) && DONT_SHOW_TR.test(text))
  );
}

/** Whether it answers what the agent offered, or what waits for the owner. */
export function decides(message: string): boolean {
  const text = normalizeIntentText(message);
  return isExecuteIntent(message) || isRejectIntent(text) || isIgnoreForeverIntent(text);
}

export const meansAll = (text: string): boolean =>
  words('all', 'both', 'everything', 'hepsi', 'hepsini').test(text);

export const meansLatest = (text: string): boolean => words('latest', 'last', 'son').test(text);

const LINEAR_ISSUE = '\\blinear (?:issue|task|ticket)\\b';

export const wantsLinearIssue = (text: string): boolean =>
  new RegExp(
    `^(?:please )?(?:create|open|file) (?:a |an |new )*${LINEAR_ISSUE}|${LINEAR_ISSUE} (?:ac|olustur)\\b`,
  ).test(text);

const UUID = /\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b/i;

/** Ids, and their beginnings as replies show them. */
export const actionIdsIn = (answer: string): string[] =>
  answer.match(/(?<=`)[\da-f]{8}(?=`)|\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b/g) ?? [];

const VERB_AND_ID =
  /\b(?:approved?|apply|ship|publish|reject|decline|dismiss|ignore|suppress|mute|onayla|uygula|reddet)\s+([\da-f]{6,12})\b/;

/** An action's id, or the beginning of one after a verb. */
export function extractExplicitActionRef(question: string): string | null {
  const id = UUID.exec(question)?.[0].toLowerCase();
  return id ?? VERB_AND_ID.exec(normalizeIntentText(question))?.[1] ?? null;
}
