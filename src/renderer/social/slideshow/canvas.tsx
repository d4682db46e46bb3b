/** The slides as a chain of cards. */

import { formatPercent } from '#renderer/ui/formatters.ts';
import '#renderer/ui/canvas/canvas.css';
import {
  Background,
  type Edge,
  Handle,
  type Node,
  type NodeProps,
  Panel,
  Position,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  useViewport,
} from '@xyflow/react';
import {
  Hand,
  ImageIcon,
  ImagePlus,
  Maximize,
  MousePointer2,
  Type,
  ZoomIn,
  ZoomOut,
} from 'lucide-react';
import { useEffect, useRef } from 'react';
import { pageAddressOf } from '#bridge/media.ts';
import { counted } from '#common/counted.ts';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { CanvasToolbar, ToolSeparator } from '#renderer/ui/canvas/toolbar.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { SlideshowVisualOverlay } from './overlay.tsx';
import {
  type CanvasPoint,
  getDefaultSlidePosition,
  type Slideshow,
  type SlideshowSlide,
} from './slides.ts';

export type EditorTool = 'select' | 'pan';

const CARD = { width: 196, height: 380 };
const FIT_VIEW = { padding: '15%', maxZoom: 1.05 } as const;
const NODE_TYPES = { slideshowSlide: SlideshowSlideNode };

type SlideData = { url: string; slide: SlideshowSlide; index: number; total: number };
type SlideNode = Node<SlideData, 'slideshowSlide'>;

type CanvasChromeProps = {
  slideshow: Slideshow;
  selectedIndex: number;
  positions: Readonly<Record<string, CanvasPoint>>;
  activeTool: EditorTool;
  onToolChange: (tool: EditorTool) => void;
  onSelectIndex: (index: number) => void;
  onMoveCard: (itemId: string, position: CanvasPoint) => void;
  onAddSlide: () => void;
  /** Goes to the slide's heading. */
  onFocusText: () => void;
};

export const CanvasChrome = (props: CanvasChromeProps) => (
  <ReactFlowProvider>
    <SlideCanvas {...props} />
  </ReactFlowProvider>
);

function SlideCanvas({
  slideshow,
  selectedIndex,
  positions,
  activeTool,
  onToolChange,
  onSelectIndex,
  onMoveCard,
  onAddSlide,
  onFocusText,
}: CanvasChromeProps) {
  const { nodes, edges } = buildGraph(slideshow, selectedIndex, positions);
  const isPanning = activeTool === 'pan';
  useNewSlideShown(nodes);
  return (
    <ReactFlow<SlideNode>
      aria-label="Slides"
      className={cx('dark min-h-0 flex-1 bg-window', isPanning && 'cursor-grab')}
      nodes={nodes}
      edges={edges}
      nodeTypes={NODE_TYPES}
      onNodeClick={(_, { data }) => onSelectIndex(data.index)}
      onNodesChange={(changes) => {
        for (const change of changes) {
          if (change.type === 'position' && change.position) onMoveCard(change.id, change.position);
        }
      }}
      nodesDraggable={!isPanning}
      nodesConnectable={false}
      panOnDrag={isPanning ? [0, 1, 2] : [1, 2]}
      selectionOnDrag={false}
      deleteKeyCode={null}
      minZoom={0.12}
      maxZoom={1.75}
      fitView
      fitViewOptions={FIT_VIEW}
      proOptions={{ hideAttribution: true }}
    >
      <Background gap={20} size={1} color="var(--color-strong)" bgColor="transparent" />
      <Panel position="center-left">
        <CanvasToolbar isVertical>
          <IconButton
            size="icon-sm"
            icon={MousePointer2}
            label="Select"
            pressed={!isPanning}
            onClick={() => onToolChange('select')}
          />
          <IconButton
            size="icon-sm"
            icon={Hand}
            label="Move the canvas"
            pressed={isPanning}
            onClick={() => onToolChange('pan')}
          />
          <IconButton size="icon-sm" icon={Type} label="Edit text" onClick={onFocusText} />
          <IconButton size="icon-sm" icon={ImagePlus} label="Add image" onClick={onAddSlide} />
        </CanvasToolbar>
      </Panel>
      <Panel position="bottom-center">
        <ZoomControls count={slideshow.items.length} />
      </Panel>
    </ReactFlow>
  );
}

