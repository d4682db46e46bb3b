/** How the types of what flows between nodes are told apart, beside their names. */

import type { PortType } from '#common/studio-graph.ts';

type PortTone = { dot: string; text: string; stroke: string };

export const PORT_TONE: Readonly<Record<PortType, PortTone>> = {
  persona: {
    dot: 'bg-series-4',
    text: 'text-series-4',
    stroke: 'var(--color-series-4)',
  },
  text: { dot: 'bg-faint', text: 'text-foreground', stroke: 'var(--color-faint)' },
  captions: {
    dot: 'bg-series-2',
    text: 'text-series-2',
    stroke: 'var(--color-series-2)',
  },
  image: { dot: 'bg-series-3', text: 'text-series-3', stroke: 'var(--color-series-3)' },
  video: { dot: 'bg-series-1', text: 'text-series-1', stroke: 'var(--color-series-1)' },
  audio: { dot: 'bg-series-5', text: 'text-series-5', stroke: 'var(--color-series-5)' },
};

/** In pixels from the card's top, and from one to the next. */
const HANDLE_TOP = 22;
const HANDLE_STEP = 26;

export const handleTop = (place: number): number => HANDLE_TOP + place * HANDLE_STEP;
export const handleAreaHeight = (count: number): number => handleTop(count);
