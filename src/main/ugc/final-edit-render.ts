/** Cuts a final edit on this machine, with ffmpeg. */

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { requestBytes } from '#node/request.ts';
import { buildAss } from './captions.ts';
import {
  buildFfmpegArgs,
  buildLettersArgs,
  buildPhoneLookArgs,
  SAFE_INPUT,
} from './filter-graph.ts';
import { buildRenderPlan, type MediaProbe, type RenderPlan } from './render-plan.ts';
import { ProgramError, runProgram } from './run-program.ts';
import type { MediaSource, SequenceSpec } from './sequence-spec.ts';

type RenderDependencies = {
  ffmpegPath: string;
  ffprobePath: string;
  fontsDir: string;
  /** A file's path, or the address of one to download. */
  resolveSource: (source: MediaSource) => string | Promise<string>;
  log?: (message: string, details: Record<string, unknown>) => void;
  /** For each pass of the encoder. */
  timeoutMs?: number;
  /** Ends the render. */
  signal?: AbortSignal;
};

export type RenderResult = {
  file: string;
  plan: RenderPlan;
  /** Holds the file; the caller removes it. */
  workDir: string;
};

const RENDER_TIMEOUT_MS = 15 * 60_000;
const PROBE_TIMEOUT_MS = 60_000;
const DOWNLOAD_TIMEOUT_MS = 120_000;

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
  'image/gif': '.gif',
};

const HDR_TRANSFERS: readonly unknown[] = ['arib-std-b67', 'smpte2084'];

const SILENT_STILL: MediaProbe = { durationSec: 0, hasAudio: false };

export async function renderSequence(
  spec: SequenceSpec,
  deps: RenderDependencies,
): Promise<RenderResult> {
  const workDir = await mkdtemp(path.join(tmpdir(), 'ugc-edit-'));
  try {
    return await renderInto(workDir, spec, deps);
  } catch (error) {
    await rm(workDir, { recursive: true, force: true });
    deps.signal?.throwIfAborted();
    if (!(error instanceof ProgramError) || !error.output.trim()) throw error;
    const lines = error.output.split(/[\r\n]+/).filter((line) => line.trim());
    throw new Error(`ffmpeg failed: ${lines.slice(-6).join(' | ')}`, { cause: error });
  }
}

async function renderInto(
  workDir: string,
  spec: SequenceSpec,
  deps: RenderDependencies,
): Promise<RenderResult> {
  const { ffmpegPath, ffprobePath, fontsDir, signal } = deps;
  const gather = async (source: MediaSource, name: string) =>
    materialize(await deps.resolveSource(source), workDir, name, signal);
  const shots = await Promise.all(
    spec.shots.map(({ source }, index) => gather(source, `shot-${index}`)),
  );
  const voiceover = spec.voiceover && (await gather(spec.voiceover.source, 'voiceover'));
  const music = spec.music && (await gather(spec.music.source, 'music'));
  const icon = spec.cta?.iconUrl && (await gather({ url: spec.cta.iconUrl }, 'icon').catch(noIcon));

  const found = await Promise.all(
    shots.map((file, index) =>
      spec.shots[index]?.kind === 'video' ? probe(ffprobePath, file, signal) : SILENT_STILL,
    ),
  );
  for (const file of [voiceover, music]) if (file) await probe(ffprobePath, file, signal);

  const limits = { timeoutMs: deps.timeoutMs ?? RENDER_TIMEOUT_MS, signal };
  const canTone =
    found.some(({ isHdr }) => isHdr) &&
    (await runProgram(ffmpegPath, ['-version'], limits)).output.includes('--enable-libzimg');
  const probes = found.map((probe) => ({ ...probe, isHdr: canTone && probe.isHdr }));
  const plan = buildRenderPlan(spec, probes);
  const ass = path.join(workDir, 'captions.ass');
  await refuseMissingLetters(plan, ass, deps);
  await writeFile(ass, buildAss(plan));
  const master = path.join(workDir, 'master.mp4');
  const paths = {
    ...{ shots, ass, fontsDir, output: master },
    ...(voiceover && { voiceover }),
    ...(music && { music }),
    ...(icon && { icon }),
  };
  deps.log?.('rendering final edit', { shots: shots.length, seconds: plan.totalDuration });
  await runProgram(ffmpegPath, buildFfmpegArgs(plan, paths), limits);
  let file = master;
  if (plan.phoneLook) {
    file = path.join(workDir, 'final.mp4');
    await runProgram(ffmpegPath, buildPhoneLookArgs(master, file), limits);
  }
  return { file, plan, workDir };
}

