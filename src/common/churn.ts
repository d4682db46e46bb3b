import { rounded } from './rounded.ts';

const MONTH_DAYS = 30;

/** What part of its subscribers a month loses that loses so many a day: 0.38 % become 11 %. */
export const monthlyChurn = (daily: number): number => 1 - (1 - daily) ** MONTH_DAYS;

/** As everybody shows it. */
export const monthlyChurnPct = (daily: number | null): number | null =>
  daily === null ? null : rounded(monthlyChurn(daily) * 100, 1);
