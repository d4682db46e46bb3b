/** Takes out of a model's answer what is no answer: openings without content, and names of tools. */

import { actionTypeName, isActionType } from '#common/action-types.ts';

const FILLER_PHRASES = [
  "here(?:['’]s| is)(?: (?:the|my))? (?:pick|answer|read|picture|numbers|winner|deal|update|rundown)",
  'here you go',
  'here goes',
  "i['’]?m here",
  'quick (?:read|numbers|answer|take|look|update|check)',
  'thank you',
  'thanks',
  'on it',
  'got it',
  'sure',
  'okay',
  'ok',
  'checked',
  'alright',
  'nice',
  'hey',
  'hi',
  'here',
];

/** A hyphen inside a word ends no phrase ("hi-res"), and one that opens a line is a list's. */
const FILLER_OPENER = new RegExp(
  `^(?:(?:${FILLER_PHRASES.join('|')}) *(?:[.!,:;—–]|-(?!\\w))[ .!,:;—–-]*\\s*)+`,
  'i',
);

/** What must be left for an opening to be one. */
const MIN_ANSWER_CHARS = 40;

const PROPOSAL_TOOL = /`?propose_action`? *[:–—-]? */gi;
const TOOL_CITATION =
  /\s*\(`?[a-z\d]+(?:_[a-z\d]+)+`?\s+(?:returned|returns|shows|showed|found|says|said)\b[^)]*\)/g;
const UNDERSCORED_NAME = /(?:\b([Aa])n? )?`?\b([a-z\d]+(?:_[a-z\d]+)+)\b`?/g;

export function cleanChatReply(answer: string): string {
  return withoutOpening(answer.trim())
    .replace(PROPOSAL_TOOL, '')
    .replace(TOOL_CITATION, '')
    .replace(UNDERSCORED_NAME, (text, article: string | undefined, name: string) => {
      if (!isActionType(name)) return text;
      const label = actionTypeName(name);
      if (!article) return label;
      return `${article}${/^[aeiou]/i.test(label) ? 'n' : ''} ${label}`;
    });
}

function withoutOpening(answer: string): string {
  const rest = answer.replace(FILLER_OPENER, '').trim();
  if (rest === answer || rest.length <= MIN_ANSWER_CHARS) return answer;
  const [first = ''] = rest;
  return first.toUpperCase() + rest.slice(first.length);
}
