/** Draws the nodes. Strokes and labels keep their size on the screen whatever the zoom. */

import type { VaultNode } from './build-graph.ts';

const NODE_REL_SIZE = 4;
const BOX_SHAPE = 1.5;

const SELECTED = '#f8fafc';
const FILL_ALPHA = '14';

const isAnchor = ({ kind }: VaultNode) => kind === 'app' || kind === 'global';

const appNodeRadius = (val: number) => Math.sqrt(val) * NODE_REL_SIZE;

/** Smaller than an app: the global node, then episodes, facts, and facts that wait. */
function rectNodeSize(val: number) {
  const height = Math.sqrt(val) * NODE_REL_SIZE;
  return { width: height * BOX_SHAPE, height };
}

type Context = CanvasRenderingContext2D;
type Look = { scale: number; selected: boolean };

export function drawNode(
  context: Context,
  node: VaultNode,
  look: Look,
  icon: HTMLImageElement | undefined,
): void {
  const { x, y, val } = node;
  if (x === undefined || y === undefined) return;
  if (node.kind === 'app') {
    drawApp(context, node, appNodeRadius(val), look, icon);
  } else {
    const { width, height } = rectNodeSize(val);
    drawRectNode(context, x, y, width, height, node.color, look);
  }
}

function drawApp(
  context: Context,
  { x = 0, y = 0, color }: VaultNode,
  radius: number,
  { scale, selected }: Look,
  icon: HTMLImageElement | undefined,
) {
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.fillStyle = color;
  context.fill();
  if (icon?.complete && icon.naturalWidth > 0) {
    context.save();
    context.clip();
    context.drawImage(icon, x - radius, y - radius, 2 * radius, 2 * radius);
    context.restore();
  }
  context.lineWidth = (selected ? 1.6 : 1.1) / scale;
  context.strokeStyle = selected ? SELECTED : 'rgba(255,255,255,0.28)';
  context.stroke();
}

function drawRectNode(
  context: Context,
  x: number,
  y: number,
  width: number,
  height: number,
  colour: string,
  { scale, selected }: Look,
) {
  context.fillStyle = `${colour}${FILL_ALPHA}`;
  context.fillRect(x - width / 2, y - height / 2, width, height);
  context.lineWidth = (selected ? 1.6 : 1) / scale;
  context.strokeStyle = selected ? SELECTED : colour;
  context.strokeRect(x - width / 2, y - height / 2, width, height);
}

const LINE_CHARS = { anchor: 36, other: 24 };

/** In two lines at most. Keys join their words by underscores. */
function labelLines(label: string, max: number): string[] {
  if (label.length <= max) return [label];
  const start = label.slice(0, max + 1);
  const end = Math.max(start.lastIndexOf(' '), start.lastIndexOf('_', max - 1) + 1);
  const first = label.slice(0, end > 0 ? end : max);
  const second = label.slice(first.length).trimStart();
  return [first, second.length > max ? `${second.slice(0, max - 1)}…` : second];
}

const FONT = "'Inter Variable', sans-serif";

type Box = { left: number; right: number; top: number; bottom: number };

const areApart = (one: Box, other: Box) =>
  one.right < other.left ||
  other.right < one.left ||
  one.bottom < other.top ||
  other.bottom < one.top;

/** The important ones first; one that would cover another waits until there is room, or the mouse. */
export function drawLabels(
  context: Context,
  nodes: readonly VaultNode[],
  scale: number,
  selectedId: string | null,
): void {
  const rank = (node: VaultNode) => (node.id === selectedId ? 2 : isAnchor(node) ? 1 : 0);
  const drawn: Box[] = [];
  for (const node of nodes.toSorted((a, b) => rank(b) - rank(a))) {
    if (node.x === undefined || node.y === undefined) continue;
    const label = labelOf(context, node, { scale, selected: node.id === selectedId });
    if (rank(node) < 2 && !drawn.every((other) => areApart(label.box, other))) continue;
    drawn.push(label.box);
    label.draw();
  }
}

/** At a size of 1. Each picture asks for thousands, and measuring takes longer than drawing. */
const widths = new Map<string, number>();

function widthOf(context: Context, line: string, weight: number): number {
  const key = `${weight} ${line}`;
  const known = widths.get(key);
  if (known !== undefined) return known;
  context.font = `${weight} 100px ${FONT}`;
  const width = context.measureText(line).width / 100;
  widths.set(key, width);
  return width;
}

function labelOf(context: Context, node: VaultNode, { scale, selected }: Look) {
  const { x = 0, y = 0, kind, val, color } = node;
  const anchor = isAnchor(node);
  const size = (anchor ? 12 : 11) / scale;
  const lineHeight = size * 1.3;
  const lines = labelLines(node.label, anchor ? LINE_CHARS.anchor : LINE_CHARS.other);
  const half = kind === 'app' ? appNodeRadius(val) : rectNodeSize(val).height / 2;
  const top = y + half + (anchor ? 5 : 3) / scale;
  const weight = anchor || selected ? 600 : 500;
  const width = size * Math.max(...lines.map((line) => widthOf(context, line, weight)));
  const side = width / 2 + 3 / scale;
  const edge = 1.5 / scale;
  const bottom = top + lineHeight * lines.length + edge;
  const box = { left: x - side, right: x + side, top: top - edge, bottom };
  const draw = () => {
    context.font = `${weight} ${size}px ${FONT}`;
    context.fillStyle = 'rgba(0,0,0,0.62)';
    context.fillRect(box.left, box.top, box.right - box.left, box.bottom - box.top);
    context.textAlign = 'center';
    context.textBaseline = 'top';
    context.fillStyle = selected ? SELECTED : kind === 'app' ? '#e2e8f0' : color;
    for (const [place, line] of lines.entries()) {
      context.fillText(line, x, top + place * lineHeight);
    }
  };
  return { box, draw };
}

/** Where a press means the node. */
export function paintPressArea(context: Context, node: VaultNode, colour: string): void {
  const { x = 0, y = 0, val, kind } = node;
  context.fillStyle = colour;
  if (kind === 'app') {
    context.beginPath();
    context.arc(x, y, appNodeRadius(val), 0, 2 * Math.PI);
    context.fill();
  } else {
    const { width, height } = rectNodeSize(val);
    context.fillRect(x - width / 2, y - height / 2, width, height);
  }
}
