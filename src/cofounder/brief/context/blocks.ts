/** Blocks of the text that the model reads before it writes a briefing. */

import { assistantLabel } from '#common/ai-visibility.ts';
import { weekOfDownloads } from '#common/briefed-week.ts';
import type { SpecialistAgentReport } from '#common/daily-report-schemas.ts';
import { grouped } from '#common/figures.ts';
import { asArray } from '#common/loose-values.ts';
import type { Mission, MissionStatus } from '#common/missions.ts';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import type { AiVisibilitySnapshot } from '../../figures/ai-visibility.ts';
import type { StoreReview } from '../../figures/reviews-and-competitors.ts';
import type { AscMetricsSummary, GooglePlayMetrics } from './collected-records.ts';
import type { TrackedKeywordRank } from './loaders/own-and-tracked.ts';
import type { SiblingSnapshot } from './loaders/sibling-platform.ts';
import type { ProductWeek } from './product-week.ts';

type StoreView = {
  platform: StorePlatform;
  storeAppId: string;
  metrics:
    | (AscMetricsSummary &
        Partial<Pick<GooglePlayMetrics, 'revenueTracked' | 'revenueUntrackedReason'>>)
    | null;
  recentReviews: readonly StoreReview[] | null;
};

/** Google Play tells what customers paid, of which its own share has to go. */
function proceedsOf({ platform, metrics }: StoreView, proceedsShare: number | null): number | null {
  if (platform === 'apple') return metrics?.revenue7d ?? null;
  const revenue = metrics?.revenueTracked ? metrics.revenue7d : null;
  return revenue === null || proceedsShare === null ? null : revenue * proceedsShare;
}

/** One product in two stores. `proceedsShare` is what stores leave of the product's revenue, where that is known. */
export function formatProductView(
  own: StoreView,
  sibling: SiblingSnapshot,
  proceedsShare: number | null,
  week: ProductWeek,
): string {
  const rows = [own, sibling].map((store) => {
    const { storeAppId, metrics, recentReviews } = store;
    const cells = [
      `${platformLabel(store.platform)} (${storeAppId})`,
      metrics?.downloads7d ?? 'no data',
      proceedsCell(store, proceedsShare),
      recentReviews?.length ?? 'not read',
    ];
    return `| ${cells.join(' | ')} |`;
  });
  return [
    '## 🧩 Product view — one product, two stores (HARD)',
    '| Store | Downloads 7d | Proceeds 7d | New reviews |',
    '|---|---|---|---|',
    ...rows,
    ...productDownloads(week),
    `Lead store this period: ${platformLabel((isLeading(sibling, own, proceedsShare) ? sibling : own).platform)}.`,
    PRODUCT_RULES,
  ].join('\n');
}

/** The stores' own weeks end on different days, so theirs don't add up. */
function productDownloads(week: ProductWeek): string[] {
  const { label, value, change, days, coverage } = weekOfDownloads(week);
  if (value === null || !days) return [];
  const changed =
    change === null ? '' : `, ${change >= 0 ? '+' : ''}${change}% vs the 7 days before`;
  return [
    `${label} of the product (AUTHORITATIVE; never add up the table's): ${grouped(value)} in ${coverage ?? '7 days'}, ${days.from} to ${days.to}, which all its stores know${changed}.`,
  ];
}

function proceedsCell(store: StoreView, proceedsShare: number | null): string {
  const proceeds = proceedsOf(store, proceedsShare);
  if (proceeds !== null) {
    return `$${proceeds.toFixed(2)}${store.platform === 'google' ? ' (estimated from its revenue)' : ''}`;
  }
  if (!store.metrics) return 'no data';
  const { revenueTracked, revenue7d: revenue } = store.metrics;
  if (revenueTracked && revenue !== null) {
    return `unknown; customers paid $${revenue.toFixed(2)}, of which Google takes a share`;
  }
  const reason = store.metrics.revenueUntrackedReason;
  return reason ? `not tracked (${reason})` : 'not tracked';
}

function isLeading(store: StoreView, other: StoreView, proceedsShare: number | null): boolean {
  const [proceeds, others] = [proceedsOf(store, proceedsShare), proceedsOf(other, proceedsShare)];
  if (proceeds !== null && others !== null) return proceeds > others;
  return (store.metrics?.downloads7d ?? 0) > (other.metrics?.downloads7d ?? 0);
}

const PRODUCT_RULES =
  'Rules: write the brief for the PRODUCT, not for one store. The headline and "This period" must cover both stores; lead with the store that has more proceeds (downloads when those of one are unknown). Label store-specific facts with the store name; never say "the app" when you mean one store. A store whose revenue is "not tracked" is unknown, not $0, and must not be summed into a total.';

export const rankLabel = (rank: unknown): string => (rank ? `#${rank}` : 'unranked');

/** Null without any; `country` is the briefing's. */
export function formatTrackedKeywords(
  keywords: readonly TrackedKeywordRank[],
  country: string,
): string | null {
  if (keywords.length === 0) return null;
  const storefronts = [...new Set(keywords.map((one) => one.country))];
  const isPlain = storefronts.length === 1 && storefronts[0] === country;
  const names = storefronts.map((one) => one.toUpperCase()).join(', ');
  const heading = `## User-Tracked Keywords${isPlain ? '' : ` (storefronts: ${names})`}`;
  const lines = keywords.map((one) => {
    const tag = isPlain ? '' : `[${one.country.toUpperCase()}] `;
    const stats = [
      ...(one.volumeScore === null ? [] : [`vol:${one.volumeScore}`]),
      ...(one.difficultyScore === null ? [] : [`diff:${one.difficultyScore}`]),
    ];
    return `${tag}"${one.keyword}" ${rankLabel(one.currentRank)}${trendOf(one)} | ${stats.join(' ')}`;
  });
  return [heading, ...lines].join('\n');
}

