/** What goes wrong between us and Google, in words that a user can act on. */

import { ServiceError, type ServiceErrorDetails } from '#common/service-error.ts';
import type { RequestFailure } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';

export class GooglePlayConnectError extends ServiceError {
  declare readonly status: number;

  constructor(status: number, code: string, message: string, details?: ServiceErrorDetails) {
    super('Google Play', status, code, message, details);
  }
}

/** Refusals of the token endpoint that last until the user changes the key or its rights. */
const REFUSED_CREDENTIALS = new Set([
  'GOOGLE_PLAY_CREDENTIALS_MISSING',
  'INVALID_SERVICE_ACCOUNT_JSON',
  'access_denied',
  'invalid_client',
  'invalid_grant',
  'invalid_scope',
  'unauthorized_client',
]);

/** Whether trying again can't help: the access itself was refused. */
export function isPermanentGooglePlayConnectError(error: unknown): boolean {
  if (!(error instanceof GooglePlayConnectError) || error.kind === 'clock') return false;
  return REFUSED_CREDENTIALS.has(error.code) || ['auth', 'forbidden'].includes(error.kind);
}

const USED_UP_QUOTA = /quota|rate.?limit|resource.?exhausted/i;

/** What a request ended with. `refusal` is Google's own answer, where there is one. */
export function googlePlayError(
  failure: RequestFailure,
  request: { name: string; timeoutCode: string; failureCode: string },
  refusal: { code: string; message: string },
): GooglePlayConnectError {
  const { kind, status, body, message, isOutcomeUnknown } = failure;
  if (kind === 'timeout') {
    const timedOut = isOutcomeUnknown ? message : `${request.name} timed out`;
    return new GooglePlayConnectError(504, request.timeoutCode, timedOut, failure);
  }
  if (kind === 'clock' || status === null || status < 400 || !body) {
    return new GooglePlayConnectError(500, request.failureCode, message, failure);
  }
  // Google also answers 403 when a quota is used up, and that passes.
  const isUsedUp = kind === 'forbidden' && USED_UP_QUOTA.test(`${refusal.code} ${refusal.message}`);
  const details = isUsedUp ? { ...failure, kind: 'rate_limit' as const } : failure;
  return new GooglePlayConnectError(status, refusal.code, refusal.message, details);
}

/** The `error` member of a Google error body. */
export type GoogleErrorBody = {
  code?: unknown;
  status?: unknown;
  message?: unknown;
  details?: unknown;
};

export function googleErrorCode(error: GoogleErrorBody, fallback: string): string {
  if (typeof error.status === 'string' && error.status) return error.status;
  return ['string', 'number'].includes(typeof error.code) && error.code
    ? String(error.code)
    : fallback;
}

const GOOGLE_API_NAMES: Readonly<Record<string, string>> = {
  'androidpublisher.googleapis.com': 'Google Play Android Developer API',
  'playdeveloperreporting.googleapis.com': 'Google Play Developer Reporting API',
  'storage.googleapis.com': 'Cloud Storage API',
  'storage-api.googleapis.com': 'Google Cloud Storage JSON API',
};

type DisabledApiDetail = {
  reason?: unknown;
  metadata?: { service?: string; consumer?: string; activationUrl?: string };
};

/** Says how to enable the API that the error is about; null when it is about something else. */
export function describeDisabledGoogleApi(error: GoogleErrorBody): string | null {
  const message = typeof error.message === 'string' ? error.message : '';
  const details: (DisabledApiDetail | null)[] = Array.isArray(error.details) ? error.details : [];
  const info = details.find((detail) => detail?.reason === 'SERVICE_DISABLED');
  if (!info && !/has not been used in project|SERVICE_DISABLED/i.test(message)) return null;

  const service =
    info?.metadata?.service ||
    /[a-z0-9-]+\.googleapis\.com/i.exec(message)?.[0].toLowerCase() ||
    '';
  const projectId =
    info?.metadata?.consumer?.replace(/^projects\//, '') ||
    /project (\d+)/.exec(message)?.[1] ||
    '';
  const apiName =
    (Object.hasOwn(GOOGLE_API_NAMES, service) && GOOGLE_API_NAMES[service]) ||
    /^(.+? API) has not been used/.exec(message)?.[1] ||
    'A required Google API';
  const enableUrl = info?.metadata?.activationUrl || apiLibraryPage(service, projectId);
  const project = projectId || 'of this service account';
  return `${apiName} is not enabled for Google Cloud project ${project}. Enable it at ${enableUrl}, wait a few minutes, then try again.`;
}

function apiLibraryPage(service: string, projectId: string): string {
  const library = `${serviceAddress('google-cloud-console')}/apis/library`;
  if (!service) return library;
  const project = projectId ? `?project=${encodeURIComponent(projectId)}` : '';
  return `${library}/${encodeURIComponent(service)}${project}`;
}
