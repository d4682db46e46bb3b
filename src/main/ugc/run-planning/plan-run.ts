/** Which nodes a run works on, and in which order. */

import { PORT_TABLE, type StudioGraph } from '#common/studio-graph.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { ancestorsWithin, nodeById, sourcesOf } from '../studio-graph.ts';

/**
 * The selected nodes and what they still need; a node that has a result is done again only when it is
 * selected itself. Empty when nothing selected does any work.
 */
export function planRun(
  graph: StudioGraph,
  selected: readonly string[],
  hasResult: (nodeId: string) => boolean,
): string[] {
  const wanted = new Set<string>();
  const want = (nodeId: string, isSelected: boolean) => {
    const node = nodeById(graph, nodeId);
    if (!node) throw new MediaJobError(`Unknown node "${nodeId}"`, 'STUDIO_INVALID');
    if (PORT_TABLE[node.kind].executable) {
      if (wanted.has(nodeId) || (!isSelected && hasResult(nodeId))) return;
      wanted.add(nodeId);
    }
    for (const source of sourcesOf(graph, nodeId)) want(source, false);
  };
  for (const nodeId of selected) want(nodeId, true);
  return inOrder(graph, wanted);
}

function inOrder(graph: StudioGraph, wanted: ReadonlySet<string>): string[] {
  const needs = new Map([...wanted].map((id) => [id, ancestorsWithin(graph, id, wanted)]));
  const isFree = (id: string) => needs.get(id)?.length === 0;
  const ready = new Set(graph.nodes.map(({ id }) => id).filter(isFree));
  const order = new Set<string>();
  for (const next of ready) {
    order.add(next);
    for (const [id, needed] of needs) if (needed.every((one) => order.has(one))) ready.add(id);
  }
  if (order.size < wanted.size) {
    throw new MediaJobError('The graph has a loop — remove a connection', 'STUDIO_CYCLE');
  }
  return [...order];
}
