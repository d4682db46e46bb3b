/** JSON:API requests to App Store Connect, signed with the owner's key. */

import { trimmedText } from '#common/loose-values.ts';
import {
  type RequestFailure,
  type RequestOptions,
  type RequestQuery,
  requestJson,
  usualPatience,
} from '#node/request.ts';
import { AppStoreConnectError } from './error.ts';
import { isHourSpent, noteHourlyLimit } from './hourly-limit.ts';
import { type AscCredentials, getJwtToken } from './token.ts';

export type AscResource = {
  id: string;
  type: string;
  attributes?: Record<string, unknown>;
  relationships?: Record<string, { data?: AscReference | AscReference[] | null }>;
};

export type AscReference = { id: string; type: string };

export type AscDocument<Data = unknown> = {
  data?: Data;
  included?: AscResource[];
  links?: { next?: string };
  errors?: unknown;
};

export type AscQuery = RequestQuery;

type AscRequest = { method?: string; query?: AscQuery; body?: Record<string, unknown> };

/** `/v2/…` as it stands, everything else below version 1. */
const ascPath = (path: string) => (path.startsWith('/v2/') ? path : `/v1${path}`);

/** Every attempt gets a token that is still good; a bad key fails before anything is sent. */
export const ascAuthorization = (credentials: AscCredentials) => () => ({
  Authorization: `Bearer ${getJwtToken(credentials)}`,
});

/** What every request to Apple has, reports included. */
export const ascRequest = (credentials: AscCredentials) =>
  ({
    isTimed: true,
    onHeaders: (headers) => noteHourlyLimit(credentials, headers),
    patience: (failure, attempt) =>
      isHourSpent(credentials) ? null : usualPatience(failure, attempt),
  }) satisfies RequestOptions;

/** Callers use it for resources that this client has no function for. */
export function ascRawFetch<Data = unknown>(
  credentials: AscCredentials,
  path: string,
  { method = 'GET', query, body }: AscRequest = {},
): Promise<AscDocument<Data>> {
  return requestJson('app-store-connect', ascPath(path), {
    ...ascRequest(credentials),
    method,
    ...(query && { query }),
    body,
    headers: ascAuthorization(credentials),
    // Nobody can tell whether a write that failed was carried out after all.
    ...(method !== 'GET' && { patience: () => null }),
    toError: (failure) => {
      const { status, body: answer } = failure;
      return ascError(failure, 'App Store Connect request', {
        code: firstErrorText(answer?.errors, 'code') ?? 'ASC_API_ERROR',
        message:
          describeAscErrors(answer?.errors) ?? `App Store Connect API error (${status ?? 'none'})`,
      });
    },
  });
}

/** `refusal` is what the service itself says, where it has answered. */
export function ascError(
  failure: RequestFailure,
  request: string,
  refusal: { code: string; message: string },
): AppStoreConnectError {
  const { kind, status, message, isOutcomeUnknown } = failure;
  if (kind === 'timeout') {
    const timedOut = isOutcomeUnknown ? message : `${request} timed out`;
    return new AppStoreConnectError(504, 'ASC_TIMEOUT', timedOut, failure);
  }
  if (kind === 'clock') return new AppStoreConnectError(401, refusal.code, message, failure);
  if (status === null || status < 400) {
    return new AppStoreConnectError(500, 'ASC_REQUEST_FAILED', message, failure);
  }
  return new AppStoreConnectError(status, refusal.code, refusal.message, failure);
}

/** The details of all errors, the associated ones too, each text once. */
export function describeAscErrors(errors: unknown): string | null {
  if (!Array.isArray(errors)) return null;
  const all = errors.flatMap((error) => [
    error,
    ...Object.values(error?.meta?.associatedErrors ?? {}).flat(),
  ]);
  const texts = all.map((error) => trimmedText(error?.detail) ?? trimmedText(error?.title));
  return [...new Set(texts.filter((text) => text !== null))].join(' ') || null;
}

export function firstErrorText(errors: unknown, member: 'code' | 'detail'): string | null {
  return Array.isArray(errors) ? trimmedText(errors[0]?.[member]) : null;
}