function trendOf({ rankHistory }: TrackedKeywordRank): string {
  const [first, last] = [rankHistory[0], rankHistory.at(-1)];
  if (!first || !last || first === last) return '';
  const fallen = last.rank - first.rank;
  if (fallen === 0) return ' →';
  return fallen < 0 ? ` ↑${-fallen}` : ` ↓${fallen}`;
}

const MISSION_STATES: Readonly<Record<MissionStatus, string>> = {
  proposed: 'PROPOSED — waiting for founder approval',
  approved: 'APPROVED — queued for execution',
  running: 'RUNNING',
  completed: 'COMPLETED',
  failed: 'FAILED',
  cancelled: 'CANCELLED',
};

export function formatMissions(missions: readonly Mission[]): string | null {
  if (missions.length === 0) return null;
  const lines = missions.map((mission) => {
    const { status, title, kind, agentId, params, resultSummary, lastError } = mission;
    const locales = asArray(params.targetLocales);
    return [
      `- [${MISSION_STATES[status]}] ${title} (${kind}, ${agentId} agent)`,
      locales.length > 0 ? ` — target locales: ${locales.join(', ')}` : '',
      status === 'running' ? stepOf(mission) : '',
      resultSummary ? `\n  Outcome: ${resultSummary}` : '',
      lastError ? `\n  Error: ${lastError}` : '',
    ].join('');
  });
  return `## Autonomous specialist missions (ground truth — do not invent status)
Founder-approved multi-step jobs the ASO agent runs end-to-end. Mention PROPOSED missions as awaiting the founder's one-time approval (dashboard → Missions), report RUNNING progress, and fold COMPLETED/FAILED outcomes into the briefing. Do NOT create duplicate actions for work a mission already covers.

${lines.join('\n')}`;
}

function stepOf({ steps, currentStepIndex }: Mission): string {
  if (steps.length === 0) return '';
  const place = Math.min(currentStepIndex + 1, steps.length);
  return ` (step ${place}/${steps.length}: ${steps[place - 1]?.label ?? ''})`;
}

export function formatSpecialistReports(reports: readonly SpecialistAgentReport[]): string | null {
  if (reports.length === 0) return null;
  const texts = reports.map((report) => {
    const { title, agentId, profileImageUrl: image, status, confidence, summary } = report;
    const findings = report.findings.map(
      ({ title, detail, metric }) => `- ${title}: ${detail}${metric ? ` (${metric})` : ''}`,
    );
    const actions = report.recommendedActions.map(
      ({ priority, action, rationale, estimatedImpact: impact }) =>
        `- [${priority.toUpperCase()}] ${action} — ${rationale}${impact ? ` Impact: ${impact}` : ''}`,
    );
    return [
      `### ${title} (${agentId}${image ? `, profileImageUrl=${image}` : ''}) — ${status.toUpperCase()}, ${confidence} confidence`,
      summary,
      ...(findings.length > 0 ? ['Findings:', ...findings] : []),
      ...(actions.length > 0 ? ['Recommended actions:', ...actions] : []),
    ].join('\n');
  });
  return `## Specialist sub-agent reports
These are focused internal worker outputs. Keep the main Co-founder scan independent; use these as supporting expert reports and show them separately when useful.

${texts.join('\n\n')}`;
}

export function formatAiVisibility(snapshots: readonly AiVisibilitySnapshot[]): string | null {
  if (snapshots.length === 0) return null;
  return `## AI Visibility (LLM mind-share)\n${snapshots.flatMap(paragraphsOf).join('\n\n')}`;
}

function paragraphsOf(snapshot: AiVisibilitySnapshot): string[] {
  const { modelSlug, overallScore, scorePrior, sentimentPct, lastScanAt } = snapshot;
  const gained = scorePrior === null ? null : overallScore - scorePrior;
  const change = gained === null ? '' : ` (${gained > 0 ? '+' : ''}${gained} pts vs prior)`;
  const facts = [
    `Score: ${overallScore}/100 (${snapshot.overallGrade})${change}`,
    `Sentiment: ${sentimentPct === null ? 'n/a' : `${sentimentPct}%`}`,
    `Intents covered: ${snapshot.intentsCovered}/${snapshot.intentsTotal} (${snapshot.intentCoveragePct}%)`,
    `Last scan: ${lastScanAt?.slice(0, 10) ?? 'never'}`,
  ];
  const targets = snapshot.bottomIntents.map(({ label, visibilityPct, positionAvg }) => {
    const rank = positionAvg === null ? '' : ` rank #${positionAvg.toFixed(1)}`;
    return `"${label}" ${Math.round(visibilityPct)}%${rank}`;
  });
  const competitors = snapshot.topCompetitors
    .slice(0, 3)
    .map(
      ({ name, appearancesTotal, intentsCovered, visibilityPct }) =>
        `${name} (${appearancesTotal}× across ${intentsCovered} intents, ${Math.round(visibilityPct)}% visibility)`,
    );
  return [
    `### ${assistantLabel(modelSlug)}\n${facts.join(' | ')}`,
    ...(targets.length > 0
      ? [`Improvement targets (lowest visibility): ${targets.join(' · ')}`]
      : []),
    ...(competitors.length > 0
      ? [`Competitors AI recommends instead: ${competitors.join(' · ')}`]
      : []),
  ];
}
