import { NodeChangeset } from '@xyflow/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StudioGraph } from '#common/studio-graph.ts';
import type { PublicStudioFile } from '#common/ugc.ts';
import type { StudioNode } from './canvas-graph.ts';
import { AUTOSAVE_MS, editNode, useStudioStore } from './store.ts';

const store = () => useStudioStore.getState();
const saved = vi.fn<(graph: StudioGraph) => Promise<void>>();

const file = (graph: Partial<StudioGraph> = {}): PublicStudioFile => ({
  id: 'file',
  name: 'File',
  graph: { nodes: [], edges: [], ...graph },
  nodeResults: {},
  personas: {},
  uploads: {},
  activeRunId: null,
  thumbnailUrl: null,
  templateId: null,
  createdAt: '',
  updatedAt: '',
});

beforeEach(() => {
  vi.useFakeTimers();
  saved.mockReset().mockResolvedValue();
  store().load(file(), saved);
});
afterEach(async () => {
  await store().flush();
  vi.useRealTimers();
});

const connect = (source: string, sourceHandle: string, target: string, targetHandle: string) =>
  store().onConnect({ source, sourceHandle, target, targetHandle });

const placeOf = (id: string) => store().nodes.find((node) => node.id === id)?.position;

test('a new node looks for a free place below, unless its place is exact', () => {
  store().addNode('image', { x: 100, y: 100 });
  expect(placeOf(store().addNode('image', { x: 100, y: 100 }))).toEqual({ x: 100, y: 340 });
  expect(placeOf(store().addNode('image', { x: 380, y: 100 }))).toEqual({ x: 380, y: 100 });
  const exact = store().addNode('image', { x: 110, y: 100 }, undefined, { exact: true });
  expect(placeOf(exact)).toEqual({ x: 110, y: 100 });
  expect(store().nodes.filter(({ selected }) => selected)).toHaveLength(1);
});

test('only what a run could use is connected', () => {
  const at = { x: 0, y: 0 };
  const [maya, leo] = [store().addNode('persona', at), store().addNode('persona', at)];
  const [photo, edit] = [store().addNode('image', at), store().addNode('sequence', at)];
  const upload = store().addNode('upload', at);
  const [clip, scene] = [store().addNode('video', at, 'reaction'), store().addNode('text', at)];
  connect(maya, 'persona', photo, 'persona');
  // Its place is taken.
  connect(leo, 'persona', photo, 'persona');
  connect(maya, 'persona', edit, 'shots');
  connect(photo, 'image', photo, 'images');
  // Without a file there is nothing to pass on.
  connect(upload, 'image', edit, 'shots');
  // Who only reacts says nothing.
  connect(scene, 'text', clip, 'script');
  expect(store().edges.map(({ id }) => id)).toEqual([`e-${maya}-persona-${photo}-persona`]);

  store().updateNodeData(upload, { mimeType: 'video/mp4' });
  connect(upload, 'image', edit, 'shots');
  connect(upload, 'video', edit, 'shots');
  connect(upload, 'video', edit, 'shots');
  connect(photo, 'image', edit, 'shots');
  expect(store().edges).toHaveLength(3);
  store().deleteNodes([photo]);
  expect(store().edges.map(({ source }) => source)).toEqual([upload]);
});

test('all typing in one field is one step; what follows an undo cannot be redone', () => {
  const id = store().addNode('text', { x: 0, y: 0 });
  for (const text of ['H', 'Hi', 'Hi!']) editNode(id, { text });
  editNode(id, { label: 'Hook' });
  expect(store().past).toHaveLength(3);
  store().undo();
  expect(store().nodes[0]?.data).toMatchObject({ text: 'Hi!' });
  store().undo();
  expect(store().nodes[0]?.data).toMatchObject({ text: '' });
  store().redo();
  expect(store().nodes[0]?.data).toMatchObject({ text: 'Hi!' });
  editNode(id, { text: 'Bye' });
  expect(store().future).toEqual([]);
});

test('a burst of changes is stored once, and a change meanwhile a second time', async () => {
  const id = store().addNode('text', { x: 10.5, y: -10.5 });
  store().updateNodeData(id, { text: 'one' });
  await vi.advanceTimersByTimeAsync(AUTOSAVE_MS - 1);
  expect([store().saveState, saved.mock.calls.length]).toEqual(['dirty', 0]);

  const { promise, resolve } = Promise.withResolvers<void>();
  saved.mockReturnValueOnce(promise);
  await vi.advanceTimersByTimeAsync(1);
  expect(store().saveState).toBe('saving');
  expect(saved.mock.calls[0]?.[0].nodes).toEqual([
    { id, kind: 'text', position: { x: 11, y: -10 }, data: { role: 'script', text: 'one' } },
  ]);
  store().updateNodeData(id, { text: 'two' });
  resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(store().saveState).toBe('dirty');
  await vi.advanceTimersByTimeAsync(AUTOSAVE_MS);
  expect([store().saveState, saved.mock.calls.length]).toEqual(['saved', 2]);
});

test('what could not be stored is tried again before anything runs', async () => {
  saved.mockRejectedValueOnce(new Error('full'));
  vi.spyOn(console, 'warn').mockReturnValue();
  store().addNode('music', { x: 0, y: 0 });
  await vi.advanceTimersByTimeAsync(AUTOSAVE_MS);
  expect(store()).toMatchObject({ saveState: 'error', saveError: 'full' });
  saved.mockRejectedValueOnce(new Error('still full'));
  await expect(store().flush()).rejects.toThrow('still full');
  await store().flush();
  expect(store()).toMatchObject({ saveState: 'saved', saveError: null });
});

test('neither a selection nor a measured size is worth storing', async () => {
  const id = store().addNode('music', { x: 0, y: 0 });
  await store().flush();
  const select = { id, type: 'select', selected: false } as const;
  store().onNodesChange(new NodeChangeset<StudioNode>([select]));
  expect(store().saveState).toBe('saved');
  const move = { id, type: 'position', position: { x: 5, y: 5 } } as const;
  store().onNodesChange(new NodeChangeset<StudioNode>([move]));
  expect(store().saveState).toBe('dirty');
});
