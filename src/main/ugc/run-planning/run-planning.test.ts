import { expect, test } from 'vitest';
import type { LooseRecord } from '#common/loose-values.ts';
import { PLACEHOLDER_IMAGE } from '#common/media-models/costs.ts';
import { personaFromRow } from '#ugc/persona.ts';
import { sanitizeGraph } from '../studio-graph.ts';
import { createNodeJobContext } from './job-context.ts';
import { planRun } from './plan-run.ts';
import { PLANNERS } from './planners.ts';

type Wire = [source: string, target: string, port: string];

const graphOf = (nodes: Record<string, [kind: string, data?: LooseRecord]>, wires: Wire[]) =>
  sanitizeGraph({
    nodes: Object.entries(nodes).map(([id, [kind, data]]) => ({ id, kind, data })),
    edges: wires.map(([source, target, targetHandle]) => ({ source, target, targetHandle })),
  });

const STORY = graphOf(
  {
    ...{ mia: ['persona'], a: ['image'], b: ['image'], clip: ['video'] },
    ...{ edit: ['sequence'], review: ['output'] },
  },
  [
    ['mia', 'a', 'persona'],
    ['b', 'edit', 'shots'],
    ['clip', 'edit', 'shots'],
    ['a', 'clip', 'image'],
    ['edit', 'review', 'media'],
  ],
);

test.each([
  [['edit'], [], ['a', 'b', 'clip', 'edit']],
  [['review'], ['clip', 'b'], ['edit', 'review']],
  [['clip'], ['a', 'clip'], ['clip']],
  [['clip', 'a'], ['a'], ['a', 'clip']],
  [['mia'], [], []],
])('%j with %j done runs %j', (selected, done, order) => {
  expect(planRun(STORY, selected, (id) => done.includes(id))).toEqual(order);
});

test('a loop and an unknown node are refused', () => {
  const loop = graphOf({ a: ['image'], b: ['image'] }, [
    ['a', 'b', 'images'],
    ['b', 'a', 'images'],
  ]);
  expect(() => planRun(loop, ['a'], () => false)).toThrow('The graph has a loop');
  expect(() => planRun(loop, ['c'], () => false)).toThrow('Unknown node "c"');
});

const LOOK = ['1', '2', '3', '4', '5', '6'].map((name) => `https://files.example/${name}.png`);
const SCREEN = 'https://files.example/screen.png';

const PERSONAS = [
  personaFromRow({ id: 'mia', name: 'Mia', reference_asset_ids: ['a'], voice_id: 'Laura' }),
  personaFromRow({ id: 'new', name: 'Noa' }),
];

type Settings = {
  data?: LooseRecord;
  persona?: string | null;
  script?: string;
  prompt?: string;
  /** Whether a photo is wired in, and has been made. */
  photo?: boolean;
  quote?: boolean;
};

/** The plan of one node, with what is wired into it, and its last job as it is priced. */
async function planOf(kind: 'image' | 'video' | 'voiceover' | 'music', settings: Settings) {
  const { data, persona, script, prompt, photo, quote = false } = settings;
  const graph = graphOf(
    {
      creator: ['persona', { personaId: persona }],
      script: ['text', { role: 'script', text: script }],
      prompt: ['text', { role: 'prompt', text: prompt }],
      photo: ['image'],
      node: [kind, { label: 'It', ...data }],
    },
    [
      ...(persona === undefined ? [] : [['creator', 'node', 'persona'] satisfies Wire]),
      ...(photo === undefined ? [] : [['photo', 'node', 'images'] satisfies Wire]),
      ...(photo === undefined ? [] : [['photo', 'node', 'image'] satisfies Wire]),
      ['script', 'node', 'script'],
      ['prompt', 'node', 'prompt'],
    ],
  );
  const ctx = createNodeJobContext({
    quote,
    personas: {
      get: async (id) => PERSONAS.find((one) => one.id === id) ?? null,
      referenceUrls: async () => LOOK,
    },
    imageOutputUrl: async () => (photo ? SCREEN : null),
  });
  const node = graph.nodes.at(-1);
  const plan = node && (await PLANNERS[kind]?.({ graph, node, ctx }));
  const prepared = plan?.steps.at(-1)?.build({});
  if (!plan || !prepared) throw new Error('no plan');
  return { ...plan, prepared };
}

