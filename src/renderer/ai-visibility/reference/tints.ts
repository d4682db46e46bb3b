/** Cells that are the stronger in colour the higher their figure. */

const mix = (colour: string, share: number) =>
  `color-mix(in oklab, ${colour} ${Math.round(share)}%, transparent)`;

/** Of a percentage. */
export function visibilityHeatMix(value: number | null | undefined): string | undefined {
  if (!value || value <= 0) return undefined;
  return mix('var(--color-success)', 10 + (45 * Math.min(value, 100)) / 100);
}

export function heatGrayMix(count: number, largest: number): string | undefined {
  if (largest <= 0 || count <= 0) return undefined;
  return mix('var(--text-color-muted)', 6 + (34 * count) / largest);
}
