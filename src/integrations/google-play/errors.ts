/** What goes wrong between us and Google, in words that a user can act on. */

import { serviceAddress } from '#node/service-addresses.ts';

export class GooglePlayConnectError extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = 'GooglePlayConnectError';
    this.status = status;
    this.code = code;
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

/**
 * Whether trying again can't help: the access itself was refused. Google also answers 403 when a quota
 * is used up, and that passes.
 */
export function isPermanentGooglePlayConnectError(error: unknown): boolean {
  if (!(error instanceof GooglePlayConnectError)) return false;
  if (REFUSED_CREDENTIALS.has(error.code)) return true;
  if (error.status !== 401 && error.status !== 403) return false;
  return !/quota|rate.?limit|resource.?exhausted/i.test(`${error.code} ${error.message}`);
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
  return error.code ? String(error.code) : fallback;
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
