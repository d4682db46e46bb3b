/** How figures stand in answers and in what the model reads. */

import { addDays, isoDaysAgo } from '#common/days.ts';
import { onFirstUse } from '#common/on-first-use.ts';
import { MAX_DAYS_BEHIND } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';

const compact = onFirstUse(
  () => new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 2 }),
);

export const compactNumber = (value: number | null | undefined): string =>
  value === null || value === undefined ? 'n/a' : compact().format(value);

/** Of a fraction. */
export const percent = (rate: number | null | undefined): string =>
  rate === null || rate === undefined ? 'n/a' : `${compactNumber(rate * 100)}%`;

/** As every other place tells it. */
export const churnText = (rate: number | null): string =>
  rate === null ? 'n/a' : `${rounded(rate * 100, 1)}%`;

export const dollars = (amount: number | null): string =>
  amount === null ? 'n/a' : `$${compactNumber(amount)}`;

export const amountIn = (currency: string, amount: number): string =>
  `${currency} ${compactNumber(amount)}`;

export type Row = readonly [label: string, value: string];

export function markdownMetricTable(rows: readonly Row[], isTurkish: boolean): string {
  const head = isTurkish ? '| Metrik | Değer |' : '| Metric | Value |';
  return [head, '| --- | ---: |', ...rows.map(([label, value]) => `| ${label} | ${value} |`)].join(
    '\n',
  );
}

/** The newest figures may be old ones. */
export function oldFiguresNote(lastDay: string | undefined, isTurkish: boolean): string | null {
  if (!lastDay || addDays(lastDay, 1 + MAX_DAYS_BEHIND) >= isoDaysAgo(0)) return null;
  return isTurkish
    ? `_Veriler ${lastDay} tarihinde bitiyor. Yenileri için senkronize et._`
    : `_The figures end on ${lastDay}. Sync again for newer ones._`;
}

/** Paragraphs, without those that have nothing to say. */
export const paragraphs = (...parts: readonly (string | null | false | undefined)[]): string =>
  parts.filter(Boolean).join('\n\n');
