/** The captions of a final edit, and the subtitle script (ASS) from which they are drawn. */

import { joinWords, widthOf, words, wrapWords } from './caption-lines.ts';
import type { RenderPlan } from './render-plan.ts';
import type { WordTiming } from './word-timing.ts';

type CaptionStyle = 'karaoke' | 'caption' | 'hook' | 'cta';

export type CaptionEvent = {
  start: number;
  end: number;
  style: CaptionStyle;
  /** Each a list of words. */
  lines: string[][];
  /** The word that is lit, counted over all lines; with `karaoke` alone. */
  active?: number;
};

/** The font is the one that the application brings along. Its letters are lower than its lines. */
const CAPTION_SPEC = { font: 'Inter', letterHeight: 0.7, outline: 6, hookSize: 92, ctaSize: 72 };

const WHITE = '&H00FFFFFF';
const BLACK = '&H00000000';
const HIGHLIGHT = '&H0000D7FF';

/** `alignment` as on a number pad. The foot stays free: there the networks draw names and buttons. */
const STYLES: Record<
  CaptionStyle,
  { name: string; layer: number; size: number; alignment: number; marginV: number }
> = {
  karaoke: { name: 'Karaoke', layer: 1, size: 100, alignment: 2, marginV: 420 },
  caption: { name: 'Caption', layer: 0, size: 100, alignment: 2, marginV: 420 },
  hook: { name: 'Hook', layer: 2, size: 116, alignment: 8, marginV: 300 },
  cta: { name: 'Cta', layer: 3, size: CAPTION_SPEC.ctaSize, alignment: 5, marginV: 0 },
};

const STYLE_FORMAT =
  'Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding';
const EVENT_FORMAT = 'Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text';

const PAGE_WORDS = 6;
const PAUSE_SECONDS = 0.35;

/** The words that are on screen together: up to the end of a sentence, a pause or a full page. */
function pageWords(timings: readonly WordTiming[]): WordTiming[][] {
  const pages: WordTiming[][] = [];
  let page: WordTiming[] = [];
  for (const [index, word] of timings.entries()) {
    page.push(word);
    const next = timings[index + 1];
    const isPause = !next || next.start - word.end > PAUSE_SECONDS;
    if (page.length >= PAGE_WORDS || /[.!?…。！？؟।]$/.test(word.text) || isPause) {
      pages.push(page);
      page = [];
    }
  }
  return pages;
}

/** What speech services time as one word may be a sentence, whose words share its time. */
function spokenWords({ text, start, end }: WordTiming): WordTiming[] {
  const list = words(text);
  const letters = list.join('').length;
  let said = 0;
  return list.map((word) => {
    const from = start + ((end - start) * said) / letters;
    said += word.length;
    return { text: word, start: from, end: start + ((end - start) * said) / letters };
  });
}

/** One event a word, which shows its whole page with the word lit. */
export function karaokeEvents(
  timings: readonly WordTiming[],
  offset: number,
  windowStart: number,
  windowEnd: number,
): CaptionEvent[] {
  const pages = pageWords(
    timings
      .flatMap(spokenWords)
      .map(({ text, start, end }) => ({ text, start: start + offset, end: end + offset }))
      .filter(({ start }) => start >= windowStart - 0.01 && start < windowEnd),
  );
  return pages.flatMap((page, pageIndex) => {
    const lines = wrapWords(page.map(({ text }) => text));
    // Two pages at once would push each other out of place.
    const nextPage = pages[pageIndex + 1]?.[0]?.start ?? windowEnd;
    const pageEnd = Math.min((page.at(-1)?.end ?? 0) + 0.15, nextPage, windowEnd);
    return page.flatMap((word, active): CaptionEvent[] => {
      const end = page[active + 1]?.start ?? pageEnd;
      if (end - word.start < 0.02) return [];
      return [{ start: Math.max(word.start, windowStart), end, style: 'karaoke', lines, active }];
    });
  });
}

