/** Figures, times and places as the analytics screens write them. */

import { countryDisplayName } from '#renderer/data/countries.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';

/** "4m 12s" */
export function formatDuration(seconds: number): string {
  const total = Math.round(seconds);
  const minutes = Math.floor(total / 60);
  return minutes > 0 ? `${minutes}m ${total % 60}s` : `${total}s`;
}

export function countryName(code: string | null | undefined): string | null {
  return code ? countryDisplayName(code) : null;
}

/** "Germany (DE)"; the code alone where the country has no name. */
export function countryText(code: string | null | undefined): string {
  const name = countryName(code);
  if (!name || !code) return '—';
  return name === code ? code : `${name} (${code})`;
}

/** The beginning of an install's id, where it has no better name. */
export const shortId = (installId: string): string => installId.slice(0, 12);

/** What was earned for each unit that was spent: "1.23×". */
export const formatRoas = (roas: number | null | undefined): string =>
  typeof roas === 'number' ? `${formatNumber(roas, 2)}×` : '—';
