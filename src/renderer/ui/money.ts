/** The one way in which amounts of money are written. */

import { onFirstUse } from '#common/on-first-use.ts';

const formats = new Map<string, Intl.NumberFormat>();

function currencyFormat(currency: string, digits: number, compact: boolean): Intl.NumberFormat {
  const key = `${currency} ${digits} ${compact}`;
  const known = formats.get(key);
  if (known) return known;
  const format = new Intl.NumberFormat(undefined, {
    style: 'currency',
    currency,
    notation: compact ? 'compact' : 'standard',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
  formats.set(key, format);
  return format;
}

const SHORTENED_FROM = 10_000;
const SMALLEST_CENTS = 0.01;

/** US dollars, as short as a tile needs them. */
export function formatShortUsd(amount: number | null | undefined): string {
  if (typeof amount !== 'number' || !Number.isFinite(amount)) return '—';
  const size = Math.abs(amount);
  // Where a language has no short form of thousands, it would show tenths of a dollar.
  const shown = size >= SHORTENED_FROM ? Math.round(amount) : amount;
  return shown.toLocaleString(undefined, {
    style: 'currency',
    currency: 'USD',
    signDisplay: 'negative',
    ...digitsOf(size),
  });
}

const usdTick = onFirstUse(
  () =>
    new Intl.NumberFormat(undefined, {
      style: 'currency',
      currency: 'USD',
      notation: 'compact',
      minimumFractionDigits: 0,
      maximumFractionDigits: 2,
    }),
);

/** US dollars along an axis: "$0", "$2.5K". */
export const formatUsdTick = (amount: number): string => usdTick().format(amount);

function digitsOf(amount: number): Intl.NumberFormatOptions {
  if (amount >= SHORTENED_FROM) return { notation: 'compact', maximumFractionDigits: 1 };
  if (amount >= 100) return { maximumFractionDigits: 0 };
  // What one impression earns is a part of a cent.
  if (amount > 0 && amount < SMALLEST_CENTS) return { maximumSignificantDigits: 2 };
  return { minimumFractionDigits: 2, maximumFractionDigits: 2 };
}

/** Cents stand only below a hundred; "—" is an amount that isn't known. */
export function formatCurrencyAmount(
  value: number | null | undefined,
  currency: string,
  { compact = false }: { compact?: boolean } = {},
): string {
  if (typeof value !== 'number' || !Number.isFinite(value)) return '—';
  const code = currency.toUpperCase();
  try {
    return currencyFormat(code, Math.abs(value) >= 100 ? 0 : 2, compact).format(value);
  } catch {
    // No currency code: the browser refuses to format it.
    return `${value.toFixed(2)} ${code}`;
  }
}
