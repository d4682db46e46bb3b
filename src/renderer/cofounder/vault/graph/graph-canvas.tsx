import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import ForceGraph, { type ForceGraphMethods } from 'react-force-graph-2d';
import type { VaultGraph, VaultLink, VaultNode } from './build-graph.ts';
import { drawLabels, drawNode, paintPressArea } from './draw.ts';
import { gravity, repulsion } from './forces.ts';

const FIT = { durationMs: 400, margin: 56 };
const FORCES = {
  causalDistance: 120,
  distance: 110,
  linkStrength: 0.28,
  /** Apps have no link with each other: without an end to it the charge drives them far apart. */
  charge: { strength: 320, reach: 400 },
  gravity: 0.05,
};

/**
 * How often the forces work: before the first picture, while nothing else goes on, and then picture by picture.
 * Many nodes take their time, and have found their places sooner.
 */
const ticksFor = ({ nodes }: VaultGraph) =>
  nodes.length > 500
    ? { warmupTicks: 25, cooldownTicks: 100 }
    : { warmupTicks: 120, cooldownTicks: 280 };

const isCausal = ({ kind }: Partial<VaultLink>) => kind === 'causal';

/** The view takes a label for markup, and facts come from web pages too. */
const escaped = ({ label }: Pick<VaultNode, 'label'>) =>
  label.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);

export type GraphCanvasProps = {
  data: VaultGraph;
  selectedId: string | null;
  onNodeClick: (node: VaultNode) => void;
};

/** Drawn once its size is known: another size would mean two new canvases. */
export function GraphCanvas(props: GraphCanvasProps) {
  const [frame, size] = useSize();
  return (
    <div ref={frame} className="absolute inset-0 overflow-hidden">
      {size && <ForceView {...props} size={size} />}
    </div>
  );
}

type Size = { width: number; height: number };

function ForceView({ data, selectedId, onNodeClick, size }: GraphCanvasProps & { size: Size }) {
  const view = useRef<ForceGraphMethods<VaultNode, VaultLink> | undefined>(undefined);
  const icons = useIcons(data.nodes, () => {
    // Draws what is there once more.
    view.current?.zoom(view.current.zoom(), 0);
  });
  /** At once, and again when the forces have come to rest: then the user's own view stays. */
  const fitted = useRef<'not' | 'at once' | 'at rest'>('not');
  useLayoutEffect(() => {
    if (!data) return;
    fitted.current = 'not';
    const link = view.current?.d3Force('link');
    link?.distance?.((one: VaultLink) => (isCausal(one) ? FORCES.causalDistance : FORCES.distance));
    link?.strength?.(FORCES.linkStrength);
    view.current?.d3Force('charge', repulsion(FORCES.charge));
    view.current?.d3Force('gravity', gravity(FORCES.gravity));
  }, [data]);
  return (
    <ForceGraph<VaultNode, VaultLink>
      ref={view}
      {...size}
      graphData={data}
      backgroundColor="transparent"
      {...ticksFor(data)}
      onEngineTick={() => {
        if (fitted.current !== 'not') return;
        fitted.current = 'at once';
        view.current?.zoomToFit(0, FIT.margin);
      }}
      onEngineStop={() => {
        if (fitted.current === 'at rest') return;
        fitted.current = 'at rest';
        view.current?.zoomToFit(FIT.durationMs, FIT.margin);
      }}
      nodeLabel={escaped}
      nodeCanvasObject={(node, context, scale) =>
        drawNode(
          context,
          node,
          { scale, selected: node.id === selectedId },
          icons.get(node.iconUrl ?? ''),
        )
      }
      onRenderFramePost={(context, scale) => {
        // Before the forces have worked nobody could read them, and a thousand take their time.
        if (fitted.current !== 'not') drawLabels(context, data.nodes, scale, selectedId);
      }}
      nodePointerAreaPaint={(node, colour, context) => paintPressArea(context, node, colour)}
      onNodeClick={onNodeClick}
      linkColor={(link) => (isCausal(link) ? 'rgba(167,139,250,0.5)' : 'rgba(100,116,139,0.6)')}
      linkWidth={(link) => (isCausal(link) ? 1.1 : 0.8)}
      linkDirectionalParticles={(link) => (isCausal(link) ? 2 : 0)}
      linkDirectionalParticleWidth={1.4}
      linkDirectionalParticleSpeed={0.006}
      linkDirectionalParticleColor={() => 'rgba(167,139,250,0.85)'}
    />
  );
}

function useSize() {
  const frame = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<Size | null>(null);
  useLayoutEffect(() => {
    const element = frame.current;
    if (!element) return undefined;
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [frame, size] as const;
}

/** By address. One that fails is kept too, so that nobody asks for it again. */
function useIcons(nodes: readonly VaultNode[], onLoad: () => void) {
  const [icons] = useState(() => new Map<string, HTMLImageElement>());
  const repaint = useRef(onLoad);
  const load = useCallback(
    (address: string, isWanted: () => boolean) => {
      const image = new Image();
      image.crossOrigin = 'anonymous';
      const keep = () => {
        if (!isWanted()) return;
        icons.set(address, image);
        repaint.current();
      };
      image.onload = keep;
      image.onerror = keep;
      image.src = address;
    },
    [icons],
  );
  useEffect(() => {
    let isCurrent = true;
    const addresses = new Set(nodes.flatMap(({ iconUrl }) => iconUrl ?? []));
    for (const address of addresses) {
      if (!icons.has(address)) load(address, () => isCurrent);
    }
    return () => {
      isCurrent = false;
    };
  }, [nodes, icons, load]);
  return icons;
}
