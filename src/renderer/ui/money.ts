/** The one way in which amounts of money are written. */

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
