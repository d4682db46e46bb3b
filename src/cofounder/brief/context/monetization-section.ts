/** What a briefing's model reads about the app's money, and how it may speak of it. */

import { monthlyChurnPct } from '#common/churn.ts';
import { grouped, moneyText } from '#common/figures.ts';
import { missingDaysInWords } from '#common/missing-days.ts';
import type {
  AscMetricsSummary,
  PricingSignal,
  SubscriptionMetricsSummary,
} from './collected-records.ts';
import { effectiveLowestPrice } from './lowest-price.ts';
import { formatMonetizationCatalog } from './monetization-catalog-text.ts';
import {
  LOW_SAMPLE_DOWNLOADS_7D,
  LOW_SAMPLE_REVENUE_7D_USD,
  type MonetizationFacts,
} from './monetization-facts.ts';

const HEADING = '## 💰 Monetization (authoritative — do not contradict)';

const percent = (fraction: number, decimals: number) => `${(fraction * 100).toFixed(decimals)}%`;
const signed = (value: number, text: string) => (value >= 0 ? `+${text}` : text);

/** Null when nothing is known of the app's money. */
export function formatMonetizationSection(
  subscriptionMetrics: SubscriptionMetricsSummary | null | undefined,
  pricing: PricingSignal | null | undefined,
  ascMetrics: AscMetricsSummary | null | undefined,
  facts: MonetizationFacts,
): string | null {
  const lines = [
    ...productTotals(facts),
    ...subscriptionLines(subscriptionMetrics, facts),
    ...formatMrrScopeLines(facts),
    ...revenueLines(ascMetrics, facts),
    ...lowSampleLine(ascMetrics, facts),
    ...(facts.catalog ? formatMonetizationCatalog(facts.catalog, facts) : []),
    ...salesSnapshotLine(ascMetrics),
    ...priceLines(pricing, facts),
  ];
  return lines.length > 0 ? [HEADING, ...lines].join('\n') : null;
}

/** The MRR comes from a source that covers all stores. */
function isCrossStore({ mrrSource }: MonetizationFacts): boolean {
  return mrrSource === 'revenuecat' || mrrSource === 'superwall';
}

function productTotals(facts: MonetizationFacts): string[] {
  if (!isCrossStore(facts)) return [];
  const source = facts.mrrSource === 'revenuecat' ? 'RevenueCat, all stores' : 'Superwall';
  return [
    `PRODUCT TOTALS (AUTHORITATIVE — ${source}): MRR $${facts.mrrUsd.toFixed(2)} · paying subscribers ${grouped(facts.payingSubscribers)}. Use exactly these for "MRR", "subs" and every goal-progress statement.`,
  ];
}

function subscriptionLines(
  metrics: SubscriptionMetricsSummary | null | undefined,
  facts: MonetizationFacts,
): string[] {
  if (!metrics) {
    return facts.hasPayingSubscribers
      ? [
          `Revenue detected (MRR ~$${facts.mrrUsd.toFixed(2)}, ${facts.payingSubscribers} paying subs) but detailed subscription metrics unavailable.`,
        ]
      : [];
  }
  const { windowDays, mrrDeltaPct, churnRateLatest, totals30d, missing } = metrics;
  const mrrChange = signed(mrrDeltaPct, percent(mrrDeltaPct, 1));
  const daily = (churn: number | null) => (churn === null ? 'N/A' : percent(churn, 2));
  const monthly = monthlyChurnPct(metrics.avgChurnPct30d);
  // Whoever pays pays something: no day had exchange rates.
  const isPriced = metrics.mrrUsd > 0 || metrics.payingSubscribers === 0;
  const mrr = isPriced
    ? `MRR ${moneyText(metrics.mrrUsd)} (${mrrChange} vs ${windowDays}d ago)`
    : 'MRR unknown';
  const { trialStarts, trialConversions, trialConversionPct } = totals30d;
  const trialRate = trialConversionPct === null ? 'N/A' : percent(trialConversionPct, 1);
  return [
    isCrossStore(facts)
      ? "App Store-only subscription metrics (net proceeds, iOS only — NOT this product's MRR or subscriber count; use them only for iOS churn and trials):"
      : 'ASC subscription metrics (paying subscribers — use these for "subs" / MRR):',
    `Latest (${metrics.latestDate}): ${mrr} | Paying subs ${grouped(metrics.payingSubscribers)} | ARPU ${isPriced ? `$${metrics.arpuUsd.toFixed(2)}` : 'unknown'}`,
    `Churn: ${monthly === null ? 'N/A' : `${monthly.toFixed(1)}%`} a month | latest day ${daily(churnRateLatest)} | average day ${daily(metrics.avgChurnPct30d)}`,
    `${windowDays}d trials: ${trialStarts} starts, ${trialConversions} conversions (${trialRate})`,
    ...(missing.length > 0
      ? [
          `${missingDaysInWords(missing)}: the trials are without them, and how many cancelled or were refunded in ${windowDays} days is unknown.`,
        ]
      : []),
    'trial_starts=0 does NOT mean "no IAP" — it only means no trials started in this window.',
  ];
}

