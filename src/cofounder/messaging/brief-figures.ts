/** The key figures that open a briefing's e-mail. */

import { grouped } from '#common/figures.ts';
import { clipText } from '#common/short-text.ts';

export type BriefKpi = {
  label: string;
  value: string;
  delta: string | null;
  tone: 'positive' | 'negative' | 'neutral';
};

type Figure = number | null | undefined;

/** What the e-mails read of a daily report. */
export type BriefReport = {
  health?: {
    downloadsLast7d?: Figure;
    downloadsLast7dDeltaPct?: Figure;
    revenueLast7d?: Figure;
    revenueLast7dDeltaPct?: Figure;
  } | null;
  retention?: {
    payingSubscribers?: Figure;
    monthlyChurnPct?: Figure;
  } | null;
  highlights?: readonly { title: string; detail: string }[];
  proposedExternalActions?: readonly unknown[];
};

const MAX_KPIS = 4;

export function kpisFromReport({ health, retention, highlights = [] }: BriefReport): BriefKpi[] {
  if (!health) return [];
  const kpis: BriefKpi[] = [];
  if (health.downloadsLast7d != null) {
    const value = grouped(health.downloadsLast7d);
    kpis.push(weekly('Downloads (7d)', value, health.downloadsLast7dDeltaPct));
  }
  if (health.revenueLast7d != null) {
    const value = usdText(health.revenueLast7d);
    kpis.push(weekly('Revenue (7d)', value, health.revenueLast7dDeltaPct));
  }
  const { payingSubscribers, monthlyChurnPct } = retention ?? {};
  const subscriptions = highlights.find(({ detail }) => /mrr|paying subs/i.test(detail));
  if (subscriptions) {
    const delta = clipText(subscriptions.detail.replace(/^ASC MRR[^·]*·\s*/i, ''), 60);
    const value = payingSubscribers == null ? '—' : grouped(payingSubscribers);
    kpis.push({ label: 'Subscriptions', value, delta, tone: 'neutral' });
  } else if (payingSubscribers != null) {
    const delta = monthlyChurnPct == null ? null : `Churn ${monthlyChurnPct}% a month`;
    kpis.push({
      label: 'Paying subs',
      value: grouped(payingSubscribers),
      delta,
      tone: 'neutral',
    });
  }
  if (monthlyChurnPct != null) {
    const churn = highlights.find(({ title }) => /churn/i.test(title));
    const delta = /spike to \d+(?:\.\d+)?%[^;]*/i.exec(churn?.detail ?? '')?.[0] ?? null;
    const value = `${monthlyChurnPct}%`;
    kpis.push({ label: 'Churn (a month)', value, delta, tone: 'negative' });
  }
  return kpis.slice(0, MAX_KPIS);
}

function weekly(label: string, value: string, changePct: Figure): BriefKpi {
  if (changePct == null || !Number.isFinite(changePct)) {
    return { label, value, delta: null, tone: 'neutral' };
  }
  const delta = `${changePct >= 0 ? '+' : ''}${changePct}% vs the 7 days before`;
  return { label, value, delta, tone: changePct < 0 ? 'negative' : 'positive' };
}

function usdText(amount: number): string {
  const digits = amount >= 100 ? 0 : 2;
  return amount.toLocaleString('en-US', {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
}
