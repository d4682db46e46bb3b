/** What a request says, read with care: paths and bodies come from pages. */

import type { LocalSeoRequest } from '#bridge/seo.ts';
import { asArray, asRecord, type LooseRecord, trimmedText } from '#common/loose-values.ts';

export type SeoRequest = {
  method: LocalSeoRequest['method'];
  path: string;
  /** Of the path, below its root. */
  first: string | null;
  second: string | null;
  query: URLSearchParams;
  body: LooseRecord;
  owner: string;
};

export function readRequest({ path, method, body, ownerEmail }: LocalSeoRequest) {
  const [place = '', query = ''] = path.split('?', 2);
  const [root = '', first = null, second = null] = place.split('/').filter(Boolean);
  const request: SeoRequest = {
    method,
    path,
    first,
    second,
    query: new URLSearchParams(query),
    body: asRecord(body) ?? {},
    owner: ownerEmail,
  };
  return { root, request };
}

export const textIn = (query: URLSearchParams, name: string): string | undefined =>
  query.get(name) || undefined;

/** Undefined for what isn't there and for what is no number. */
export function numberIn(query: URLSearchParams, name: string): number | undefined {
  const text = query.get(name)?.trim();
  const number = Number(text);
  return text && Number.isFinite(number) ? number : undefined;
}

/** The texts of a list; of one text, its lines and what stands between its commas. */
export function textsOf(value: unknown): string[] {
  const pieces = typeof value === 'string' ? value.split(/[\n,]/) : asArray(value);
  return pieces.flatMap((piece) => trimmedText(piece) ?? []);
}
