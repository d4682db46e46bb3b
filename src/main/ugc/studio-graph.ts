/** Studio graphs as the engine reads them, and how one that a client sent becomes one to store. */

import { randomUUID } from 'node:crypto';
import { asArray, asRecord, asText, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import {
  isStudioNodeKind,
  outputPortOf,
  PORT_TABLE,
  type Shot,
  type StudioGraph,
  type StudioGraphEdge,
  type StudioGraphNode,
  type StudioNodeKind,
} from '#common/studio-graph.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { mergeShots, sanitizeShot } from '#ugc/prompt-specs.ts';

const MAX_NODES = 200;
const MAX_EDGES = 600;
const MAX_DATA_CHARS = 20_000;

/** The id of a new node. */
export const nid = (kind: StudioNodeKind): string => `${kind}-${randomUUID().slice(0, 8)}`;

/** What fits no rule falls away; only what isn't a graph, or is too large for one, is refused. */
export function sanitizeGraph(raw: unknown): StudioGraph {
  const input = asRecord(raw);
  if (!input) throw new MediaJobError('graph must be an object', 'STUDIO_INVALID');
  const rawNodes = asArray(input.nodes);
  const rawEdges = asArray(input.edges);
  if (rawNodes.length > MAX_NODES) throw tooLarge(`A file can hold up to ${MAX_NODES} nodes`);
  if (rawEdges.length > MAX_EDGES) throw tooLarge(`A file can hold up to ${MAX_EDGES} connections`);

  const nodes = new Map<string, StudioGraphNode>();
  for (const rawNode of rawNodes) {
    const node = nodeOf(rawNode);
    if (node && !nodes.has(node.id)) nodes.set(node.id, node);
  }
  const edges: StudioGraphEdge[] = [];
  for (const rawEdge of rawEdges) {
    const edge = edgeOf(rawEdge, nodes);
    if (edge && hasRoom(edge, edges, nodes)) edges.push(edge);
  }
  const viewport = asRecord(input.viewport);
  return {
    nodes: [...nodes.values()],
    edges,
    ...(viewport && {
      viewport: {
        x: finite(viewport.x, 0),
        y: finite(viewport.y, 0),
        zoom: finite(viewport.zoom, 1),
      },
    }),
  };
}

const tooLarge = (message: string) => new MediaJobError(message, 'STUDIO_TOO_LARGE');

const finite = (value: unknown, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;

function nodeOf(raw: unknown): StudioGraphNode | null {
  const { id: rawId, kind, position, data: rawData } = fieldsOf(raw);
  const id = cutText(asText(rawId) ?? '', 80);
  if (!id || !isStudioNodeKind(kind)) return null;
  const data = fieldsOf(rawData);
  if (JSON.stringify(data).length > MAX_DATA_CHARS) throw tooLarge('A node holds too much text');
  const { x, y } = fieldsOf(position);
  return { id, kind, position: { x: finite(x, 0), y: finite(y, 0) }, data };
}

function edgeOf(raw: unknown, nodes: ReadonlyMap<string, StudioGraphNode>): StudioGraphEdge | null {
  const edge = fieldsOf(raw);
  const source = nodes.get(asText(edge.source) ?? '');
  const target = nodes.get(asText(edge.target) ?? '');
  if (!source || !target || source === target) return null;
  const port = outputPortOf(source);
  const targetHandle = asText(edge.targetHandle) ?? '';
  const accepts = inputPort(target, targetHandle)?.accepts ?? [];
  if (!port || (edge.sourceHandle ?? port) !== port || !accepts.includes(port)) return null;
  return {
    id:
      cutText(asText(edge.id) ?? '', 160) ||
      edgeId({ source: source.id, target: target.id, targetHandle }),
    source: source.id,
    sourceHandle: port,
    target: target.id,
    targetHandle,
  };
}

/** The id of an edge that the engine makes. */
export const edgeId = (edge: Pick<StudioGraphEdge, 'source' | 'target' | 'targetHandle'>): string =>
  `${edge.source}>${edge.target}:${edge.targetHandle}`;

const inputPort = ({ kind }: StudioGraphNode, name: string) =>
  Object.hasOwn(PORT_TABLE[kind].inputs, name) ? PORT_TABLE[kind].inputs[name] : undefined;

function hasRoom(
  edge: StudioGraphEdge,
  edges: readonly StudioGraphEdge[],
  nodes: ReadonlyMap<string, StudioGraphNode>,
): boolean {
  const target = nodes.get(edge.target);
  const max = (target && inputPort(target, edge.targetHandle)?.max) ?? Number.POSITIVE_INFINITY;
  const sharing = edges.filter(
    ({ target, targetHandle }) => target === edge.target && targetHandle === edge.targetHandle,
  );
  return sharing.length < max && !sharing.some(({ source }) => source === edge.source);
}

export const nodeById = (graph: StudioGraph, id: string): StudioGraphNode | undefined =>
  graph.nodes.find((node) => node.id === id);

/** The nodes wired into an input, in the order of their edges. */
export const inputsOf = (graph: StudioGraph, nodeId: string, port: string): StudioGraphNode[] =>
  graph.edges
    .filter((edge) => edge.target === nodeId && edge.targetHandle === port)
    .flatMap((edge) => nodeById(graph, edge.source) ?? []);

const textsInto = (graph: StudioGraph, nodeId: string, port: string) =>
  inputsOf(graph, nodeId, port).filter(({ kind }) => kind === 'text');

export const textInput = (graph: StudioGraph, nodeId: string, port: string): string =>
  textsInto(graph, nodeId, port)
    .flatMap(({ data }) => trimmedText(data.text) ?? [])
    .join('\n');

/** A text that became a script or a prompt keeps the shot it had as a scene, which counts no more. */
export const shotInput = (graph: StudioGraph, nodeId: string, port: string): Shot =>
  mergeShots(
    textsInto(graph, nodeId, port)
      .filter(({ data }) => data.role === 'scene')
      .map(({ data }) => sanitizeShot(data.shot)),
  );

const personaIdOf = ({ kind, data }: StudioGraphNode): string | null =>
  kind === 'persona' ? asText(data.personaId) || null : null;

/** Null also when a Creator is wired in which nobody is picked. */
export function personaInput(graph: StudioGraph, nodeId: string): string | null {
  const [creator] = inputsOf(graph, nodeId, 'persona');
  return creator ? personaIdOf(creator) : null;
}

/** What messages call a node: its own name, or its kind with a number where there are several. */
export function nodeLabel(graph: StudioGraph, node: StudioGraphNode): string {
  const own = trimmedText(node.data.label);
  if (own) return own;
  const { title } = PORT_TABLE[node.kind];
  const alike = graph.nodes.filter(({ kind }) => kind === node.kind);
  return alike.length > 1 ? `${title} ${alike.findIndex(({ id }) => id === node.id) + 1}` : title;
}

export const sourcesOf = (graph: StudioGraph, nodeId: string): string[] =>
  graph.edges.filter(({ target }) => target === nodeId).map(({ source }) => source);

/**
 * The nearest nodes of `set` upstream. The node itself is among them when a loop leads back to it.
 */
export function ancestorsWithin(
  graph: StudioGraph,
  nodeId: string,
  set: ReadonlySet<string>,
): string[] {
  const seen = new Set(sourcesOf(graph, nodeId));
  for (const id of seen) {
    if (set.has(id)) continue;
    for (const source of sourcesOf(graph, id)) seen.add(source);
  }
  return [...seen].filter((id) => set.has(id));
}

/** The persona of the Creator that the fewest edges lead to. */
export function upstreamPersonaId(graph: StudioGraph, nodeId: string): string | null {
  const seen = new Set([nodeId]);
  for (const id of seen) {
    const node = nodeById(graph, id);
    const personaId = id !== nodeId && node ? personaIdOf(node) : null;
    if (personaId) return personaId;
    for (const source of sourcesOf(graph, id)) seen.add(source);
  }
  return null;
}
