/**
 * Rewrites what a model keeps getting wrong in a briefing, however it is told: internal ids, claims
 * about money that the facts refute, and dramatic words for a handful of sales. The phrases are English.
 */

import { createLogger } from '#node/logger.ts';
import type { CatalogProduct } from './collected-records.ts';
import { scrubInternalIds } from './internal-ids.ts';
import { LOW_SAMPLE_DOWNLOADS_7D, type MonetizationFacts } from './monetization-facts.ts';

/** How often each guard rewrote a phrase. */
type RewriteCounters = Record<string, number>;

/** The members of a daily report that an owner reads. */
type GuardedReport = {
  briefingMarkdown?: string | null | undefined;
  highlights?: { title: string; detail: string }[];
  prioritizedActions?: {
    action: string;
    rationale: string;
    estimatedImpact?: string | undefined;
  }[];
};

const log = createLogger('briefing-guards');

export function applyBriefingGuards<Report extends GuardedReport>(
  report: Report,
  facts: MonetizationFacts,
  counters: RewriteCounters = {},
  hypothesisLabels?: ReadonlyMap<string, string>,
): Report {
  const sanitize = (text: string) => sanitizeBriefingMarkdown(text, facts, counters);
  const guarded = { ...report };
  if (report.briefingMarkdown) {
    guarded.briefingMarkdown = scrubInternalIds(
      sanitize(report.briefingMarkdown),
      hypothesisLabels,
    );
  }
  if (report.highlights) {
    guarded.highlights = report.highlights.map((highlight) => ({
      ...highlight,
      detail: sanitize(highlight.detail),
      title: sanitize(highlight.title),
    }));
  }
  if (report.prioritizedActions) {
    guarded.prioritizedActions = report.prioritizedActions.map((item) => ({
      ...item,
      action: sanitize(item.action),
      rationale: sanitize(item.rationale),
      ...(item.estimatedImpact ? { estimatedImpact: sanitize(item.estimatedImpact) } : {}),
    }));
  }
  const fired = Object.entries(counters).filter(([, count]) => count > 0);
  if (fired.length > 0) {
    const total = fired.reduce((sum, [, count]) => sum + count, 0);
    const list = fired.map(([name, count]) => `${name}=${count}`).join(', ');
    log.warn(`rewrote ${total} phrase(s): ${list}`);
  }
  return guarded;
}

const ignoringCase = (...patterns: string[]) => new RegExp(`\\b(?:${patterns.join('|')})\\b`, 'gi');

const GAP_ROW = /^[ \t]*(?:[-•*]|\d+\.)[ \t].*\bGAP\b.*(?:\n|$)/gm;

/** With the subject, so that the sentence still reads. */
const NO_IAP_CLAIMS = ignoringCase(
  "(?:(?:(?:the|this|your) app|it) )?(?:(?:has|offers|sells|with|there(?:'s| is| are)) )?(?:no|zero|without(?: any)?) (?:in-app purchases?|iaps?|monetization)(?: (?:or|and) (?:free )?trials?)?",
  "(?:(?:(?:the|this|your) app|it) )?(?:isn't|is not|not|never) (?:yet )?monetized",
  "(?:(?:(?:the|this|your) app|it) )?(?:doesn't|does not) (?:have|offer|sell)(?: any)? (?:in-app purchases?|iaps?|monetization)",
);
const ZERO_TRIAL_STARTS = /\bzero\s+trial\s+starts?\b[^.\n]*/gi;

const UPFRONT_CLAIMS = ignoringCase(
  '(?:an )?up-?front (?:purchase|payment|price|cost|fee)',
  'paid[- ](?:up-?front|download)',
  '(?<=\\ba )pay[- ]once',
);

