const STEPS = [1, 2, 2.5, 5, 10];
const MOST_STEPS = 4;

/** Where an axis from nought has its lines: at steps that people count in, the last at or above the maximum. */
export function axisTicks(maximum: number): number[] {
  if (!(maximum > 0)) return [0];
  const least = maximum / MOST_STEPS;
  const power = 10 ** Math.floor(Math.log10(least));
  const step = (STEPS.find((size) => size * power >= least) ?? 10) * power;
  const count = Math.ceil(maximum / step);
  // Parts of one don't add up exactly.
  return Array.from({ length: count + 1 }, (_, place) => Number((place * step).toPrecision(12)));
}

const LETTER_WIDTH = 7;
const MARGIN = 10;

/** The room that an axis needs for what stands along it: some languages write thousands out. */
export const axisWidth = (labels: readonly string[]): number =>
  Math.max(...labels.map((label) => label.length)) * LETTER_WIDTH + MARGIN;
