/** What changed between two texts, line by line, with the lines around each change. */

import { structuredPatch } from 'diff';

export type DiffLine = {
  kind: 'context' | 'add' | 'del';
  /** Null for a line that the text doesn't have. */
  oldNo: number | null;
  newNo: number | null;
  text: string;
};

export type DiffHunk = {
  header: string;
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  lines: DiffLine[];
};

export type UnifiedDiffModel = { additions: number; deletions: number; hunks: DiffHunk[] };

export const normalize = (value: string | null | undefined): string =>
  (value ?? '').replaceAll('\r\n', '\n');

/** Each raw line begins with its mark. */
export function parseHunkLines(raw: readonly string[], oldStart: number, newStart: number) {
  const lines: DiffLine[] = [];
  let oldNo = oldStart;
  let newNo = newStart;
  for (const line of raw) {
    const mark = line[0];
    const text = line.slice(1);
    // Only says that the text ends without a line break.
    if (mark === '\\') continue;
    if (mark === '+') lines.push({ kind: 'add', oldNo: null, newNo: newNo++, text });
    else if (mark === '-') lines.push({ kind: 'del', oldNo: oldNo++, newNo: null, text });
    else lines.push({ kind: 'context', oldNo: oldNo++, newNo: newNo++, text });
  }
  const count = (kind: DiffLine['kind']) => lines.filter((line) => line.kind === kind).length;
  return { lines, additions: count('add'), deletions: count('del') };
}

const CONTEXT_LINES = 3;

/** A side without lines is named by the line before it. */
const rangeText = (start: number, lines: number) => `${lines === 0 ? start - 1 : start},${lines}`;

/** Null where nothing differs. */
export function buildUnifiedDiff(
  oldText: string | null | undefined,
  newText: string | null | undefined,
  filename = 'file',
): UnifiedDiffModel | null {
  const [before, after] = [normalize(oldText), normalize(newText)];
  if (before === after) return null;
  const options = { context: CONTEXT_LINES };
  const patch = structuredPatch(filename, filename, before, after, undefined, undefined, options);
  const hunks = patch.hunks.map(({ oldStart, oldLines, newStart, newLines, lines }) => ({
    header: `@@ -${rangeText(oldStart, oldLines)} +${rangeText(newStart, newLines)} @@`,
    ...{ oldStart, oldLines, newStart, newLines },
    ...parseHunkLines(lines, oldStart, newStart),
  }));
  if (hunks.length === 0) return null;
  const total = (counted: 'additions' | 'deletions') =>
    hunks.reduce((sum, hunk) => sum + hunk[counted], 0);
  return { additions: total('additions'), deletions: total('deletions'), hunks };
}
