/**
 * The one studio file that is edited here. What the user changes is stored by itself a moment later; what
 * runs make of it comes from the engine.
 */

import type { OnEdgesChange, OnNodesChange, Viewport } from '@xyflow/react';
import { create } from 'zustand';
import { errorMessage } from '#common/error-message.ts';
import type { StudioGraph, StudioNodeKind } from '#common/studio-graph.ts';
import type {
  PersonaSummary,
  PublicNodeResult,
  PublicStudioFile,
  UploadEntry,
} from '#common/ugc.ts';
import {
  type GraphHistory,
  redone,
  selectOnly,
  undone,
  withStep,
} from '#renderer/ui/canvas/history.ts';
import { createPause } from '#renderer/ui/pause.ts';
import type { NodeData } from '../node-data.ts';
import { NODE_SPECS } from '../node-specs.ts';
import {
  firstView,
  flowToGraph,
  graphToFlow,
  type StudioEdge,
  type StudioNode,
} from './canvas-graph.ts';
import { type EdgeEnds, isValidConnection } from './ports.ts';

export type SaveState = 'saved' | 'dirty' | 'saving' | 'error';

/** The end from which a connection is being dragged. */
export type DraggedHandle = { nodeId: string; handleId: string; handleType: 'source' | 'target' };

type SaveGraph = (graph: StudioGraph) => Promise<unknown>;

type StudioState = GraphHistory<StudioNode, StudioEdge> & {
  /** Nothing is stored without one. */
  fileId: string | null;
  saveGraph: SaveGraph;
  nodes: StudioNode[];
  edges: StudioEdge[];
  viewport?: Viewport;
  results: Readonly<Record<string, PublicNodeResult>>;
  personas: Readonly<Record<string, PersonaSummary>>;
  uploads: Readonly<Record<string, UploadEntry>>;
  saveState: SaveState;
  /** Why the latest save failed, if it did. */
  saveError: string | null;
  tool: 'select' | 'pan';
  connecting: DraggedHandle | null;
};

type StudioActions = {
  /** Begins with the file; what of another one wasn't stored yet is dropped. */
  load: (file: PublicStudioFile, saveGraph: SaveGraph) => void;
  /** Takes over what runs have made; the graph stays the user's. */
  syncServer: (file: PublicStudioFile) => void;
  rememberUpload: (upload: UploadEntry) => void;
  setTool: (tool: StudioState['tool']) => void;
  setConnecting: (connecting: DraggedHandle | null) => void;
  setViewport: (viewport: Viewport) => void;
  onNodesChange: OnNodesChange<StudioNode>;
  onEdgesChange: OnEdgesChange<StudioEdge>;
  onConnect: (connection: EdgeEnds) => void;
  /** Before a change that records no step of its own and is to be undone. */
  checkpoint: () => void;
  /** Answers the new node's id. Unless the place is exact, the node looks for a free one below it. */
  addNode: (
    kind: StudioNodeKind,
    position: StudioNode['position'],
    variant?: string,
    options?: { exact?: boolean },
  ) => string;
  updateNodeData: (id: string, changes: object) => void;
  duplicateNode: (id: string) => void;
  deleteNodes: (ids: readonly string[]) => void;
  selectOnly: (id: string) => void;
  selectIds: (ids: readonly string[]) => void;
  undo: () => void;
  redo: () => void;
  /** Done once all is stored; fails when it can't be. */
  flush: () => Promise<void>;
};

export const AUTOSAVE_MS = 800;

const NODE_SPACE = { x: 280, y: 200 };
const STEP_DOWN = 240;
const MAX_STEPS_DOWN = 12;
const COPY_OFFSET = 48;

const nextId = (kind: StudioNodeKind): string => `${kind}-${crypto.randomUUID().slice(0, 8)}`;

const nodeDefaults = (kind: StudioNodeKind, variant?: string): NodeData => ({
  ...NODE_SPECS[kind].defaults(variant),
});

type Place = StudioNode['position'];

const isTaken = (nodes: readonly StudioNode[], { x, y }: Place): boolean =>
  nodes.some(
    ({ position }) =>
      Math.abs(position.x - x) < NODE_SPACE.x && Math.abs(position.y - y) < NODE_SPACE.y,
  );

function freePlace(nodes: readonly StudioNode[], wanted: Place): Place {
  let place = wanted;
  for (let step = 0; step < MAX_STEPS_DOWN && isTaken(nodes, place); step += 1) {
    place = { ...place, y: place.y + STEP_DOWN };
  }
  return place;
}

/** Selections and measured sizes aren't stored. */
const STORED_CHANGES = ['position', 'add', 'remove', 'replace', 'data'] as const;

const pause = createPause(AUTOSAVE_MS);

/** Saves wait for each other, so that the latest graph is what stays. */
let saving: Promise<void> | null = null;

