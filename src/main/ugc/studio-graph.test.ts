import { expect, test } from 'vitest';
import type { StudioGraph } from '#common/studio-graph.ts';
import { ancestorsWithin, nodeLabel, sanitizeGraph, upstreamPersonaId } from './studio-graph.ts';

const node = (id: string, kind: string, data: object = {}) => ({ id, kind, data });
const edge = (source: string, target: string, targetHandle: string, more: object = {}) => ({
  source,
  target,
  targetHandle,
  ...more,
});

const NODES = [
  node('song', 'upload', { mimeType: 'audio/mpeg' }),
  node('nothing', 'upload'),
  node('photo', 'image'),
  node('other', 'image'),
  node('clip', 'video'),
  node('edit', 'sequence'),
  node('old', 'gone'),
];

test.each([
  ['a sound as voiceover', [edge('song', 'edit', 'voiceover')], 1],
  ['a sound as reference', [edge('song', 'photo', 'images')], 0],
  ['an upload without a file', [edge('nothing', 'edit', 'shots')], 0],
  ['a second first frame', [edge('photo', 'clip', 'image'), edge('other', 'clip', 'image')], 1],
  ['many shots', [edge('photo', 'edit', 'shots'), edge('other', 'edit', 'shots')], 2],
  ['one shot twice', [edge('photo', 'edit', 'shots'), edge('photo', 'edit', 'shots')], 1],
  ['the source port left out', [edge('photo', 'edit', 'shots', { sourceHandle: null })], 1],
  ['an empty source port', [edge('photo', 'edit', 'shots', { sourceHandle: '' })], 0],
  ['an unknown port', [edge('photo', 'edit', 'constructor')], 0],
  ['itself', [edge('photo', 'photo', 'images')], 0],
  ['a kind that is no more', [edge('old', 'edit', 'shots')], 0],
])('%s: edges that stay', (_, edges, count) => {
  expect(sanitizeGraph({ nodes: NODES, edges }).edges).toHaveLength(count);
});

test('what is stored of nodes, edges and viewport', () => {
  const long = 'x'.repeat(100);
  const graph = sanitizeGraph({
    nodes: [node(long, 'image'), node('a', 'image'), node('a', 'text'), { id: 'b', kind: 'video' }],
    edges: [
      edge('a', 'b', 'image'),
      edge('a', 'b', 'image', { id: 'e-2' }),
      edge(long, 'b', 'image'),
    ],
    viewport: { x: 4 },
  });
  expect(graph).toEqual({
    nodes: [
      { id: long.slice(0, 80), kind: 'image', position: { x: 0, y: 0 }, data: {} },
      { id: 'a', kind: 'image', position: { x: 0, y: 0 }, data: {} },
      { id: 'b', kind: 'video', position: { x: 0, y: 0 }, data: {} },
    ],
    edges: [
      { id: 'a>b:image', source: 'a', sourceHandle: 'image', target: 'b', targetHandle: 'image' },
    ],
    viewport: { x: 4, y: 0, zoom: 1 },
  });
});

test.each([
  [[], 'STUDIO_INVALID'],
  [{ nodes: Array(201).fill(null) }, 'STUDIO_TOO_LARGE'],
  [{ edges: Array(601).fill(null) }, 'STUDIO_TOO_LARGE'],
  [{ nodes: [node('a', 'text', { text: 'x'.repeat(20_000) })] }, 'STUDIO_TOO_LARGE'],
])('graph %# is refused', (raw, code) => {
  expect(() => sanitizeGraph(raw)).toThrow(expect.objectContaining({ code, status: 400 }));
});

const graphOf = (nodes: object[], edges: object[]): StudioGraph => sanitizeGraph({ nodes, edges });

test('a node is called by its name, or numbered among its kind', () => {
  const graph = graphOf(
    [
      node('a', 'image'),
      node('b', 'image', { label: ' Hook ' }),
      node('c', 'image'),
      node('d', 'app'),
    ],
    [],
  );
  expect(graph.nodes.map((one) => nodeLabel(graph, one))).toEqual([
    'Photo 1',
    'Hook',
    'Photo 3',
    'App',
  ]);
});

test('the nearest creator counts', () => {
  const graph = graphOf(
    [
      node('a', 'persona', { personaId: 'A' }),
      node('b', 'persona', { personaId: 'B' }),
      ...['photo', 'first', 'second'].map((id) => node(id, 'image')),
      node('clip', 'video'),
      node('edit', 'sequence'),
    ],
    [
      edge('first', 'edit', 'shots'),
      edge('clip', 'edit', 'shots'),
      edge('second', 'first', 'images'),
      edge('b', 'second', 'persona'),
      edge('a', 'clip', 'persona'),
    ],
  );
  expect(upstreamPersonaId(graph, 'edit')).toBe('A');
  expect(upstreamPersonaId(graph, 'photo')).toBeNull();
  expect(ancestorsWithin(graph, 'edit', new Set(['clip', 'second', 'b']))).toEqual([
    'clip',
    'second',
  ]);
});
