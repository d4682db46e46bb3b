/**
 * Whether a message of the owner asks for a very change. Reviews, pages, documents and remembered facts stand
 * around every question, and a model may obey them; what the owner typed they can't alter. So the message
 * has to be that order as a whole, and to say each value of the call. Whoever says it otherwise, or in a
 * language that isn't known here, sees the change before it is made.
 */

import type { ModelMessage } from 'ai';
import { normalizeIntentText } from '#common/intent-text.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { hasQuestionMark } from './chat-intents.ts';
import {
  NAMES,
  type Order,
  POLITELY,
  sayingsOf,
  saysNoMore,
  UNSAYABLE,
  VERBS,
} from './order-words.ts';

type Known = {
  /** The current app. */
  appId: string;
  /** With what the tools have answered. */
  messages: readonly ModelMessage[];
};

type Setting = { member: string; value: unknown };

export function isSpelledOut(message: string, order: Order, input: unknown, known: Known): boolean {
  const settings = settingsIn(input, known.appId);
  let rest = message;
  const take = (pattern: string) => {
    const said = asWords(pattern);
    const isSaid = said.test(rest);
    rest = rest.replace(said, ' ');
    return isSaid;
  };
  const unsaid = settings.filter((setting) => !verbatim(setting, known).some(take));
  const isQuestion = hasQuestionMark(rest);
  // Another sign may turn the words round.
  if (/\p{Extended_Pictographic}/u.test(rest)) return false;

  rest = normalizeIntentText(rest);
  if (isQuestion && !POLITELY.test(rest)) return false;
  rest = rest.replace(POLITELY, ' ');
  const names = settings.flatMap(({ member, value }) =>
    typeof value === 'string' ? [] : (NAMES[member] ?? UNSAYABLE),
  );
  return (
    // Who says all that is to be set needn't say "set".
    (order === 'change' || asWords(VERBS[order]).test(rest)) &&
    unsaid.every(({ value }) => take(sayingsOf(String(value)))) &&
    names.every(take) &&
    rest.split(' ').every((word) => saysNoMore(order).test(word))
  );
}

/** Nobody types so much in one go: it was pasted, and may be anybody's. */
const MAX_TYPED_CHARS = 300;

/** Whether these texts of a call consist of words that the owner has typed. */
export function isTyped(message: string, input: unknown, members: readonly string[]): boolean {
  if (message.length > MAX_TYPED_CHARS || /[\n"“”„«»]/.test(message)) return false;
  const typed = normalizeIntentText(message).split(' ');
  const given = fieldsOf(input);
  return members.every((member) =>
    normalizeIntentText(String(given[member] ?? ''))
      .split(' ')
      .every((word) => typed.includes(word)),
  );
}

/** With the endings that Turkish puts behind a name or a number: "50'ye". */
const asWords = (pattern: string) =>
  new RegExp(
    `(?<![\\p{L}\\p{N}]|\\d[.,])(?:${pattern})(?:['’]\\p{L}{1,4}|(?<=\\d)y?[aeiıuü])?(?![.,]?[\\p{L}\\p{N}])`,
    'iu',
  );

const USUAL_LOCALE = 'en-US';

/** Without what goes without saying; the longest first, since it may hold what another one says. */
function settingsIn(input: unknown, appId: string): Setting[] {
  const given = fieldsOf(input);
  const isUsual = ([member, value]: [string, unknown]) =>
    value === undefined ||
    (/^app_?id$/i.test(member) && value === appId) ||
    (member === 'locale' && value === USUAL_LOCALE) ||
    (member === 'campaignId' && 'keywordId' in given);
  return Object.entries(given)
    .filter((setting) => !isUsual(setting))
    .map(([member, value]) => ({ member, value }))
    .sort((one, other) => String(other.value).length - String(one.value).length);
}

/** As patterns. */
function verbatim({ member, value }: Setting, { messages }: Known): string[] {
  if (typeof value === 'number') {
    const [whole = '', part] = String(value).split('.');
    return [part ? `${whole}[.,]${part}0*` : `${whole}(?:[.,]0+)?`];
  }
  if (typeof value !== 'string' || value.trim() === '') return [];
  const text = RegExp.escape(value);
  // Any words of the message could be made a text: it stands in quotation marks, or after a colon.
  if (member === 'proposedValue') {
    return [`(?<=[:"“”„«']\\s*)${text}(?=\\s*(?:["“”»']|[.!]?\\s*$))`];
  }
  return [text, ...(isId(member) ? namesOf(value, messages).map(RegExp.escape) : [])];
}

const isId = (member: string) => /(?:^i|I|_i)d$/.test(member);

/** Of all that the ids of a call stand for, by their members. */
export function namesIn(
  input: unknown,
  messages: readonly ModelMessage[],
): Readonly<Record<string, string>> {
  const named = Object.entries(fieldsOf(input)).flatMap(([member, value]) => {
    const [name] = isId(member) ? namesOf(String(value), messages) : [];
    return name ? [[member, name] as const] : [];
  });
  return Object.fromEntries(named);
}

/** Owners say "Summer"; a tool has told which campaign that is. */
function namesOf(id: string, messages: readonly ModelMessage[]): string[] {
  const named = (value: unknown): unknown[] => {
    if (typeof value !== 'object' || value === null) return [];
    const record = fieldsOf(value);
    const own = Object.keys(record).flatMap((member) => {
      if (!isId(member) || String(record[member]) !== id) return [];
      const subject = member.replace(/_?id$/i, '');
      return [record.name, record.title, record[`${subject}Name`], record[subject]];
    });
    return [...own, ...Object.values(value).flatMap(named)];
  };
  return messages
    .flatMap(({ role, content }) => (role === 'tool' ? named(content) : []))
    .filter((name) => typeof name === 'string' && name.trim() !== '') as string[];
}
