/** By when the owner wants something done. A day lasts until its end where the owner is. */

import { DAY_MS } from '#common/times.ts';

const endOf = (day: string): number => new Date(`${day.slice(0, 10)}T23:59:59`).getTime();

export const isOverdue = (day: string, now = Date.now()): boolean => endOf(day) < now;

export function formatDue(day: string, now = Date.now()): string {
  const days = Math.round((endOf(day) - now) / DAY_MS);
  if (isOverdue(day, now)) return `overdue ${Math.abs(days)}d`;
  return days === 0 ? 'due today' : `due in ${days}d`;
}
