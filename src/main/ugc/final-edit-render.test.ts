import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { findBinaries } from './encoder.ts';
import { probe, renderSequence } from './final-edit-render.ts';
import { runProgram } from './run-program.ts';
import type { SequenceSpec } from './sequence-spec.ts';

const { ffmpegPath, ffprobePath, fontsDir } = await findBinaries();

describe.skipIf(!ffmpegPath || !ffprobePath)('with ffmpeg', () => {
  const programs = { ffmpegPath: ffmpegPath ?? '', ffprobePath: ffprobePath ?? '', fontsDir };
  let folder = '';
  const inFolder = (name: string) => path.join(folder, name);

  const make = (name: string, sources: string[], ...options: string[]) => {
    const inputs = sources.flatMap((source) => ['-f', 'lavfi', '-i', source]);
    const args = ['-y', ...inputs, ...options, inFolder(name)];
    return runProgram(programs.ffmpegPath, args, { timeoutMs: 30_000 });
  };

  beforeAll(async () => {
    folder = await mkdtemp(path.join(tmpdir(), "it's, [a:test] "));
    // The sound is longer than the picture, and the recording names no length.
    await make('clip.mp4', ['testsrc2=s=180x320:d=1', 'sine=d=1.3']);
    await make('recorded.webm', ['testsrc2=s=320x180:d=1', 'sine=d=0.7'], '-live', '1');
    await make('photo.png', ['testsrc2=s=200x200'], '-frames:v', '1');
    await make('voice.mp3', ['sine=f=880:d=2']);
    await writeFile(
      inFolder('list.mp4'),
      `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${inFolder('clip.mp4')}\n`,
    );
  }, 120_000);

  afterAll(() => rm(folder, { recursive: true, force: true }));

  const render = (spec: Partial<SequenceSpec>) =>
    renderSequence(
      {
        ...{ version: 1, shots: [], transition: 'cut', duckUnderSpeech: true, phoneLook: false },
        ...spec,
      },
      {
        ...programs,
        resolveSource: (source) => inFolder('url' in source ? source.url : source.assetId),
      },
    );

  test.each(['cut', 'crossfade'] as const)(
    'shots joined by a %s, sound, captions and end card last as planned',
    async (transition) => {
      const { file, plan, workDir } = await render({
        transition,
        shots: [
          { nodeId: 'a', kind: 'video', source: { assetId: 'clip.mp4' } },
          { nodeId: 'b', kind: 'image', source: { assetId: 'photo.png' }, stillSeconds: 0.5 },
          { nodeId: 'c', kind: 'video', source: { assetId: 'recorded.webm' }, caption: 'done' },
          { nodeId: 'd', kind: 'image', source: { assetId: 'photo.png' }, stillSeconds: 1 },
        ],
        voiceover: { source: { assetId: 'voice.mp3' }, startAfterShots: 1 },
        music: { source: { assetId: 'voice.mp3' }, volume: 0.2 },
        cta: { line: 'Get it', iconUrl: 'photo.png', seconds: 1 },
      });
      const { durationSec, hasAudio } = await probe(programs.ffprobePath, file);
      expect(hasAudio).toBe(true);
      expect(durationSec).toBeCloseTo(plan.totalDuration, 1);
      await rm(workDir, { recursive: true });
    },
    120_000,
  );

  test('sound stays in step that begins after its picture, or ends before the cut', async () => {
    const late = ['-af', 'asetpts=PTS+0.5/TB', '-t', '1'];
    await make('late.mp4', ['testsrc2=s=180x320:d=1', 'sine=d=0.5'], ...late);
    await make('short.mp4', ['testsrc2=s=180x320:d=1', 'sine=d=0.3']);
    const { file, workDir } = await render({
      shots: [
        { nodeId: 'a', kind: 'video', source: { assetId: 'late.mp4' } },
        { nodeId: 'b', kind: 'video', source: { assetId: 'short.mp4' }, trimIn: 0.5 },
      ],
    });
    const { errors } = await runProgram(
      programs.ffmpegPath,
      ['-i', file, '-af', 'silencedetect=n=-40dB:d=0.1', '-f', 'null', '-'],
      { timeoutMs: 30_000 },
    );
    expect(Number(/silence_end: ([\d.]+)/.exec(errors)?.[1])).toBeCloseTo(0.5, 1);
    await rm(workDir, { recursive: true });
  }, 120_000);

  test('a playlist in disguise is refused', async () => {
    const shots = [{ nodeId: 'a', kind: 'video', source: { assetId: 'list.mp4' } }] as const;
    await expect(render({ shots: [...shots] })).rejects.toThrow(/^ffmpeg failed: .*whitelist/);
  });
});
