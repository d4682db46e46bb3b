/** Every time of a final edit, fixed before anything is encoded: shots, end card, voice and captions. */

import { rounded } from '#common/rounded.ts';
import { DEFAULT_END_CARD_SECONDS, STILL_SECONDS } from '#common/studio-graph.ts';
import { LINE_CHARS, words, wrapWords } from './caption-lines.ts';
import { type CaptionEvent, karaokeEvents } from './captions.ts';
import type { SequenceShot, SequenceSpec } from './sequence-spec.ts';

/** What was found in a file; a still has no length and no sound. */
export type MediaProbe = { durationSec: number; hasAudio: boolean; isHdr?: boolean };

export type PlannedShot = {
  index: number;
  nodeId: string;
  kind: 'image' | 'video';
  /** On the edit's timeline. */
  start: number;
  duration: number;
  /** Seconds into the clip. */
  trimIn: number;
  hasAudio: boolean;
  /** Filmed in colours that have to be brought to those of the video. */
  isHdr: boolean;
};

type EndCard = {
  start: number;
  duration: number;
  line: string;
  appName: string | null;
  hasIcon: boolean;
};

export type RenderPlan = {
  frame: typeof FRAME;
  shots: PlannedShot[];
  /** How long two shots overlap; 0 for hard cuts. */
  crossfade: number;
  endCard: EndCard | null;
  shotsEnd: number;
  totalDuration: number;
  voiceover: boolean;
  voiceoverStart: number;
  music: { volume: number } | null;
  duckUnderSpeech: boolean;
  phoneLook: boolean;
  captions: CaptionEvent[];
};

const FRAME = { width: 1080, height: 1920, fps: 30 } as const;

const MIN_SHOT_SECONDS = 0.5;
const CROSSFADE_SECONDS = 0.4;
const HOOK_SECONDS = 3;

type Length = { trimIn: number; duration: number };

const roundTime = (seconds: number) => rounded(seconds, 4);

/** Shots that ended between two frames would each move all that follows a little further. */
const wholeFrames = (seconds: number) => Math.floor(seconds * FRAME.fps + 0.001) / FRAME.fps;

const within = (value: number, least: number, most: number) =>
  Math.min(Math.max(value, least), most);

/** `probes` has one for each shot, in their order. */
export function buildRenderPlan(spec: SequenceSpec, probes: readonly MediaProbe[]): RenderPlan {
  if (spec.shots.length === 0) throw new Error('A final edit needs at least one shot');
  const lengths = spec.shots.map((shot, index) => lengthOf(shot, probes[index]));
  const shortest = Math.min(...lengths.map(({ duration }) => duration));
  const crossfade =
    spec.transition === 'crossfade' && lengths.length > 1
      ? wholeFrames(Math.min(CROSSFADE_SECONDS, shortest / 3))
      : 0;
  const cardSeconds = spec.cta?.line.trim()
    ? Math.max(1, spec.cta.seconds || DEFAULT_END_CARD_SECONDS)
    : 0;

  const entry = within(Math.floor(spec.voiceover?.startAfterShots ?? 0), 0, lengths.length - 1);
  const unspoken = unspokenSeconds(spec, timeline(lengths, crossfade), entry, cardSeconds);
  const lasting = cardSeconds > 0 ? lengths : withLongerStill(spec, lengths, entry, unspoken);
  const { starts, end } = timeline(lasting, crossfade);
  const card = cardSeconds > 0 ? endCard(spec, end, cardSeconds + unspoken) : null;
  const shots = spec.shots.map(
    ({ nodeId, kind }, index): PlannedShot => ({
      index,
      nodeId,
      kind,
      start: roundTime(starts[index] ?? 0),
      duration: roundTime(lasting[index]?.duration ?? 0),
      trimIn: roundTime(lasting[index]?.trimIn ?? 0),
      hasAudio: kind === 'video' && (probes[index]?.hasAudio ?? false),
      isHdr: probes[index]?.isHdr ?? false,
    }),
  );
  const timing = {
    shots,
    endCard: card,
    shotsEnd: roundTime(end),
    totalDuration: roundTime(end + (card?.duration ?? 0)),
    voiceoverStart: roundTime(starts[entry] ?? 0),
  };
  return {
    frame: FRAME,
    ...timing,
    crossfade: roundTime(crossfade),
    voiceover: Boolean(spec.voiceover),
    music: spec.music ? { volume: spec.music.volume } : null,
    duckUnderSpeech: spec.duckUnderSpeech,
    phoneLook: spec.phoneLook,
    captions: captionsOf(spec, timing),
  };
}