/** ffmpeg draws boxes for what no font has, and calls that a success. */
async function refuseMissingLetters(
  { frame, captions }: RenderPlan,
  ass: string,
  { ffmpegPath, fontsDir, signal }: RenderDependencies,
): Promise<void> {
  const letters = [...new Set(captions.flatMap(({ lines }) => Array.from(lines.flat().join(''))))];
  if (letters.length === 0) return;
  const all = { start: 0, end: 1, style: 'caption' as const, lines: [letters] };
  await writeFile(ass, buildAss({ frame, captions: [all] }));
  const { errors } = await runProgram(ffmpegPath, buildLettersArgs(ass, fontsDir), {
    timeoutMs: PROBE_TIMEOUT_MS,
    signal,
  });
  const missing = new Set(
    errors
      .matchAll(/any fallback with glyph 0x([0-9A-F]+)/gi)
      .map(([, code = '']) => String.fromCodePoint(Number.parseInt(code, 16))),
  );
  if (missing.size === 0) return;
  const some = [...missing].slice(0, 5).join(' ');
  throw new Error(
    `No font on this computer has the letters ${some} of the captions. Install one that has them, then run the Final edit again.`,
  );
}

/** The end card does without it. */
const noIcon = () => undefined;

/** A local path for what lies at `location`. */
async function materialize(
  location: string,
  dir: string,
  name: string,
  signal?: AbortSignal,
): Promise<string> {
  if (!/^https?:/.test(location)) return location;
  const { origin, pathname, search } = new URL(location);
  const { bytes, headers } = await requestBytes({ name, address: origin }, pathname + search, {
    timeoutMs: DOWNLOAD_TIMEOUT_MS,
    signal,
    toError: ({ status, message }) =>
      new Error(status ? `download failed (${status}) for ${name}` : message),
  });
  const type = headers.get('content-type')?.split(';')[0]?.trim() ?? '';
  const file = path.join(dir, name + (EXTENSIONS[type] ?? (path.extname(pathname) || '.bin')));
  await writeFile(file, bytes);
  return file;
}

/**
 * The length is the picture's where there is one: the sound's differs. It is read from the last of the
 * packets, since what files say of it is missing in recorded WebM and wrong in some screen recordings.
 */
export async function probe(
  ffprobePath: string,
  file: string,
  signal?: AbortSignal,
): Promise<MediaProbe> {
  const ask = async (...entries: string[]) => {
    const args = ['-v', 'error', ...SAFE_INPUT, ...entries, file];
    return (await runProgram(ffprobePath, args, { timeoutMs: PROBE_TIMEOUT_MS, signal })).output;
  };
  const { format, streams } = fieldsOf(
    parseRecord(
      await ask(
        '-show_entries',
        'format=duration,start_time:stream=codec_type,color_transfer',
        '-of',
        'json',
      ),
    ),
  );
  const { duration, start_time } = fieldsOf(format);
  const kinds = asArray(streams).map((stream) => fieldsOf(stream).codec_type);
  const isHdr = asArray(streams).some((stream) =>
    HDR_TRANSFERS.includes(fieldsOf(stream).color_transfer),
  );
  const hasAudio = kinds.includes('audio');
  if (!kinds.includes('video')) return { durationSec: Number(duration) || 0, hasAudio };
  const packets = await ask(
    ...['-select_streams', 'v:0', '-show_entries', 'packet=pts_time,duration_time'],
    ...['-of', 'csv=print_section=0'],
  );
  const ends = packets.split('\n').map((line) => {
    const [time, length] = line.split(',').map(Number);
    return (time || 0) + (length || 0);
  });
  const end = ends.reduce((latest, one) => Math.max(latest, one), 0);
  return { durationSec: Math.max(0, end - (Number(start_time) || 0)), hasAudio, isHdr };
}