const RC_SYNC_PROBLEM =
  'Tell the founder in one line that RevenueCat is connected but Orvanta hasn\'t pulled its data yet (an Orvanta-side sync issue, being fixed). Never suggest "connect RevenueCat".';

/** What the MRR covers, so that nobody takes a part for the whole. */
export function formatMrrScopeLines(facts: MonetizationFacts): string[] {
  const { mrrSource, mrrUsd, rcHealthNote, playSubscriptionRevenue30d: playRevenue } = facts;
  const health = rcHealthNote && `REVENUECAT HEALTH (HARD): ${rcHealthNote}. ${RC_SYNC_PROBLEM}`;
  if (mrrSource !== 'asc' || mrrUsd <= 0) return presentLines(health ?? rcScopeLine(facts));
  const mrr = `$${mrrUsd.toFixed(2)}`;
  return presentLines(
    `MRR SCOPE (HARD): ${mrr} is App Store NET PROCEEDS MRR — after Apple's 15–30% commission, iOS only. It is not comparable to RevenueCat or gross MRR: RevenueCat will show a higher number. Call it "App Store net MRR" at least once, never plain "your MRR" or "total MRR".`,
    playRevenue === null
      ? null
      : `PLAY SUBSCRIPTIONS (HARD): Google Play subscription charges in the last 30 days were $${playRevenue.toFixed(2)} GROSS. The figure comes from the Play sales report, before Google's cut; it is a 30-day total, not an MRR, and on another basis than App Store net MRR. You may write "Play gross subscription revenue 30d: $X" next to the App Store figure. Never add the two into one MRR, and never call it "Play MRR".`,
    siblingLine(facts, mrr),
    health
      ? `${health} Cross-store MRR will appear once it syncs; never present the App Store-only figure as the whole business.`
      : rcScopeLine(facts),
  );
}

function presentLines(...lines: (string | null)[]): string[] {
  return lines.filter((line) => line !== null);
}

function siblingLine(facts: MonetizationFacts, mrr: string): string | null {
  const { siblingRevenueMissing, siblingPlatformLabel: store } = facts;
  if (!siblingRevenueMissing) return null;
  const advice = facts.rcConnectedNoData
    ? "The founder HAS connected RevenueCat (it just isn't delivering data yet — see the RevenueCat health note); do NOT tell them to connect it."
    : facts.rcConnected
      ? 'The founder HAS connected RevenueCat; it simply has no data for this product. Do NOT tell them to connect it.'
      : 'Mention once (one line) that connecting RevenueCat gives the full cross-store picture; do not make it the headline.';
  return `This product also ships on ${store}, and ${store} revenue is NOT connected to Orvanta — total product MRR is higher than ${mrr} by an unknown amount. When you compare to an MRR goal, say "App Store net MRR is $X of the goal — ${store} revenue not tracked"; never compute goal progress or a projection as if the App Store figure were the whole business. ${advice}`;
}

/** A connection that works but has nothing about this app. */
export function rcScopeLine({
  rcConnected,
  rcConnectedNoData,
  mrrSource,
  revenueSource,
}: MonetizationFacts): string | null {
  const hasData = mrrSource === 'revenuecat' || revenueSource === 'revenuecat';
  if (!rcConnected || rcConnectedNoData || hasData) return null;
  return "REVENUECAT SCOPE (HARD): RevenueCat is connected and syncing normally, but it has no revenue/MRR series for this product (its project covers another app). Figures here are App Store-only. If you mention RevenueCat at all, say that it has no data for this app. Never call it a sync issue, never say that Orvanta hasn't pulled its data, and never tell the founder to connect it.";
}

function revenueLines(
  ascMetrics: AscMetricsSummary | null | undefined,
  { revenueSource, revenueKnown, revenue7d }: MonetizationFacts,
): string[] {
  const lines: string[] = [];
  const figure = `$${revenue7d.toFixed(2)}`;
  if (revenueSource === 'revenuecat') {
    lines.push(
      `Revenue 7d (AUTHORITATIVE — RevenueCat, all stores incl. web/Stripe + Google Play): ${figure}. Use this for every statement on total revenue.`,
    );
  }
  if (revenueSource === 'superwall') {
    lines.push(
      `Paywall proceeds (AUTHORITATIVE — Superwall, last 30 days unless the Superwall section says otherwise): ${figure}. This user monetizes via Superwall, not RevenueCat. Do NOT say there is no IAP.`,
    );
  }
  if (ascMetrics?.revenue7d) {
    const { revenue7d: sales, deltaRevenuePct: change } = ascMetrics;
    const whole = {
      revenuecat: 'the authoritative RevenueCat revenue above',
      superwall: 'Superwall paywall proceeds above',
      asc: null,
    }[revenueSource];
    const scope = whole
      ? ` — App Store ONLY, a subset of ${whole}; never present this as total revenue`
      : '';
    lines.push(
      `ASC sales revenue 7d: $${sales.toFixed(2)}${change === null ? '' : ` (${signed(change, String(change))}% vs the 7 days before)`}${scope}`,
    );
  }
  if (!revenueKnown) {
    lines.push(
      'Revenue: NO SOURCE CONNECTED (no App Store Connect sales rows, no RevenueCat, no Superwall). Revenue and MRR are untracked, not $0. Never print $0 revenue, $0 MRR or 0 subscribers, and never call it a collapse. Say that revenue is not tracked yet and, if relevant, which connection would track it.',
    );
  }
  return lines;
}

