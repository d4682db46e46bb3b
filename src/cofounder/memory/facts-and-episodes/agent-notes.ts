/** What the agent may remember by itself, for how long, and which of its notes say the same. */

import { DAY_MS } from '#common/times.ts';

type Refusal = {
  ok: false;
  reason: 'inaction_log' | 'recomputable_metric' | 'unverified_certainty';
  /** Tells the model what to do instead. */
  message: string;
};

type AgentFactCheck = { ok: true } | Refusal;

const pattern = (...alternatives: string[]) => new RegExp(`\\b(?:${alternatives.join('|')})`, 'i');

const SEVERAL = String.raw`(?:\d+|two|three|four|five|six|seven|eight|nine|ten|several|many)(?:st|nd|rd|th)?\+?`;
const RUNS = String.raw`${SEVERAL} (?:consecutive |straight |more |daily )*(?:runs?|brief(?:ing)?s?|reports?)\b`;
const UNACTED = `(?:no (?:action|response|reply)|without (?:action|acting|a (?:response|reply))|(?:not|n't|never|yet to) (?:act|approve|respond|repl|review|appl)|ignor|unaddressed|untouched|unanswered|inaction|pending)`;

/** How often the owner didn't act, and what happened in one run. */
const INACTION_LOG_PATTERNS = [
  pattern(`${RUNS}.{0,60}${UNACTED}`),
  new RegExp(`${UNACTED}.{0,60}\\b${RUNS}`, 'i'),
  pattern(`(?:this|last|latest|previous) (?:run|briefing|brief)(?:\\b.{0,40}${UNACTED}|:)`),
  pattern('run (?:#\\d|\\d+:)', '(?:run|brief(?:ing)?) (?:status|log|count)\\b'),
];

const METRIC =
  '(?:mrr|arr|arpu|revenue|proceeds|downloads?|installs?|impressions|page views|subscribers?|paying users|trials?(?: starts?)?|refunds?|(?:aso|visibility) score)';
const NOW =
  '(?:today|yesterday|tonight|this (?:week|month)|(?:last|past) (?:week|month|\\d+ days)|so far|right now|currently)';
const STATE =
  '(?: (?:is|are|was|were|at|now|currently|still|about|around|usd|7d|30d|count|total))*';
const AMOUNT = '[ :=~≈]*[$€£]?\\d';
const PERIOD = '(?:weekly|monthly|yearly|annual|lifetime)';

/** Figures and states that every run reads afresh. A change in per cent is an outcome and may stay. */
const RECOMPUTABLE_PATTERNS = [
  pattern(`${METRIC}${STATE}${AMOUNT}(?![\\d.,]* ?%)`),
  pattern(`(?:conversion|churn)(?: rate)? (?:is|was|at|now|currently)\\b.{0,15}\\d`),
  pattern(
    `(?:\\d[\\d.,]*k?|zero|no) (?:new |active |paying )*${METRIC} .{0,20}(?:${NOW}|in \\d+ ?d(?:ays)?|per day|a day)\\b`,
  ),
  pattern(`pric(?:e|es|ing)(?: ${PERIOD})?(?: plan)?${STATE}${AMOUNT}`),
  pattern(`${PERIOD} (?:price|plan|subscription|tier)(?: costs)?${STATE}${AMOUNT}`),
  pattern('(?:priced at|costs) [$€£]\\d'),
  pattern(
    '(?:not|already|only) (?:yet )?(?:locali[sz]ed|translated)\\b',
    '(?:locali[sz]ed|translated) (?:in|into|for|to) \\d',
    'locali[sz]ations? (?:is |are )?(?:status|missing|incomplete|complete|pending|live)\\b',
    'missing (?:[\\w-]+ )?locali[sz]ations?\\b',
  ),
];

/** Claims that only a test or the owner could settle; what the owner confirmed is settled. */
const CERTAINTY_PATTERNS = [
  /(?<!\b(?:owner|founder|not|be) )\b(?:confirmed|proven)\b/i,
  pattern('(?:the|a) (?:[\\w-]+ )?bottleneck is\\b', 'bottleneck:'),
  pattern('(?:owner|founder) (?:is|keeps|has been) ignoring\\b'),
];

