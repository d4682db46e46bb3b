import '#renderer/ui/canvas/canvas.css';
import {
  type FinalConnectionState,
  type NodeTypes,
  Panel,
  ReactFlow,
  useReactFlow,
} from '@xyflow/react';
import type { DragEvent, MouseEvent as ReactMouseEvent } from 'react';
import { useKeptView } from '#renderer/ui/canvas/kept-view.ts';
import type { StudioEdge, StudioNode } from '../editor-store/canvas-graph.ts';
import { isValidConnection } from '../editor-store/ports.ts';
import { useStudioStore } from '../editor-store/store.ts';
import { NODE_VIEWS } from '../node-views.ts';
import { parseDragPayload, STUDIO_DRAG_TYPE } from './catalog.ts';
import { StudioEdgeLine } from './edge.tsx';
import type { QuickAddRequest } from './quick-add.tsx';
import { StudioToolbar } from './toolbar.tsx';

const NODE_TYPES = Object.fromEntries(
  Object.entries(NODE_VIEWS).map(([kind, { Card }]) => [kind, Card]),
) as unknown as NodeTypes;
const EDGE_TYPES = { studio: StudioEdgeLine };
const CONNECTION_LINE = { stroke: 'var(--color-foreground)', strokeWidth: 1.5 };

/** The pointer holds a new node at its caption. */
const DROP_OFFSET = 24;

/** The middle and the right button move the view with either tool. */
const OTHER_BUTTONS = [1, 2];

type StudioCanvasProps = { onQuickAdd: (request: QuickAddRequest) => void };

export function StudioCanvas({ onQuickAdd }: StudioCanvasProps) {
  const nodes = useStudioStore((state) => state.nodes);
  const edges = useStudioStore((state) => state.edges);
  const isPanning = useStudioStore(({ tool }) => tool === 'pan');
  const store = useStudioStore.getState();
  const { screenToFlowPosition } = useReactFlow();
  useKeptView();

  const drop = (event: DragEvent) => {
    event.preventDefault();
    const item = parseDragPayload(event.dataTransfer.getData(STUDIO_DRAG_TYPE));
    if (!item) return;
    const { x, y } = screenToFlowPosition({ x: event.clientX, y: event.clientY });
    const place = { x: x - DROP_OFFSET, y: y - DROP_OFFSET };
    store.addNode(item.kind, place, item.variant, { exact: true });
  };
  const openAt = ({ clientX: x, clientY: y }: MouseEvent | Touch, from?: QuickAddRequest['from']) =>
    onQuickAdd({ from, screen: { x, y }, flow: screenToFlowPosition({ x, y }) });
  const endConnection = (
    event: MouseEvent | TouchEvent,
    { toNode, toHandle }: FinalConnectionState,
  ) => {
    const from = useStudioStore.getState().connecting;
    store.setConnecting(null);
    const point = 'changedTouches' in event ? event.changedTouches[0] : event;
    if (from && point && !toNode && !toHandle) openAt(point, from);
  };
  const openOnCanvas = (event: ReactMouseEvent) => {
    const isEmpty = (event.target as Element).classList.contains('react-flow__pane');
    if (isEmpty) openAt(event.nativeEvent);
  };

  return (
    <ReactFlow<StudioNode, StudioEdge>
      aria-label="Studio file"
      // Cards grow with their results, and may reach under others.
      className="dark bg-window [&_.selected]:z-1!"
      nodes={nodes}
      edges={edges}
      nodeTypes={NODE_TYPES}
      edgeTypes={EDGE_TYPES}
      connectionLineStyle={CONNECTION_LINE}
      onNodesChange={store.onNodesChange}
      onEdgesChange={store.onEdgesChange}
      onConnect={store.onConnect}
      isValidConnection={(connection) => isValidConnection(connection, nodes, edges)}
      onConnectStart={(_, { nodeId, handleId, handleType }) => {
        if (nodeId && handleId && handleType) {
          store.setConnecting({ nodeId, handleId, handleType });
        }
      }}
      onConnectEnd={endConnection}
      onNodeDragStart={store.checkpoint}
      onSelectionDragStart={store.checkpoint}
      onDoubleClick={openOnCanvas}
      onKeyDownCapture={({ key, repeat, target }) => {
        const isMove = key.startsWith('Arrow') && !repeat;
        if (isMove && (target as Element).matches('.react-flow__node.selected')) store.checkpoint();
      }}
      onDragOver={allowDrop}
      onDrop={drop}
      onMoveEnd={(event, viewport) => {
        if (event) store.setViewport(viewport);
      }}
      defaultViewport={store.viewport}
      panOnDrag={isPanning || OTHER_BUTTONS}
      selectionOnDrag={!isPanning}
      nodesDraggable={!isPanning}
      panOnScroll
      zoomOnDoubleClick={false}
      // Otherwise selected connections lie over nodes.
      zIndexMode="manual"
      deleteKeyCode={null}
      minZoom={0.15}
      maxZoom={2.5}
      proOptions={{ hideAttribution: true }}
    >
      {nodes.length === 0 && (
        <Panel position="top-center" className="pointer-events-none top-1/3! text-center">
          <p className="font-medium">An empty canvas</p>
          <p className="text-muted">
            Double-click to add the first node, or pick one from the rail at the left.
          </p>
        </Panel>
      )}
      <Panel position="bottom-center">
        <StudioToolbar />
      </Panel>
    </ReactFlow>
  );
}

function allowDrop(event: DragEvent): void {
  event.preventDefault();
  event.dataTransfer.dropEffect = 'move';
}
