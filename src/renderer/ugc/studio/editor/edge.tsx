import { BaseEdge, type EdgeProps, getBezierPath } from '@xyflow/react';
import type { PortType } from '#common/studio-graph.ts';
import { PORT_TONE } from '../node-shell/ports.ts';

/** Thin, but easy to hit. */
const POINTER_WIDTH = 16;

const faded = (colour: string, percent: number) =>
  `color-mix(in oklab, ${colour} ${percent}%, transparent)`;

/** In the colour of what flows through it. */
export function StudioEdgeLine({ id, selected, sourceHandleId, ...ends }: EdgeProps) {
  const [path] = getBezierPath(ends);
  const colour = PORT_TONE[sourceHandleId as PortType]?.stroke ?? 'var(--color-foreground)';
  return (
    <BaseEdge
      id={id}
      path={path}
      interactionWidth={POINTER_WIDTH}
      style={{
        stroke: selected ? colour : faded(colour, 55),
        strokeWidth: selected ? 2 : 1.25,
        transition: 'stroke 150ms, stroke-width 150ms',
      }}
    />
  );
}
