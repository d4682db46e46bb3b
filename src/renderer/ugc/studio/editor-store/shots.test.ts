import { expect, test } from 'vitest';
import type { NodeData } from '../node-data.ts';
import type { StudioEdge, StudioNode } from './canvas-graph.ts';
import { editWarnings, estimatedShotSeconds, orderedShotNodes } from './shots.ts';

const shot = (id: string, type: StudioNode['type'], data: object = {}): StudioNode => ({
  id,
  type,
  position: { x: 0, y: 0 },
  data: { ...data },
});

const into = (source: string): StudioEdge => ({
  id: source,
  source,
  target: 'edit',
  targetHandle: 'shots',
  type: 'studio',
});

test('shots play as they were ordered, the others as they were connected', () => {
  const nodes = ['a', 'b', 'c'].map((id) => shot(id, 'image'));
  const edges = ['a', 'gone', 'b', 'c'].map(into);
  const played = (shotOrder?: string[]) =>
    orderedShotNodes('edit', { shotOrder }, nodes, edges).map(({ id }) => id);
  expect(played()).toEqual(['a', 'b', 'c']);
  expect(played(['b'])).toEqual(['b', 'a', 'c']);
  expect(played(['x', 'c', 'a'])).toEqual(['c', 'a', 'b']);
});

test.each<[number, StudioNode, NonNullable<NodeData<'sequence'>['trims']>[string]]>([
  [6, shot('s', 'video', { durationSec: 6 }), {}],
  [4.5, shot('s', 'video', { durationSec: 6 }), { in: 1.5 }],
  [4, shot('s', 'video', { durationSec: 6 }), { in: 2, out: 1 }],
  [3, shot('s', 'video', { durationSec: 6 }), { in: 1, out: 4 }],
  [1, shot('s', 'video', { durationSec: 0.5 }), {}],
  [2.5, shot('s', 'upload', { mimeType: 'image/png' }), {}],
  [5, shot('s', 'upload', { mimeType: 'video/mp4' }), {}],
])('%d seconds are expected of %o trimmed by %o', (seconds, node, trim) => {
  expect(estimatedShotSeconds(node, { trims: { s: trim } })).toBe(seconds);
});

test('an edit that begins and ends with the app is warned of, and so is a long shot', () => {
  const label = ({ id }: StudioNode) => id;
  expect(editWarnings([], {}, label)).toEqual([]);
  const clip = shot('Clip', 'video', { durationSec: 8 });
  expect(editWarnings([shot('App', 'app'), clip], {}, label)).toEqual([
    'App shows the app at 0.0s — keep it out of the first 2s.',
    'Clip runs 8.0s — shots of 6s or less hold attention.',
  ]);
  expect(editWarnings([shot('Hook', 'image'), shot('App', 'app')], {}, label)).toEqual([
    'The edit ends on the app — end on the payoff (a reaction or the result) instead.',
  ]);
});
