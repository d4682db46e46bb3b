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

const RUNNING: Readonly<Record<string, string>> = {
  ACTIVE: 'Active',
  ENABLED: 'Active',
  ENABLE: 'Enabled',
  RUNNING: 'Running',
  DELIVERY_OK: 'Running',
};

/** Those that the network's own word doesn't tell well enough. */
const STOPPED: Readonly<Record<string, AdsStatus>> = {
  PAUSE: { label: 'Paused', tone: 'warning' },
  DISABLE: { label: 'Disabled', tone: 'warning' },
  ON_HOLD: { label: 'On hold', tone: 'warning' },
  DELETED: { label: 'Deleted', tone: 'muted' },
  ARCHIVED: { label: 'Archived', tone: 'muted' },
  DISAPPROVED: { label: 'Rejected', tone: 'destructive' },
  AUDIT_DENY: { label: 'Rejected', tone: 'destructive' },
  CAMPAIGN_DISABLE: { label: 'Campaign Paused', tone: 'warning' },
  ADGROUP_DISABLE: { label: 'Ad Group Paused', tone: 'warning' },
};

/** TikTok names the level first. */
const LEVEL = /^(CAMPAIGN|ADGROUP|AD)_STATUS_/;

/** An ad runs when its own switch is on and the network says nothing else: whatever stops it is told. */
export function adsDisplayStatus(
  row: Pick<AdsPerformanceRow, 'displayStatus' | 'servingStatus' | 'status'>,
): AdsStatus {
  const told = [row.status, row.displayStatus, row.servingStatus].flatMap((text) =>
    text ? text.toUpperCase().replace(LEVEL, '') : [],
  );
  const stopped = told.find((state) => !(state in RUNNING));
  if (stopped) return STOPPED[stopped] ?? { label: adsTitleCase(stopped), tone: 'warning' };
  const label = RUNNING[told[0] ?? ''];
  return label ? { label, tone: 'success' } : { label: '—', tone: 'muted' };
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
