/**
 * Numbers, money, days and ages as every screen shows them: in the user's own locale. "—" stands for
 * what isn't known. Making a format is slow, and lists have hundreds of figures: each is made once.
 */

import { onFirstUse } from '#common/on-first-use.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#common/times.ts';

const UNKNOWN = '—';

type Figure = number | null | undefined;

const isKnown = (value: Figure): value is number =>
  typeof value === 'number' && Number.isFinite(value);

function numbers(look: Intl.NumberFormatOptions): (value: Figure) => string {
  const format = onFirstUse(() => new Intl.NumberFormat(undefined, look));
  return (value) => (isKnown(value) ? format().format(value) : UNKNOWN);
}

const exactly = (look: Intl.NumberFormatOptions) =>
  [0, 1, 2, 3].map((decimals) =>
    numbers({ ...look, minimumFractionDigits: decimals, maximumFractionDigits: decimals }),
  );

const plain = numbers({ maximumFractionDigits: 2 });
const plainTo = exactly({});
const share = numbers({ style: 'percent', maximumFractionDigits: 1 });
const shareTo = exactly({ style: 'percent' });

/** "1,234.5"; with `decimals` exactly so many, at most three. */
export const formatNumber = (value: Figure, decimals?: number): string =>
  (decimals === undefined ? plain : (plainTo[decimals] ?? plain))(value);

/** A part of one as a percentage: "12.5%"; with `decimals` exactly so many, at most three. */
export const formatPercent = (value: Figure, decimals?: number): string =>
  (decimals === undefined ? share : (shareTo[decimals] ?? share))(value);

/** "12.4K" */
export const formatCompact = numbers({ notation: 'compact', maximumFractionDigits: 1 });

const UNITS = ['B', 'KB', 'MB', 'GB'];
const UNIT_STEP = 1024;
const size = numbers({ maximumFractionDigits: 1 });

export function formatBytes(bytes: number): string {
  let shown = bytes;
  let unit = 0;
  while (shown >= UNIT_STEP && unit < UNITS.length - 1) {
    shown /= UNIT_STEP;
    unit += 1;
  }
  return `${size(shown)} ${UNITS[unit]}`;
}

const amounts = new Map<string, Intl.NumberFormat>();

