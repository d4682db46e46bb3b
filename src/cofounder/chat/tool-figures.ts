/** How the tools of figures are asked for days, and how they tell what they found. */

import { z } from 'zod';
import { type DayWindow, daysBetween, parseDay } from '#common/days.ts';
import {
  coverageInWords,
  daysOf,
  type Figure,
  overlapOf,
  type PeriodQuery,
  periodOf,
} from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';

/** Without a pattern, which each tool would repeat to the model. */
const day = z.string().refine((text) => parseDay(text) === text, 'A day is written YYYY-MM-DD.');

export const periodInputs = (days = 30) => ({
  days: z.number().min(1).max(365).optional().describe(`The newest; ${days} when left out.`),
  from: day.optional().describe('YYYY-MM-DD, instead of days'),
  to: day.optional(),
});

/** What a source knows of the days that were asked for; `covers` says that it isn't all of them. */
export function knownPart(known: DayWindow, query: PeriodQuery): DayWindow & { covers?: string } {
  const wanted = daysOf(known, periodOf(query));
  const shared = overlapOf(known, wanted);
  const count = (window: DayWindow | null) =>
    window ? daysBetween(window.from, window.to).length : 0;
  const covers = coverageInWords({ days: count(shared), asked: count(wanted) });
  return { ...(shared ?? wanted), ...(covers && { covers }) };
}

/** Null is unknown, which isn't zero. */
export const toldFigure = (figure: Figure | null, decimals = 0) =>
  figure && {
    value: figure.value === null ? null : rounded(figure.value, decimals),
    from: figure.from,
    to: figure.to,
    /** Against as many days directly before. */
    changePct: figure.change === null ? null : rounded(figure.change, 1),
    ...(figure.days < figure.asked && { covers: coverageInWords(figure) }),
  };