export function buildAss({ frame, captions }: Pick<RenderPlan, 'frame' | 'captions'>): string {
  return [
    '[Script Info]',
    'ScriptType: v4.00+',
    `PlayResX: ${frame.width}`,
    `PlayResY: ${frame.height}`,
    'WrapStyle: 2',
    'ScaledBorderAndShadow: yes',
    '',
    '[V4+ Styles]',
    `Format: ${STYLE_FORMAT}`,
    ...Object.values(STYLES).map(styleLine),
    '',
    '[Events]',
    `Format: ${EVENT_FORMAT}`,
    ...captions
      .filter(({ start, end, lines }) => end > start && lines.length > 0)
      .map((event) => dialogueLine(event, frame)),
    '',
  ].join('\n');
}

function styleLine({ name, size, alignment, marginV }: (typeof STYLES)[CaptionStyle]): string {
  const { font, outline } = CAPTION_SPEC;
  const colours = [WHITE, WHITE, BLACK, '&H64000000'];
  const form = [-1, 0, 0, 0, 100, 100, 0, 0, 1, outline, 0];
  // The last value has each text's own script decide in which direction it is read.
  return `Style: ${[name, font, size, ...colours, ...form, alignment, 72, 72, marginV, -1].join(',')}`;
}

function dialogueLine(event: CaptionEvent, frame: RenderPlan['frame']): string {
  const { name, layer } = STYLES[event.style];
  const times = [assTime(event.start), assTime(event.end)];
  return `Dialogue: ${[layer, ...times, name, '', 0, 0, 0, '', eventText(event, frame)].join(',')}`;
}

/** Hours, minutes, seconds and hundredths: `1:02:05.46`. */
function assTime(seconds: number): string {
  const hundredths = Math.max(0, Math.round(seconds * 100));
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const minutes = Math.floor(hundredths / 6000);
  return `${Math.floor(minutes / 60)}:${two(minutes % 60)}:${two((hundredths % 6000) / 100)}.${two(hundredths % 100)}`;
}

function eventText({ style, lines, active }: CaptionEvent, frame: RenderPlan['frame']): string {
  const texts = lineTexts(lines, active);
  const sized = (size: number, of: readonly string[][]) => `{\\fs${fittingSize(size, of, frame)}}`;
  const { size } = STYLES[style];
  const smaller = fittingSize(size, lines, frame) < size ? sized(size, lines) : '';
  if (style !== 'cta') return smaller + texts.join('\\N');
  const place = `{\\pos(${frame.width / 2},${Math.round(frame.height * 0.56)})}`;
  const [first, ...rest] = texts;
  if (rest.length === 0) return `${place}${smaller}${first}`;
  const { hookSize, ctaSize } = CAPTION_SPEC;
  return `${place}${sized(hookSize, lines.slice(0, 1))}${first}\\N${sized(ctaSize, lines.slice(1))}${rest.join('\\N')}`;
}

/** A long word or name would run out of the picture, and a long text over the hook above it. */
function fittingSize(size: number, lines: readonly string[][], frame: RenderPlan['frame']): number {
  const widest = Math.max(...lines.map(widthOf)) * CAPTION_SPEC.letterHeight;
  const fitting = Math.min((frame.width * 0.93) / widest, (frame.height * 0.42) / lines.length);
  return Math.min(size, Math.floor(fitting));
}

const LEFTWARDS = /^\P{L}*[\p{Script=Arabic}\p{Script=Hebrew}]/u;

function lineTexts(lines: readonly string[][], active: number | undefined): string[] {
  let position = 0;
  return lines.map((line) => {
    // The lit word splits its line, whose parts would else be read from the left, one by one.
    const mark = LEFTWARDS.test(line.join(' ')) ? '\u200F' : '';
    const marked = line.flatMap((word) => {
      const text = escapeText(word);
      const isLit = position === active;
      position += 1;
      if (!text) return [];
      return isLit ? `{\\1c${HIGHLIGHT}&}${mark}${text}{\\1c${WHITE}&}` : mark + text;
    });
    return joinWords(marked);
  });
}

/** What the font has no sign for would be drawn as a box; ©, ® and ™ count as emoji too. */
const EMOJI =
  /(?![©®™])\p{Extended_Pictographic}|\p{Regional_Indicator}|\p{Emoji_Modifier}|\u{200D}|\u{FE0F}|\u{20E3}/gu;

/** Braces and backslashes would be commands. */
const escapeText = (word: string): string =>
  word.replace(EMOJI, '').replaceAll('{', '(').replaceAll('}', ')').replaceAll('\\', '/');