function lengthOf(shot: SequenceShot, probe: MediaProbe | undefined): Length {
  if (shot.kind === 'image') {
    const seconds = Math.max(shot.stillSeconds ?? STILL_SECONDS, MIN_SHOT_SECONDS);
    return { trimIn: 0, duration: wholeFrames(seconds) };
  }
  const length = Math.max(probe?.durationSec ?? 0, MIN_SHOT_SECONDS);
  const trimIn = within(shot.trimIn ?? 0, 0, length - MIN_SHOT_SECONDS);
  const trimOut = within(shot.trimOut ?? length, trimIn + MIN_SHOT_SECONDS, length);
  return { trimIn, duration: wholeFrames(trimOut - trimIn) };
}

function timeline(lengths: readonly Length[], crossfade: number) {
  const starts: number[] = [];
  let end = crossfade;
  for (const { duration } of lengths) {
    starts.push(end - crossfade);
    end += duration - crossfade;
  }
  return { starts, end };
}

/** How long the voiceover would go on after the picture. */
function unspokenSeconds(
  spec: SequenceSpec,
  { starts, end }: ReturnType<typeof timeline>,
  entry: number,
  cardSeconds: number,
): number {
  const lastWord = spec.voiceover?.wordTimings?.at(-1)?.end ?? 0;
  return Math.max(0, (starts[entry] ?? 0) + lastWord - end - cardSeconds);
}

/** A still from before the voice would only delay it, and a clip can't last longer than it is. */
function withLongerStill(
  spec: SequenceSpec,
  lengths: readonly Length[],
  entry: number,
  seconds: number,
): readonly Length[] {
  const last = spec.shots.findLastIndex(({ kind }, index) => kind === 'image' && index >= entry);
  return lengths.map((length, index) =>
    index === last ? { ...length, duration: length.duration + seconds } : length,
  );
}

const endCard = ({ cta }: SequenceSpec, start: number, duration: number): EndCard => ({
  start: roundTime(start),
  duration,
  line: cta?.line.trim() ?? '',
  appName: cta?.appName?.trim() || null,
  hasIcon: Boolean(cta?.iconUrl),
});

function captionsOf(
  spec: SequenceSpec,
  plan: Pick<RenderPlan, 'shots' | 'endCard' | 'shotsEnd' | 'totalDuration' | 'voiceoverStart'>,
): CaptionEvent[] {
  const { shots, endCard: card, shotsEnd, totalDuration, voiceoverStart } = plan;
  const narrated = spec.voiceover?.wordTimings ?? [];
  const spoken = karaokeEvents(narrated, voiceoverStart, voiceoverStart, shotsEnd);
  // While two shots cross over, who begins to speak takes the place of who ends.
  let nextWord = shotsEnd;
  for (const { index, start, duration, trimIn } of shots.toReversed()) {
    const timings = spec.shots[index]?.wordTimings ?? [];
    const end = Math.min(start + duration, nextWord);
    const events = karaokeEvents(timings, start - trimIn, start, end);
    nextWord = events[0]?.start ?? nextWord;
    spoken.push(...events);
  }
  const written = shots.flatMap(({ index, start, duration }): CaptionEvent[] => {
    const caption = words(spec.shots[index]?.caption ?? '');
    const before = shots[index - 1];
    const alone = Math.max(start, before ? before.start + before.duration : 0);
    const end = shots[index + 1]?.start ?? start + duration;
    const isSpoken = spoken.some((event) => event.start < end && event.end > alone);
    if (caption.length === 0 || isSpoken) return [];
    const said = spoken.filter((event) => event.end <= alone).map((event) => event.end);
    return [
      { start: Math.max(start + 0.05, ...said), end, style: 'caption', lines: wrapWords(caption) },
    ];
  });
  const hook = wrapWords(words(spec.hook ?? ''), 5, LINE_CHARS.hook);
  const events: CaptionEvent[] = [
    ...spoken,
    ...written,
    { start: 0, end: Math.min(HOOK_SECONDS, shotsEnd), style: 'hook', lines: hook },
  ];
  if (card) {
    const name = card.appName ? [words(card.appName)] : [];
    const lines = [...name, ...wrapWords(words(card.line), 6, LINE_CHARS.cta)];
    events.push({ start: card.start, end: totalDuration, style: 'cta', lines });
  }
  return events
    .filter(({ lines }) => lines.length > 0)
    .map((event) => ({ ...event, start: roundTime(event.start), end: roundTime(event.end) }))
    .toSorted((a, b) => a.start - b.start || a.style.localeCompare(b.style));
}
