/** How the tools of figures are asked for days, and how they tell what they found. */

import { z } from 'zod';
import { parseDay } from '#common/days.ts';
import { coverageInWords, type Figure } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';

/** Without a pattern, which each tool would repeat to the model. */
const day = z.string().refine((text) => parseDay(text) === text, 'A day is written YYYY-MM-DD.');

export const periodInputs = (days = 30) => ({
  days: z.number().min(1).max(365).optional().describe(`The newest; ${days} when left out.`),
  from: day.optional().describe('YYYY-MM-DD, instead of days'),
  to: day.optional(),
});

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