const NO_TRIAL_CLAIMS = [
  ignoringCase(
    'no (?:free )?trials?(?! (?:starts?|started|conversions?|converted|users?))(?: (?:is |has been )?(?:configured|set up|offered|available))?',
    "(?:doesn't|does not) (?:have|offer|include) (?:a |any )?(?:free )?trials?",
    '(?:without|lacks|is missing|missing) (?:a |any )?free trials?',
  ),
  ignoringCase("free trial (?:isn't|is not|not) (?:yet )?(?:configured|set up|offered|available)"),
];

const DRAMA =
  '(?:collaps(?:e|es|ed|ing)|crash(?:es|ed|ing)?|plummet(?:s|ed|ing)?|plung(?:e|es|ed|ing)|tank(?:s|ed|ing)|crater(?:s|ed|ing)?|nosediv(?:e|es|ed|ing)|free-?fall(?:ing)?)';
const DRAMATIC_REVENUE = ignoringCase(
  `revenue(?: (?:is|has|was|in|just))* ${DRAMA}`,
  `${DRAMA}(?: in| of)? revenue`,
);

const TOO_EARLY = 'too early to read conversion';
const SUBJECT =
  '(?:(?:the |your |this )?(?:(?:store |product )?page|listing|app|traffic|spike|funnel|it) )?';
const LOW_SAMPLE_VERDICTS: readonly [RegExp, softer: string][] = [
  [
    ignoringCase(
      `${SUBJECT}(?:isn't|is not|doesn't|does not|didn't|did not|never) convert(?:s|ed|ing)?`,
      `${SUBJECT}fail(?:s|ed|ing) to convert`,
      '(?:the |your )?conversion (?:rate )?(?:is |has )?(?:broken|dead|collaps(?:ed|ing)|failing|terrible)',
    ),
    TOO_EARLY,
  ],
  [
    ignoringCase('(?:massive|huge|major|big|viral|explosive) (?:download )?(?:spike|surge)'),
    'small uptick',
  ],
];
const LOWER_CASE_START = new RegExp(
  `((?:^|\\n)[ \\t]*(?:[-•*][ \\t]+)?|[.!?]\\s+)t(?=${TOO_EARLY.slice(1)})`,
  'g',
);

export function sanitizeBriefingMarkdown(
  markdown: string,
  facts: MonetizationFacts,
  counters: RewriteCounters = {},
): string {
  const { payingSubscribers, mrrUsd, ascSalesSubscriptionsSnapshot: snapshot } = facts;
  const mrr = mrrUsd.toFixed(2);
  let text = markdown;
  /** What `rewrite` returns unchanged isn't counted. */
  const replace = (
    counter: string,
    pattern: RegExp,
    rewrite: string | ((phrase: string, sentence: string) => string),
  ) => {
    const before = text;
    text = before.replace(pattern, (phrase: string, at: number) => {
      const result =
        typeof rewrite === 'string' ? rewrite : rewrite(phrase, sentenceAt(before, at));
      if (result !== phrase) counters[counter] = (counters[counter] ?? 0) + 1;
      return result;
    });
  };

  replace('gap_row_leak', GAP_ROW, '');

  if (facts.hasPayingSubscribers) {
    replace('no_iap_claim', NO_IAP_CLAIMS, (phrase) =>
      /trial/i.test(phrase) ? phrase : 'monetization is active (ASC)',
    );
    if (facts.trialStarts30d === 0) {
      replace(
        'zero_trial_drama',
        ZERO_TRIAL_STARTS,
        `0 trial starts in 30d — ${payingSubscribers} paying subs, MRR ~$${mrr} (monetization active, trials may be off)`,
      );
    }
  }
  if (facts.model === 'free_subscription') {
    replace('upfront_claim', UPFRONT_CLAIMS, (phrase) =>
      /^an /i.test(phrase) ? `${phrase[0]} subscription` : 'subscription',
    );
  }
  if (facts.hasFreeTrial) {
    // A claim about a plan that really has no trial stays.
    const plansWithout = plansWithoutIntroOfferPattern(facts);
    for (const pattern of NO_TRIAL_CLAIMS) {
      replace('no_trial_claim', pattern, (phrase, sentence) =>
        plansWithout?.test(sentence) ? phrase : 'free trial already configured',
      );
    }
  }
  if (facts.lowSampleRevenue) {
    replace('dramatic_low_sample', DRAMATIC_REVENUE, 'revenue down (low sample)');
  }
  if (facts.lowSampleDownloads && (facts.newCustomers28d ?? 0) < LOW_SAMPLE_DOWNLOADS_7D) {
    for (const [pattern, softer] of LOW_SAMPLE_VERDICTS) {
      replace('spike_verdict_low_sample', pattern, softer);
    }
    text = text.replace(LOWER_CASE_START, '$1T');
  }
  if (snapshot !== null && payingSubscribers > 0 && snapshot !== payingSubscribers) {
    replace(
      'subs_snapshot_conflation',
      new RegExp(`(?<![\\w.,])${snapshot}\\s+subs?\\b`, 'gi'),
      `${payingSubscribers} paying subs (ASC subscription metrics)`,
    );
  }
  if (facts.mrrSource === 'asc' && mrrUsd > 0) {
    const scope = facts.siblingRevenueMissing
      ? ` (iOS only — ${facts.siblingPlatformLabel} revenue not tracked)`
      : '';
    replace('mrr_scope', plainMrrPattern(mrrUsd), `App Store net MRR $${mrr}${scope}`);
  }
  if (facts.rcConnected) {
    replace(
      'rc_connect_when_connected',
      /\bconnect(?:ing)?\s+RevenueCat\b/gi,
      facts.rcConnectedNoData
        ? 'let the existing RevenueCat connection finish syncing'
        : 'use the existing RevenueCat connection',
    );
  }
  return text;
}

