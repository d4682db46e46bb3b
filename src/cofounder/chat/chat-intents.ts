/** What short messages ask for, in English, German and Turkish. */

import { actionTypesMeantBy } from '#common/action-types.ts';
import { normalizeIntentText } from '#common/intent-text.ts';

const words = (...alternatives: string[]) => new RegExp(`\\b(?:${alternatives.join('|')})\\b`);

/** "The last one approved" tells what somebody else did. */
const APPROVALS = [
  'approved$',
  'approve',
  'apply',
  'ship',
  'publish',
  'genehmige',
  'onayla',
  'uygula',
];
const REJECTIONS = ['reject', 'decline', 'dismiss', 'verwirf', 'reddet'];
const MUTINGS = ['ignore', 'suppress', 'mute', 'dismiss'];
const FOREVER = ['forever', 'always', 'permanently'];
const NEVER_AGAIN = [
  '(?:never|dont|do not|stop) recommend(?:ing)?',
  '(?:bir daha|artik|tekrar|asla) (?:onerme|gosterme)',
];
const YES = [
  ...['yes(?: to)?', 'yep', 'yeah', 'yup', 'evet', 'lgtm', 'proceed', 'go(?: ahead| for it)?'],
  ...['(?:i said |please )?do', 'ja', 'mach', 'yap', 'yapsana'],
];
const NO = /^(?:no|nope|nein|hayir)(?: danke| thanks| thank you)?$/;
/** Whoever says so may only have taken note. */
const NOTED = ['ok', 'okay', 'sure', 'sounds good', 'tamam', 'olur', 'hadi', 'haydi'];
const WHAT = [
  ...['it', 'this', 'that', 'them', 'these', 'those', 'all', 'both', 'everything', 'of', 'the'],
  ...['new', 'latest', 'last', 'ones?', 'changes?', 'proposals?', 'again', 'and', 'now'],
  ...['please', 'thanks', 'thank you'],
  ...['es', 'das', 'alles', 'beide', 'bitte', 'danke', 'jetzt'],
  ...['bunu', 'bunlari', 'onu', 'onlari', 'hepsini', 'hepsi', 'son', 'simdi', 'lutfen'],
];

/** Beside the verb there may stand what it is about, and nothing else: no sentence is an order by accident. */
const saysOnly = (text: string, ...parts: string[]) =>
  new RegExp(`^(?:(?:${[...parts, ...WHAT].join('|')})(?: |$))+$`).test(text);

/** The verb comes first in English and German, and last in Turkish: "reviews decline" orders nothing. */
const ORDERLY = new RegExp(
  [
    `^(?:(?:${[...YES, ...NOTED, 'no', 'please', 'bitte'].join('|')}) )*(?:${[...APPROVALS, ...REJECTIONS, ...MUTINGS, ...NEVER_AGAIN].join('|')})\\b`,
    '(?:onayla|uygula|reddet|onerme|gosterme)(?: (?:lutfen|simdi))*$',
  ].join('|'),
);

export type Decision = {
  verdict: 'approve' | 'reject' | 'never again';
  /** An order has a verb for it; an answer is a yes or no to what was asked last. */
  said: 'as an order' | 'as an answer' | 'as a note';
};

/** In any script. */
export const hasQuestionMark = (text: string): boolean => /[?？؟]/.test(text);

/** What a message decides; null for every message that says anything else, too. */
export function decisionIn(message: string): Decision | null {
  const typed = message.replaceAll('👍', '').trim();
  if (!typed && message) return { verdict: 'approve', said: 'as an answer' };
  // Another sign may turn the words round: "approve 👎".
  if (hasQuestionMark(typed) || /\p{Extended_Pictographic}/u.test(typed)) return null;
  const text = normalizeIntentText(typed);
  // "Do these apply now" asks; "do these now" doesn't.
  if (/^do\b/.test(text) && words(...APPROVALS, ...REJECTIONS, ...MUTINGS).test(text)) return null;
  const ref = extractExplicitActionRef(message);
  const said = text.replace(ref ? normalizeIntentText(ref) : '', '').trim();
  const order = said
    .split(' ')
    .filter((word) => word && actionTypesMeantBy(word).length === 0)
    .join(' ');
  const orders = (verbs: string[], ...more: string[]) =>
    words(...verbs).test(order) && saysOnly(order, ...verbs, ...more);
  const commands = (verbs: string[], ...more: string[]) =>
    ORDERLY.test(said) && orders(verbs, ...more);
  const isMuting = commands(MUTINGS, ...FOREVER) && words(...FOREVER).test(order);
  if (isMuting || commands(NEVER_AGAIN)) return { verdict: 'never again', said: 'as an order' };
  if (commands(REJECTIONS, 'no')) return { verdict: 'reject', said: 'as an order' };
  if (commands(APPROVALS, ...YES, ...NOTED)) return { verdict: 'approve', said: 'as an order' };
  // "Ok, reviews" asks for them.
  if (order !== text) return null;
  if (NO.test(text)) return { verdict: 'reject', said: 'as an answer' };
  if (orders(YES, ...NOTED)) return { verdict: 'approve', said: 'as an answer' };
  return orders(NOTED) ? { verdict: 'approve', said: 'as a note' } : null;
}

/** Whether the owner accepts what the agent offered last. */
export const isExecuteIntent = (message: string): boolean =>
  decisionIn(message)?.verdict === 'approve';

/** Whether it says which change of the queue it is about. */
export const namesChange = (message: string): boolean =>
  extractExplicitActionRef(message) !== null ||
  actionTypesMeantBy(normalizeIntentText(message)).length > 0;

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

export const meansAll = (text: string): boolean =>
  words('all', 'both', 'everything', 'alles', 'beide', 'hepsi', 'hepsini').test(text);

export const meansLatest = (text: string): boolean => words('latest', 'last', 'son').test(text);

const LINEAR_ISSUE = 'linear (?:issue|task|ticket)';

const WANTED_ISSUE = new RegExp(
  `^(?:(?:please )?(?:create|open|file) (?:an? |new )*${LINEAR_ISSUE}|${LINEAR_ISSUE} (?:ac|olustur))$`,
);

/** What it is about stands behind a colon or a dash, or on lines of its own; "open linear issue list" asks. */
export function wantsLinearIssue(message: string): boolean {
  const [order = ''] = message.split(/[:\n–—]|\s-/, 1);
  return WANTED_ISSUE.test(normalizeIntentText(order));
}

const UUID = /\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b/i;

const VERB_AND_ID = new RegExp(
  `\\b(?:${['approved', ...APPROVALS, ...REJECTIONS, ...MUTINGS].join('|')})\\s+([\\da-f]{6,12})\\b`,
);

/** An action's id, or the beginning of one after a verb. */
export function extractExplicitActionRef(question: string): string | null {
  const id = UUID.exec(question)?.[0].toLowerCase();
  return id ?? VERB_AND_ID.exec(normalizeIntentText(question))?.[1] ?? null;
}
