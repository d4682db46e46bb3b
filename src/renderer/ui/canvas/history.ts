/** Undo, redo and selection of a graph that is edited on a canvas. */

type Graph<Node, Edge> = { nodes: Node[]; edges: Edge[] };

export type GraphHistory<Node, Edge> = {
  /** The newest last. */
  past: Graph<Node, Edge>[];
  /** What was undone last stands last. */
  future: Graph<Node, Edge>[];
};

type Edited<Node, Edge> = Graph<Node, Edge> & GraphHistory<Node, Edge>;

const MAX_UNDO_STEPS = 40;

const copyOf = <Node, Edge>({ nodes, edges }: Graph<Node, Edge>): Graph<Node, Edge> =>
  structuredClone({ nodes, edges });

/** Before any change that can be undone. */
export const withStep = <Node, Edge>(now: Edited<Node, Edge>): GraphHistory<Node, Edge> => ({
  past: [...now.past, copyOf(now)].slice(-MAX_UNDO_STEPS),
  future: [],
});

/** Nothing changes where there is nothing to undo. */
export function undone<Node, Edge>(now: Edited<Node, Edge>): Partial<Edited<Node, Edge>> {
  const graph = now.past.at(-1);
  return graph
    ? { ...graph, past: now.past.slice(0, -1), future: [...now.future, copyOf(now)] }
    : {};
}

export function redone<Node, Edge>(now: Edited<Node, Edge>): Partial<Edited<Node, Edge>> {
  const graph = now.future.at(-1);
  return graph
    ? { ...graph, past: [...now.past, copyOf(now)], future: now.future.slice(0, -1) }
    : {};
}

export const selectOnly = <Node extends { id: string; selected?: boolean }>(
  nodes: readonly Node[],
  ids: readonly (string | null)[],
): Node[] =>
  nodes.map((node) => {
    const selected = ids.includes(node.id);
    return node.selected === selected ? node : { ...node, selected };
  });