function amountFormat(currency: string, digits: number, compact: boolean): Intl.NumberFormat {
  const key = `${currency} ${digits} ${compact}`;
  const known = amounts.get(key);
  if (known) return known;
  const format = new Intl.NumberFormat(undefined, {
    style: 'currency',
    currency,
    notation: compact ? 'compact' : 'standard',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
  amounts.set(key, format);
  return format;
}

/** Cents stand only below a hundred. */
export function formatCurrencyAmount(
  value: Figure,
  currency: string,
  { compact = false }: { compact?: boolean } = {},
): string {
  if (!isKnown(value)) return UNKNOWN;
  const code = currency.toUpperCase();
  try {
    return amountFormat(code, Math.abs(value) >= 100 ? 0 : 2, compact).format(value);
  } catch {
    // No currency code: the browser refuses to format it.
    return `${formatNumber(value, 2)} ${code}`;
  }
}

export const formatUsd = (value: Figure): string => formatCurrencyAmount(value, 'USD');

const SHORTENED_FROM = 10_000;
const SMALLEST_CENTS = 0.01;
const DOLLARS = { style: 'currency', currency: 'USD', signDisplay: 'negative' } as const;

const manyDollars = numbers({ ...DOLLARS, notation: 'compact', maximumFractionDigits: 1 });
const wholeDollars = numbers({ ...DOLLARS, maximumFractionDigits: 0 });
const dollarsAndCents = numbers(DOLLARS);
const partsOfCents = numbers({ ...DOLLARS, maximumSignificantDigits: 2 });

/** US dollars, as short as a tile needs them. */
export function formatShortUsd(amount: Figure): string {
  const absolute = Math.abs(amount ?? 0);
  // Where a language has no short form of thousands, it would show tenths of a dollar.
  if (isKnown(amount) && absolute >= SHORTENED_FROM) return manyDollars(Math.round(amount));
  if (absolute >= 100) return wholeDollars(amount);
  // What one impression earns is a part of a cent.
  return absolute > 0 && absolute < SMALLEST_CENTS ? partsOfCents(amount) : dollarsAndCents(amount);
}

/** US dollars along an axis: "$0", "$2.5K". */
export const formatUsdTick = numbers({
  style: 'currency',
  currency: 'USD',
  notation: 'compact',
  minimumFractionDigits: 0,
  maximumFractionDigits: 2,
});

/** A calendar day, `YYYY-MM-DD`, is the same everywhere. */
type Time = string | number | Date | null | undefined;

/**
 * A format keeps the time zone that it was made in, but computers travel: what the clocks here show is
 * formatted as if it were UTC.
 */
function clockTime(value: Time): number {
  if (value === null || value === undefined || value === '') return Number.NaN;
  if (typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value)) return Date.parse(value);
  const time = new Date(value);
  return time.getTime() - time.getTimezoneOffset() * MINUTE_MS;
}

function times(look: Intl.DateTimeFormatOptions) {
  const format = onFirstUse(() => new Intl.DateTimeFormat(undefined, { ...look, timeZone: 'UTC' }));
  const one = (value: Time): string => {
    const time = clockTime(value);
    return Number.isNaN(time) ? UNKNOWN : format().format(time);
  };
  const range = (from: Time, to: Time): string =>
    format().formatRange(clockTime(from), clockTime(to));
  return Object.assign(one, { range });
}

/** "Mar 5, 02:07 PM" */
export const formatDate = times({
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

/** "Mar 5, 2026" */
export const formatDateLong = times({ month: 'short', day: 'numeric', year: 'numeric' });

/** "Mar 5" */
export const formatDay = times({ month: 'short', day: 'numeric' });

/** "Thu, Mar 5" */
export const formatDayOfWeek = times({ weekday: 'short', month: 'short', day: 'numeric' });

/** "Thu" */
export const formatWeekday = times({ weekday: 'short' });

/** "Mar" */
export const formatMonthName = times({ month: 'short' });

/** "March 2026" */
export const formatMonthLong = times({ month: 'long', year: 'numeric' });

/** "Mar 2026" */
export const formatMonth = times({ month: 'short', year: 'numeric' });

/** "2:07 PM" */
export const formatTime = times({ hour: 'numeric', minute: '2-digit' });

/** "2 PM" */
export const formatHour = times({ hour: 'numeric' });

/** "Dec 4 – 30": the year stands there only when it is another one. */
export function formatPeriod(from: string, to: string): string {
  const isThisYear = from.slice(0, 4) === String(new Date().getFullYear());
  return (isThisYear ? formatDay : formatDateLong).range(from, to);
}

/** Months have 30 days here, and years twelve of those. */
const AGES = [
  { unit: 'year', size: 360 * DAY_MS },
  { unit: 'month', size: 30 * DAY_MS },
  { unit: 'day', size: DAY_MS },
  { unit: 'hour', size: HOUR_MS },
  { unit: 'minute', size: MINUTE_MS },
] as const;

const relative = onFirstUse(() => new Intl.RelativeTimeFormat(undefined, { style: 'narrow' }));

/** "13d ago", "in 2mo". Days to come are rounded, so that a week says "in 7d" at its first minute. */
export function formatRelativeTime(value: Time, now = Date.now()): string {
  const time = value ? new Date(value).getTime() : Number.NaN;
  if (Number.isNaN(time)) return UNKNOWN;
  const distance = time - now;
  const age = AGES.find(({ size }) => Math.abs(distance) >= size);
  if (!age) return 'just now';
  const count = distance / age.size;
  const isRounded = distance > 0 && age.size <= DAY_MS;
  return relative().format(isRounded ? Math.round(count) : Math.trunc(count), age.unit);
}

const list = onFirstUse(() => new Intl.ListFormat('en'));

/** "Germany, Norway, and Japan", in English as the texts around it. */
export const formatList = (words: readonly string[]): string => list().format(words);