function sentenceAt(text: string, at: number): string {
  const before = text.slice(0, at);
  const start = Math.max(before.lastIndexOf('.'), before.lastIndexOf('\n')) + 1;
  const length = text.slice(at).search(/[.\n]/);
  return text.slice(start, length < 0 ? text.length : at + length);
}

/** "MRR is ~$12.34", but neither "net MRR $12.34" nor "MRR $12.34 (iOS)" nor another amount. */
function plainMrrPattern(mrrUsd: number): RegExp {
  const dollars = Math.trunc(Number(mrrUsd.toFixed(2))).toLocaleString('en-US');
  const amount = `~?\\$${dollars.replaceAll(',', ',?')}(?:\\.\\d{1,2})?`;
  return new RegExp(
    `(?<!\\bnet(?:\\*\\*)?\\s+)\\bMRR\\b\\s*(?:sits at|is|at|of|=|:)?\\s*(?:\\*\\*${amount}\\*\\*|${amount})(?!\\w|[.,]\\d|\\s*\\()`,
    'g',
  );
}

/** How people call a billing period. */
const PERIOD_WORDS: Readonly<Record<string, string>> = {
  weekly: 'weekly',
  monthly: 'monthly',
  quarterly: 'quarterly|three-month|3-month',
  'every 6 months': 'half-yearly|six-month|6-month',
  yearly: 'yearly|annual|annually',
};

/** The words for plans that are known to have no introductory offer; null when there are none. */
export function plansWithoutIntroOfferPattern({
  catalog,
}: Pick<MonetizationFacts, 'catalog'>): RegExp | null {
  const plans = catalog?.products.filter(
    ({ kind, introOffer }) => kind === 'auto_renewable' && introOffer === null,
  );
  const words = plans?.flatMap(planWords) ?? [];
  return words.length > 0 ? new RegExp(`(?<!\\w)(?:${words.join('|')})(?!\\w)`, 'i') : null;
}

function planWords({ name, period }: CatalogProduct): string[] {
  const periodWords = PERIOD_WORDS[period?.toLowerCase() ?? ''] ?? '';
  return [periodWords, RegExp.escape(name.toLowerCase())].filter(Boolean);
}
