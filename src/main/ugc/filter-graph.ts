/** What ffmpeg is told for a final edit: its inputs, the filters between them and the output. */

import type { PlannedShot, RenderPlan } from './render-plan.ts';

type RenderPaths = {
  /** One for each shot. */
  shots: string[];
  voiceover?: string;
  music?: string;
  icon?: string;
  /** The captions' script. */
  ass: string;
  fontsDir: string;
  output: string;
};

type FilterGraph = { inputs: string[]; filters: string };

const AUDIO_FORMAT = 'aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo';
/** What players take for granted where a video doesn't say. */
const COLOURS = 'setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709';

/** Phones film in colours that other screens would show as grey. */
const FROM_HDR =
  'zscale=t=linear:npl=100,format=gbrpf32le,zscale=p=bt709,tonemap=mobius:desat=0,zscale=t=bt709:m=bt709:r=tv';

const SILENCE = 'anullsrc=channel_layout=stereo:sample_rate=48000';

/**
 * What the library keeps, read from disk alone: a file may be a playlist in disguise, which would draw
 * other files of the machine, or the network, into the video.
 */
export const SAFE_INPUT = [
  '-protocol_whitelist',
  'file',
  '-format_whitelist',
  'mov,matroska,mp3,wav,aac,gif,image2,png_pipe,jpeg_pipe,webp_pipe',
];

const fmt = (seconds: number): string => String(Number(seconds.toFixed(4)));

function buildFilterGraph(plan: RenderPlan, paths: RenderPaths): FilterGraph {
  if (paths.shots.length !== plan.shots.length) {
    throw new Error('One input file per shot is required');
  }
  const inputs: string[] = [];
  let count = 0;
  const addInput = (file: string, options: readonly string[] = []): number => {
    inputs.push(...SAFE_INPUT, ...options, '-i', file);
    count += 1;
    return count - 1;
  };
  const chains = [
    ...paths.shots.flatMap((file, index) => shotFilters(plan, index, file, addInput)),
    ...joinShots(plan),
    ...finishVideo(plan, paths, addInput),
    ...mixAudio(plan, paths, addInput),
  ];
  return { inputs, filters: chains.join(';') };
}

type AddInput = (file: string, options?: readonly string[]) => number;

/** The end card shows the last shot's last frame, so that shot lasts as long as the card. */
function secondsOnScreen({ shots, endCard }: RenderPlan, { index, duration }: PlannedShot): number {
  return index === shots.length - 1 ? duration + (endCard?.duration ?? 0) : duration;
}

function shotFilters(plan: RenderPlan, index: number, file: string, addInput: AddInput): string[] {
  const shot = plan.shots[index];
  if (!shot) return [];
  const { width, height, fps } = plan.frame;
  const seconds = secondsOnScreen(plan, shot);
  const filled = (scale: number, format = '') =>
    `scale=${width * scale}:${height * scale}:force_original_aspect_ratio=increase${format},crop=${width * scale}:${height * scale}`;
  const cut = `start=${fmt(shot.trimIn)}:duration=${fmt(shot.duration)}`;
  // Sound and picture of a clip seldom begin and end together: both are filled up before they are cut,
  // and last exactly as planned.
  const picture = `tpad=stop=-1:stop_mode=clone,trim=end_frame=${Math.round(seconds * fps)},setpts=N/${fps}/TB,setsar=1,format=yuv420p,${COLOURS}[v${index}]`;
  const sound = `apad,atrim=duration=${fmt(seconds)},${AUDIO_FORMAT}[a${index}]`;
  const input = addInput(file);
  if (shot.kind === 'image') {
    // Read and scaled once: for every frame it would take three times as long.
    const frames = Math.round(shot.duration * fps);
    const repeated = `loop=loop=${frames - 1}:size=1:start=0,setpts=N/${fps}/TB`;
    const pushIn = `zoompan=z='min(1+0.0008*(on+1),1.08)':x='iw/2-(iw/zoom/2)':y='ih/2-(ih/zoom/2)':d=1:s=${width}x${height}:fps=${fps}`;
    const scaled = filled(1.5, ':out_color_matrix=bt709:out_range=tv,format=yuv444p');
    return [`[${input}:v]${scaled},${repeated},${pushIn},${picture}`, `${SILENCE},${sound}`];
  }
  const toned = shot.isHdr ? `${FROM_HDR},` : '';
  return [
    `[${input}:v]fps=${fps}:start_time=0,trim=${cut},setpts=PTS-STARTPTS,${filled(1)},${toned}${picture}`,
    shot.hasAudio
      ? `[${input}:a]aresample=48000:async=1:first_pts=0,apad,atrim=${cut},asetpts=PTS-STARTPTS,${sound}`
      : `${SILENCE},${sound}`,
  ];
}

function joinShots({ shots, crossfade }: RenderPlan): string[] {
  if (crossfade === 0 || shots.length < 2) {
    const segments = shots.map(({ index }) => `[v${index}][a${index}]`).join('');
    return [`${segments}concat=n=${shots.length}:v=1:a=1[vcat][acat]`];
  }
  return shots.slice(1).flatMap(({ index, start }) => {
    const [picture, sound] = index === 1 ? ['v0', 'a0'] : [`x${index - 1}`, `ax${index - 1}`];
    const [joined, joinedSound] =
      index === shots.length - 1 ? ['vcat', 'acat'] : [`x${index}`, `ax${index}`];
    return [
      `[${picture}][v${index}]xfade=transition=fade:duration=${fmt(crossfade)}:offset=${fmt(start)}[${joined}]`,
      `[${sound}][a${index}]acrossfade=d=${fmt(crossfade)}[${joinedSound}]`,
    ];
  });
}