test.each<['image' | 'video' | 'voiceover' | 'music', Settings, string]>([
  ['image', {}, 'It: write a prompt or connect a Scene or Prompt node'],
  ['image', { persona: null }, 'It: pick a persona in the connected Creator node'],
  ['image', { persona: 'gone' }, 'It: the connected persona no longer exists'],
  ['image', { persona: 'new' }, "Noa: pick the persona's look before generating with it"],
  ['image', { prompt: 'x', photo: false }, 'Photo 1 has no image yet — run it first'],
  ['image', { data: { preset: 'phone-in-hand' }, photo: true }, 'It: connect a Creator to hold'],
  ['image', { data: { preset: 'phone-in-hand' }, persona: 'mia' }, 'It: connect the app screen'],
  ['video', {}, 'It: connect a Script or Scene node, or write a prompt'],
  ['video', { script: 'Hi' }, 'It: connect a first frame from a Photo node'],
  ['video', { script: 'x'.repeat(700), photo: true }, '(max 675 chars, ~45s)'],
  [
    'video',
    { script: 'x'.repeat(300), photo: true, data: { voice: 'veo' } },
    '(max 280 chars, ~8s)',
  ],
  [
    'video',
    { script: 'x'.repeat(300), photo: true, data: { voicePipeline: 'veo-lipsync' } },
    '+ lip-sync fits ~8s of speech',
  ],
  [
    'video',
    { script: 'Hi', photo: true, data: { voice: 'veo', modelId: 'kling-2.5-turbo' } },
    'makes silent video — let ElevenLabs voice the script',
  ],
  [
    'video',
    { prompt: 'waves', data: { modelId: 'veo-3.1-reference' } },
    'It: connect a Creator or a Photo to use as reference',
  ],
  ['voiceover', {}, 'It: connect a Script node or write the line'],
  ['music', {}, 'It: describe the music (genre, mood, tempo)'],
])('%s %# is refused', async (kind, settings, message) => {
  await expect(planOf(kind, settings)).rejects.toThrow(message);
});

test('a prompt alone is sent as it is', async () => {
  const { prepared } = await planOf('image', { prompt: 'a red door', data: { prompt: 'at dusk' } });
  expect(prepared.request).toMatchObject({ prompt: 'a red door\nat dusk', imageUrls: [] });
});

test('the app screen comes last, after the face', async () => {
  const { prepared } = await planOf('image', {
    ...{ persona: 'mia', photo: true, data: { preset: 'phone-in-hand' } },
  });
  expect(prepared.request).toMatchObject({ imageUrls: [...LOOK, SCREEN] });
});

test('later steps take what earlier ones made', async () => {
  const { steps, prepared } = await planOf('video', {
    ...{ script: 'Hello there', photo: true, persona: 'mia' },
    data: { voicePipeline: 'veo-lipsync', voiceId: 'George', modelId: 'veo-3.1-reference' },
  });
  expect(steps.map(({ key }) => key)).toEqual(['tts', 'video', 'lipsync']);
  expect(steps[0]?.build({}).request).toMatchObject({ text: 'Hello there', voice: 'Laura' });
  expect(steps[1]?.build({})).toMatchObject({
    model: { id: 'veo-3.1-fast' },
    request: { audio: false, imageUrl: SCREEN },
  });
  const made = { tts: 'https://files.example/v.mp3', video: 'https://files.example/c.mp4' };
  expect(steps[2]?.build(made).request).toMatchObject({ audioUrl: made.tts, videoUrl: made.video });
  expect(prepared.request).toMatchObject({ audioUrl: 'https://example.com/voice.mp3' });
});

test('a reaction is short and silent, whatever script is wired in', async () => {
  const { prepared } = await planOf('video', {
    ...{ script: 'Hello', photo: false, quote: true, data: { preset: 'reaction' } },
  });
  expect(JSON.stringify(prepared.input)).not.toContain('Hello');
  expect(prepared.request).toMatchObject({
    ...{ durationSec: 4, audio: false, imageUrl: PLACEHOLDER_IMAGE },
  });
});

test('a voiceover says the wired script and its own line', async () => {
  const { prepared } = await planOf('voiceover', { script: 'One.', data: { text: 'Two.' } });
  expect(prepared.request).toMatchObject({ text: 'One. Two.' });
});
