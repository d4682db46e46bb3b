import { expect, test } from 'vitest';
import type { LooseRecord } from '#common/loose-values.ts';
import { isAppleCdnUrl } from '#ugc/app-store-images.ts';
import { buildSequenceSpec, type SequenceSources } from './sequence-spec.ts';
import type { StudioFile } from './studio-files.ts';
import { sanitizeGraph } from './studio-graph.ts';

const SCREEN = 'https://is1-ssl.mzstatic.com/image/a/392x696bb.png';

const sources: SequenceSources = {
  wordTimings: ({ jobId }) => (jobId ? [{ text: jobId, start: 0, end: 1 }] : null),
  uploadAsset: (_, { data }) => ({ id: 'upload', mimeType: String(data.mimeType) }),
};

/** Nodes wired into the edit: their kind, port and settings. What has `assets` is completed. */
type Wired = Record<string, [kind: string, port: string, data?: LooseRecord, assets?: string[]]>;

function specOf(wired: Wired, edit: LooseRecord = {}, quote = false) {
  const nodes = Object.entries(wired).map(([id, [kind, , data]]) => ({ id, kind, data }));
  const graph = sanitizeGraph({
    nodes: [...nodes, { id: 'edit', kind: 'sequence', data: edit }],
    edges: Object.entries(wired).map(([source, [, targetHandle]]) => ({
      ...{ source, target: 'edit', targetHandle },
    })),
  });
  const nodeResults = Object.fromEntries(
    Object.entries(wired)
      .filter(([, [, , , assets]]) => assets)
      .map(([id, [, , , assetIds]]) => [id, { status: 'completed', jobId: id, assetIds }]),
  );
  const node = graph.nodes.at(-1);
  if (!node) throw new Error('no edit');
  return buildSequenceSpec({ graph, nodeResults } as unknown as StudioFile, node, sources, quote);
}

test('everything that an edit can say', () => {
  const spec = specOf(
    {
      clip: ['video', 'shots', {}, ['clip.mp4']],
      photo: ['image', 'shots', { selectedIndex: 1 }, ['a.png', 'b.png']],
      app: ['app', 'shots', { screenshotUrls: [SCREEN], selectedIndex: 7 }],
      voice: ['voiceover', 'voiceover', {}, ['voice.mp3']],
      song: ['upload', 'music', { mimeType: 'audio/mpeg' }],
      lines: ['captions', 'captions', { hook: 'wait', lines: ['', 'one', 'two'], cta: 'Get it' }],
      shown: ['app', 'app', { name: 'Tide', iconUrl: 'https://elsewhere.example/icon.png' }],
    },
    {
      shotOrder: ['gone', 'photo'],
      trims: { clip: { in: 0.5, out: 'x' } },
      shotCaptions: { app: 'mine' },
      productShots: ['photo'],
      voiceoverAfterShots: 2.7,
      addMusic: true,
      endCardSeconds: 0,
      transition: 'crossfade',
      phoneLook: false,
    },
  );
  expect(spec).toEqual({
    version: 1,
    shots: [
      { nodeId: 'photo', kind: 'image', source: { assetId: 'b.png' }, product: true },
      {
        ...{ nodeId: 'clip', kind: 'video', source: { assetId: 'clip.mp4' } },
        ...{ trimIn: 0.5, caption: 'one', wordTimings: [{ text: 'clip', start: 0, end: 1 }] },
      },
      { nodeId: 'app', kind: 'image', source: { url: SCREEN }, caption: 'mine', product: true },
    ],
    voiceover: {
      source: { assetId: 'voice.mp3' },
      wordTimings: [{ text: 'voice', start: 0, end: 1 }],
      startAfterShots: 2,
    },
    music: { source: { assetId: 'upload' }, volume: 0.25 },
    hook: 'wait',
    cta: { line: 'Get it', appName: 'Tide', seconds: 0 },
    transition: 'crossfade',
    duckUnderSpeech: true,
    phoneLook: false,
  });
});

const PHOTO: Wired = { photo: ['image', 'shots', {}, ['a.png']] };

test('music and end card are there only when asked for', () => {
  const spec = specOf({ ...PHOTO, song: ['music', 'music', {}, ['song.mp3']] }, { addMusic: 1 });
  expect(spec).not.toHaveProperty('music');
  expect(spec).not.toHaveProperty('cta');
});

test.each<[Wired, string]>([
  [{}, 'Final edit: connect at least one shot'],
  [{ photo: ['image', 'shots'] }, 'Photo has no result yet — run it first'],
  [
    { file: ['upload', 'shots', { mimeType: 'video/mp4' }], app: ['app', 'shots'] },
    'App: pick an app and a screenshot',
  ],
  [
    { app: ['app', 'shots', { screenshotUrls: ['https://elsewhere.example/a.png'] }] },
    'App screenshots must come from the App Store',
  ],
  [{ ...PHOTO, voice: ['voiceover', 'voiceover'] }, 'Voiceover has no audio yet — run it first'],
])('edit %# is refused', (wired, message) => {
  expect(() => specOf(wired)).toThrow(message);
});

test('a quote leaves out what has not run, and its caption with it', () => {
  const spec = specOf(
    {
      photo: ['image', 'shots'],
      clip: ['video', 'shots', {}, ['clip.mp4']],
      voice: ['voiceover', 'voiceover'],
      lines: ['captions', 'captions', { lines: ['one', 'two'] }],
    },
    {},
    true,
  );
  expect(spec.shots).toEqual([
    { nodeId: 'clip', kind: 'video', source: { assetId: 'clip.mp4' }, caption: 'two' },
  ]);
  expect(spec).not.toHaveProperty('voiceover');
});

test.each([
  [SCREEN, true],
  ['https://MZSTATIC.com/a.png', true],
  ['https://notmzstatic.com/a.png', false],
  ['http://is1-ssl.mzstatic.com/a.png', false],
  ['a.png', false],
])('%s is one of the App Store: %s', (url, isIt) => {
  expect(isAppleCdnUrl(url)).toBe(isIt);
});
