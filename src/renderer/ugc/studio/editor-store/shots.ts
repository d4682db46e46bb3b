/** The shots of a final edit: their order, how long they last, and what keeps people from watching on. */

import { inPlayOrder, STILL_SECONDS } from '#common/studio-graph.ts';
import type { NodeData } from '../node-data.ts';
import type { StudioEdge, StudioNode } from './canvas-graph.ts';
import { inputNodes } from './ports.ts';

type Edit = NodeData<'sequence'>;

export const orderedShotNodes = (
  editId: string,
  { shotOrder = [] }: Edit,
  nodes: readonly StudioNode[],
  edges: readonly StudioEdge[],
): StudioNode[] => inPlayOrder(inputNodes({ nodes, edges }, editId, 'shots'), shotOrder);

const CLIP_SECONDS = 5;

export const isVideoShot = ({ type, data }: StudioNode): boolean =>
  type === 'video' || type === 'sequence' || String(data.mimeType ?? '').startsWith('video/');

export function estimatedShotSeconds(node: StudioNode, { trims }: Edit): number {
  const { in: start, out: end } = trims?.[node.id] ?? {};
  if (start !== undefined && end !== undefined && end > start) return end - start;
  if (!isVideoShot(node)) return STILL_SECONDS;
  const length = node.type === 'video' ? Number(node.data.durationSec ?? 0) : CLIP_SECONDS;
  return Math.max(length - (start ?? 0), 1);
}

export const showsProduct = ({ id, type }: StudioNode, { productShots }: Edit): boolean =>
  type === 'app' || (productShots?.includes(id) ?? false);

const FORMAT_RULES = {
  /** Who sees an app at once scrolls on. */
  productNotInFirstSeconds: 2,
  maxShotSeconds: 6,
} as const;

type TimelineShot = {
  label: string;
  startSec: number;
  endSec: number;
  showsProduct: boolean;
};

function checkVideoTimeline(shots: readonly TimelineShot[]): string[] {
  const { productNotInFirstSeconds: earliest, maxShotSeconds: longest } = FORMAT_RULES;
  const early = shots.find((shot) => shot.showsProduct && shot.startSec < earliest);
  const long = shots.find(({ startSec, endSec }) => endSec - startSec > longest);
  return [
    early &&
      `${early.label} shows the app at ${early.startSec.toFixed(1)}s — keep it out of the first ${earliest}s.`,
    shots.at(-1)?.showsProduct &&
      'The edit ends on the app — end on the payoff (a reaction or the result) instead.',
    long &&
      `${long.label} runs ${(long.endSec - long.startSec).toFixed(1)}s — shots of ${longest}s or less hold attention.`,
  ].filter((warning) => typeof warning === 'string');
}

export function editWarnings(
  shots: readonly StudioNode[],
  edit: Edit,
  labelOf: (shot: StudioNode) => string,
): string[] {
  let startSec = 0;
  return checkVideoTimeline(
    shots.map((shot) => {
      const endSec = startSec + estimatedShotSeconds(shot, edit);
      const entry = {
        label: labelOf(shot),
        startSec,
        endSec,
        showsProduct: showsProduct(shot, edit),
      };
      startSec = endSec;
      return entry;
    }),
  );
}
