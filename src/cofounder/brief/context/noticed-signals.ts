/** What a briefing notices in the figures and in its own claims, for the workflows that wait for it. */

import { spanInWords } from '#common/day-span.ts';
import { addDays } from '#common/days.ts';
import { grouped, meanOf, meanOfKnown, medianOf, moneyText } from '#common/figures.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import { DAY_MS } from '#common/times.ts';
import { optional } from '#server/optional.ts';
import { extendEpisodeSignal, findOpenEpisodeSignal } from '../../automation/signal-episodes.ts';
import { recordSignal } from '../../automation/signals.ts';
import type { Hypothesis } from '../../memory/hypotheses.ts';
import type { DailyPoint } from './daily-series-models.ts';
import { type MetricSeries, projectionOf } from './metric-forecasts.ts';
import { isSpike } from './spike-checks.ts';

type App = { ownerEmail: string; appId: string };
type Direction = 'up' | 'down';

/** By these a usual day is known; older ones belong to another season. */
const USUAL_DAYS = 30;
const MIN_DAYS = 14;

/** The stores publish a day late, and a briefing may have been missed. */
const NEW_DAYS = 3;

/** A day that brings half of the usual ones, of at least so many, is a drop. */
const DROP_SHARE = 0.5;
/** Before it was noticed, it may have been less. */
const BEGUN_SHARE = 0.75;
const MIN_USUAL = 20;

/** An episode may have calm days in between, and lasts as long as its signal. */
const MAX_CALM_DAYS = 3;
const EPISODE_DAYS = 14;

const WEEK = 7;

export async function recordNoticed(
  app: App,
  series: readonly MetricSeries[],
  hypotheses: readonly Hypothesis[],
): Promise<void> {
  // One after the other: a day may go on with the episode that the one before has begun.
  for (const one of series) {
    for (const day of unusualDays(one.values)) {
      await optional('the signal of an unusual day', undefined, recordUnusualDay(app, one, day));
    }
    await optional('the signal of a forecast', undefined, recordBreach(app, one));
  }
  const now = new Date().toISOString();
  for (const { id, statement, dueAt } of hypotheses.filter((one) => one.dueAt <= now)) {
    const signal = recordSignal({
      ...app,
      kind: 'hypothesis_due',
      severity: 'low',
      fingerprint: `hypothesis:${id}`,
      summary: `A verdict is due: ${statement}`,
      payload: { hypothesisId: id, dueAt },
    });
    await optional('the signal of a due hypothesis', null, signal);
  }
}

type UnusualDay = { date: string; value: number } & { direction: Direction; usual: number };

/**
 * The newest days, and those before with which they are one episode. Some weekdays are always slow: a drop
 * is one beside the same day a week ago, too.
 */
export function unusualDays(series: readonly DailyPoint[]): UnusualDay[] {
  const known = series
    .slice(-USUAL_DAYS)
    .flatMap(({ date, value }) => (value === null ? [] : { date, value }));
  if (known.length < MIN_DAYS) return [];
  const usual = medianOf(known.map(({ value }) => value));
  const valueOn = new Map(known.map(({ date, value }) => [date, value]));
  const newDays = known.at(-NEW_DAYS)?.date ?? '';
  const unusual = known.flatMap((day): UnusualDay[] => {
    if (isSpike(day.value, usual)) return [{ ...day, usual, direction: 'up' }];
    const before = Math.min(usual, valueOn.get(addDays(day.date, -WEEK)) ?? usual);
    const share = day.date < newDays ? BEGUN_SHARE : DROP_SHARE;
    const isDrop = usual >= MIN_USUAL && day.value <= before * share;
    return isDrop ? [{ ...day, usual, direction: 'down' }] : [];
  });
  const since = { up: newDays, down: newDays };
  const ofNow = unusual.toReversed().filter(({ date, direction }) => {
    const isPart = date >= since[direction];
    if (isPart && date <= newDays) since[direction] = addDays(date, -1);
    return isPart;
  });
  return ofNow.reverse();
}

const amountText = ({ isMoney }: MetricSeries, value: number) =>
  isMoney ? moneyText(value) : grouped(Math.round(value));

async function recordUnusualDay(
  app: App,
  series: MetricSeries,
  { date, value, usual, direction }: UnusualDay,
): Promise<void> {
  const { metricPath, label } = series;
  const open = await findOpenEpisodeSignal({ ...app, metricPath, direction }, EPISODE_DAYS);
  const newest = open && String(fieldsOf(open.payload.latestPoint ?? open.payload.point).date);
  if (newest && newest >= date) return;
  const change = rounded((value / Math.max(usual, 1) - 1) * 100, 1);
  const point = { date, value };
  const day = {
    severity: direction === 'down' ? ('high' as const) : ('medium' as const),
    magnitude: change,
    summary: `${label} on ${date}: ${amountText(series, value)}, where ${amountText(series, usual)} are usual.`,
  };
  if (open && newest && addDays(newest, MAX_CALM_DAYS) >= date) {
    return extendEpisodeSignal(open, { ...day, point, pctChangeVsMedian: change });
  }
  await recordSignal({
    ...app,
    ...day,
    kind: 'anomaly',
    metricPath,
    fingerprint: `anomaly:${metricPath}:${direction}:${date}`,
    payload: { direction, point, pctChangeVsMedian: change },
  });
}

/** What the days until a week ago foretold, beside what came; once a week. */
async function recordBreach(app: App, series: MetricSeries): Promise<void> {
  const { metricPath, label, values } = series;
  const week = values.slice(-WEEK);
  const foretold = projectionOf(values.slice(0, -WEEK), WEEK);
  const came = meanOfKnown(week.map(({ value }) => value));
  if (!foretold?.isConfident || came === null) return;
  const mean = (name: 'value' | 'lo80' | 'hi80') =>
    meanOf(foretold.points.map((point) => point[name])) ?? 0;
  if (came >= mean('lo80') && came <= mean('hi80')) return;
  const direction: Direction = came < mean('value') ? 'down' : 'up';
  const [from, to] = [week[0]?.date ?? '', week.at(-1)?.date ?? ''];
  const weekNumber = Math.floor(Date.parse(to) / (WEEK * DAY_MS));
  await recordSignal({
    ...app,
    kind: 'forecast_breach',
    severity: 'medium',
    fingerprint: `forecast:${metricPath}:${direction}:${weekNumber}`,
    metricPath,
    magnitude: rounded((came / Math.max(mean('value'), 1) - 1) * 100, 1),
    summary: `${label} came to ${amountText(series, came)} a day in ${spanInWords({ from, to })}; ${amountText(series, mean('value'))} were foretold.`,
    payload: { direction, expected: mean('value'), came },
  });
}