function lowSampleLine(
  ascMetrics: AscMetricsSummary | null | undefined,
  { lowSampleRevenue, lowSampleDownloads, revenue7d }: MonetizationFacts,
): string[] {
  const reasons = presentLines(
    lowSampleRevenue ? `revenue 7d $${revenue7d.toFixed(2)} < $${LOW_SAMPLE_REVENUE_7D_USD}` : null,
    lowSampleDownloads && ascMetrics
      ? `downloads 7d ${ascMetrics.downloads7d} < ${LOW_SAMPLE_DOWNLOADS_7D}`
      : null,
  );
  if (reasons.length === 0) return [];
  return [
    `LOW SAMPLE (${reasons.join(', ')}): percentage deltas are statistical noise at this volume. Label such deltas "(low sample)". Do not use the words collapsing, dead, plummeting, crisis or "isn't converting" on them; describe the absolute numbers instead.`,
  ];
}

function salesSnapshotLine(ascMetrics: AscMetricsSummary | null | undefined): string[] {
  const count = ascMetrics?.subscriptionsActive ?? 0;
  if (count <= 0) return [];
  return [
    `ASC sales "subscriptions" daily snapshot (${count}): this is a sales-report line item, NOT the same as paying_subscribers above — never compare or conflate them.`,
  ];
}

const EARNING_PROOF = {
  superwall: 'Superwall paywall proceeds prove monetization is active',
  revenuecat: 'RevenueCat proves monetization is active',
  asc: 'ASC proves monetization is active',
} as const;

function priceLines(pricing: PricingSignal | null | undefined, facts: MonetizationFacts): string[] {
  if (!pricing) {
    return facts.storefrontDataIncomplete
      ? [
          'Storefront pricing data unavailable/incomplete. ASC subscription data is authoritative — app HAS paying users.',
        ]
      : [];
  }
  const { myPrice, myCurrency: currency, competitorMedian, pricePercentile } = pricing;
  const lowest = effectiveLowestPrice(myPrice, pricing.myIaps);
  const lines: string[] = [];
  if (lowest !== null && facts.catalog) {
    const kind =
      myPrice !== null && myPrice > 0
        ? 'paid download price'
        : 'cheapest in-app product — see catalog above; NOT a download/upfront price, the app is free to download';
    lines.push(`Lowest price point: ${currency} ${lowest} (${kind})`);
  } else if (lowest !== null) {
    lines.push(
      `Lowest visible price point: ${currency} ${lowest} (product type unknown — do not call it "upfront" or "one-time")`,
    );
  } else if (facts.storefrontDataIncomplete) {
    lines.push(
      `Storefront listing shows free / no visible IAPs — but ${EARNING_PROOF[facts.revenueSource]}. Do NOT say "no IAP", "not configured", or "effectively free".`,
    );
  } else {
    lines.push(
      'Storefront listing: free / no IAP prices visible (may be incomplete for auto-renewable subs).',
    );
  }
  if (competitorMedian !== null && pricePercentile !== null) {
    lines.push(
      `vs competitors: median ${currency} ${competitorMedian}, your percentile P${pricePercentile}`,
    );
  }
  return lines;
}

/** Stands below each revenue goal; null where the figures are the whole product's. */
export function describeRevenueScopeForGoals(facts: MonetizationFacts): string | null {
  const { mrrSource, mrrUsd, siblingRevenueMissing, siblingPlatformLabel: store } = facts;
  if (mrrSource !== 'asc' || mrrUsd <= 0) return null;
  const scope =
    'the "currently" value for revenue/MRR goals is App Store NET proceeds (after Apple\'s commission, iOS only)';
  return siblingRevenueMissing
    ? `${scope}; ${store} revenue is not connected, so real progress is HIGHER than shown. Present the value as "App Store net <the goal's own metric: MRR or revenue> $X of the goal — ${store} not tracked" (a revenue goal stays revenue and is never called MRR), do not project a miss date from the partial number, and never state a share such as "9% there" as a whole-business fact.`
    : `${scope}; if the founder's goal is gross/RevenueCat MRR, the true progress is ~15–30% higher than this figure.`;
}
