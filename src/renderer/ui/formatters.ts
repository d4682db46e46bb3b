/** Numbers and times as the dashboards show them. "—" stands for what isn't known. */

import { onFirstUse } from '#common/on-first-use.ts';
import { timeAgo } from '#common/time-ago.ts';
import { formatCurrencyAmount } from './money.ts';

const UNITS = ['B', 'KB', 'MB', 'GB'];
const UNIT_STEP = 1024;

const oneDecimal = onFirstUse(() => new Intl.NumberFormat(undefined, { maximumFractionDigits: 1 }));

export function formatBytes(bytes: number): string {
  let size = bytes;
  let unit = 0;
  while (size >= UNIT_STEP && unit < UNITS.length - 1) {
    size /= UNIT_STEP;
    unit += 1;
  }
  return `${oneDecimal().format(size)} ${UNITS[unit]}`;
}

export function formatUsd(value: number | null | undefined): string {
  return formatCurrencyAmount(value, 'USD');
}

type Time = string | number | Date;

const shortTime = onFirstUse(
  () =>
    new Intl.DateTimeFormat(undefined, {
      month: 'short',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    }),
);
const longDate = onFirstUse(
  () =>
    new Intl.DateTimeFormat(undefined, {
      month: 'short',
      day: 'numeric',
      year: 'numeric',
    }),
);

function format(value: Time | null | undefined, as: () => Intl.DateTimeFormat): string {
  if (value === null || value === undefined || value === '') return '—';
  const time = new Date(value);
  return Number.isNaN(time.getTime()) ? '—' : as().format(time);
}

export const formatDate = (value: Time | null | undefined): string => format(value, shortTime);

export const formatDateLong = (value: Time | null | undefined): string => format(value, longDate);

/** "13d ago". */
export const formatRelativeTime = (value: Time | null | undefined): string => timeAgo(value) ?? '—';

const compact = onFirstUse(
  () =>
    new Intl.NumberFormat(undefined, {
      notation: 'compact',
      maximumFractionDigits: 1,
    }),
);

export function formatCompact(value: number | null | undefined): string {
  return typeof value === 'number' && Number.isFinite(value) ? compact().format(value) : '—';
}
