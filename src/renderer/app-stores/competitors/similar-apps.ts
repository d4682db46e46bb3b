/** The apps that a store shows beside one. */

import { asArray, fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import type { FoundApp } from './watch-list.ts';

export type SimilarApp = FoundApp & { rating: number | null; reviewsCount: number | null };

export const similarAppsOf = (answer: unknown): SimilarApp[] =>
  asArray(answer)
    .map(fieldsOf)
    .map((app) => ({
      storeId: String(app.appId ?? ''),
      title: trimmedText(app.title) ?? '',
      developer: trimmedText(app.developer) ?? '',
      iconUrl: trimmedText(app.icon),
      rating: parseNumber(app.rating),
      reviewsCount: parseNumber(app.reviewsCount),
    }))
    .filter(({ title }) => title !== '');
