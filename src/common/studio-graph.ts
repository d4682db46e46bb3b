/**
 * A studio file's graph: what is stored, and which outputs fit which inputs. The editor refuses by
 * the same table what the engine drops.
 */

import type { LooseRecord } from '#common/loose-values.ts';

export type PortType = 'persona' | 'text' | 'captions' | 'image' | 'video' | 'audio';

export type InputPort = {
  accepts: readonly PortType[];
  /** The most edges that may end in it; absent for any number. */
  max?: number;
};

type NodeKindPorts = {
  title: string;
  /** Whether the node does work when a run reaches it. */
  executable: boolean;
  inputs: Readonly<Record<string, InputPort>>;
  outputs: readonly PortType[];
  /** Only the output that the file's type begins with is there. */
  outputFrom?: 'mime';
};

const one = (...accepts: PortType[]): InputPort => ({ accepts, max: 1 });
const any = (...accepts: PortType[]): InputPort => ({ accepts });

const PORTS = {
  persona: { title: 'Creator', executable: false, inputs: {}, outputs: ['persona'] },
  text: { title: 'Text', executable: false, inputs: {}, outputs: ['text'] },
  captions: { title: 'Captions', executable: false, inputs: {}, outputs: ['captions'] },
  upload: {
    title: 'Upload',
    executable: false,
    inputs: {},
    outputs: ['image', 'video', 'audio'],
    outputFrom: 'mime',
  },
  app: { title: 'App', executable: false, inputs: {}, outputs: ['image'] },
  image: {
    title: 'Photo',
    executable: true,
    inputs: { persona: one('persona'), prompt: any('text'), images: any('image') },
    outputs: ['image'],
  },
  video: {
    title: 'Talking clip',
    executable: true,
    inputs: {
      persona: one('persona'),
      script: any('text'),
      prompt: any('text'),
      image: one('image'),
    },
    outputs: ['video'],
  },
  voiceover: {
    title: 'Voiceover',
    executable: true,
    inputs: { persona: one('persona'), script: any('text') },
    outputs: ['audio'],
  },
  music: { title: 'Music', executable: true, inputs: { prompt: any('text') }, outputs: ['audio'] },
  sequence: {
    title: 'Final edit',
    executable: true,
    inputs: {
      shots: any('video', 'image'),
      voiceover: one('audio'),
      music: one('audio'),
      captions: one('captions'),
      app: one('image'),
    },
    outputs: ['video'],
  },
  output: {
    title: 'Send to review',
    executable: true,
    inputs: { media: one('video', 'image') },
    outputs: [],
  },
} as const satisfies Record<string, NodeKindPorts>;

export type StudioNodeKind = keyof typeof PORTS;

export const PORT_TABLE: Readonly<Record<StudioNodeKind, NodeKindPorts>> = PORTS;

export type StudioGraphNode = {
  id: string;
  kind: StudioNodeKind;
  position: { x: number; y: number };
  /** The node's settings; its members belong to the kind. */
  data: LooseRecord;
};

export type StudioGraphEdge = {
  id: string;
  source: string;
  sourceHandle: PortType;
  target: string;
  targetHandle: string;
};

export type StudioGraph = {
  nodes: StudioGraphNode[];
  edges: StudioGraphEdge[];
  viewport?: { x: number; y: number; zoom: number };
};

/** The structured part of a scene; a member without content is absent. */
export type Shot = {
  wardrobe?: string;
  location?: { room?: string; details?: string; light?: string };
  action?: string;
  productPlacement?: { visible?: boolean; placement?: string; sizeInFrame?: string };
  /** The moves of a clip, in order. */
  motionBeats?: string[];
};

/** How long a photo stays on screen in a final edit. */
export const STILL_SECONDS = 2.5;

/** What a node does that says nothing else: the editor shows it, and a run takes it. */
export const DEFAULT_CLIP_SECONDS = { talking: 6, reaction: 4 };
export const DEFAULT_END_CARD_SECONDS = 2;
export const DEFAULT_MUSIC_VOLUME = 0.25;

export const isStudioNodeKind = (value: unknown): value is StudioNodeKind =>
  typeof value === 'string' && Object.hasOwn(PORT_TABLE, value);

/** What a node of this kind and with these settings offers: one port, or none. */
export function outputPortOf({
  kind,
  data,
}: Pick<StudioGraphNode, 'kind' | 'data'>): PortType | null {
  const { outputs, outputFrom } = PORT_TABLE[kind];
  if (!outputFrom) return outputs[0] ?? null;
  const mimeType = String(data.mimeType ?? '');
  return outputs.find((type) => mimeType.startsWith(`${type}/`)) ?? null;
}

/** Shots that the stored order doesn't name follow it, as they were connected. */
export function inPlayOrder<Shot extends { id: string }>(
  shots: readonly Shot[],
  order: readonly unknown[],
): Shot[] {
  const rankOf = ({ id }: Shot) => {
    const rank = order.indexOf(id);
    return rank < 0 ? order.length : rank;
  };
  return shots.toSorted((a, b) => rankOf(a) - rankOf(b));
}
