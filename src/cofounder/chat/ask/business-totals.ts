/** What the product earns in all stores together, at hand for every question about money. */

import { grouped, moneyText } from '#common/figures.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { within } from '#common/within.ts';
import {
  collectRevenueCatSummary,
  type RevenueCatSummary,
} from '#integrations/revenuecat/summary.ts';
import { optional } from '#server/optional.ts';
import { MONEY_TOPIC } from '../tool-routing/topics.ts';

/** RevenueCat may have to be asked first; its tools answer whoever goes without. */
const PATIENCE_MS = 2000;

const STORE_RULE =
  "Figures of the App Store or Google Play alone cover one store: name it, and never give them as the product's total.";

/** Empty for a question about something else. */
export async function businessTotalsFor(
  theme: string,
  ownerEmail: string,
  appId: string | null,
): Promise<string> {
  if (!MONEY_TOPIC.test(normalizeIntentText(theme))) return '';
  const totals = collectRevenueCatSummary(ownerEmail, appId).then(formatBusinessTotals);
  return (await optional('the totals of RevenueCat', null, within(PATIENCE_MS, totals))) ?? '';
}

type Totals = Partial<
  Pick<
    RevenueCatSummary,
    'activeSubscriptions' | 'revenue30d' | 'monthlyChurnPct' | 'netSubscribers30d' | 'leftOut'
  >
> & { metrics?: readonly { id: string; value: number }[] };

export function formatBusinessTotals(summary: Totals | null): string {
  const { metrics = [], revenue30d, monthlyChurnPct, netSubscribers30d } = summary ?? {};
  const { leftOut = [] } = summary ?? {};
  const figure = (id: string) => metrics.find((metric) => metric.id === id)?.value ?? null;
  const mrr = figure('mrr');
  const subscriptions = summary?.activeSubscriptions ?? figure('active_subscriptions');
  if (mrr === null && subscriptions === null) return `\n\n## 💰 Money numbers\n${STORE_RULE}`;
  const told = (value: number | null | undefined, text: (value: number) => string) =>
    (value ?? null) === null ? [] : [text(Number(value))];
  const parts = [
    ...told(mrr, (value) => `MRR ${moneyText(value)}`),
    ...told(subscriptions, (value) => `active subscriptions ${grouped(value)}`),
    ...told(figure('active_trials'), (value) => `active trials ${value}`),
    ...told(revenue30d, (value) => `revenue 30d ${moneyText(value)}`),
    ...told(monthlyChurnPct, (value) => `churn ${value.toFixed(1)}% a month`),
    ...told(netSubscribers30d, (value) => `net subscribers 30d ${value >= 0 ? '+' : ''}${value}`),
    ...(leftOut.length > 0 ? [`without ${leftOut.join(', ')}, whose figures have stopped`] : []),
  ];
  return `\n\n## 💰 Product totals (RevenueCat, all stores — authoritative)
${parts.join(' · ')}
Use these for "MRR", "subscribers", churn and trials. ${STORE_RULE}`;
}
