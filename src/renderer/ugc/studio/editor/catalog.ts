/** What one can add to the canvas, and what of it fits the end of a connection. */

import { AudioLines, Clapperboard, Image, Type, UserRound } from 'lucide-react';
import type { StudioNodeKind } from '#common/studio-graph.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import type { StudioNode } from '../editor-store/canvas-graph.ts';
import { inputPortsFor, outputPortsFor } from '../editor-store/ports.ts';
import type { DraggedHandle } from '../editor-store/store.ts';
import type { NodeData } from '../node-data.ts';
import { nodeIcon } from '../node-icons.ts';
import { type ChipTone, nodeChip, nodePurpose, nodeTitle, specOf } from '../node-specs.ts';

export const PALETTE_GROUPS = ['Who and what', 'Words', 'Pictures', 'Sound', 'Finish'] as const;

export type PaletteGroup = (typeof PALETTE_GROUPS)[number];

export const GROUP_ICON: Readonly<Record<PaletteGroup, Icon>> = {
  'Who and what': UserRound,
  Words: Type,
  Pictures: Image,
  Sound: AudioLines,
  Finish: Clapperboard,
};

export type CatalogItem = {
  key: string;
  kind: StudioNodeKind;
  variant?: string;
  group: PaletteGroup;
  label: string;
  hint: string;
  icon: Icon;
  tone: ChipTone;
  /** What a new node begins with. */
  defaults: NodeData;
};

const item = (group: PaletteGroup, kind: StudioNodeKind, variant?: string): CatalogItem => {
  const defaults = specOf(kind).defaults(variant);
  return {
    key: variant ? `${kind}:${variant}` : kind,
    kind,
    variant,
    group,
    label: nodeTitle(kind, defaults),
    hint: nodePurpose(kind, defaults),
    icon: nodeIcon(kind, defaults),
    tone: nodeChip(kind, defaults),
    defaults,
  };
};

export const CATALOG_ITEMS: readonly CatalogItem[] = [
  item('Who and what', 'persona'),
  item('Who and what', 'app'),
  item('Who and what', 'upload'),
  item('Words', 'text', 'script'),
  item('Words', 'text', 'scene'),
  item('Words', 'text', 'prompt'),
  item('Words', 'captions'),
  item('Pictures', 'image'),
  item('Pictures', 'image', 'phone-in-hand'),
  item('Pictures', 'video'),
  item('Pictures', 'video', 'reaction'),
  item('Sound', 'voiceover'),
  item('Sound', 'music'),
  item('Finish', 'sequence'),
  item('Finish', 'output'),
];

/** A library item that is dragged onto the canvas carries its key as this type. */
export const STUDIO_DRAG_TYPE = 'application/orvanta-studio-node';

export const parseDragPayload = (key: string): CatalogItem | undefined =>
  CATALOG_ITEMS.find((one) => one.key === key);

/** `handle` names the port of the new node that joins the dragged end. */
export type ConnectCandidate = { item: CatalogItem; handle: string };

export function connectCandidates(
  from: DraggedHandle | undefined,
  nodes: readonly StudioNode[],
): ConnectCandidate[] {
  if (!from) return CATALOG_ITEMS.map((one) => ({ item: one, handle: '' }));
  const handleOf =
    from.handleType === 'source' ? inputFor(from.handleId) : outputFor(acceptedBy(from, nodes));
  return CATALOG_ITEMS.flatMap((one) => {
    const handle = handleOf(one);
    return handle ? [{ item: one, handle }] : [];
  });
}

const inputFor =
  (type: string) =>
  ({ kind, defaults }: CatalogItem): string | undefined =>
    inputPortsFor(kind, defaults).find(({ accepts }) =>
      (accepts as readonly string[]).includes(type),
    )?.id;

const outputFor =
  (types: readonly string[]) =>
  ({ kind, defaults }: CatalogItem): string | undefined =>
    outputPortsFor(kind, defaults).find(({ id }) => types.includes(id))?.id;

function acceptedBy(from: DraggedHandle, nodes: readonly StudioNode[]): readonly string[] {
  const node = nodes.find(({ id }) => id === from.nodeId);
  const ports = node ? inputPortsFor(node.type, node.data) : [];
  return ports.find(({ id }) => id === from.handleId)?.accepts ?? [];
}
