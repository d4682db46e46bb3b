/**
 * How the public Google Play speaks: pages that hold their data as lists without names, and one address
 * that answers further questions in the same form. Nothing of a page is ever run.
 */

import { asArray, asRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { StoreAccessError, type StoreRequest, storeFetch } from './store-access.ts';

export type PlayLocale = { country: string; lang: string };

type Place = readonly (number | string)[];

/** What stands at a place of nested lists; a negative number counts from the end. */
export function at(value: unknown, ...place: Place): unknown {
  return place.reduce<unknown>(
    (found, key) =>
      typeof key === 'number' ? asArray(found).at(key) : (asRecord(found)?.[key] ?? undefined),
    value,
  );
}

export const textAt = (value: unknown, ...place: Place): string | null => {
  const found = at(value, ...place);
  return typeof found === 'string' ? found.trim() || null : null;
};

export const numberAt = (value: unknown, ...place: Place): number | null => {
  const found = at(value, ...place);
  return typeof found === 'number' ? found : null;
};

export type PlayPage = {
  /** The page's blocks of data. Their numbers change, so a block is known by what it holds. */
  blocks: unknown[];
  /** Sent back with further questions: their order belongs to the visit. */
  cookies: string | null;
};

const BLOCK = /AF_initDataCallback\((\{[\s\S]*?\})\);\s*<\/script>/g;
const DATA = /\bdata:([\s\S]*), sideChannel: \{\}\}$/;

/** Null for what the store doesn't have. */
export async function readPlayPage(
  path: string,
  { country, lang }: PlayLocale,
  request: Pick<StoreRequest, 'haste'> = {},
): Promise<PlayPage | null> {
  const url = new URL(serviceAddress('google-play-store') + path);
  url.searchParams.set('hl', lang);
  url.searchParams.set('gl', country);
  const { ok, status, text, cookies } = await storeFetch(url, request);
  if (status === 404) return null;
  if (!ok) throw unreadable(`Google Play refused the request (${status}).`, status);
  const blocks = Array.from(text.matchAll(BLOCK), ([, block = '']) => {
    // A list is no record, so it gets a name.
    return parseRecord(`{"data":${DATA.exec(block)?.[1] ?? null}}`)?.data;
  });
  if (blocks.length === 0) throw unreadable('Google Play gave a page without data.', status);
  return { blocks, cookies };
}

/** `question` has the form that the store's own pages send. */
export async function askPlay(
  name: string,
  question: unknown,
  { country, lang }: PlayLocale,
  { cookies, ...request }: Pick<StoreRequest, 'haste'> & Partial<Pick<PlayPage, 'cookies'>> = {},
): Promise<unknown> {
  const url = new URL(`${serviceAddress('google-play-store')}/_/PlayStoreUi/data/batchexecute`);
  url.search = String(
    new URLSearchParams({
      rpcids: name,
      hl: lang,
      gl: country,
      authuser: '',
      'soc-app': '121',
      'soc-platform': '1',
      'soc-device': '1',
    }),
  );
  const { ok, status, text } = await storeFetch(url, {
    ...request,
    method: 'POST',
    headers: cookies ? { Cookie: cookies } : {},
    body: new URLSearchParams({
      'f.req': JSON.stringify([[[name, JSON.stringify(question), null, 'generic']]]),
    }),
  });
  if (!ok) throw unreadable(`Google Play refused the request (${status}).`, status);
  // A line that no script can run stands before the answer.
  const answer = parseRecord(`{"parts":${text.slice(text.indexOf('['))}}`);
  const part = asArray(answer?.parts).find((one) => at(one, 1) === name);
  if (!part) throw unreadable("Google Play gave an answer that can't be read.", status);
  return parseRecord(`{"data":${textAt(part, 2) ?? null}}`)?.data;
}

function unreadable(message: string, status: number): StoreAccessError {
  return new StoreAccessError('STORE_HTTP_ERROR', {
    service: 'Google Play',
    status,
    kind: 'unreadable',
    message,
    retryAfterMs: null,
    cause: undefined,
  });
}

export type ListedApp = {
  appId: string;
  title: string;
  developer: string;
  icon: string | null;
  rating: number | null;
};

/** Where a list keeps an app's id, title, developer, icon and rating. */
type ListForm = Record<keyof ListedApp, Place>;

const IN_SECTION: ListForm = {
  appId: [0, 0, 0],
  title: [0, 3],
  developer: [0, 14],
  icon: [0, 1, 3, 2],
  rating: [0, 4, 1],
};

const IN_COLLECTION: ListForm = {
  appId: [0, 0],
  title: [3],
  developer: [14],
  icon: [1, 3, 2],
  rating: [4, 1],
};

const IN_FURTHER_PAGE: ListForm = {
  appId: [12, 0],
  title: [2],
  developer: [4, 0, 0, 0],
  icon: [1, 1, 0, 3, 2],
  rating: [6, 0, 2, 1, 1],
};

/** The card of the one app that was plainly meant. */
const ON_CARD: ListForm = {
  appId: [16, 3, 12, 0, 0],
  title: [16, 2, 0, 0],
  developer: [16, 2, 68, 0],
  icon: [16, 2, 95, 0, 3, 2],
  rating: [16, 2, 51, 0, 1],
};

