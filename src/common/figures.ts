/** Plain arithmetic on lists of figures, and figures in English words. */

export const sumOf = (values: readonly number[]): number =>
  values.reduce((sum, value) => sum + value, 0);

/** Null for no values. */
export const meanOf = (values: readonly number[]): number | null =>
  values.length > 0 ? sumOf(values) / values.length : null;

/** Amounts of different currencies don't add up. */
export function sumsByCurrency(
  amounts: readonly { amount: number; currency: string }[],
): { amount: number; currency: string }[] {
  const sums = new Map<string, number>();
  for (const { amount, currency } of amounts) {
    sums.set(currency, (sums.get(currency) ?? 0) + amount);
  }
  return [...sums].map(([currency, amount]) => ({ amount, currency }));
}

/** Null when none is known. */
export const sumOfKnown = (values: readonly (number | null)[]): number | null => {
  const known = values.filter((value) => value !== null);
  return known.length > 0 ? sumOf(known) : null;
};

export const meanOfKnown = (values: readonly (number | null)[]): number | null =>
  meanOf(values.filter((value) => value !== null));

/** The upper one of two in the middle; 0 for no values. */
export const medianOf = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

/** "1,204". */
export const grouped = (value: number): string => value.toLocaleString('en-US');

const CENTS = { minimumFractionDigits: 2, maximumFractionDigits: 2 } as const;

/** "$1,204.20", "EUR 4.20". */
export const moneyText = (amount: number, currency = 'USD'): string =>
  `${currency === 'USD' ? '$' : `${currency} `}${amount.toLocaleString('en-US', CENTS)}`;

const CURRENCIES: ReadonlySet<string> = new Set(Intl.supportedValuesOf('currency'));

export const isCurrency = (code: string): boolean => CURRENCIES.has(code);

/**
 * Of a budget or bid: "€40", "$12.50"; "?" without an amount. A currency that doesn't exist stands behind it
 * as it was given.
 */
export function amountText(amount: number | null | undefined, currency = ''): string {
  if (!amount) return '?';
  const code = currency.trim().toUpperCase();
  if (!isCurrency(code)) return `${amount} ${currency}`.trim();
  return amount.toLocaleString('en-US', {
    style: 'currency',
    currency: code,
    trailingZeroDisplay: 'stripIfInteger',
  });
}

/** In whole per cent; 0 where there is nothing to compare with. */
export const percentChange = (from: number, to: number): number =>
  from === 0 ? 0 : Math.round((100 * (to - from)) / from);

/** Null is what nobody has told of, which isn't the same as none. */
export type OrUnknown<Figures> = { [Name in keyof Figures]: Figures[Name] | null };

export const unknownOf = <Figures extends object>(figures: Figures): OrUnknown<Figures> =>
  Object.fromEntries(Object.keys(figures).map((name) => [name, null])) as OrUnknown<Figures>;
