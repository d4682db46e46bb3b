/** Finds ffmpeg, which cuts the videos, and looks whether it can draw captions. */

import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { FfmpegInfo } from '#common/ugc.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { type Binaries, ugcDeps } from './deps.ts';
import { runProgram } from './run-program.ts';

const PROBE_MS = 10_000;

const HOMEBREW = ['/opt/homebrew', '/usr/local'];

/** Homebrew's usual ffmpeg draws no captions; `ffmpeg-full`, which does, isn't on the path. */
export function candidates(program: string): string[] {
  const folders = [
    ...HOMEBREW.map((folder) => path.join(folder, 'opt', 'ffmpeg-full', 'bin')),
    ...(process.env.PATH ?? '').split(path.delimiter).filter((folder) => folder),
    ...HOMEBREW.map((folder) => path.join(folder, 'bin')),
    '/usr/bin',
  ];
  const name = process.platform === 'win32' ? `${program}.exe` : program;
  return [...new Set(folders)].map((folder) => path.join(folder, name));
}

const known = new Map<string, Promise<FfmpegInfo>>();

/** One that can't draw captions is asked anew: another may have been installed in its place. */
export async function ffmpegInfo(ffmpegPath: string | null): Promise<FfmpegInfo> {
  if (ffmpegPath === null) return { ok: false };
  const info = await known.getOrInsertComputed(ffmpegPath, askVersion);
  if (!info.ok) known.delete(ffmpegPath);
  return info;
}

async function askVersion(ffmpegPath: string): Promise<FfmpegInfo> {
  try {
    const { output } = await runProgram(ffmpegPath, ['-hide_banner', '-version'], {
      timeoutMs: PROBE_MS,
    });
    const libass = output.includes('--enable-libass');
    const version = /^ffmpeg version (\S+)/.exec(output)?.[1];
    return { ok: libass, libass, ...(version && { version }) };
  } catch {
    // Something of that name that doesn't run is as good as none.
    return { ok: false };
  }
}

const FONT = '@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf';

export async function findBinaries(): Promise<Binaries> {
  const found = candidates('ffmpeg').filter((file) => existsSync(file));
  return {
    ffmpegPath: (await firstThatDraws(found)) ?? found[0] ?? null,
    ffprobePath: candidates('ffprobe').find((file) => existsSync(file)) ?? null,
    fontsDir: path.dirname(createRequire(import.meta.url).resolve(FONT)),
  };
}

async function firstThatDraws(found: readonly string[]): Promise<string | null> {
  for (const file of found) {
    if ((await ffmpegInfo(file)).ok) return file;
  }
  return null;
}

/** Refuses before anything is paid for, with what to install. */
export async function requireEncoder() {
  const { ffmpegPath, ffprobePath, fontsDir } = await ugcDeps().binaries();
  const { ok, version } = await ffmpegInfo(ffmpegPath);
  if (ok && ffmpegPath && ffprobePath) return { ffmpegPath, ffprobePath, fontsDir };
  const reason = version
    ? "This computer's ffmpeg can't draw captions"
    : "ffmpeg isn't installed on this computer";
  throw new MediaJobError(`${reason}. ${HOW_TO_INSTALL}`, 'FFMPEG_MISSING', 412);
}

const HOW_TO_INSTALL =
  process.platform === 'darwin'
    ? 'Install it with "brew install ffmpeg-full", then try again.'
    : 'Install the package "ffmpeg", then try again.';
