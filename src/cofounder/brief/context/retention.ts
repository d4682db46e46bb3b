/** How an app keeps its subscribers, and whether they have begun to leave. */

import { monthlyChurnPct } from '#common/churn.ts';
import type { Retention } from '#common/daily-report-schemas.ts';
import { spanInWords } from '#common/day-span.ts';
import { grouped } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { optional } from '#server/optional.ts';
import { recordSignal } from '../../automation/signals.ts';
import type { RevenueCatSummary, SubscriptionMetricsSummary } from './collected-records.ts';
import { haveStopped } from './loaders/figure-notes.ts';

/** A day's churn below this, in per cent, or among fewer subscribers, is chance. */
const CHURN_CRISIS_MIN_PCT = 1;
const CHURN_CRISIS_MIN_SUBS = 50;
/** Times that of a usual day. */
const CHURN_CRISIS_MULTIPLIER = 2;

const percentOf = (fraction: number | null) =>
  fraction === null ? null : rounded(fraction * 100, 2);

/** RevenueCat's figures come first: they cover all stores. Null when neither source has any. */
export function computeRetention(
  subscriptionMetrics: SubscriptionMetricsSummary | null,
  revenueCat: RevenueCatSummary | null,
): Retention | null {
  const apple = subscriptionMetrics && appleFigures(subscriptionMetrics);
  const other = revenueCat && revenueCatFigures(revenueCat);
  const isOtherKnown = other && Object.values(other).some((value) => value !== null);
  if (!apple && !isOtherKnown) return null;
  const first = (name: 'payingSubscribers' | 'netSubscribers30d') =>
    other?.[name] ?? apple?.[name] ?? null;
  const { usualChurnPct, ...churn } = churnOf(other, apple);
  const record = {
    source: !isOtherKnown ? 'apple' : apple ? 'blend' : 'revenuecat',
    ...churn,
    resubscribeRatePct: apple?.resubscribeRatePct ?? null,
    // The App Store counts a month of trials, RevenueCat tells a rate of each day.
    trialConversionPct: apple?.trialConversionPct ?? other?.trialConversionPct ?? null,
    payingSubscribers: first('payingSubscribers'),
    netSubscribers30d: first('netSubscribers30d'),
    voluntaryChurn30d: apple?.voluntaryChurn30d ?? null,
    involuntaryChurn30d: apple?.involuntaryChurn30d ?? null,
    refunds30d: apple?.refunds30d ?? null,
  } as const;
  const { severity = null, summary = null } = detectChurnCrisis({ ...record, usualChurnPct }) ?? {};
  return { ...record, churnCrisisSeverity: severity, churnCrisisSummary: summary };
}

function appleFigures(metrics: SubscriptionMetricsSummary) {
  const { totals30d: totals } = metrics;
  const { canceledSubscriptions: canceled, reactivatedSubscriptions: reactivated } = totals;
  // Counts of fewer days would pass for those of the month.
  const ofMonth = (count: number) => (metrics.missing.length > 0 ? null : count);
  return {
    churnRatePct: percentOf(metrics.churnRateLatest),
    churnDay: metrics.latestDate,
    avgChurnPct30d: percentOf(metrics.avgChurnPct30d),
    usualChurnPct: percentOf(metrics.usualChurn),
    monthlyChurnPct: monthlyChurnPct(metrics.avgChurnPct30d),
    trialConversionPct: percentOf(totals.trialConversionPct),
    payingSubscribers: metrics.payingSubscribers,
    netSubscribers30d: totals.netSubscribers,
    resubscribeRatePct: canceled > 0 ? rounded((reactivated / canceled) * 100, 1) : null,
    voluntaryChurn30d: ofMonth(canceled),
    involuntaryChurn30d:
      totals.lostSubscribers === null ? null : Math.max(totals.lostSubscribers - canceled, 0),
    refunds30d: ofMonth(totals.refundedSubscriptions),
  };
}

function revenueCatFigures(summary: RevenueCatSummary) {
  const {
    metrics,
    churnRatePct,
    churnDay = null,
    avgChurnPct30d,
    usualChurnPct = null,
    monthlyChurnPct = null,
  } = summary;
  const { trialConversionPct, netSubscribers30d } = summary;
  const active =
    summary.activeSubscriptions ??
    metrics.find(({ id }) => id === 'active_subscriptions')?.value ??
    null;
  const payingSubscribers = active === null ? null : Math.round(active);
  return {
    churnRatePct,
    churnDay,
    avgChurnPct30d,
    usualChurnPct,
    monthlyChurnPct,
    trialConversionPct,
    payingSubscribers,
    netSubscribers30d,
  };
}

type Churn = Pick<Retention, 'churnRatePct' | 'avgChurnPct30d' | 'monthlyChurnPct'> & {
  /** Of the latest rate. */
  churnDay: string | null;
  /** An average takes days on which many leave for usual ones, and soon nobody leaves fast any more. */
  usualChurnPct?: number | null;
};

/** Both from one source: theirs cover different periods, and mixed they look like a crisis. */
function churnOf(...sources: (Churn | null)[]): Churn {
  const known = sources.filter((source) => source !== null);
  const whole = known.find((one) => one.churnRatePct !== null && one.avgChurnPct30d !== null);
  const {
    churnRatePct = null,
    churnDay = null,
    avgChurnPct30d = null,
    usualChurnPct = null,
    monthlyChurnPct = null,
  } = whole ?? known[0] ?? {};
  return { churnRatePct, churnDay, avgChurnPct30d, usualChurnPct, monthlyChurnPct };
}

