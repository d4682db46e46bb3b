/** Figures, times and places as the analytics screens write them. */

import { countryDisplayName } from '#renderer/data/countries.tsx';

const whole = new Intl.NumberFormat(undefined, { maximumFractionDigits: 0 });
const plain = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 });

export const formatCount = (value: number): string =>
  (Number.isInteger(value) ? whole : plain).format(value);

const share = new Intl.NumberFormat(undefined, { style: 'percent', maximumFractionDigits: 1 });

/** Of a part of one. */
export const formatPct = (value: number): string => share.format(value);

const relative = new Intl.RelativeTimeFormat(undefined, { numeric: 'always', style: 'narrow' });
const monthDay = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

/** In seconds: up to where a unit is used, and how long it is. */
const STEPS = [
  { below: 3600, size: 60, unit: 'minute' },
  { below: 86_400, size: 3600, unit: 'hour' },
  { below: 7 * 86_400, size: 86_400, unit: 'day' },
] as const;

export function timeAgo(iso: string | null | undefined, now = Date.now()): string {
  const time = iso ? Date.parse(iso) : Number.NaN;
  if (Number.isNaN(time)) return '—';
  const seconds = Math.round((time - now) / 1000);
  if (Math.abs(seconds) < 45) return 'now';
  const step = STEPS.find(({ below }) => Math.abs(seconds) < below);
  return step ? relative.format(Math.round(seconds / step.size), step.unit) : monthDay.format(time);
}

/** The date of a calendar day, whichever zone the reader is in. */
export const formatDay = (day: string): string =>
  monthDay.format(new Date(`${day.slice(0, 10)}T12:00:00`));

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

const twoDecimals = new Intl.NumberFormat(undefined, {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
});

/** What was earned for each unit that was spent: "1.23×". */
export const formatRoas = (roas: number | null | undefined): string =>
  typeof roas === 'number' ? `${twoDecimals.format(roas)}×` : '—';
