import { expect, test } from 'vitest';
import { listMediaModels } from '#common/media-models/catalogue.ts';
import { estimateSpeechSeconds, fitDuration } from '#common/media-models/costs.ts';
import { prepareAudioJob, prepareImageJob, prepareVideoJob } from './prepare.ts';

const url = 'https://files.example/face.png';
const speech = {
  modelId: 'kling-avatar-v2',
  imageUrl: url,
  audioUrl: 'https://files.example/a.mp3',
};

test('photos with references are made by the editing variant, under the same id', () => {
  const { model, input, costUsd } = prepareImageJob({
    ...{ modelId: 'nano-banana', prompt: ' At the window ', imageUrls: [url], count: 2 },
  });
  expect(model).toMatchObject({ id: 'nano-banana', endpoint: 'fal-ai/nano-banana/edit' });
  expect(costUsd).toBe(0.078);
  expect(input).toEqual({
    ...{ prompt: 'At the window', image_urls: [url], num_images: 2 },
    ...{ aspect_ratio: '9:16', output_format: 'png' },
  });
});

test.each([
  ['an unknown model', { modelId: 'veo' }, 'Unknown image model "veo"'],
  ['editing without a photo', { modelId: 'nano-banana-edit' }, /at least one reference/],
  ['too many photos', { count: 5 }, 'count must be 1–4'],
  ['a half photo', { count: 1.5 }, 'count must be 1–4'],
  ['another shape', { aspectRatio: '3:2' }, /9:16, 16:9, 1:1 or 4:5/],
  ['nothing to show', { prompt: '  ' }, 'prompt is required'],
  ['no address', { imageUrls: ['face.png'] }, 'imageUrls[0] must be a valid URL'],
  ['an open connection', { imageUrls: [url, 'http://files.example/'] }, /\[1\] must be an https/],
  ['a place at home', { imageUrls: ['https://192.168.1.4/a.png'] }, /must be a public URL/],
])('a photo job with %s is refused', (_, input, message) => {
  const job = { modelId: 'nano-banana', prompt: 'Hello', ...input };
  expect(() => prepareImageJob(job)).toThrow(message);
});

test('clips get the longest length and sound where the model has it', () => {
  const video = { prompt: 'Waves', imageUrl: url };
  const veo = prepareVideoJob({ ...video, modelId: 'veo-3.1-fast' });
  expect(veo.input).toMatchObject({ duration: '8s', generate_audio: true, image_url: url });
  expect(veo.costUsd).toBe(1.2);
  const kling = prepareVideoJob({ ...video, modelId: 'kling-2.5-turbo', audio: true });
  expect(kling.request).toMatchObject({ durationSec: 10, audio: false });
  expect(() => prepareVideoJob({ ...video, modelId: 'veo-3.1-fast', durationSec: 5 })).toThrow(
    'Veo 3.1 Fast takes 4, 6, 8 second clips',
  );
});

test.each([
  { durationSec: 7.2, length: 8 },
  { durationSec: undefined, length: 8 },
  { durationSec: 45, length: 45 },
  { durationSec: 0, length: null },
  { durationSec: 45.5, length: null },
])('a speech of $durationSec seconds is billed as $length', ({ durationSec, length }) => {
  const prepare = () =>
    prepareVideoJob({ ...speech, ...(durationSec !== undefined && { durationSec }) });
  if (length === null) expect(prepare).toThrow('Speech must be 1–45 seconds');
  else expect(prepare().request).toMatchObject({ durationSec: length, aspectRatio: '9:16' });
});

test('long speech drives OmniHuman at the resolution that takes it', () => {
  const at = (durationSec: number) =>
    prepareVideoJob({ ...speech, modelId: 'omnihuman-v1.5', durationSec }).input.resolution;
  expect([at(30), at(31)]).toEqual(['1080p', '720p']);
});

test('speech and music stay within what the models take', () => {
  const speak = (speed: number) =>
    prepareAudioJob({ modelId: 'elevenlabs-tts', text: 'Hi', speed });
  expect([speak(2), speak(0.5)].map(({ input }) => input.speed)).toEqual([1.2, 0.7]);
  expect(speak(1).input.timestamps).toBe(true);
  const seconds = (modelId: string, asked?: number) =>
    prepareAudioJob({ modelId, prompt: 'Calm', ...(asked && { seconds: asked }) }).request;
  expect(seconds('stable-audio-25', 3)).toMatchObject({ seconds: 5 });
  expect(seconds('stable-audio-25')).toMatchObject({ seconds: 30 });
  expect(seconds('lyria2', 90)).toMatchObject({ seconds: 30 });
});

test('lengths and lists for the pickers', () => {
  expect([1, 5, 10].map((wanted) => fitDuration({ durations: [4, 6, 8] }, wanted))).toEqual([
    4, 6, 8,
  ]);
  expect(['', 'x'.repeat(31), '話'.repeat(31)].map(estimateSpeechSeconds)).toEqual([2, 3, 5]);
  const models = listMediaModels({ withUsd: true });
  expect(models.map(({ id }) => id)).not.toContain('nano-banana-edit');
  expect(models.find(({ id }) => id === 'seedance-1-pro')).toMatchObject({
    byResolution: { '720p': { usdPerSecond: { silent: 0.054, audio: 0.054 } } },
  });
  expect(JSON.stringify(listMediaModels())).not.toContain('usd');
});
