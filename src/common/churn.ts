const MONTH_DAYS = 30;

/** What part of its subscribers a month loses that loses so many a day: 0.38 % become 11 %. */
export const monthlyChurn = (daily: number): number => 1 - (1 - daily) ** MONTH_DAYS;
