/**
 * Finds the lines of a briefing that hand its owner what is not theirs to do, and says so to the model
 * that revises it. The patterns are English; sections are known by their emoji in every language.
 */

import { cutText } from '#common/short-text.ts';
import { connectingTo } from './connection-advice.ts';

type LineFinding = { line: string; reason: string };

const MAX_LINE_CHARS = 200;

const TODAYS_FOCUS = '🎯';
const STILL_WAITING = '⏰';

/** The emoji of a line that opens a section; bullets open none. */
const SECTION = /^(?:#+\s*)?(?:\*\*|__)?\s*(\p{Extended_Pictographic})/u;

type BriefingLine = { text: string; section: string | null };

/** The lines that have a text, each with its section's emoji; without those that open a section. */
function linesOf(briefingMarkdown: string): BriefingLine[] {
  let section: string | null = null;
  const lines: BriefingLine[] = [];
  for (const line of briefingMarkdown.split('\n')) {
    const text = line.trim();
    const opened = SECTION.exec(text)?.[1];
    if (opened) section = opened;
    else if (text) lines.push({ text, section });
  }
  return lines;
}

function isForOwner({ section }: BriefingLine): boolean {
  return section === TODAYS_FOCUS || section === STILL_WAITING;
}

function finding({ text }: BriefingLine, reason: string): LineFinding {
  return { line: cutText(text, MAX_LINE_CHARS), reason };
}

const quoted = (findings: readonly LineFinding[]) =>
  findings.map(({ line, reason }) => `"${line}" (${reason})`).join('; ');

const SERVICES =
  'revenuecat|superwall|slack|telegram|linear|github|notion|(?:apple (?:search )?|meta |tiktok )ads|google play|play console|app store connect|asc|integrations?|data sources?';

const NOT_OWNERS_WORK: readonly [RegExp, reason: string][] = [
  [
    new RegExp(
      `${connectingTo(SERVICES).source}|\\b(?:re-?connect|(?:re-?)?authori[sz]e)(?:ing)?\\b.*\\b(?:${SERVICES})\\b`,
      'i',
    ),
    'connecting an integration',
  ],
  [
    /\bre-?key(?:ing)?\b|\b(?:renew|rotate|refresh|regenerate|replace|re-?enter|update|add|paste|fix)\b.{0,40}\b(?:api keys?|private keys?|access tokens?|credentials)\b/i,
    "an integration's key",
  ],
  [
    /\b(?:re-?)?(?:run|start|trigger|retry|force|schedule|wait for)\b.{0,40}\b(?:scans?|syncs?|imports?)\b|\bre-?sync\b/i,
    "Orvanta's own scan or sync",
  ],
  [
    /\b(?:refresh|sync|re-?import|re-?scan)(?:ing)?\b(?: \w+){0,3} (?:data|metrics|rankings|figures)\b/i,
    "Orvanta's own data refresh",
  ],
];

/** To-dos of the owner that are no work on their app. */
export function findNonOwnerTasks(briefingMarkdown: string): LineFinding[] {
  return linesOf(briefingMarkdown).flatMap((line) => {
    const isExempt =
      /^[-•*\s]*still open:/i.test(line.text) || /\bapprove\b/i.test(line.text.slice(0, 40));
    if (!isForOwner(line) || isExempt) return [];
    const reason = NOT_OWNERS_WORK.find(([pattern]) => pattern.test(line.text))?.[1];
    return reason ? [finding(line, reason)] : [];
  });
}

export function describeNonOwnerTasks(findings: readonly LineFinding[]): string {
  return `These owner to-dos are not the owner's work: ${quoted(findings)}. Remove them from Today's focus and Still waiting on you. A missing connection gets at most one clause where the missing data matters ("revenue isn't connected yet"); Orvanta's own scans and syncs are not mentioned as tasks. Fill Today's focus with growth or product work the owner can do on their app, or keep it shorter.`;
}

/** "• Nothing is waiting for you" */
const NOTHING_TO_ASK =
  /^[-•*_\s]*(?:nothing|none|all (?:clear|done|caught up)|no\b.*\b(?:actions?|approvals?|items?|waiting|pending|needed))\b/i;

const RETRY_ASK =
  /^[-•*_\s]*(?:please )?(?:retry|re-?approve|re-?apply)\b|\b(?:please|(?:can|could|should) (?:you|i|we)|you (?:can|could|should|need to)|(?:want|need) (?:me|you) to)\b.{0,40}\b(?:retry|try again|re-?approve|re-?apply)\b/i;
const GO_AHEAD_ASK =
  /\bgo-ahead\b|\bgreen ?light\b|\bsay the word\b|\b(?:shall i|should i|want me to)\b.{0,20}\b(?:apply|publish|proceed|go ahead|ship|push)\b/i;
const OWNER_ASK =
  /\?|\b(?:approve|confirm|decline|reject|review|decide|retry|apply|publish|submit|ship|push|sign off|let me know|your (?:call|decision|ok)|needs? you|waiting (?:on|for) you)\b/i;

/** They say what is done with an app, not what an action is about. */
const COMMON_WORDS = new Set(
  'update create reply promote change with from this that your into for and the new app store google play to of in on'.split(
    ' ',
  ),
);

function significantWords(title: string): string[] {
  const words = title.toLowerCase().match(/[\p{L}\p{N}][\p{L}\p{N}-]+/gu) ?? [];
  return [...new Set(words)].filter((word) => !COMMON_WORDS.has(word));
}

/** A title may be shortened, but most of it has to be there. */
function names(line: string, words: readonly string[]): boolean {
  const found = new Set(significantWords(line));
  return words.filter((word) => found.has(word)).length >= Math.ceil((words.length * 2) / 3);
}

/** Whether a text is about what the title says; a single word proves nothing. */
export function tellsOf(text: string, title: string): boolean {
  const words = significantWords(title);
  return words.length > 1 && names(text, words);
}

/** Lines that ask for what the owner has approved already. A queued action is asked for rightly. */
export function findApprovedItemAsks(
  briefingMarkdown: string,
  approvedTitles: readonly string[],
): LineFinding[] {
  const titles = approvedTitles.map(significantWords).filter((words) => words.length > 0);
  return linesOf(briefingMarkdown)
    .filter((line) => {
      const { text } = line;
      if (NOTHING_TO_ASK.test(text) || queueRefsIn(text).length > 0) return false;
      if (RETRY_ASK.test(text) || GO_AHEAD_ASK.test(text)) return true;
      const namesApproved = () => titles.some((words) => names(text, words));
      return (
        isForOwner(line) && (/\(approved/i.test(text) || (OWNER_ASK.test(text) && namesApproved()))
      );
    })
    .map((line) =>
      finding(line, "an action the owner already approved; applying it is Orvanta's job"),
    );
}

export function describeApprovedItemAsks(findings: readonly LineFinding[]): string {
  const lines = findings.map(({ line }) => `"${line}"`).join('; ');
  return `These lines hand the owner an action they already approved: ${lines}. Applying an approved action is Orvanta's job. Never ask the owner to retry, approve, decline or confirm it, and keep it out of Today's focus and Still waiting on you. At most one factual clause elsewhere ("X is approved; applying it failed on Orvanta's side"), or leave it out.`;
}

/** "[Q1]", and also "[Q1, Q2]". */
const QUEUE_REFS = '\\[Q\\d+(?:,\\s*Q\\d+)*\\]';

function queueRefsIn(text: string): string[] {
  return (text.match(new RegExp(QUEUE_REFS, 'gi')) ?? []).flatMap((tag) =>
    Array.from(tag.matchAll(/\d+/g), ([number]) => `[Q${number}]`),
  );
}

/** Lines that wait for the owner without an action of this run; `queueRefs` are its "[Q1]", "[Q2]". */
export function findUnqueuedWaitingLines(
  briefingMarkdown: string,
  queueRefs: readonly string[],
): LineFinding[] {
  return linesOf(briefingMarkdown).flatMap((line) => {
    if (line.section !== STILL_WAITING || NOTHING_TO_ASK.test(line.text)) return [];
    const refs = queueRefsIn(line.text);
    if (refs.length === 0) return [finding(line, 'no queued action backs it')];
    const unknown = refs.filter((ref) => !queueRefs.includes(ref));
    return unknown.length > 0 ? [finding(line, `unknown ref ${unknown.join(', ')}`)] : [];
  });
}

export function describeUnqueuedWaitingLines(
  findings: readonly LineFinding[],
  queueRefs: readonly string[],
): string {
  const scope =
    queueRefs.length > 0
      ? `Only the queued actions ${queueRefs.join(', ')} belong there, each line tagged with its [Q#] ref.`
      : 'No action is waiting on the owner, so omit the section.';
  return `These "⏰ Still waiting on you" lines are not queued actions: ${quoted(findings)}. ${scope} Advice from the last brief, approved or stale items and Orvanta-side problems do not go there; drop them or fold real advice into the analysis.`;
}

/** The refs are for the checks; the owner reads the briefing without them. */
export function stripQueueRefs(markdown: string): string {
  return markdown
    .replace(new RegExp(`^([-•*\\s]*)${QUEUE_REFS}[:\\s—–-]*`, 'gim'), '$1')
    .replace(new RegExp(`[ \\t]*${QUEUE_REFS}`, 'gi'), '');
}
