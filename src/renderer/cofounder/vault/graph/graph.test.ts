import { expect, test } from 'vitest';
import type { StoredEpisode, StoredFact } from '#common/api/memory.ts';
import { buildGraph } from './build-graph.ts';
import { classifyEpisode } from './colours.ts';

const fact = (id: string, app_id: string | null) =>
  ({ id, app_id, key: `key ${id}`, status: 'active', source: 'user' }) as StoredFact;
const episode = (id: string, app_id: string) =>
  ({ id, app_id, summary: 'Changed the subtitle', observed_outcome: null }) as StoredEpisode;

const distance = (a: { x?: number; y?: number }, b: { x?: number; y?: number }) =>
  Math.round(Math.hypot((a.x ?? 0) - (b.x ?? 0), (a.y ?? 0) - (b.y ?? 0)));

test('apps with memory stand on a ring, what they know around them in rounds', () => {
  const facts = Array.from({ length: 9 }, (_, place) => fact(`a${place}`, 'a'));
  const graph = buildGraph({
    apps: [],
    facts: [fact('g', null), ...facts],
    episodes: [episode('b', 'b'), episode('c', 'c')],
    links: [],
  });
  const node = (id: string): { x?: number; y?: number } =>
    graph.nodes.find((one) => one.id === id) ?? {};
  expect(graph.nodes.filter(({ kind }) => kind === 'app').map(({ label }) => label)).toEqual([
    'app a',
    'app b',
    'app c',
  ]);
  expect(node('global')).toMatchObject({ x: 0, y: -80 });
  expect(node('app:a').x).toBeCloseTo(0);
  expect(node('app:a').y).toBeCloseTo(-266);
  expect(distance(node('fact:a0'), node('app:a'))).toBe(82);
  expect(distance(node('fact:a8'), node('app:a'))).toBe(110);
  expect(distance(node('ep:b'), node('app:b'))).toBe(100);
});

test('of what came of what only the ends that are shown are joined', () => {
  const link = (targetType: 'fact' | 'episode' | 'source', targetId: string) =>
    ({ sourceType: 'fact', sourceId: 'a', targetType, targetId }) as const;
  const { links } = buildGraph({
    apps: [],
    facts: [fact('a', null), fact('b', null)],
    episodes: [episode('e', '1')],
    links: [
      link('fact', 'b'),
      link('episode', 'e'),
      link('fact', 'gone'),
      link('source', 's'),
      { ...link('fact', 'b'), sourceType: 'source' },
    ],
  });
  expect(links.filter(({ kind }) => kind === 'causal')).toEqual([
    { source: 'fact:a', target: 'fact:b', kind: 'causal' },
    { source: 'fact:a', target: 'ep:e', kind: 'causal' },
  ]);
});

test.each([
  ['Installs grew', 'episodePositive'],
  ['Conversion dropped', 'episodeNegative'],
  ['+4% installs, -1% revenue', 'episodePositive'],
  ['No change', 'episodeNeutral'],
  [null, 'episodeNeutral'],
])('%s is %s', (observed_outcome, kind) => {
  expect(classifyEpisode({ observed_outcome })).toBe(kind);
});
