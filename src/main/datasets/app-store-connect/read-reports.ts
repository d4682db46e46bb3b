/**
 * Which of Apple's reports are stored for good: they aren't asked for again, for a key may ask for so much an
 * hour. Days without sales have no rows, so the rows don't tell.
 */

import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { appStoreDb } from './tables.ts';

/** Apple seldom corrects a report so long after its day. */
const SETTLED_AFTER_DAYS = 7;

/** It has corrected whole weeks, too: so often an older day is asked for again. */
const ASKED_AGAIN_EVERY_DAYS = 10;

const read = (report: string): Set<string> => {
  const days = appStoreDb().prepare('SELECT day FROM read_reports WHERE report = ?').all(report);
  return new Set(days.map(({ day }) => String(day)));
};

type VendorReport = {
  name: 'sales' | 'subscriptions';
  /** Another account has other figures of the same days. */
  vendorNumber: string;
};

const idOf = ({ name, vendorNumber }: VendorReport) => `${name} ${vendorNumber}`;

export function daysToAsk(report: VendorReport, days: readonly string[]): string[] {
  // What is read now takes the place of other accounts' figures: theirs aren't stored any more.
  appStoreDb()
    .prepare('DELETE FROM read_reports WHERE report GLOB ? AND report <> ?')
    .run(`${report.name} *`, idOf(report));
  const known = read(idOf(report));
  const isDueAgain = (day: string) =>
    daysBetween(day, isoDaysAgo(1)).length % ASKED_AGAIN_EVERY_DAYS === 0;
  return days.filter((day) => !known.has(day) || isDueAgain(day));
}

/** Takes note of those that will hardly change any more. */
export function noteReadDays(report: VendorReport, days: readonly string[]): void {
  const last = isoDaysAgo(SETTLED_AFTER_DAYS);
  const insert = appStoreDb().prepare('INSERT OR IGNORE INTO read_reports VALUES (?, ?)');
  inTransaction(appStoreDb(), () => {
    for (const day of days) if (day <= last) insert.run(idOf(report), day);
  });
}

const visitsOf = (appId: string) => `visits ${appId}`;
const lostOf = (appId: string) => `lost visits ${appId}`;

/** When Apple made the newest file of an app's visits that is stored. */
export const newestVisitsFile = (appId: string): string | null =>
  [...read(visitsOf(appId))].sort().at(-1) ?? null;

/** Days whose files were gone before anybody read them. */
export const lostVisits = (appId: string): string[] => [...read(lostOf(appId))];

export function noteVisitsFile(
  appId: string,
  processedOn: string,
  lostDays: readonly string[],
): void {
  const report = visitsOf(appId);
  const db = appStoreDb();
  const insert = db.prepare('INSERT OR IGNORE INTO read_reports VALUES (?, ?)');
  inTransaction(db, () => {
    db.prepare('DELETE FROM read_reports WHERE report = ?').run(report);
    insert.run(report, processedOn);
    for (const day of lostDays) insert.run(lostOf(appId), day);
  });
}
