/** Makes the files that the made-up generation models answer with: small, but real ones. */

import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Resvg } from '@resvg/resvg-js';
import { runProgram } from '#main/ugc/run-program.ts';
import { findProgram } from '#shell/browser-program.ts';
import { type Portrait, portraitSvg, showsPhone } from './fal-portraits.ts';

const FRAMES = 24;

async function inFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), 'made-up-media-'));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function run(name: 'ffmpeg' | 'ffprobe', args: readonly string[]): Promise<string> {
  const limits = { timeoutMs: 60_000 };
  return (await runProgram(findProgram(name) ?? name, ['-v', 'error', ...args], limits)).output;
}

const ffmpeg = (name: string, args: readonly string[]): Promise<Buffer> =>
  inFolder(async (folder) => {
    const file = path.join(folder, name);
    await run('ffmpeg', [...args, file]);
    return readFile(file);
  });

const FONT = 'node_modules/@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf';

/** A PNG of the drawing. */
export function drawn(svg: string): Buffer {
  const fontFiles = [path.resolve(import.meta.dirname, '..', FONT)];
  const font = { fontFiles, loadSystemFonts: false, defaultFontFamily: 'Inter' };
  return new Resvg(svg, { font }).render().asPng();
}

/** A photo of the prompt's person; a phone in their hand shows the last of the references. */
export async function photo(portrait: Portrait, references: readonly string[]): Promise<Buffer> {
  const screen = showsPhone(portrait.prompt) ? references.at(-1) : undefined;
  return drawn(portraitSvg(portrait, screen ? await embedded(screen) : null));
}

async function embedded(address: string): Promise<string> {
  const response = await fetch(address);
  const type = response.headers.get('content-type') ?? '';
  return `data:${type};base64,${Buffer.from(await response.arrayBuffer()).toString('base64')}`;
}

const ENCODED = [
  ...['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-r', String(FRAMES)],
  ...['-c:a', 'aac', '-movflags', '+faststart'],
];

const filterText = (text: string) => text.replace(/[^\p{L}\p{N} .!?]/gu, ' ');

/** A voice of ffmpeg's own. */
const spoken = (text: string) => [
  '-f',
  'lavfi',
  '-i',
  `flite=voice=slt:text='${filterText(text)}'`,
];

const SILENCE = ['-f', 'lavfi', '-i', 'anullsrc=r=44100:cl=stereo'];

/** The picture comes slowly closer, and says the line if there is one. */
export function clip(shot: {
  image: string;
  seconds: number;
  isWide: boolean;
  hasSound: boolean;
  line: string | null;
}): Promise<Buffer> {
  const { image, seconds, isWide, hasSound, line } = shot;
  const size = isWide ? '832x468' : '468x832';
  const [width, height] = size.split('x');
  const moved = [
    `scale=${width}:${height}:force_original_aspect_ratio=increase`,
    `crop=${width}:${height}`,
    `zoompan=d=1:z='min(1+0.001*on,1.2)':x='iw/2-iw/zoom/2':y='ih/2-ih/zoom/2':s=${size}:fps=${FRAMES}`,
  ].join();
  const sound = hasSound ? (line ? spoken(line) : SILENCE) : [];
  return ffmpeg('clip.mp4', [
    ...['-loop', '1', '-framerate', String(FRAMES), '-i', image, ...sound, '-vf', moved],
    ...(hasSound ? ['-af', 'apad'] : ['-an']),
    ...['-t', String(seconds), ...ENCODED],
  ]);
}

/** As long as the speech; a film runs on from its start. */
export function spokenClip(source: string, isFilm: boolean, audio: string): Promise<Buffer> {
  const looped = isFilm ? ['-stream_loop', '-1'] : ['-loop', '1', '-framerate', String(FRAMES)];
  return ffmpeg('speech.mp4', [
    ...[...looped, '-i', source, '-i', audio, '-map', '0:v', '-map', '1:a', '-shortest'],
    ...['-vf', 'scale=468:832:force_original_aspect_ratio=increase,crop=468:832', ...ENCODED],
  ]);
}

export const speech = (text: string): Promise<Buffer> =>
  ffmpeg('speech.mp3', [...spoken(text), '-ar', '44100', '-b:a', '128k']);

/** Three notes that swell and fade. */
export const music = (seconds: number): Promise<Buffer> =>
  ffmpeg('music.wav', [
    ...['-f', 'lavfi', '-i'],
    `aevalsrc='0.2*(sin(220*2*PI*t)+sin(277*2*PI*t)+sin(330*2*PI*t))*(0.6+0.4*sin(PI*t))/2':d=${seconds}:s=22050`,
  ]);

export const secondsOf = (file: Buffer): Promise<number> =>
  inFolder(async (folder) => {
    const copy = path.join(folder, 'file');
    await writeFile(copy, file);
    return Number(
      await run('ffprobe', ['-show_entries', 'format=duration', '-of', 'csv=p=0', copy]),
    );
  });

/** When each character is spoken, as ElevenLabs tells it: evenly over the whole speech. */
export function alignmentOf(text: string, seconds: number) {
  const characters = [...text];
  const each = seconds / characters.length;
  return {
    characters,
    character_start_times_seconds: characters.map((_, at) => at * each),
    character_end_times_seconds: characters.map((_, at) => (at + 1) * each),
  };
}