const REFUSALS: readonly { patterns: readonly RegExp[]; refusal: Refusal }[] = [
  {
    patterns: INACTION_LOG_PATTERNS,
    refusal: {
      ok: false,
      reason: 'inaction_log',
      message:
        'Not stored: memory is not a run log. Do not record how many runs or briefings the owner has not acted, or a per-run status; pending work is already in the action queue. Store preferences, constraints, decisions and experiment outcomes instead.',
    },
  },
  {
    patterns: RECOMPUTABLE_PATTERNS,
    refusal: {
      ok: false,
      reason: 'recomputable_metric',
      message:
        'Not stored: this fact restates a metric or product/pricing/locale state that is re-derived from data every run (prices, MRR, downloads, trial counts, localization status). Memory is for preferences, constraints, decisions and experiment outcomes. If this is a theory about *why* a number moved, call open_hypothesis instead.',
    },
  },
  {
    patterns: CERTAINTY_PATTERNS,
    refusal: {
      ok: false,
      reason: 'unverified_certainty',
      message:
        "Not stored: memory facts may not assert 'confirmed' / 'proven' / 'the bottleneck is' / 'owner is ignoring' — the agent cannot verify those on its own. Call open_hypothesis (with a test strategy) or rephrase as an observation without a causal claim.",
    },
  },
];

/** Keys join their words with underscores, which patterns would take for letters. */
const wordsOf = (key: string, value: string) => `${key} ${value}`.replace(/[_\s]+/g, ' ');

export function checkAgentFact(key: string, value: string): AgentFactCheck {
  const text = wordsOf(key, value);
  const matching = REFUSALS.find(({ patterns }) => patterns.some((one) => one.test(text)));
  return matching?.refusal ?? { ok: true };
}

const JOURNAL_DAYS = 30;

/** Notes about a moment lose their meaning with it. */
const MOMENT = pattern(`${NOW}\\b`, 'as of\\b', 'tomorrow\\b', '(?:next|coming) (?:week|month)\\b');

type DatedFact = {
  key: string;
  value: string;
  source: string;
  kind?: string | null;
  reflectionId?: string | null;
};

/** Null for a fact that stays. What the owner said and what was distilled from outcomes always does. */
export function expiryForFact(fact: DatedFact, now = Date.now()): string | null {
  const isNote =
    fact.source === 'agent' && (fact.kind ?? 'observation') === 'observation' && !fact.reflectionId;
  if (!isNote || !MOMENT.test(wordsOf(fact.key, fact.value))) return null;
  return new Date(now + JOURNAL_DAYS * DAY_MS).toISOString();
}

const TOKEN_RE = /[\p{L}\p{N}]+/gu;
const SAME_DAY_DUPLICATE_THRESHOLD = 0.6;

/** The share of words that two texts have in common, numbers left out. */
export function factSimilarity(one: string, other: string): number {
  const tokens = (text: string) =>
    new Set((text.toLowerCase().match(TOKEN_RE) ?? []).filter((token) => !/^\d+$/.test(token)));
  const [left, right] = [tokens(one), tokens(other)];
  if (left.size === 0 || right.size === 0) return 0;
  return left.intersection(right).size / left.union(right).size;
}

/** `rank_drop_v3`, `rank_drop-2` and `RANK_DROP_again` are one note. */
const stemOf = (key: string) => key.replace(/[_-]?(?:repeat|again|v?\d+)$/i, '').toLowerCase();

export type FactText = { key: string; value: string };

/** The note of the day that says what this one says, or null. */
export function findSameDayDuplicate(
  candidates: readonly FactText[],
  key: string,
  value: string,
): FactText | null {
  const stem = stemOf(key);
  let best: { candidate: FactText; score: number } | null = null;
  for (const candidate of candidates) {
    const score = stemOf(candidate.key) === stem ? 1 : factSimilarity(candidate.value, value);
    if (score >= SAME_DAY_DUPLICATE_THRESHOLD && score > (best?.score ?? 0)) {
      best = { candidate, score };
    }
  }
  return best?.candidate ?? null;
}
