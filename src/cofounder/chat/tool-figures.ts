/** How the tools of figures are asked for days, and how they tell what they found. */

import { z } from 'zod';
import { coverageInWords, type Figure } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';

export const periodInputs = (days = 30) => ({
  days: z
    .number()
    .min(1)
    .max(365)
    .optional()
    .describe(`So many of the newest days that are known; ${days} when left out.`),
  from: z.iso
    .date()
    .optional()
    .describe('YYYY-MM-DD, instead of `days`: for a calendar month, say, its first day.'),
  to: z.iso.date().optional().describe('YYYY-MM-DD; the newest day that is known when left out.'),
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
