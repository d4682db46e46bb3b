/**
 * The one workflow that is edited here: its graph, its settings, and its latest run. It outlives the page,
 * and all but runs and undo steps outlives the application.
 */

import type { OnEdgesChange, OnNodesChange } from '@xyflow/react';
import { create } from 'zustand';
import { createJSONStorage, persist } from 'zustand/middleware';
import type { Workflow, WorkflowSettings } from '#common/api/workflows.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import type {
  BlockData,
  BlockKind,
  RunStatus,
  WorkflowBlock,
  WorkflowEdge,
  WorkflowGraph,
} from '#common/workflow-graph.ts';
import {
  type GraphHistory,
  redone,
  selectOnly,
  undone,
  withStep,
} from '#renderer/ui/canvas/history.ts';
import { executeWorkflowGraph, type WorkflowRunLog } from './graph-runner.ts';
import {
  createDefaultEdges,
  createDefaultNodes,
  defaultData,
  nextId,
  START_NODE_ID,
  shortId,
} from './new-blocks.ts';
import { runWorkflowAgent, runWorkflowMcpTool } from './steps.ts';

export type PanelTab = 'chat' | 'toolbar' | 'editor';

/** When and for which app the cloud runs the workflow. */
type DeployConfig = WorkflowSettings & {
  /** Of the cloud's copy, once there is one. */
  workflowId: string | null;
};

export const DEFAULT_DEPLOY_CONFIG: Readonly<DeployConfig> = {
  workflowId: null,
  status: 'draft',
  appId: '',
  scheduleCrons: [],
  timezone: ownTimeZone(),
  triggerSignalKinds: [],
  proposeMissionOnSuccess: false,
  emitSignalOnComplete: true,
};

export type LogEntry = WorkflowRunLog & { id: string; createdAt: number };

export type RunOutput = { nodeId: string | null; title: string; value: unknown };

type Connection = {
  source: string | null;
  target: string | null;
  sourceHandle?: string | null;
  targetHandle?: string | null;
};

type Saved = WorkflowGraph & {
  name: string;
  selectedNodeId: string | null;
  panelTab: PanelTab;
  terminalOpen: boolean;
  /** In pixels. */
  terminalHeight: number;
  deploy: DeployConfig;
};

type WorkflowState = Saved &
  GraphHistory<WorkflowBlock, WorkflowEdge> & {
    logs: LogEntry[];
    output: RunOutput | null;
    isRunning: boolean;
  };

type WorkflowActions = {
  setName: (name: string) => void;
  setPanelTab: (panelTab: PanelTab) => void;
  setTerminalOpen: (terminalOpen: boolean) => void;
  setTerminalHeight: (height: number) => void;
  setDeploy: (changes: Partial<DeployConfig>) => void;
  onNodesChange: OnNodesChange<WorkflowBlock>;
  onEdgesChange: OnEdgesChange<WorkflowEdge>;
  onConnect: (connection: Connection) => void;
  selectNode: (id: string | null) => void;
  /** Answers the new block's id, or that of the Start block, of which there is only one. */
  addBlock: (kind: BlockKind, position: WorkflowBlock['position']) => string;
  updateNodeData: (id: string, changes: Partial<BlockData>) => void;
  duplicateNode: (id: string) => void;
  deleteNode: (id: string) => void;
  reset: () => void;
  /** One from the cloud, in place of the one that is there. */
  open: (workflow: Workflow) => void;
  undo: () => void;
  redo: () => void;
  clearLogs: () => void;
  stop: () => void;
  /** From the Start block, or from the one that is named. */
  run: (fromNodeId?: string) => Promise<void>;
};

const DEFAULT_WORKFLOW_NAME = 'List my apps';
const MIN_TERMINAL_HEIGHT = 140;
const MAX_TERMINAL_HEIGHT = 480;

const withStatus = (block: WorkflowBlock, runStatus: RunStatus): WorkflowBlock => ({
  ...block,
  data: { ...block.data, runStatus },
});

