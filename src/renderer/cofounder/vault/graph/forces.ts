/** What moves the nodes of the graph, beside the links between them. */

import type { VaultNode } from './build-graph.ts';

type Body = Pick<VaultNode, 'x' | 'y'> & { vx?: number; vy?: number };

/**
 * Pushes apart what is nearer than `reach`. The graph view's own force estimates that with a tree which
 * it builds anew at each tick; for as many nodes as the vault shows, plain sums are exact and take a
 * fifth of the time.
 */
export function repulsion({ strength, reach }: { strength: number; reach: number }) {
  let nodes: readonly Body[] = [];
  const push = (heat: number) => {
    const xs = Float64Array.from(nodes, ({ x = 0 }) => x);
    const ys = Float64Array.from(nodes, ({ y = 0 }) => y);
    const pushesX = new Float64Array(nodes.length);
    const pushesY = new Float64Array(nodes.length);
    for (const [one, node] of nodes.entries()) {
      const { x: nodeX = 0, y: nodeY = 0, vx = 0, vy = 0 } = node;
      let pushX = pushesX[one] ?? 0;
      let pushY = pushesY[one] ?? 0;
      for (let other = one + 1; other < nodes.length; other += 1) {
        const x = (xs[other] ?? 0) - nodeX;
        const y = (ys[other] ?? 0) - nodeY;
        const square = x * x + y * y;
        if (square >= reach * reach) continue;
        const force = (strength * heat) / Math.max(square, 1);
        pushX -= x * force;
        pushY -= y * force;
        pushesX[other] = (pushesX[other] ?? 0) + x * force;
        pushesY[other] = (pushesY[other] ?? 0) + y * force;
      }
      node.vx = vx + pushX;
      node.vy = vy + pushY;
    }
  };
  const initialize = (given: readonly Body[]) => {
    nodes = given;
  };
  return Object.assign(push, { initialize });
}

/** Draws all nodes to the middle, so that a few of them lie together. */
export function gravity(strength: number) {
  let nodes: readonly Body[] = [];
  const pull = (heat: number) => {
    for (const node of nodes) {
      const { x = 0, y = 0, vx = 0, vy = 0 } = node;
      node.vx = vx - x * strength * heat;
      node.vy = vy - y * strength * heat;
    }
  };
  const initialize = (given: readonly Body[]) => {
    nodes = given;
  };
  return Object.assign(pull, { initialize });
}
