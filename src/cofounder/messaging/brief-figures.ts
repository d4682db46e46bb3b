/** The key figures that open a briefing's e-mail. */

import {
  type HeadlineFigure,
  periodInWords,
  weekOfDownloads,
  weekOfRevenue,
} from '#common/briefed-week.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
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
  health?: DailyReport['health'] | null;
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
  const [downloads, revenue] = [weekOfDownloads(health), weekOfRevenue(health)];
  if (downloads.value !== null) kpis.push(weekly(downloads, grouped(downloads.value)));
  if (revenue.value !== null) kpis.push(weekly(revenue, usdText(revenue.value)));
  const { payingSubscribers, monthlyChurnPct } = retention ?? {};
  const subscriptions = highlights.find(({ detail }) => /mrr|paying subs/i.test(detail));
  if (subscriptions) {
    const delta = clipText(subscriptions.detail.replace(/^ASC MRR[^·]*·\s*/i, ''), 60);
    const value = payingSubscribers == null ? '—' : grouped(payingSubscribers);
    kpis.push({ label: 'Subscriptions', value, delta, tone: 'neutral' });
  } else if (payingSubscribers != null) {
    const value = grouped(payingSubscribers);
    kpis.push({ label: 'Paying subs', value, delta: null, tone: 'neutral' });
  }
  if (monthlyChurnPct != null) {
    const churn = highlights.find(({ title }) => /churn/i.test(title));
    const delta = /spike to \d+(?:\.\d+)?%[^;]*/i.exec(churn?.detail ?? '')?.[0] ?? null;
    const value = `${monthlyChurnPct}%`;
    kpis.push({ label: 'Churn (a month)', value, delta, tone: 'negative' });
  }
  return kpis.slice(0, MAX_KPIS);
}

function weekly(figure: HeadlineFigure, value: string): BriefKpi {
  const { change: changePct } = figure;
  const label = `${figure.label} (${periodInWords(figure)})`;
  if (changePct === null || !Number.isFinite(changePct)) {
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