/** A new slide lies behind the last one, where the window may have ended. */
function useNewSlideShown(nodes: readonly SlideNode[]): void {
  const { setCenter, getZoom } = useReactFlow();
  const count = useRef(nodes.length);
  useEffect(() => {
    const isNew = nodes.length > count.current;
    count.current = nodes.length;
    const place = nodes.find(({ selected }) => selected)?.position;
    if (!isNew || !place) return;
    const middle = { x: place.x + CARD.width / 2, y: place.y + CARD.height / 2 };
    void setCenter(middle.x, middle.y, { zoom: getZoom(), duration: 200 });
  }, [nodes, setCenter, getZoom]);
}

function buildGraph(
  { items, slides }: Slideshow,
  selectedIndex: number,
  positions: Readonly<Record<string, CanvasPoint>>,
): { nodes: SlideNode[]; edges: Edge[] } {
  const nodes = items.flatMap(({ id, url }, index): SlideNode[] => {
    const slide = slides[index];
    if (!slide) return [];
    return [
      {
        id,
        type: 'slideshowSlide',
        position: positions[id] ?? getDefaultSlidePosition(index),
        selected: index === selectedIndex,
        data: { url, slide, index, total: items.length },
        measured: CARD,
      },
    ];
  });
  const edges = nodes.slice(1).map(({ id: target }, index) => {
    const source = nodes[index]?.id ?? '';
    return { id: `${source}->${target}`, source, target, type: 'smoothstep', deletable: false };
  });
  return { nodes, edges };
}

function SlideshowSlideNode({ data, selected }: NodeProps<SlideNode>) {
  const { url, slide, index, total } = data;
  const title = slide.heading.trim() || `Slide ${index + 1}`;
  const handle = cx(
    'size-2 rounded-full border border-window bg-strong group-hover:opacity-100',
    !selected && 'opacity-0',
  );
  return (
    <article
      aria-label={title}
      style={CARD}
      className={cx(
        'group flex flex-col overflow-hidden rounded-panel bg-card outline transition-colors',
        selected ? 'outline-2 outline-primary' : 'outline-border hover:outline-strong',
      )}
    >
      <Handle type="target" position={Position.Left} className={handle} />
      <header className="flex h-8 shrink-0 items-center gap-1.5 px-2 text-label">
        <ImageIcon aria-hidden className="size-3.5 shrink-0 text-muted" />
        <span title={title} className="min-w-0 flex-1 truncate">
          {title}
        </span>
        <span className="text-caption text-muted tabular-nums">
          {index + 1}/{total}
        </span>
      </header>
      <div className="relative flex-1">
        <img
          src={pageAddressOf(url)}
          crossOrigin="anonymous"
          alt=""
          draggable={false}
          className="size-full object-cover"
        />
        <SlideshowVisualOverlay slide={slide} index={index} total={total} width={CARD.width * 2} />
      </div>
      <Handle type="source" position={Position.Right} className={handle} />
    </article>
  );
}

function ZoomControls({ count }: { count: number }) {
  const { zoomIn, zoomOut, fitView } = useReactFlow();
  const { zoom } = useViewport();
  return (
    <CanvasToolbar>
      <IconButton
        size="icon-sm"
        icon={ZoomOut}
        label="Zoom out"
        onClick={() => void zoomOut({ duration: 150 })}
      />
      <span className="w-10 text-center text-caption text-muted tabular-nums">
        {formatPercent(zoom, 0)}
      </span>
      <IconButton
        size="icon-sm"
        icon={ZoomIn}
        label="Zoom in"
        onClick={() => void zoomIn({ duration: 150 })}
      />
      <ToolSeparator />
      <IconButton
        size="icon-sm"
        icon={Maximize}
        label="Fit view"
        onClick={() => void fitView({ ...FIT_VIEW, duration: 200 })}
      />
      <ToolSeparator />
      <span className="px-2 text-caption text-muted tabular-nums">{counted(count, 'slide')}</span>
    </CanvasToolbar>
  );
}
