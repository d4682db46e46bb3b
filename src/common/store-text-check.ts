/** Whether texts fit into their store, and how they are made to. */

import type { ExternalAction } from './action-schemas.ts';
import { REPLY_LIMITS } from './review-replies.ts';
import type { StorePlatform } from './store-platform.ts';
import {
  ASC_METADATA_LIMITS,
  type AscTextField,
  PAGE_TEXT_LIMITS,
  PLAY_LISTING_LIMITS,
  storeTextLength,
} from './store-text-limits.ts';

type Texts = Partial<Record<AscTextField, string | null>>;

type LimitViolation = {
  field: AscTextField;
  charCount: number;
  maxChars: number;
  overBy: number;
};

/** What to tell a model whose text doesn't fit; null for one that does. */
function refusalOf(
  platform: StorePlatform,
  what: string,
  text: string,
  maxChars: number,
): string | null {
  const charCount = storeTextLength(platform, text);
  const overBy = charCount - maxChars;
  if (overBy <= 0) return null;
  const owner = platform === 'google' ? "Google's" : "Apple's";
  return `${what} is ${charCount} characters — ${owner} limit is ${maxChars} (${overBy} over). Rewrite the copy to fit within ${maxChars} characters and retry; do not just cut it off mid-word.`;
}

export const validateAscMetadataValue = (field: AscTextField, value: string): string | null =>
  refusalOf('apple', field, value, ASC_METADATA_LIMITS[field]);

/** Of a proposed change: nobody should approve a text that its store refuses. */
export function validateStoreText(action: ExternalAction): string | null {
  switch (action.type) {
    case 'asc_metadata_update':
      return validateAscMetadataValue(action.field, action.proposedValue);
    case 'google_play_metadata_update': {
      const { field, proposedValue } = action;
      return refusalOf('google', field, proposedValue, PLAY_LISTING_LIMITS[field]);
    }
    case 'asc_review_reply':
      return refusalOf('apple', 'The reply', action.proposedReply, REPLY_LIMITS.apple);
    default:
      return null;
  }
}

const FIELDS = Object.keys(ASC_METADATA_LIMITS) as AscTextField[];

export const findLocalizationLimitViolations = (
  texts: Texts,
  platform: StorePlatform = 'apple',
): LimitViolation[] =>
  FIELDS.flatMap((field) => {
    const charCount = storeTextLength(platform, texts[field] ?? '');
    const maxChars = PAGE_TEXT_LIMITS[platform][field] ?? Infinity;
    const overBy = charCount - maxChars;
    return overBy > 0 ? { field, charCount, maxChars, overBy } : [];
  });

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
