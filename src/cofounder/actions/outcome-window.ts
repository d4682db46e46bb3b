/** An app's figures in the days before a change and in those after it. The day of the change belongs to neither. */

import { addDays, type DayWindow, isoDay } from '#common/days.ts';
import { meanOfKnown, sumOf } from '#common/figures.ts';
import { type DayRow, dailyRows } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { readStoreHistory, type StoreHistory } from '../figures/store-history.ts';

/** How long a change is measured, and the app left alone. */
export const FOLLOW_UP_DAYS = 14;

/** The day of the change belongs to neither. */
export function windowsAround(
  changeDate: string,
  days: number = FOLLOW_UP_DAYS,
): { changed: string; before: DayWindow; after: DayWindow } {
  const changed = isoDay(Date.parse(changeDate));
  return {
    changed,
    before: { from: addDays(changed, -days), to: addDays(changed, -1) },
    after: { from: addDays(changed, 1), to: addDays(changed, days) },
  };
}

/** Null is what no report tells. */
export type MetadataImpact = {
  impressionsBeforePerDay: number | null;
  impressionsAfterPerDay: number | null;
  /** Page views for each impression, in per cent; null without impressions. */
  conversionBefore: number | null;
  conversionAfter: number | null;
  downloadsBeforePerDay: number | null;
  downloadsAfterPerDay: number | null;
};

export type ActionOutcomeWindow = MetadataImpact & {
  windowDays: number;
  hasData: boolean;
  /** In US dollars. */
  revenueBeforePerDay: number | null;
  revenueAfterPerDay: number | null;
};

type Name = keyof StoreHistory;
type Day = DayRow<Name>;

export type FiguresAround = {
  windowDays: number;
  /** The reports of sales reach the last day. */
  isComplete: boolean;
  before: Day[];
  after: Day[];
};

/** Null for an owner who isn't known. A Google Play app may also be named by its package. */
export async function readFiguresAround(
  ownerEmail: string,
  appId: string,
  changeDate: string,
  days: number = FOLLOW_UP_DAYS,
): Promise<FiguresAround | null> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return null;
  const windowDays = Math.max(1, Math.round(days));
  const { changed, before, after } = windowsAround(changeDate, windowDays);
  const app = { ownerEmail, userId, ...(await resolveAppListing(ownerEmail, appId)) };
  const history = await readStoreHistory(app, { from: before.from, to: after.to });
  const rows = dailyRows(history);
  return {
    windowDays,
    isComplete: history.downloads?.to === after.to,
    before: rows.filter(({ date }) => date < changed),
    after: rows.filter(({ date }) => date > changed),
  };
}

export function outcomeOf(figures: FiguresAround): ActionOutcomeWindow {
  const { windowDays, before, after } = figures;
  const impressions = perDay(figures, 'impressions');
  const downloads = perDay(figures, 'downloads');
  const revenue = perDay(figures, 'revenue');
  return {
    windowDays,
    hasData: before.length + after.length > 0,
    impressionsBeforePerDay: whole(impressions.before),
    impressionsAfterPerDay: whole(impressions.after),
    conversionBefore: conversionOf(before),
    conversionAfter: conversionOf(after),
    downloadsBeforePerDay: whole(downloads.before),
    downloadsAfterPerDay: whole(downloads.after),
    revenueBeforePerDay: revenue.before && rounded(revenue.before, 2),
    revenueAfterPerDay: revenue.after && rounded(revenue.after, 2),
  };
}

const whole = (value: number | null) => value && Math.round(value);

/** Of the days that are known. */
export const perDay = ({ before, after }: FiguresAround, name: Name) => ({
  before: meanOfKnown(before.map((day) => day[name])),
  after: meanOfKnown(after.map((day) => day[name])),
});

function conversionOf(days: readonly Day[]): number | null {
  const impressions = sumOf(days.map((day) => day.impressions ?? 0));
  const pageViews = sumOf(days.map((day) => day.pageViews ?? 0));
  return impressions > 0 ? rounded((pageViews / impressions) * 100, 1) : null;
}

/** Null for an owner who isn't known. */
export async function measureActionOutcomeWindow(
  ownerEmail: string,
  appId: string,
  changeDate: string,
  windowDays: number = FOLLOW_UP_DAYS,
): Promise<ActionOutcomeWindow | null> {
  const figures = await readFiguresAround(ownerEmail, appId, changeDate, windowDays);
  return figures && outcomeOf(figures);
}
