/** What a request says, read with care: it comes from pages. */

import { asArray, trimmedText } from '#common/loose-values.ts';
import type { SeoProject } from '#common/seo.ts';
import { ownerOf } from '#server/api/requests.ts';
import type { ServerContext } from '#server/http.ts';
import { requireProject } from '../store/projects.ts';

/** The owner's project of that id; refused when there is none. */
export const projectIn = (c: ServerContext, id: unknown): SeoProject =>
  requireProject(ownerOf(c), String(id ?? ''));

export const textIn = (value: unknown): string | undefined =>
  typeof value === 'string' && value ? value : undefined;

/** Undefined for what isn't there and for what is no number. */
export function numberIn(value: unknown): number | undefined {
  const text = String(value ?? '').trim();
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

/** The texts of a list; of one text, its lines and what stands between its commas. */
export function textsOf(value: unknown): string[] {
  const pieces = typeof value === 'string' ? value.split(/[\n,]/) : asArray(value);
  return pieces.flatMap((piece) => trimmedText(piece) ?? []);
}