export function detectChurnCrisis({
  churnRatePct: latest,
  churnDay: day,
  avgChurnPct30d,
  usualChurnPct,
  payingSubscribers,
}: Omit<Churn, 'monthlyChurnPct'> & Pick<Retention, 'payingSubscribers'>) {
  const subscribers = payingSubscribers ?? 0;
  // Where most days lose nobody, only the average tells how many do.
  const baseline = usualChurnPct || avgChurnPct30d;
  if (day === null || haveStopped(day)) return null;
  if (latest === null || baseline === null || baseline <= 0) return null;
  if (latest < CHURN_CRISIS_MIN_PCT || subscribers < CHURN_CRISIS_MIN_SUBS) return null;
  const ratio = latest / baseline;
  if (ratio < CHURN_CRISIS_MULTIPLIER) return null;
  const severity = ratio >= 4 ? 'critical' : ratio >= 3 ? 'elevated' : 'watch';
  const on = spanInWords({ from: day, to: day });
  const summary = `${latest.toFixed(1)}% of the subscribers left on ${on}, ${ratio.toFixed(1)} times as many as on a usual day (${baseline.toFixed(baseline < 1 ? 2 : 1)}%). ${grouped(subscribers)} are paying.`;
  return { severity, summary } as const;
}

const SIGNAL_SEVERITY = { watch: 'medium', elevated: 'high', critical: 'critical' } as const;

/** One for each day of churn, and another when it gets worse. */
export async function evaluateChurnSignal({
  ownerEmail,
  appId,
  retention,
}: {
  ownerEmail: string;
  appId: string;
  retention: Retention;
}): Promise<void> {
  const { churnCrisisSeverity: severity, churnCrisisSummary: summary } = retention;
  const { churnRatePct, churnDay, avgChurnPct30d, payingSubscribers } = retention;
  if (!severity || !summary) return;
  const signal = recordSignal({
    ownerEmail,
    appId,
    kind: 'churn_spike',
    severity: SIGNAL_SEVERITY[severity],
    fingerprint: `churn:${severity}:${churnDay}`,
    metricPath: 'asc.churn',
    magnitude: churnRatePct ?? null,
    summary,
    payload: { churnRatePct, avgChurnPct30d, payingSubscribers },
  });
  await optional('the signal of a churn spike', null, signal);
}

const percent = (value: number | null) => (value === null ? 'N/A' : `${value.toFixed(1)}%`);

/** Without e-mail nobody could carry out a winback as an action. */
export function formatRetentionForContext(retention: Retention | null, hasEmail: boolean): string {
  if (!retention) return '';
  const { payingSubscribers, resubscribeRatePct, trialConversionPct, netSubscribers30d } =
    retention;
  const lines = [
    '',
    '## 🔁 Retention (keeping users, not just acquiring them)',
    `- Churn: ${percent(retention.monthlyChurnPct ?? null)} a month | latest day ${percent(retention.churnRatePct)} | average day ${percent(retention.avgChurnPct30d)} (source: ${retention.source}; RevenueCat is primary when connected)`,
  ];
  if (payingSubscribers !== null) {
    const sign = (netSubscribers30d ?? -1) >= 0 ? '+' : '';
    const net = netSubscribers30d === null ? 'N/A' : `${sign}${netSubscribers30d}`;
    lines.push(`- Paying subscribers: ${grouped(payingSubscribers)} | net 30d: ${net}`);
  }
  if (resubscribeRatePct !== null) {
    lines.push(`- Resubscribe rate (reactivated ÷ canceled, 30d): ${percent(resubscribeRatePct)}`);
  }
  if (trialConversionPct !== null) {
    lines.push(`- Trial→paid conversion: ${percent(trialConversionPct)}`);
  }
  return [...lines, ...churnSplit(retention), ...advice(retention, hasEmail)].join('\n');
}

function churnSplit(retention: Retention): string[] {
  const { voluntaryChurn30d, involuntaryChurn30d, refunds30d } = retention;
  if (voluntaryChurn30d === null) return [];
  return [
    `- Churn split (30d): ${voluntaryChurn30d} cancelled · ${involuntaryChurn30d ?? 'an unknown number'} lost to failed payments · ${refunds30d} refunds`,
    '  Involuntary churn is a billing/dunning fix; voluntary churn is a value/pricing/onboarding fix — treat them differently.',
  ];
}

function advice(
  { churnCrisisSeverity, churnCrisisSummary }: Retention,
  hasEmail: boolean,
): string[] {
  const winback = hasEmail
    ? 'propose a winback `lifecycle_campaign` (owner brief)'
    : 'advise a winback in the text (e-mail is not connected, so it can be no action)';
  if (!churnCrisisSeverity) {
    return [
      `If churn is elevated or trial conversion is weak, ${winback} targeting the right segment, paired with a concrete RevenueCat/product lever. Judge success by resubscribe rate + LTV, not opens.`,
    ];
  }
  return [
    '',
    `### 🚨 CHURN SPIKE (${churnCrisisSeverity.toUpperCase()})`,
    churnCrisisSummary ?? 'Churn is well above baseline.',
    `Treat this like a crisis: diagnose *why* (recent price change, release, billing issue, competitor) and ${winback} plus the monetization/product fix. Do NOT bury it.`,
  ];
}
