/** Topics that an owner keeps out of their briefings: out of what the model reads and what it writes. */

import { BRIEF_TOPICS, type BriefTopic } from '#common/cofounder-preferences.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';

const WORD = '[\\p{L}\\p{N}_]';

/** Whole words in any letter case; a final `*` stands for the rest of the word. */
function wordPattern(terms: readonly string[]): RegExp {
  const alternatives = terms.map((term) => term.replace('*', `${WORD}*`)).join('|');
  return new RegExp(`(?<!${WORD})(?:${alternatives})(?!${WORD})`, 'iu');
}

const TOPIC_PATTERNS: Readonly<Record<BriefTopic, RegExp>> = {
  revenue: wordPattern([
    ...['revenue', 'proceeds', 'mrr', 'arr', 'arpu', 'arppu', 'ltv', 'roas'],
    ...['iaps?', 'in-app purchases?', 'subscri*', 'trials?', 'intro offers?', 'paywalls?'],
    ...['churn*', 'refunds?', 'winback', 'win-back', 'monetiz*', 'pricing', 'price points?'],
    ...['payback', 'runway', 'unit economics', 'break-even', 'profit*', 'paying'],
  ]),
};

const TOPIC_LABELS: Readonly<Record<BriefTopic, string>> = {
  revenue:
    'revenue, MRR, IAP, subscriptions, trials, pricing, paywalls, churn, winback, profitability and unit economics (LTV, ROAS, payback, runway)',
};

const REVENUE_ACTION_TYPES: readonly string[] = ['revenuecat_experiment', 'lifecycle_campaign'];
const REVENUE_IMPACT_METRICS: readonly string[] = ['revenue', 'mrr', 'retention'];

const SAMPLE_LINES = 4;
const SAMPLE_CHARS = 120;

/** The members of a briefing's report that may touch a topic. */
type BriefedReport = {
  briefingMarkdown?: string | null;
  highlights?: readonly { category?: string; title?: string; detail?: string }[];
  prioritizedActions?: readonly { category?: string; impactMetric?: string; action?: string }[];
  proposedExternalActions?: readonly { type: string }[];
};

export function parseBriefTopics(raw: unknown): BriefTopic[] {
  return Array.isArray(raw) ? BRIEF_TOPICS.filter((topic) => raw.includes(topic)) : [];
}

function mentions(text: string, topics: readonly BriefTopic[]): boolean {
  return topics.some((topic) => TOPIC_PATTERNS[topic].test(text));
}

function labelsOf(topics: readonly BriefTopic[]): string {
  return topics.map((topic) => TOPIC_LABELS[topic]).join('; ');
}

/** What the model reads, without the sections and lines about an excluded topic. */
export function stripTopicsFromContext(text: string, topics: readonly BriefTopic[]): string {
  if (topics.length === 0) return text;
  let isSkipping = false;
  const kept = text.split('\n').filter((line) => {
    const isMentioned = mentions(line, topics);
    if (/^#{1,3} /.test(line)) isSkipping = isMentioned;
    return !isSkipping && !isMentioned;
  });
  return kept.join('\n');
}

export function formatExcludedTopicsDirective(topics: readonly BriefTopic[]): string {
  if (topics.length === 0) return '';
  return `

## Topics the owner excluded (HARD, overrides the brief format)
Leave out entirely: ${labelsOf(topics)}. Do not mention them anywhere, not as context, not as "not tracked", not in a scope note, not as an action. "📊 This period" uses downloads, impressions, conversion and rankings instead. Never propose an action whose category or impact is revenue.`;
}

export function findExcludedTopicLines(
  markdown: string | null | undefined,
  topics: readonly BriefTopic[],
): string[] {
  const lines = (markdown ?? '').split('\n').map((line) => line.trim());
  return lines.filter((line) => line && mentions(line, topics));
}

export function describeExcludedTopicLines(
  lines: readonly string[],
  topics: readonly BriefTopic[],
): string {
  const sample = lines.slice(0, SAMPLE_LINES).map((line) => `"${line.slice(0, SAMPLE_CHARS)}"`);
  return `The owner excluded ${labelsOf(topics)} from their briefs, but ${lines.length} line(s) mention it: ${sample.join('; ')}`;
}

/** What the model wrote, without the items about an excluded topic, and how many those were. */
export function dropExcludedTopics<Report extends BriefedReport>(
  report: Report,
  topics: readonly BriefTopic[],
): { report: Report; dropped: number } {
  if (topics.length === 0) return { report, dropped: 0 };
  const isRevenueExcluded = topics.includes('revenue');
  let dropped = 0;
  const without = <Item>(items: readonly Item[], isExcluded: (item: Item) => boolean): Item[] => {
    const kept = items.filter((item) => !isExcluded(item));
    dropped += items.length - kept.length;
    return kept;
  };
  const isRevenue = (item: { category?: string; impactMetric?: string }) =>
    isRevenueExcluded &&
    (item.category === 'revenue' || REVENUE_IMPACT_METRICS.includes(item.impactMetric ?? ''));

  const filtered = { ...report };
  const { briefingMarkdown, highlights, prioritizedActions, proposedExternalActions } = report;
  if (briefingMarkdown) {
    const isExcluded = (line: string) =>
      /^\s*(?:[•*-]|\d+\.)\s/.test(line) && mentions(line, topics);
    filtered.briefingMarkdown = without(briefingMarkdown.split('\n'), isExcluded).join('\n');
  }
  if (highlights) {
    filtered.highlights = without(
      highlights,
      (item) =>
        isRevenue({ category: item.category }) ||
        mentions(`${item.title ?? ''} ${item.detail ?? ''}`, topics),
    );
  }
  if (prioritizedActions) {
    filtered.prioritizedActions = without(
      prioritizedActions,
      (item) => isRevenue(item) || mentions(item.action ?? '', topics),
    );
  }
  if (proposedExternalActions) {
    filtered.proposedExternalActions = without(
      proposedExternalActions,
      (item) => isRevenueExcluded && REVENUE_ACTION_TYPES.includes(item.type),
    );
  }
  return { report: filtered, dropped };
}

/** As the owner sees it. What is stored keeps its money: goals and the outcomes of actions rest on it. */
export function withoutExcludedFigures<Report extends Pick<DailyReport, 'health' | 'retention'>>(
  report: Report,
  topics: readonly BriefTopic[],
): Report {
  if (!topics.includes('revenue')) return report;
  const {
    economics: _,
    revenueLast7d,
    revenueLast7dDeltaPct,
    revenueLabel,
    revenueWeek,
    ...health
  } = report.health;
  return { ...report, health, retention: undefined };
}
