/** Requests to Meta's Graph API, each with the token of whose ads it reads or changes. */

import { errorMessage } from '#common/error-message.ts';
import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  trimmedText,
} from '#common/loose-values.ts';
import {
  ServiceError,
  type ServiceErrorDetails,
  type ServiceFailureKind,
} from '#common/service-error.ts';
import { type RequestFailure, requestJson } from '#node/request.ts';
import { config } from '#server/config/config.ts';
import { isZernioMetaToken } from './partner-route/marker.ts';

/** A connection is one, too. */
export type MetaAdsToken = { accessToken: string };

/** Every failure of a call to Meta. Its message is for the user and never holds a token. */
export class MetaMarketingError extends ServiceError {
  constructor(status: number, code: string, message: string, details?: ServiceErrorDetails) {
    super('Meta', status, code, message, details);
  }
}

export const invalidInput = (code: string, message: string) =>
  new MetaMarketingError(400, code, message);

type GraphRequest = {
  method?: 'GET' | 'POST';
  query?: LooseRecord;
  /** Sent as a form. */
  body?: LooseRecord;
};

const TIMEOUT_MS = 30_000;

/** Refusals may repeat what was sent. */
const SECRETS = ['access_token', 'client_secret', 'code', 'fb_exchange_token'];

export async function graphFetch(
  accessToken: string | null,
  path: string,
  { method = 'GET', query = {}, body = {} }: GraphRequest = {},
): Promise<LooseRecord> {
  if (isZernioMetaToken(accessToken)) {
    throw new MetaMarketingError(
      501,
      'META_PARTNER_UNSUPPORTED',
      'This Meta Ads action needs a direct Meta login.',
    );
  }
  const form = new URLSearchParams(texts(body, JSON.stringify));
  const sent = texts({ access_token: accessToken, ...query }, (list) => asArray(list).join(','));
  const answer = await requestJson(
    'meta-graph',
    `/${config.metaAdLibrary.graphApiVersion}${path}`,
    {
      method,
      query: sent,
      ...(form.size > 0 && { body: form }),
      timeoutMs: TIMEOUT_MS,
      kindOf: (refusal) => kindOf(fieldsOf(refusal.error)),
      toError: (failure) =>
        parseMetaError(
          failure,
          SECRETS.flatMap((name) => sent[name] ?? []),
        ),
    },
  );
  return withoutToken(answer);
}

/** Lists go into addresses with commas, and into forms as JSON, which takes every record. */
function texts(values: LooseRecord, listText: (list: unknown) => string): Record<string, string> {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(
    given.flatMap(([name, value]) => {
      const isList = Array.isArray(value);
      const text = isList
        ? listText(value)
        : asRecord(value)
          ? JSON.stringify(value)
          : String(value);
      return text === '' ? [] : [[name, text]];
    }),
  );
}

/** Meta answers 400 to nearly everything that it refuses. */
const KINDS: Readonly<Record<number, ServiceFailureKind>> = {
  1: 'unavailable',
  2: 'unavailable',
  3: 'forbidden',
  4: 'rate_limit',
  10: 'forbidden',
  17: 'rate_limit',
  32: 'rate_limit',
  102: 'auth',
  190: 'auth',
  341: 'rate_limit',
  613: 'rate_limit',
};
const NOT_FOUND = 33;

/** Meta calls this a trouble of its own, but the same question never gets another answer. */
const TOO_LARGE = /reduce the amount of data/i;

function kindOf({ code, error_subcode: subcode, message }: LooseRecord): ServiceFailureKind | null {
  if (typeof code !== 'number') return null;
  if (TOO_LARGE.test(String(message))) return 'rejected';
  if (subcode === NOT_FOUND) return 'not_found';
  if (code >= 200 && code < 300) return 'forbidden';
  return code >= 80_000 && code < 80_100 ? 'rate_limit' : (KINDS[code] ?? null);
}

