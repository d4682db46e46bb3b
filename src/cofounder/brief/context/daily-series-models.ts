/** Exponential smoothing of a series of days: its level, its trend, which fades out, and its week. */

import { addDays } from '#common/days.ts';
import { meanOf, meanOfKnown, sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';

/** Null for a day that could not be read. */
export type DailyPoint = { date: string; value: number | null };

type Fit = {
  /** What the model would have said of each observed day. */
  fitted: number[];
  /** So many days after the last one. */
  ahead: (days: number) => number;
};

type Projection = {
  /** One for each future day, with the borders between which four of five fall. */
  points: { date: string; value: number; lo80: number; hi80: number }[];
  /** How far off the model is on the days that are known, in per cent. */
  fitMape: number;
  /** The same of the last week, which may have left the pattern. */
  lastWeekMape: number;
  isConfident: boolean;
};

/** How fast each part follows new days, and what is left of a trend a day later. */
const [LEVEL, TREND, SEASON, DAMPING] = [0.3, 0.03, 0.2, 0.85];

export const WEEK = 7;
const MIN_DAYS = 14;
const MAX_MAPE = 30;
const BAND_80 = 1.28;

/** Null for a series of less than two weeks, of which nothing can be said. */
export function holtWintersForecast(
  series: readonly DailyPoint[],
  horizonDays: number,
  { isWeekly }: { isWeekly: boolean },
): Projection | null {
  const last = series.at(-1);
  if (!last || series.length < MIN_DAYS) return null;
  const values = series.map(({ value }) => value);
  const { fitted, ahead } = isWeekly ? fitHoltWintersAdditive(values) : fitHoltDamped(values);
  const days = values.flatMap((value, day) =>
    value === null ? [] : { value, residual: value - (fitted[day] ?? 0) },
  );
  const mape = mapeOf(days);
  const halfWidth = BAND_80 * deviationOf(days.map(({ residual }) => residual));
  const points = Array.from({ length: horizonDays }, (_, index) => {
    const distance = index + 1;
    const value = ahead(distance);
    const width = halfWidth * Math.sqrt(distance);
    return {
      date: addDays(last.date, distance),
      value: figure(value),
      lo80: figure(value - width),
      hi80: figure(value + width),
    };
  });
  return {
    points,
    fitMape: rounded(mape, 1),
    lastWeekMape: rounded(mapeOf(days.slice(-WEEK)), 1),
    isConfident: mape < MAX_MAPE,
  };
}

/** Nobody sells less than nothing. */
const figure = (value: number) => Math.max(rounded(value, 2), 0);

/** A day that could not be read counts as what was expected of it. */
function fitHoltDamped(values: DailyPoint['value'][]): Fit {
  const first = values.find((value) => value !== null) ?? 0;
  let [level, trend] = [first, (values[1] ?? first) - first];
  const fitted = [first];
  for (const value of values.slice(1)) {
    const expected = level + DAMPING * trend;
    fitted.push(expected);
    const next = LEVEL * (value ?? expected) + (1 - LEVEL) * expected;
    trend = TREND * (next - level) + (1 - TREND) * DAMPING * trend;
    level = next;
  }
  return { fitted, ahead: (days) => level + damped(days) * trend };
}

function fitHoltWintersAdditive(values: DailyPoint['value'][]): Fit {
  let level = meanOfKnown(values.slice(0, WEEK)) ?? 0;
  const firstWeek = values.slice(0, WEEK).map((value) => value ?? level);
  const secondWeek = meanOfKnown(values.slice(WEEK, 2 * WEEK)) ?? level;
  let trend = (secondWeek - level) / WEEK;
  const season = firstWeek.map((value) => value - level);
  const fitted = [...firstWeek];
  for (const [place, value] of values.slice(WEEK).entries()) {
    const weekday = place % WEEK;
    const expected = level + DAMPING * trend;
    const usual = season[weekday] ?? 0;
    const known = value ?? expected + usual;
    const next = LEVEL * (known - usual) + (1 - LEVEL) * expected;
    trend = TREND * (next - level) + (1 - TREND) * DAMPING * trend;
    level = next;
    const updated = SEASON * (known - level) + (1 - SEASON) * usual;
    season[weekday] = updated;
    fitted.push(expected + updated);
  }
  const seasonAhead = (days: number) => season[(values.length - 1 + days) % WEEK] ?? 0;
  return { fitted, ahead: (days) => level + damped(days) * trend + seasonAhead(days) };
}

/** DAMPING + DAMPING² + … */
const damped = (days: number) => (DAMPING * (1 - DAMPING ** days)) / (1 - DAMPING);

/** Days without anything have no percentage. */
function mapeOf(days: readonly { value: number; residual: number }[]): number {
  const errors = days.flatMap(({ value, residual }) =>
    value === 0 ? [] : Math.abs(residual / value),
  );
  return (meanOf(errors) ?? 1) * 100;
}

function deviationOf(values: readonly number[]): number {
  const mean = meanOf(values) ?? 0;
  return Math.sqrt(sumOf(values.map((value) => (value - mean) ** 2)) / values.length);
}
