/** How rows of ad figures put their state and their money into words, on the screen and in its files. */

import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import type { StatusTone } from '#renderer/ui/states.tsx';

type AdsStatus = { label: string; tone: StatusTone };

/** NOT_RUNNING becomes "Not Running". */
const adsTitleCase = (text: string) =>
  text
    .replaceAll('_', ' ')
    .toLowerCase()
    .replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());

export function adsDisplayStatus(
  row: Pick<AdsPerformanceRow, 'displayStatus' | 'servingStatus' | 'status'>,
): AdsStatus {
  const [display, serving, status] = [row.displayStatus, row.servingStatus, row.status].map(
    (text) => text?.toUpperCase() ?? '',
  ) as [string, string, string];
  if (display === 'PAUSED' || status === 'PAUSED' || status === 'PAUSE') {
    return { label: 'Paused', tone: 'warning' };
  }
  if (display === 'ACTIVE' || status === 'ACTIVE' || status === 'ENABLED') {
    return { label: 'Active', tone: 'success' };
  }
  if (display === 'DELETED' || status === 'DELETED') return { label: 'Deleted', tone: 'muted' };
  if (display === 'ON_HOLD') return { label: 'On hold', tone: 'warning' };
  if (display === 'RUNNING' || serving === 'RUNNING') return { label: 'Running', tone: 'success' };
  if (status === 'ENABLE' || display === 'ENABLE') return { label: 'Enabled', tone: 'success' };
  if (status === 'DISABLE' || display === 'DISABLE') return { label: 'Disabled', tone: 'warning' };
  const other = display || serving;
  return other ? { label: adsTitleCase(other), tone: 'warning' } : { label: '—', tone: 'muted' };
}

type Budget = Pick<
  AdsPerformanceRow,
  'defaultBid' | 'lifetimeBudget' | 'currency' | 'budgetCurrency'
>;

/** A bid or a budget, which is one a day unless it says otherwise. */
export function adsBudgetLabel({
  defaultBid,
  lifetimeBudget,
  currency,
  budgetCurrency = currency,
}: Budget): string {
  const amount = (value: number | null) => formatCurrencyAmount(value, budgetCurrency || 'USD');
  return !defaultBid && lifetimeBudget ? `${amount(lifetimeBudget)} in all` : amount(defaultBid);
}
