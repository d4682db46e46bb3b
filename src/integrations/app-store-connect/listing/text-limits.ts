/** Whether texts fit into the App Store, and how they are made to. */

import { ASC_METADATA_LIMITS, type AscTextField } from '#common/store-text-limits.ts';

type Texts = Partial<Record<AscTextField, string | null>>;

type LimitViolation = {
  field: AscTextField;
  charCount: number;
  maxChars: number;
  overBy: number;
};

type Limits = Readonly<Partial<Record<AscTextField, number>>>;

function violationOf(
  field: AscTextField,
  { length }: string,
  limits: Limits = ASC_METADATA_LIMITS,
): LimitViolation | null {
  const maxChars = limits[field] ?? Infinity;
  const overBy = length - maxChars;
  return overBy > 0 ? { field, charCount: length, maxChars, overBy } : null;
}

/** What to tell a model whose text doesn't fit; null for one that does. */
export function validateAscMetadataValue(field: AscTextField, value: string): string | null {
  const violation = violationOf(field, value);
  if (!violation) return null;
  const { charCount, maxChars, overBy } = violation;
  return `${field} is ${charCount} characters — Apple's limit is ${maxChars} (${overBy} over). Rewrite the copy to fit within ${maxChars} characters and retry; do not just cut it off mid-word.`;
}

const FIELDS = Object.keys(ASC_METADATA_LIMITS) as AscTextField[];

export const findLocalizationLimitViolations = (texts: Texts, limits?: Limits): LimitViolation[] =>
  FIELDS.flatMap((field) => violationOf(field, texts[field] ?? '', limits) ?? []);

export const formatViolationFeedback = (violations: readonly LimitViolation[]): string =>
  violations
    .map(
      ({ field, charCount, maxChars, overBy }) =>
        `- ${field}: ${charCount} characters, at most ${maxChars} are allowed (${overBy} too many)`,
    )
    .join('\n');

/** Between words or keywords, unless that would take half of it away. */
export function clampAtWordBoundary(value: string, maxChars: number): string {
  if (value.length <= maxChars) return value;
  const start = value.slice(0, maxChars);
  const boundary = Math.max(start.lastIndexOf(' '), start.lastIndexOf(','));
  const kept = boundary > maxChars * 0.5 ? start.slice(0, boundary) : start;
  return kept.replace(/[,\s]+$/, '');
}

export function clampLocalizationFields<Fields extends Texts>(texts: Fields): Fields {
  const clamped = findLocalizationLimitViolations(texts).map(({ field, maxChars }) => [
    field,
    clampAtWordBoundary(texts[field] ?? '', maxChars),
  ]);
  return { ...texts, ...Object.fromEntries(clamped) };
}
