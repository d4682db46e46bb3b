import '#renderer/ui/canvas/canvas.css';
import { Panel, ReactFlow, ReactFlowProvider, useReactFlow } from '@xyflow/react';
import type { DragEvent } from 'react';
import type { BlockKind, WorkflowBlock, WorkflowEdge } from '#common/workflow-graph.ts';
import { useKeptView } from '#renderer/ui/canvas/kept-view.ts';
import { BLOCKS, DRAGGED_KIND } from '../blocks.ts';
import { useWorkflowStore } from '../store.ts';
import { WorkflowBlockNode } from './block-node.tsx';
import { FIT_VIEW, WorkflowControls } from './controls.tsx';
import { WorkflowEdgeLine } from './edge-line.tsx';

const NODE_TYPES = { workflowBlock: WorkflowBlockNode };
const EDGE_TYPES = { workflowEdge: WorkflowEdgeLine };
const NEW_EDGES = { type: 'workflowEdge' };
const CONNECTION_LINE = { stroke: 'var(--color-foreground)', strokeWidth: 1.5 };

export const WorkflowCanvas = () => (
  <ReactFlowProvider>
    <WorkflowCanvasInner />
  </ReactFlowProvider>
);

function WorkflowCanvasInner() {
  const nodes = useWorkflowStore((state) => state.nodes);
  const edges = useWorkflowStore((state) => state.edges);
  const { onNodesChange, onEdgesChange, onConnect, selectNode, addBlock } =
    useWorkflowStore.getState();
  const { screenToFlowPosition } = useReactFlow();
  const isKept = useKeptView();
  const drop = (event: DragEvent) => {
    event.preventDefault();
    const kind = event.dataTransfer.getData(DRAGGED_KIND);
    if (!isKind(kind)) return;
    const { x, y } = screenToFlowPosition({ x: event.clientX, y: event.clientY });
    // The pointer holds the block in the middle of its upper edge.
    addBlock(kind, { x: x - 125, y: y - 40 });
  };
  return (
    <ReactFlow<WorkflowBlock, WorkflowEdge>
      aria-label="Workflow"
      className="dark min-h-0 flex-1 bg-window"
      nodes={nodes}
      edges={edges}
      nodeTypes={NODE_TYPES}
      edgeTypes={EDGE_TYPES}
      defaultEdgeOptions={NEW_EDGES}
      connectionLineStyle={CONNECTION_LINE}
      onNodesChange={onNodesChange}
      onEdgesChange={onEdgesChange}
      onConnect={onConnect}
      onNodeClick={(_, block) => selectNode(block.id)}
      onPaneClick={() => selectNode(null)}
      onDragOver={allowDrop}
      onDrop={drop}
      deleteKeyCode={null}
      fitView={!isKept}
      fitViewOptions={FIT_VIEW}
      minZoom={0.35}
      maxZoom={1.4}
      proOptions={{ hideAttribution: true }}
    >
      <Panel position="bottom-left">
        <WorkflowControls />
      </Panel>
    </ReactFlow>
  );
}

const isKind = (text: string): text is BlockKind => BLOCKS.some(({ kind }) => kind === text);

function allowDrop(event: DragEvent): void {
  event.preventDefault();
  event.dataTransfer.dropEffect = 'move';
}
