import { expect, test } from 'vitest';
import { personaFromRow } from '#ugc/persona.ts';
import { createNodeJobContext } from './run-planning/job-context.ts';
import { planRun } from './run-planning/plan-run.ts';
import { PLANNERS } from './run-planning/planners.ts';
import { sanitizeGraph } from './studio-graph.ts';
import { templateLibrary } from './studio-templates.ts';
import { templateGraph } from './template-graphs.ts';

const SPOKEN =
  'persona; text scene; text script; app; image; image phone-in-hand; video; voiceover; captions; sequence; output';
const REACTION =
  'persona; text scene; app; image; image phone-in-hand; video reaction; captions; sequence; output';

const EXPECTED: [id: string, nodes: number, edges: number, steps: string][] = [
  ['blank', 1, 0, ''],
  ['talking-clip', 6, 7, 'persona; text scene; text script; image; video; output'],
  ['pov-tutorial', 11, 17, REACTION],
  ['testimonial-broll', 13, 19, SPOKEN],
  ['problem-solution', 13, 19, SPOKEN],
  ['three-reasons', 14, 22, SPOKEN],
  [
    'voiceover-tutorial',
    ...([10, 15] as const),
    'persona; text script; app; image phone-in-hand; voiceover; captions; sequence; output',
  ],
  [
    'before-after',
    ...([10, 11] as const),
    'persona; text scene; app; text prompt; image; image phone-in-hand; music; captions; sequence; output',
  ],
  [
    'day-in-the-life',
    ...([14, 17] as const),
    'persona; text scene; app; text prompt; image; image phone-in-hand; captions; music; sequence; output',
  ],
  ['reaction-hook', 9, 11, REACTION],
  ['persona-stills', 3, 2, 'persona; text scene; image'],
];

const library = templateLibrary(true);

test.each(EXPECTED)('%s: %i nodes and %i edges that fit', (id, nodes, edges, steps) => {
  const graph = templateGraph(id, 'mia');
  expect([graph.nodes.length, graph.edges.length]).toEqual([nodes, edges]);
  expect(sanitizeGraph(graph)).toEqual(graph);
  const shown = library.find((template) => template.id === id)?.steps ?? [];
  expect(shown.map(({ kind, variant }) => [kind, variant].join(' ').trim()).join('; ')).toBe(steps);
});

const mia = personaFromRow({ id: 'mia', name: 'Mia', reference_asset_ids: ['look'] });

test.each(library)(
  '$id can be run, for about what the gallery says',
  async ({ id, estimatedUsd }) => {
    const graph = templateGraph(id, 'mia');
    const ctx = createNodeJobContext({
      quote: true,
      personas: {
        get: async () => mia,
        referenceUrls: async () => ['https://files.example/look.png'],
      },
      imageOutputUrl: async () => null,
    });
    let costUsd = 0;
    for (const nodeId of planRun(
      graph,
      graph.nodes.map((node) => node.id),
      () => false,
    )) {
      const node = graph.nodes.find((one) => one.id === nodeId);
      const plan = node && (await PLANNERS[node.kind]?.({ graph, node, ctx }));
      for (const step of plan?.steps ?? []) costUsd += step.build({}).costUsd;
    }
    expect(costUsd).toBeCloseTo(estimatedUsd ?? Number.NaN, 1);
  },
);
