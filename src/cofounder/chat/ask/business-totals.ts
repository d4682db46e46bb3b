/** What the product earns in all stores together, at hand for every question: money has too many names. */

import { grouped, moneyText } from '#common/figures.ts';
import { within } from '#common/within.ts';
import {
  collectRevenueCatSummary,
  type RevenueCatSummary,
} from '#integrations/revenuecat/summary.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';

/** RevenueCat may have to be asked first; its tools answer whoever goes without. */
const PATIENCE_MS = 2000;

const STORE_RULE =
  "Figures of the App Store or Google Play alone cover one store: name it, and never give them as the product's total.";

/** Of one app's product, or of the whole company. */
export async function businessTotalsFor(ownerEmail: string, appId: string | null): Promise<string> {
  const totals = async () => {
    const [summary, apps] = await Promise.all([
      collectRevenueCatSummary(ownerEmail, appId),
      appId ? loadOwnerApps(ownerEmail) : [],
    ]);
    const app = appId && (findOwnerApp(apps, appId)?.app_name ?? appId);
    return formatBusinessTotals(summary, app || ALL_APPS);
  };
  return (await optional('the totals of RevenueCat', null, within(PATIENCE_MS, totals()))) ?? '';
}

const ALL_APPS = 'all apps together';

type Totals = Partial<
  Pick<
    RevenueCatSummary,
    | 'activeSubscriptions'
    | 'revenue30d'
    | 'revenueMonth'
    | 'monthlyChurnPct'
    | 'netSubscribers30d'
    | 'leftOut'
  >
> & { metrics?: readonly { id: string; value: number }[] };

export function formatBusinessTotals(summary: Totals | null, whose: string): string {
  const { metrics = [], revenue30d, monthlyChurnPct, netSubscribers30d } = summary ?? {};
  const { leftOut = [], revenueMonth: month = null } = summary ?? {};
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
    ...(leftOut.length > 0
      ? [`without ${leftOut.join(', ')}, whose newest figures are missing`]
      : []),
  ];
  return `\n\n## 💰 Product totals of ${whose} (RevenueCat, all stores — authoritative)
${parts.join(' · ')}${month ? `\nKnown up to ${month.to}; 30 days are those from ${month.from}. Say so where it is not yesterday.` : ''}
Use these for "MRR", "subscribers", churn and trials of ${whose}, and for nothing else: other apps' are in revenuecat_overview. ${STORE_RULE}`;
}
