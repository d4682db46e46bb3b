/**
 * Which outputs and inputs a node has, and what may be connected to what: the editor's side of the rules
 * by which a graph is stored.
 */

import type { StudioNodeKind } from '#common/studio-graph.ts';
import { type InputPort, outputPortOf, PORT_TABLE, type PortType } from '#common/studio-graph.ts';
import type { NodeData } from '../node-data.ts';
import { type InputTexts, specOf } from '../node-specs.ts';
import type { StudioNode } from './canvas-graph.ts';

type OutputPort = { id: PortType; label: string; hint: string };
type NodeInput = InputPort & InputTexts & { id: string };

/** A node has one output at most; an upload has none before it holds a file. */
export function outputPortsFor(kind: StudioNodeKind, data: NodeData): OutputPort[] {
  const id = outputPortOf({ kind, data });
  if (!id) return [];
  return [{ id, label: id, hint: '', ...specOf(kind).outputs[id] }];
}

export function inputPortsFor(kind: StudioNodeKind, data: NodeData): NodeInput[] {
  const texts = specOf(kind).inputs;
  return Object.entries(PORT_TABLE[kind].inputs)
    .map(([id, port]) => ({ label: id, hint: '', ...texts[id], ...port, id }))
    .filter(({ hidden }) => !hidden?.(data));
}

export type EdgeEnds = {
  source: string | null;
  sourceHandle?: string | null;
  target: string | null;
  targetHandle?: string | null;
};

/** A loop is allowed while the graph is drawn; no run begins with one. */
export function isValidConnection(
  { source, sourceHandle, target, targetHandle }: EdgeEnds,
  nodes: readonly StudioNode[],
  edges: readonly EdgeEnds[],
): boolean {
  if (!sourceHandle || !targetHandle || source === target) return false;
  const from = nodes.find(({ id }) => id === source);
  const to = nodes.find(({ id }) => id === target);
  if (!from || !to) return false;
  const output = outputPortsFor(from.type, from.data).find(({ id }) => id === sourceHandle);
  const input = inputPortsFor(to.type, to.data).find(({ id }) => id === targetHandle);
  if (!output || !input?.accepts.includes(output.id)) return false;
  const there = edges.filter(
    (edge) => edge.target === target && edge.targetHandle === targetHandle,
  );
  return (
    !there.some((edge) => edge.source === source) && there.length < (input.max ?? Number.MAX_VALUE)
  );
}

/** The nodes that are wired into an input, as they were connected. */
export const inputNodes = (
  { nodes, edges }: { nodes: readonly StudioNode[]; edges: readonly EdgeEnds[] },
  nodeId: string,
  port: string,
): StudioNode[] =>
  edges
    .filter(({ target, targetHandle }) => target === nodeId && targetHandle === port)
    .flatMap(({ source }) => nodes.find(({ id }) => id === source) ?? []);

export const isWired = (edges: readonly EdgeEnds[], nodeId: string, port: string): boolean =>
  edges.some(({ target, targetHandle }) => target === nodeId && targetHandle === port);

/** One sentence for each thing that the node still needs, the most important first. */
export function missingInputs(
  kind: StudioNodeKind,
  data: NodeData,
  nodeId: string,
  edges: readonly EdgeEnds[],
): string[] {
  const wired = (port: string) => isWired(edges, nodeId, port);
  const required = inputPortsFor(kind, data).flatMap(({ id, required, missing }) =>
    missing && required?.(data) && !wired(id) ? [missing] : [],
  );
  return [...required, ...(specOf(kind).missing?.(data, wired) ?? [])];
}
