import type { publicDiaryRoutes } from '#common/api/public-diary.ts';
import type { Handler } from '#server/api/area.ts';
import { error, ok } from '#server/http.ts';
import { fetchDiaryEntries } from '../messaging/public-diary.ts';

/** Whoever calls is nobody in particular. */
export const getPublicDiary: Handler<typeof publicDiaryRoutes.getPublicDiary> = async (
  c,
  given,
) => {
  const slug = String(given.slug);
  const entries = await fetchDiaryEntries(slug, Number(given.limit));
  if (entries.length === 0) return error(c, 'NOT_FOUND', 'Diary not found or empty', 404);
  return ok(c, { slug, entries });
};