const resetRunStatus = (nodes: WorkflowBlock[]) => nodes.map((block) => withStatus(block, 'idle'));

/** A run that was stopped, or followed by another, finds a later number here and keeps silent. */
let runGeneration = 0;

export const useWorkflowStore = create<WorkflowState & WorkflowActions>()(
  persist(
    (set, get) => ({
      name: DEFAULT_WORKFLOW_NAME,
      nodes: createDefaultNodes(),
      edges: createDefaultEdges(),
      selectedNodeId: START_NODE_ID,
      panelTab: 'editor',
      terminalOpen: true,
      terminalHeight: 220,
      deploy: structuredClone(DEFAULT_DEPLOY_CONFIG),
      logs: [],
      output: null,
      isRunning: false,
      past: [],
      future: [],

      setName: (name) => set({ name }),
      setPanelTab: (panelTab) => set({ panelTab }),
      setTerminalOpen: (terminalOpen) => set({ terminalOpen }),
      setTerminalHeight: (height) =>
        set({
          terminalHeight: Math.min(Math.max(height, MIN_TERMINAL_HEIGHT), MAX_TERMINAL_HEIGHT),
        }),
      setDeploy: (changes) => set(({ deploy }) => ({ deploy: { ...deploy, ...changes } })),

      onNodesChange: (changes) =>
        set((state) => {
          const nodes = changes.applyTo(state.nodes);
          const selected = nodes.find((block) => block.selected);
          return { nodes, selectedNodeId: selected?.id ?? state.selectedNodeId };
        }),
      onEdgesChange: (changes) => set(({ edges }) => ({ edges: changes.applyTo(edges) })),

      onConnect: ({ source, target, sourceHandle, targetHandle }) => {
        if (!source || !target || source === target) return;
        set((state) => {
          const from = state.nodes.find((block) => block.id === source);
          const edge: WorkflowEdge = {
            id: `e-${source}-${target}-${shortId(6)}`,
            source,
            target,
            sourceHandle: sourceHandle ?? 'source',
            targetHandle: targetHandle ?? 'target',
            type: 'workflowEdge',
            ...(from?.data.kind === 'condition' && { label: String(sourceHandle !== 'false') }),
          };
          return { ...withStep(state), edges: [...state.edges, edge] };
        });
      },

      selectNode: (id) =>
        set(({ nodes, panelTab }) => ({
          selectedNodeId: id,
          nodes: selectOnly(nodes, [id]),
          panelTab: id ? 'editor' : panelTab,
        })),

      addBlock: (kind, position) => {
        const start = get().nodes.find((block) => block.data.kind === 'start');
        if (kind === 'start' && start) {
          get().selectNode(start.id);
          return start.id;
        }
        const id = nextId(kind);
        set((state) => {
          const { nodes, edges, selectedNodeId: from } = state;
          const block: WorkflowBlock = {
            id,
            type: 'workflowBlock',
            position,
            selected: true,
            data: defaultData(kind),
          };
          // Undo may have taken the selected block away.
          const isLinked = kind !== 'start' && nodes.some((one) => one.id === from);
          const edge: WorkflowEdge = {
            id: `e-${from}-${id}`,
            source: String(from),
            target: id,
            sourceHandle: 'source',
            targetHandle: 'target',
            type: 'workflowEdge',
          };
          return {
            ...withStep(state),
            nodes: [...selectOnly(nodes, []), block],
            edges: isLinked ? [...edges, edge] : edges,
            selectedNodeId: id,
            panelTab: 'editor',
          };
        });
        return id;
      },

      updateNodeData: (id, changes) =>
        set(({ nodes }) => ({
          nodes: nodes.map((block) =>
            block.id === id ? { ...block, data: { ...block.data, ...changes } } : block,
          ),
        })),

      duplicateNode: (id) =>
        set((state) => {
          const original = state.nodes.find((block) => block.id === id);
          if (!original || original.data.kind === 'start') return {};
          const { x, y } = original.position;
          const copy: WorkflowBlock = {
            ...structuredClone(original),
            id: nextId(original.data.kind),
            position: { x: x + 48, y: y + 48 },
            selected: true,
          };
          return {
            ...withStep(state),
            nodes: [...selectOnly(state.nodes, []), copy],
            selectedNodeId: copy.id,
          };
        }),

      deleteNode: (id) =>
        set((state) => {
          const block = state.nodes.find((one) => one.id === id);
          if (!block || block.data.kind === 'start') return {};
          return {
            ...withStep(state),
            nodes: state.nodes.filter((one) => one !== block),
            edges: state.edges.filter(({ source, target }) => source !== id && target !== id),
            selectedNodeId: state.selectedNodeId === id ? START_NODE_ID : state.selectedNodeId,
          };
        }),

      reset: () =>
        set((state) => ({
          ...withStep(state),
          name: DEFAULT_WORKFLOW_NAME,
          nodes: createDefaultNodes(),
          edges: createDefaultEdges(),
          selectedNodeId: START_NODE_ID,
          logs: [],
          output: null,
          deploy: structuredClone(DEFAULT_DEPLOY_CONFIG),
        })),

      open: ({ id: workflowId, name, graph, ...workflow }) => {
        get().stop();
        const { status, appId, scheduleCrons, timezone, triggerSignalKinds } = workflow;
        const { proposeMissionOnSuccess, emitSignalOnComplete } = workflow;
        set({
          name,
          nodes: selectOnly(resetRunStatus(graph.nodes), [START_NODE_ID]),
          edges: graph.edges,
          selectedNodeId: START_NODE_ID,
          ...{ logs: [], output: null, past: [], future: [] },
          deploy: {
            ...{ workflowId, status, appId, scheduleCrons, timezone, triggerSignalKinds },
            ...{ proposeMissionOnSuccess, emitSignalOnComplete },
          },
        });
      },

      undo: () => set(undone),
      redo: () => set(redone),

      clearLogs: () => set({ logs: [], output: null }),

      stop: () => {
        runGeneration += 1;
        set(({ nodes }) => ({ isRunning: false, nodes: resetRunStatus(nodes) }));
      },

      run: async (fromNodeId) => {
        if (get().isRunning) return;
        runGeneration += 1;
        const generation = runGeneration;
        const isStale = () => runGeneration !== generation;
        const { edges } = get();
        const nodes = resetRunStatus(get().nodes);
        set({ nodes, isRunning: true, terminalOpen: true, logs: [], output: null });
        const { lastNodeId, lastOutput } = await executeWorkflowGraph({
          nodes,
          edges,
          fromNodeId,
          hooks: {
            shouldAbort: isStale,
            onStatus: (id, status) => {
              if (isStale()) return;
              set((state) => ({
                nodes: state.nodes.map((block) =>
                  block.id === id ? withStatus(block, status) : block,
                ),
              }));
            },
            onLog: (entry) => {
              if (isStale()) return;
              const written = { ...entry, id: crypto.randomUUID(), createdAt: Date.now() };
              set(({ logs }) => ({ logs: [...logs, written] }));
            },
            executeMcp: runWorkflowMcpTool,
            executeAgent: runWorkflowAgent,
          },
        });
        if (isStale()) return;
        set((state) => {
          const last = state.nodes.find((block) => block.id === lastNodeId);
          const title = last?.data.label ?? 'Output';
          return { isRunning: false, output: { nodeId: lastNodeId, title, value: lastOutput } };
        });
      },
    }),
    {
      name: 'orvanta:cofounder-workflow:v2',
      storage: createJSONStorage(() => localStorage),
      // The page loads it whenever it is shown.
      skipHydration: true,
      partialize: (state): Saved => ({
        name: state.name,
        nodes: selectOnly(resetRunStatus(state.nodes), []),
        edges: state.edges,
        selectedNodeId: state.selectedNodeId,
        panelTab: state.panelTab,
        terminalOpen: state.terminalOpen,
        terminalHeight: state.terminalHeight,
        deploy: state.deploy,
      }),
    },
  ),
);
