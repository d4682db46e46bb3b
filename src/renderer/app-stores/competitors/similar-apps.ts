/** The apps that a store shows beside one. */

import type { NeighbourApp } from '#common/api/store-apps.ts';
import {
  asArray,
  fieldsOf,
  parseNumber,
  trimmedText,
  type Unchecked,
} from '#common/loose-values.ts';
import type { FoundApp } from './watch-list.ts';

export type SimilarApp = FoundApp & { rating: number | null; reviewsCount: number | null };

export const similarAppsOf = (answer: unknown): SimilarApp[] =>
  asArray(answer)
    .map((one): Unchecked<NeighbourApp> => fieldsOf(one))
    .map((app) => ({
      storeId: String(app.appId ?? ''),
      title: trimmedText(app.title) ?? '',
      developer: trimmedText(app.developer) ?? '',
      iconUrl: trimmedText(app.icon),
      rating: parseNumber(app.rating),
      reviewsCount: parseNumber(app.reviewsCount),
    }))
    .filter(({ title }) => title !== '');