/** A path as an option of a filter, which both the filter and the graph read. */
const escaped = (path: string): string =>
  path.replace(/[\\':]/g, '\\$&').replace(/[\\'[\],;]/g, '\\$&');

const drawn = (ass: string, fontsDir: string): string =>
  `ass=filename=${escaped(ass)}:fontsdir=${escaped(fontsDir)}`;

function finishVideo(
  { endCard, phoneLook }: RenderPlan,
  { icon, ass, fontsDir }: RenderPaths,
  addInput: AddInput,
): string[] {
  const captions = drawn(ass, fontsDir);
  const grain = phoneLook ? ['noise=c0s=4:c0f=t+u'] : [];
  if (!endCard) return [`[vcat]${[...grain, captions].join(',')}[vout]`];
  const during = `enable='gte(t,${fmt(endCard.start - 0.001)})'`;
  const background = [
    ...grain,
    `boxblur=luma_radius=30:luma_power=2:${during}`,
    `eq=brightness=-0.15:${during}`,
  ].join(',');
  if (!icon || !endCard.hasIcon) return [`[vcat]${background},${captions}[vout]`];
  return [
    `[vcat]${background}[card]`,
    `[${addInput(icon)}:v]scale=240:240,format=rgba[icon]`,
    `[card][icon]overlay=x=(W-w)/2:y=(H-h)/2-220:format=auto:${during},format=yuv420p,${captions}[vout]`,
  ];
}

function mixAudio(plan: RenderPlan, paths: RenderPaths, addInput: AddInput): string[] {
  const total = fmt(plan.totalDuration);
  const chains: string[] = [];
  let bus = 'acat';
  if (plan.voiceover && paths.voiceover) {
    const delay = Math.round(plan.voiceoverStart * 1000);
    const entry = delay > 0 ? `adelay=${delay}|${delay},` : '';
    chains.push(
      `[${addInput(paths.voiceover)}:a]${AUDIO_FORMAT},${entry}apad,atrim=duration=${total}[vo]`,
      `[${bus}][vo]amix=inputs=2:duration=first:normalize=0[speech]`,
    );
    bus = 'speech';
  }
  if (plan.music && paths.music) {
    const input = addInput(paths.music, ['-stream_loop', '-1']);
    const fade = `afade=t=out:st=${fmt(Math.max(0, plan.totalDuration - 1))}:d=1`;
    chains.push(
      `[${input}:a]${AUDIO_FORMAT},atrim=duration=${total},volume=${plan.music.volume},${fade}[music]`,
    );
    if (plan.duckUnderSpeech) {
      chains.push(
        `[${bus}]asplit=2[sp][sc]`,
        '[music][sc]sidechaincompress=threshold=0.02:ratio=8:attack=20:release=400[ducked]',
        '[sp][ducked]amix=inputs=2:duration=first:normalize=0[mix]',
      );
    } else {
      chains.push(`[${bus}][music]amix=inputs=2:duration=first:normalize=0[mix]`);
    }
    bus = 'mix';
  }
  const isAudible = bus !== 'acat' || plan.shots.some(({ hasAudio }) => hasAudio);
  chains.push(`[${bus}]${isAudible ? 'loudnorm=I=-14:TP=-1.5:LRA=11,' : ''}${AUDIO_FORMAT}[aout]`);
  return chains;
}

/** Its output is what went wrong, and nothing else. */
const QUIET = ['-hide_banner', '-nostats', '-loglevel', 'error', '-y'];
const LEVELS = ['-c:v', 'libx264', '-preset', 'veryfast'];

export function buildFfmpegArgs(plan: RenderPlan, paths: RenderPaths): string[] {
  const { inputs, filters } = buildFilterGraph(plan, paths);
  return [
    ...[...QUIET, ...inputs, '-filter_complex', filters],
    ...['-map', '[vout]', '-map', '[aout]', '-t', fmt(plan.totalDuration)],
    ...['-r', String(plan.frame.fps), ...LEVELS, '-crf', '18', '-pix_fmt', 'yuv420p'],
    ...['-c:a', 'aac', '-b:a', '192k', '-ar', '48000', '-movflags', '+faststart', paths.output],
  ];
}

/** The same video again, as much compressed as what phones and networks make of one. */
export const buildPhoneLookArgs = (input: string, output: string): string[] => [
  ...[...QUIET, '-i', input, ...LEVELS],
  ...['-b:v', '3500k', '-maxrate', '4000k', '-bufsize', '8000k', '-pix_fmt', 'yuv420p'],
  ...['-c:a', 'aac', '-b:a', '128k', '-movflags', '+faststart', output],
];

/** Draws a script once and keeps nothing: it is done for the warnings. */
export const buildLettersArgs = (ass: string, fontsDir: string): string[] => [
  ...['-hide_banner', '-nostats', '-loglevel', 'warning', '-f', 'lavfi', '-i', 'color=s=64x64'],
  ...['-vf', drawn(ass, fontsDir), '-frames:v', '1', '-f', 'null', '-'],
];
