/** A studio graph as the canvas holds it, and back. What only the canvas needs is not stored. */

import type { Edge, Node, Viewport } from '@xyflow/react';
import type { LooseRecord } from '#common/loose-values.ts';
import type { PortType, StudioGraph, StudioNodeKind } from '#common/studio-graph.ts';

export type StudioNode = Node<LooseRecord> & { type: StudioNodeKind };
export type StudioEdge = Edge & { type: 'studio' };

export function graphToFlow({ nodes, edges }: Partial<StudioGraph>): {
  nodes: StudioNode[];
  edges: StudioEdge[];
} {
  return {
    nodes: (nodes ?? []).map(({ id, kind, position, data }) => ({
      id,
      type: kind,
      position,
      data: { ...data },
      selected: false,
    })),
    edges: (edges ?? []).map((edge) => ({ ...edge, type: 'studio' })),
  };
}

export function flowToGraph(
  nodes: readonly StudioNode[],
  edges: readonly StudioEdge[],
  viewport?: Viewport,
): StudioGraph {
  return {
    nodes: nodes.map(({ id, type, position: { x, y }, data }) => ({
      id,
      kind: type,
      position: { x: Math.round(x), y: Math.round(y) },
      data,
    })),
    edges: edges.map(({ id, source, sourceHandle, target, targetHandle }) => ({
      id,
      source,
      sourceHandle: (sourceHandle ?? '') as PortType,
      target,
      targetHandle: targetHandle ?? '',
    })),
    ...(viewport && { viewport }),
  };
}

const FIRST_VIEW = { left: 130, top: 90, zoom: 0.6 };
const EMPTY_ZOOM = 0.75;

/** Where work begins: the first nodes, large enough to be read. */
export function firstView({ nodes }: Pick<StudioGraph, 'nodes'>): Viewport {
  const { left, top, zoom } = FIRST_VIEW;
  const startOf = (axis: 'x' | 'y') => Math.min(...nodes.map(({ position }) => position[axis]));
  return nodes.length > 0
    ? { x: left - startOf('x') * zoom, y: top - startOf('y') * zoom, zoom }
    : { x: 0, y: 0, zoom: EMPTY_ZOOM };
}
