/** Takes sentences out of a briefing so that the rest still reads as one. */

/** A bullet, or the name of a section in front of its text. */
const LINE_START = /^\s*(?:(?:[-•*]|\d+\.)\s+)?(?:\*\*\p{Extended_Pictographic}[^*]*\*\*:?\s+)?/u;

export const sentencesOf = (text: string): string[] => text.split(/\n|(?<=[.!?])\s+/);

/** Leaves out the other sentences; a line that has nothing left goes with them. */
export function keepSentences(text: string, isSound: (part: string) => boolean): string {
  const lines = text.split('\n').flatMap((line) => {
    const start = LINE_START.exec(line)?.[0] ?? '';
    const sentences = sentencesOf(line.slice(start.length));
    const kept = sentences.filter(isSound);
    if (kept.length === sentences.length) return [line];
    const rest = kept.join(' ');
    return /\p{L}/u.test(rest) ? [start + rest] : [];
  });
  return lines.join('\n');
}

/** A line of its own, in bold or marked as a heading, that begins with an emoji. */
const HEADING = /^\s*(?:(#+)\s*(?:\*\*)?|\*\*)\s*\p{Extended_Pictographic}[^*]*(?:\*\*)?:?\s*$/u;
const LOWEST_LEVEL = 7;

/** Without the headings that have nothing under them. */
export function withoutEmptySections(markdown: string): string {
  const levelOf = (line: string | undefined) => {
    const heading = HEADING.exec(line ?? '');
    return heading && (heading[1]?.length ?? LOWEST_LEVEL);
  };
  const lines = markdown.split('\n');
  const kept = lines.filter((line, index) => {
    const level = levelOf(line);
    if (!level) return true;
    const next = lines.slice(index + 1).find((one) => one.trim());
    return next !== undefined && (levelOf(next) ?? Number.POSITIVE_INFINITY) > level;
  });
  const text = kept.join('\n');
  return kept.length === lines.length ? text : text.replace(/\n{3,}/g, '\n\n').trimEnd();
}
