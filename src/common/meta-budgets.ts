/** Meta counts budgets in cents, but in some currencies in whole units. */

import { amountText, isCurrency } from './figures.ts';

const IN_WHOLE_UNITS: ReadonlySet<string> = new Set(
  'CLP COP CRC HUF IDR ISK JPY KRW PYG TWD VND'.split(' '),
);

/** How many of Meta's units are one of the currency; null for a currency that doesn't exist. */
export function metaUnitsOf(currency: string): 1 | 100 | null {
  const code = currency.trim().toUpperCase();
  if (!isCurrency(code)) return null;
  return IN_WHOLE_UNITS.has(code) ? 1 : 100;
}

/** "¥5,000", "$12.50"; "?" where nobody can tell. */
export function metaBudgetText(
  counted: number | null | undefined,
  currency: string | null | undefined,
): string {
  const units = metaUnitsOf(currency ?? '');
  return amountText(units && (counted ?? 0) / units, currency ?? '');
}