function listed(entries: unknown, form: ListForm): ListedApp[] {
  return asArray(entries).flatMap((entry) => {
    const appId = textAt(entry, ...form.appId);
    if (!appId) return [];
    return [
      {
        appId,
        title: textAt(entry, ...form.title) ?? appId,
        developer: textAt(entry, ...form.developer) ?? '',
        icon: textAt(entry, ...form.icon),
        rating: numberAt(entry, ...form.rating),
      },
    ];
  });
}

type AppList = { apps: ListedApp[]; next: string | null };

/** Null where a page has no such list, which isn't the same as an empty one. */
export function searchResultsOn({ blocks }: PlayPage): AppList | null {
  const sections = blocks.map((block) => asArray(at(block, 0, 1))).find(({ length }) => length > 0);
  if (!sections) return null;
  const results = sections.find((section) => Array.isArray(at(section, 22, 0)));
  const card = listed([at(sections[0], 23)], ON_CARD);
  return {
    apps: [...card, ...listed(at(results, 22, 0), IN_SECTION)],
    next: textAt(results, 22, 1, 3, 1),
  };
}

export function collectionOn({ blocks }: PlayPage): AppList | null {
  const found = blocks
    .map((block) => at(block, 0, 1, 0, 21))
    .find((one) => asArray(at(one, 0)).length);
  if (!found) return null;
  return { apps: listed(at(found, 0), IN_COLLECTION), next: textAt(found, 1, 3, 1) };
}

const MEMBERS_OF_A_PAGE = [
  96, 27, 4, 8, 57, 30, 110, 79, 11, 16, 49, 1, 3, 9, 12, 104, 55, 56, 51, 10, 34, 77,
];

/** The list goes on page by page until it is long enough. */
export async function withFurtherPages(
  first: AppList,
  wanted: number,
  locale: PlayLocale,
  request: Parameters<typeof askPlay>[3],
): Promise<ListedApp[]> {
  const found = new Map(first.apps.map((app) => [app.appId, app]));
  let { next } = first;
  while (next && found.size < wanted) {
    const question = [[null, [[10, [10, 100]], true, null, MEMBERS_OF_A_PAGE], null, next]];
    const page = at(await askPlay('qnKhOb', question, locale, request), 0, 0);
    const known = found.size;
    for (const app of listed(at(page, 0), IN_FURTHER_PAGE)) {
      if (!found.has(app.appId)) found.set(app.appId, app);
    }
    next = found.size > known ? textAt(page, 7, 1) : null;
  }
  return [...found.values()].slice(0, wanted);
}

/** The store's pages ask for these members of each kind of entry. */
const CHART_KINDS = [
  1, 31, 104, 9, 8, 27, 12, 65, 110, 88, 11, 56, 55, 96, 10, 122, 72, 71, 64, 113, 139, 150, 169,
  165, 151, 163, 32, 16, 108, 100,
];
const CHART_MEMBERS: readonly (readonly [number, readonly number[]])[] = [
  [
    7,
    [
      1, 73, 96, 103, 97, 58, 50, 92, 52, 112, 69, 19, 31, 101, 123, 74, 49, 80, 38, 20, 10, 14, 79,
      43, 42, 139,
    ],
  ],
  [9, [1, 7, 9, 24, 12, 31, 5, 15, 27, 8, 13, 10]],
  [17, [1, 7, 9, 25, 13, 31, 5, 41, 27, 8, 14, 10]],
  [10, [1, 7, 6, 9]],
  [1, [1, 5, 14, 38, 19, 29, 34, 4, 12, 11, 6, 30, 43, 40, 42, 16, 10, 7]],
  [4, [1, 3, 5, 4, 7, 6, 11, 19, 21, 17, 15, 12, 16, 20]],
  [3, [1, 5, 14, 4, 10, 17]],
  [2, [1, 5, 7, 4, 13, 16, 12, 18]],
];
const CHART_PARTS = [
  64, 1, 195, 71, 8, 72, 9, 10, 11, 139, 12, 16, 145, 148, 150, 151, 152, 27, 30, 31, 96, 32, 34,
  163, 100, 165, 104, 169, 108, 110, 113, 55, 56, 57, 122,
];

/** In the order of the chart. */
export async function readPlayChart(
  chart: string,
  category: string,
  length: number,
  locale: PlayLocale,
): Promise<ListedApp[]> {
  const none = [[null, []]];
  const any = [null, none];
  const first = Array.from<unknown>({ length: 23 }).fill(null);
  Object.assign(first, { 0: [true], 2: none, 7: [null, 2], 14: [1], 22: [1] });
  const filters = [first, any, [...any, null, [true]], any, null, null, null, null, [none], [none]];
  const members = CHART_MEMBERS.flatMap(([part, wanted]) =>
    CHART_KINDS.map((kind) => [[part, kind], [wanted]]),
  );
  const form = [null, null, filters, [members]];
  const shape = [
    [8, [20, length]],
    true,
    null,
    CHART_PARTS,
    form,
    null,
    null,
    [[[1, 2], [10, 8, 9], [], []]],
  ];
  const answer = await askPlay('vyAe2', [[null, shape, [2, chart, category]]], locale);
  return listed(at(answer, 0, 1, 0, 28, 0), IN_SECTION);
}
