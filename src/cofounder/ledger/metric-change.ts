/** How an app's weekly figures moved after an action, from the snapshots that its episode keeps. */

import { fieldsOf } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';

type Part = { text: string; value: number };

/** Null where one of the two snapshots lacks the figure. */
type MetricChange = {
  /** In US dollars. */
  revenue: Part | null;
  /** In per cent. */
  downloads: Part | null;
  asoScore: Part | null;
  /** What an experiment in the store measured, as a fraction. */
  conversion: Part | null;
};

/** Null unless both snapshots exist. */
export function metricChange(before: unknown, after: unknown): MetricChange | null {
  if (!before || !after) return null;
  const [earlier, later] = [fieldsOf(before), fieldsOf(after)];
  const pair = <Result>(name: string, of: (from: number, to: number) => Result) => {
    const [from, to] = [earlier[name], later[name]];
    return typeof from === 'number' && typeof to === 'number' ? of(from, to) : null;
  };
  const { conversionImprovement: conversion } = later;
  return {
    revenue: pair('revenue7d', (from, to) => {
      const value = rounded(to - from, 2);
      return { value, text: `revenue ${plus(value)}$${value.toFixed(2)}` };
    }),
    downloads: pair('downloads7d', (from, to) => {
      const value = ((to - from) / Math.max(from, 1)) * 100;
      return { value, text: `downloads ${plus(value)}${value.toFixed(1)}%` };
    }),
    asoScore: pair('asoScore', (from, to) => ({ value: to - from, text: `ASO ${from} → ${to}` })),
    conversion:
      typeof conversion === 'number'
        ? {
            value: conversion,
            text: `CVR ${plus(conversion)}${(conversion * 100).toFixed(1)}% (A/B)`,
          }
        : null,
  };
}

const plus = (value: number) => (value >= 0 ? '+' : '');

/** Null where nothing is known. */
export const joinedParts = (parts: readonly (Part | null)[]): string | null =>
  parts.flatMap((part) => part?.text ?? []).join(' | ') || null;
