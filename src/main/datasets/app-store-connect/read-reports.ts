/**
 * Which of Apple's reports are stored for good: they aren't asked for again, for a key may ask for so much an
 * hour. Days without sales have no rows, so the rows don't tell.
 */

import { isoDaysAgo } from '#common/days.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { appStoreDb } from './tables.ts';

/** Apple corrects a report at most so long after its day. */
const SETTLED_AFTER_DAYS = 7;

const read = (report: string): Set<string> => {
  const days = appStoreDb().prepare('SELECT day FROM read_reports WHERE report = ?').all(report);
  return new Set(days.map(({ day }) => String(day)));
};

/** `report` names the account too: another one has other figures of the same days. */
export function daysToAsk(report: string, days: readonly string[]): string[] {
  const known = read(report);
  return days.filter((day) => !known.has(day));
}

/** Takes note of those that won't change any more. */
export function noteReadDays(report: string, days: readonly string[]): void {
  const last = isoDaysAgo(SETTLED_AFTER_DAYS);
  const insert = appStoreDb().prepare('INSERT OR IGNORE INTO read_reports VALUES (?, ?)');
  inTransaction(appStoreDb(), () => {
    for (const day of days) if (day <= last) insert.run(report, day);
  });
}

const visitsOf = (appId: string) => `visits ${appId}`;

/** When Apple made the newest file of an app's visits that is stored. */
export const newestVisitsFile = (appId: string): string | null =>
  [...read(visitsOf(appId))].sort().at(-1) ?? null;

export function noteVisitsFile(appId: string, processedOn: string): void {
  const report = visitsOf(appId);
  const db = appStoreDb();
  inTransaction(db, () => {
    db.prepare('DELETE FROM read_reports WHERE report = ?').run(report);
    db.prepare('INSERT INTO read_reports VALUES (?, ?)').run(report, processedOn);
  });
}