export const useStudioStore = create<StudioState & StudioActions>()((set, get) => {
  const save = (): Promise<void> => {
    pause.cancel();
    const { fileId, nodes, edges, viewport, saveGraph } = get();
    if (!fileId) return Promise.resolve();
    const report = (saveState: SaveState, saveError: string | null = null) => {
      if (get().fileId === fileId) set({ saveState, saveError });
    };
    const store = async () => {
      report('saving');
      try {
        await saveGraph(flowToGraph(nodes, edges, viewport));
        report(pause.isWaiting() ? 'dirty' : 'saved');
      } catch (error) {
        report('error', errorMessage(error));
        throw error;
      }
    };
    const mine = (saving ?? Promise.resolve()).then(store, store);
    saving = mine;
    const forget = () => {
      if (saving === mine) saving = null;
    };
    mine.then(forget, forget);
    return mine;
  };

  const scheduleSave = () => {
    if (!get().fileId) return;
    set({ saveState: 'dirty', saveError: null });
    // The top bar shows that it failed.
    pause.after(() => save().catch((error) => console.warn('The graph was not saved:', error)));
  };

  const change = (changes: (state: StudioState) => Partial<StudioState>) => {
    set(changes);
    scheduleSave();
  };

  const append = (node: StudioNode) =>
    change((state) => ({
      ...withStep(state),
      nodes: [...selectOnly(state.nodes, []), node],
    }));

  return {
    fileId: null,
    saveGraph: async () => undefined,
    nodes: [],
    edges: [],
    results: {},
    personas: {},
    uploads: {},
    saveState: 'saved',
    saveError: null,
    tool: 'select',
    connecting: null,
    past: [],
    future: [],

    load: (file, saveGraph) => {
      pause.cancel();
      set({
        ...graphToFlow(file.graph),
        fileId: file.id,
        saveGraph,
        viewport: file.graph.viewport ?? firstView(file.graph),
        results: file.nodeResults,
        personas: file.personas,
        uploads: file.uploads,
        saveState: 'saved',
        saveError: null,
        past: [],
        future: [],
      });
    },
    syncServer: ({ nodeResults, personas, uploads }) =>
      set((state) => ({
        results: nodeResults,
        personas,
        uploads: { ...state.uploads, ...uploads },
      })),
    rememberUpload: (upload) =>
      set(({ uploads }) => ({ uploads: { ...uploads, [upload.assetId]: upload } })),
    setTool: (tool) => set({ tool }),
    setConnecting: (connecting) => set({ connecting }),
    setViewport: (viewport) => change(() => ({ viewport })),

    onNodesChange: (changes) => {
      set(({ nodes }) => ({ nodes: changes.applyTo(nodes) }));
      if (STORED_CHANGES.some((type) => changes.getByType(type).length > 0)) scheduleSave();
    },
    onEdgesChange: (changes) => {
      const isRemoval = changes.getByType('remove').length > 0;
      set((state) => ({
        ...(isRemoval && withStep(state)),
        edges: changes.applyTo(state.edges),
      }));
      if (isRemoval) scheduleSave();
    },
    onConnect: (connection) => {
      const { nodes, edges } = get();
      if (!isValidConnection(connection, nodes, edges)) return;
      const { source, sourceHandle, target, targetHandle } = connection;
      const edge: StudioEdge = {
        id: `e-${source}-${sourceHandle}-${target}-${targetHandle}`,
        source: source ?? '',
        sourceHandle,
        target: target ?? '',
        targetHandle,
        type: 'studio',
      };
      change((state) => ({ ...withStep(state), edges: [...state.edges, edge] }));
    },
    checkpoint: () => set(withStep),

    addNode: (kind, wanted, variant, { exact = false } = {}) => {
      const id = nextId(kind);
      append({
        id,
        type: kind,
        position: exact ? wanted : freePlace(get().nodes, wanted),
        selected: true,
        data: nodeDefaults(kind, variant),
      });
      return id;
    },
    updateNodeData: (id, changes) =>
      change(({ nodes }) => ({
        nodes: nodes.map((node) =>
          node.id === id ? { ...node, data: { ...node.data, ...changes } } : node,
        ),
      })),
    duplicateNode: (id) => {
      const original = get().nodes.find((node) => node.id === id);
      if (!original) return;
      const { x, y } = original.position;
      append({
        ...structuredClone(original),
        id: nextId(original.type),
        position: { x: x + COPY_OFFSET, y: y + COPY_OFFSET },
        selected: true,
      });
    },
    deleteNodes: (ids) => {
      if (ids.length === 0) return;
      change((state) => ({
        ...withStep(state),
        nodes: state.nodes.filter(({ id }) => !ids.includes(id)),
        edges: state.edges.filter(
          ({ source, target }) => !ids.includes(source) && !ids.includes(target),
        ),
      }));
    },

    selectOnly: (id) => set(({ nodes }) => ({ nodes: selectOnly(nodes, [id]) })),
    selectIds: (ids) => set(({ nodes }) => ({ nodes: selectOnly(nodes, ids) })),

    undo: () => {
      if (get().past.length > 0) change(undone);
    },
    redo: () => {
      if (get().future.length > 0) change(redone);
    },

    flush: async () => {
      if (pause.isWaiting() || get().saveState === 'error') return save();
      await saving;
    },
  };
});

/** The latest edit of a field, and the steps as it left them. */
let latest: { field: string; past: StudioState['past'] } | null = null;

/** Changes a node's settings for the user: all that they do in one field is one step to undo. */
export function editNode(id: string, changes: object): void {
  const { checkpoint, updateNodeData } = useStudioStore.getState();
  const field = [id, ...Object.keys(changes)].join(' ');
  if (latest?.field !== field || latest.past !== useStudioStore.getState().past) checkpoint();
  latest = { field, past: useStudioStore.getState().past };
  updateNodeData(id, changes);
}
