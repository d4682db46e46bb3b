/** How old a version is, in days, months or years: nothing here happens by the hour. */

import { DAY_MS } from '#common/times.ts';

/** "12d ago"; empty for what is no time. */
export function formatRelative(value: string | null | undefined, now = Date.now()): string {
  const time = Date.parse(value ?? '');
  if (Number.isNaN(time)) return '';
  const days = Math.round((now - time) / DAY_MS);
  if (days < 1) return 'today';
  if (days < 30) return `${days}d ago`;
  if (days < 365) return `${Math.round(days / 30)}mo ago`;
  return `${Math.round(days / 365)}y ago`;
}
