/** Search terms of which the owner doesn't want to hear again; the co-founder remembers them too. */

import { normalizeKeyword } from '#common/keyword.ts';
import { upsertFact } from '../memory/facts-and-episodes/facts.ts';

export const DISMISS_KEY_PREFIX = 'aso_review_dismissed_';

/** Spellings that differ in their signs alone share one. */
export const dismissFactKey = (locale: string, keyword: string): string =>
  `${DISMISS_KEY_PREFIX}${locale.toLowerCase()}_${normalizeKeyword(keyword).replace(/[^\p{L}\p{N}]+/gu, '_')}`;

export async function dismissAsoKeyword(
  ownerEmail: string,
  appId: string,
  locale: string,
  keyword: string,
): Promise<void> {
  await upsertFact({
    ownerEmail,
    appId,
    key: dismissFactKey(locale, keyword),
    value: `Owner dismissed the ASO review suggestion for "${keyword}" (${locale}). Don't suggest adding or removing it again unless the data changes a lot.`,
    source: 'user',
    kind: 'preference',
    status: 'active',
    confidence: 1,
    importance: 0.4,
  });
}