export function parseMetaError(
  failure: RequestFailure,
  secrets: readonly string[],
): MetaMarketingError {
  const { kind, status, body, message: silence, isOutcomeUnknown } = failure;
  if (kind === 'timeout') {
    const message = isOutcomeUnknown ? silence : 'Meta Marketing API request timed out.';
    return new MetaMarketingError(504, 'META_MARKETING_TIMEOUT', message, failure);
  }
  if (!body) {
    const shown = status !== null && status >= 400 ? status : 500;
    return new MetaMarketingError(shown, 'META_MARKETING_REQUEST_FAILED', silence, failure);
  }
  const { message, code } = fieldsOf(body.error);
  const own = trimmedText(message) ?? trimmedText(body.error);
  return new MetaMarketingError(
    status ?? 500,
    code === undefined ? 'META_MARKETING_API_ERROR' : `META_${code}`,
    secrets.reduce((text, secret) => text.replaceAll(secret, '…'), own ?? silence),
    failure,
  );
}

/** The addresses of other pages carry the caller's token, and answers reach models and screens. */
function withoutToken(answer: LooseRecord): LooseRecord {
  const paging = asRecord(answer.paging);
  if (!paging) return answer;
  const cleaned = Object.entries(paging).map(([name, value]) => {
    if (typeof value !== 'string') return [name, value];
    const address = new URL(value);
    address.searchParams.delete('access_token');
    return [name, address.href];
  });
  return { ...answer, paging: Object.fromEntries(cleaned) };
}

// Ids, which a model may have made up

const DIGITS = /^\d+$/;

/** The node of a campaign, an ad set or an ad. */
export function objectPath(id: string): string {
  const trimmed = id.trim();
  if (DIGITS.test(trimmed)) return `/${trimmed}`;
  throw invalidInput('META_ID_INVALID', `Nothing at Meta has the id "${trimmed}".`);
}

/** Without `act_`. */
export const plainMetaAdAccountId = (id: string): string => id.trim().replace(/^act_/, '');

export function normalizeMetaAdAccountId(id: string): string {
  const plain = plainMetaAdAccountId(id);
  return plain && `act_${plain}`;
}

export const accountPath = (id: string): string =>
  objectPath(plainMetaAdAccountId(id)).replace('/', '/act_');

// Lists

export type GraphPage = { data: LooseRecord[]; paging?: unknown };

export type PageOptions = { limit?: number | undefined; after?: string | undefined };

const PAGE_SIZE = 100;
const MAX_PAGE_SIZE = 500;

function pageSize(limit = 0): number {
  return limit >= 1 ? Math.min(Math.trunc(limit), MAX_PAGE_SIZE) : PAGE_SIZE;
}

/** How many rows of a list Meta has last answered at once, where it found more too many. */
const fittingSizes = new Map<string, number>();

/** Meta weighs what it answers: where it finds a page of the list too large, half of it is asked for. */
export async function readFitting<Answer>(
  list: string,
  limit: number | undefined,
  read: (limit: number) => Promise<Answer>,
): Promise<Answer> {
  let size = Math.min(pageSize(limit), fittingSizes.get(list) ?? MAX_PAGE_SIZE);
  while (true) {
    try {
      return await read(size);
    } catch (error) {
      if (size === 1 || !TOO_LARGE.test(errorMessage(error))) throw error;
      size = Math.floor(size / 2);
      fittingSizes.set(list, size);
    }
  }
}

export async function readPage(
  { accessToken }: MetaAdsToken,
  path: string,
  query: LooseRecord,
  { limit, after }: PageOptions = {},
): Promise<GraphPage> {
  const answer = await readFitting(path, limit, (size) =>
    graphFetch(accessToken, path, { query: { ...query, limit: size, after } }),
  );
  if (!Array.isArray(answer.data)) throw incomplete();
  return { ...answer, data: answer.data.map(fieldsOf) };
}

const incomplete = () =>
  new MetaMarketingError(
    502,
    'META_INCOMPLETE_ANSWER',
    'Meta answered without what was asked for. Try again later.',
    { kind: 'unreadable' },
  );

/** Null on the last page, which has cursors too. */
export function metaNextCursor(page: Pick<GraphPage, 'paging'>): string | null {
  const { next, cursors } = fieldsOf(page.paging);
  return next ? trimmedText(fieldsOf(cursors).after) : null;
}

export async function readAllPages(
  read: (page: PageOptions) => Promise<GraphPage>,
): Promise<LooseRecord[]> {
  const rows: LooseRecord[] = [];
  let after: string | undefined;
  while (true) {
    const page = await read({ limit: MAX_PAGE_SIZE, after });
    rows.push(...page.data);
    const next = metaNextCursor(page);
    if (!next) return rows;
    if (next === after) throw incomplete();
    after = next;
  }
}
